import { Laptop, Smartphone, Tablet, Watch } from 'lucide-react'
import type { ImeiLookup } from '../../../contract/stock/devices.ts'
import { blocksNumberReuse, type DeviceCategory, takesImei } from '../../../contract/stock/values.ts'
import { useDebouncedText } from '../../foundation/debouncedText.ts'
import { foldDigits } from '../../foundation/format/index.ts'
import {
  Badge,
  ChoiceCards,
  ImeiField,
  InlineButton,
  SegmentedChoice,
  TextField,
} from '../../foundation/kit/index.ts'
import { fillIn, withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { useImeiLookupQuery, useSerialLookupQuery } from '../reads.ts'
import type { DeviceFormLine, LineProps } from './line.ts'
import { changesForNewCategory, isSerialInvalid } from './rules.ts'

const categoryIcons = { phone: <Smartphone />, tablet: <Tablet />, watch: <Watch />, laptop: <Laptop /> }
const cellularOptions = {
  tablet: [
    { value: false, text: 'devx.wifi' },
    { value: true, text: 'devx.wifiSim' },
  ],
  watch: [
    { value: false, text: 'devx.gps' },
    { value: true, text: 'devx.cellular' },
  ],
} as const

/** Chooses the category of a unit. The category decides whether the unit is identified by an IMEI or by a serial number. */
export function CategoryFields({
  line,
  changeLine,
  offeredCategories,
}: LineProps & { offeredCategories: DeviceCategory[] }) {
  const { category } = line
  return (
    <>
      {offeredCategories.length > 1 && (
        <div className="[&_.grid]:auto-cols-fr [&_.grid]:grid-flow-col [&_.grid]:grid-cols-none">
          <ChoiceCards
            label="devcat.what"
            help="device.category"
            columns={3}
            options={offeredCategories.map((value) => ({
              value,
              text: `devcat.${value}` as const,
              icon: categoryIcons[value],
            }))}
            value={category}
            onChange={(chosenCategory) =>
              chosenCategory !== category && changeLine(changesForNewCategory(line, chosenCategory))
            }
          />
        </div>
      )}
      {(category === 'tablet' || category === 'watch') && (
        <SegmentedChoice<boolean>
          label="devx.connection"
          help="device.connection"
          options={cellularOptions[category]}
          value={line.cellular}
          onChange={(cellular) => changeLine(cellular ? { cellular } : { cellular, imei1: '' })}
        />
      )}
    </>
  )
}

/**
 * Returns what the shop knows about the line's IMEI or serial number. `undefined`: there is no answer yet, the request has
 * failed, or the number belongs to the unit that is being edited.
 */
export function useImeiOrSerialLookup(line: DeviceFormLine, isEnabled: boolean): ImeiLookup | undefined {
  const hasImei = takesImei(line)
  const debouncedSerial = useDebouncedText(line.serial)
  const imeiQuery = useImeiLookupQuery(isEnabled && hasImei ? line.imei1 : '')
  const serialQuery = useSerialLookupQuery(
    isEnabled && !hasImei && debouncedSerial === line.serial ? debouncedSerial : '',
  )
  const { data } = hasImei ? imeiQuery : serialQuery
  return line.unit_id && data?.device?.id === line.unit_id ? undefined : data
}

/** Whether the shop still has a unit with this IMEI or serial number, so that it can't be entered again. */
export const isImeiOrSerialTaken = (lookup?: ImeiLookup) =>
  Boolean(lookup?.device && blocksNumberReuse(lookup.device.status))

/** Warns that another branch has the unit in stock, so that it should be transferred and not bought. */
export function InBranchBadge({ lookup }: { lookup: ImeiLookup | undefined }) {
  const shop = lookup?.in_branch
  return shop ? <Badge tone="bad" text={withValues('stock.inBranch', { shop })} /> : null
}

/** Whether no shop of the business knows the number. */
export const isNewImeiOrSerial = ({ found, in_branch }: ImeiLookup) => !found && !in_branch

interface NumberProps extends LineProps {
  isStockEdit: boolean
  /** Another unit that is being entered together with this one has the same IMEI or serial number. */
  isDuplicate: boolean
  lookup: ImeiLookup | undefined
  focusesImei: boolean
  showsImei2: boolean
}

export function ImeiAndSerialFields({
  line,
  changeLine,
  isStockEdit,
  isDuplicate,
  lookup,
  focusesImei,
  showsImei2,
}: NumberProps) {
  const { pick } = useUiLanguage()
  const error = isDuplicate ? 'many.dup' : undefined
  const lookupBadges = lookup && <LookupBadges lookup={lookup} />
  if (!takesImei(line)) {
    return (
      <>
        {lookupBadges}
        <SerialField
          line={line}
          changeLine={changeLine}
          label="devcat.serial"
          hint={line.category === 'laptop' ? 'devx.laptopSerialHint' : 'devcat.serialHint'}
          error={error}
          disabled={isStockEdit}
        />
      </>
    )
  }
  return (
    <>
      <ImeiField
        name="imei1"
        label="stock.imei"
        placeholder={pick('stock.imeiPlaceholder')}
        autoComplete="off"
        autoFocus={focusesImei}
        disabled={isStockEdit}
        error={error}
        exclude={line.imei2}
        value={line.imei1}
        onChange={(imei1) => changeLine({ imei1 })}
      />
      {lookupBadges}
      {showsImei2 && (
        <ImeiField
          name="imei2"
          label="stock.imei2"
          help="device.imei2"
          autoComplete="off"
          isSecondImei
          exclude={line.imei1}
          value={line.imei2}
          onChange={(imei2) => changeLine({ imei2 })}
        />
      )}
      <SerialField line={line} changeLine={changeLine} />
    </>
  )
}

export const cleanSerialInput = (text: string) => foldDigits(text).toUpperCase().slice(0, 24)

/**
 * The field for the serial number. Its default label says that the number is optional, because units with an IMEI don't need one.
 */
export const SerialField = ({
  line,
  changeLine,
  ...fieldProps
}: LineProps & Partial<Parameters<typeof TextField>[0]>) => (
  <TextField
    name="serial"
    label="devx.serialOpt"
    help="device.serial"
    dir="ltr"
    autoComplete="off"
    maxLength={24}
    error={isSerialInvalid(line) ? 'devx.serialBad' : undefined}
    {...fieldProps}
    value={line.serial}
    onChange={(serial) => changeLine({ serial: cleanSerialInput(serial) })}
  />
)

function LookupBadges({ lookup }: { lookup: ImeiLookup }) {
  const { pick } = useUiLanguage()
  const { device } = lookup
  // Only an IMEI has a check digit.
  const isSerial = lookup.luhn_ok === null
  // Open the history in a new tab. In this tab, the user would lose what he has typed.
  const openHistory = () => window.open(`/stock/${device!.id}`, '_blank', 'noopener')
  const seenText = `${pick(isSerial ? 'stock.serialSeenBefore' : 'stock.seenBefore')} · ${fillIn(pick('stock.timesBought'), { n: lookup.times_bought })}`
  return (
    <div role="status" className="-mt-1 flex flex-wrap items-center gap-x-2 gap-y-1 *:max-w-full">
      {lookup.luhn_ok === false && <Badge tone="gold" text="stock.luhnBad" />}
      <InBranchBadge lookup={lookup} />
      {lookup.found ? (
        <Badge tone={isImeiOrSerialTaken(lookup) ? 'bad' : 'gold'} text={{ en: seenText }} />
      ) : (
        isNewImeiOrSerial(lookup) && (
          <Badge tone="ok" text={isSerial ? 'stock.serialNotSeen' : 'stock.notSeen'} />
        )
      )}
      {device && isImeiOrSerialTaken(lookup) && <Badge tone="bad" text={`stock.status.${device.status}`} />}
      {device && <InlineButton text="devx.openHistory" onClick={openHistory} />}
    </div>
  )
}

export const BarcodeFields = ({ line, changeLine }: LineProps) => (
  <div className="grid grid-cols-2 items-end gap-3">
    <TextField
      label="barcode.manufacturer"
      help="label.manufacturer"
      dir="ltr"
      autoComplete="off"
      maxLength={64}
      value={line.manufacturer_code ?? ''}
      onChange={(manufacturer_code) => changeLine({ manufacturer_code })}
    />
    <TextField
      name="barcode"
      label="barcode.custom"
      help="label.ownBarcode"
      dir="ltr"
      autoComplete="off"
      maxLength={64}
      value={line.barcode ?? ''}
      onChange={(barcode) => changeLine({ barcode })}
    />
  </div>
)
