import { Laptop, Smartphone, Tablet, Watch } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { ImeiLookup } from '../../../contract/stock/devices.ts'
import { type DeviceCategory, holdsItsNumber, takesImei } from '../../../contract/stock/values.ts'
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
import { nonPhoneText } from '../../foundation/text/otherGoods.ts'
import { fillIn, withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { TextKey } from '../../texts/index.ts'
import { useImeiLookupQuery, useSerialLookupQuery } from '../reads.ts'
import type { DeviceFormLine, LineProps } from './line.ts'
import { asCategory, isSerialInvalid } from './rules.ts'

const icons = { phone: <Smartphone />, tablet: <Tablet />, watch: <Watch />, laptop: <Laptop /> }
const simChoices = {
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
export function CategoryFields({ line, change, offered }: LineProps & { offered: DeviceCategory[] }) {
  const { category } = line
  return (
    <>
      {offered.length > 1 && (
        <div className="[&_.grid]:auto-cols-fr [&_.grid]:grid-flow-col [&_.grid]:grid-cols-none">
          <ChoiceCards
            label="devcat.what"
            help="device.category"
            columns={3}
            options={offered.map((value) => ({
              value,
              text: `devcat.${value}` as const,
              icon: icons[value],
            }))}
            value={category}
            onChange={(chosen) => chosen !== category && change(asCategory(line, chosen))}
          />
        </div>
      )}
      {(category === 'tablet' || category === 'watch') && (
        <SegmentedChoice<boolean>
          label="devx.connection"
          help="device.connection"
          options={simChoices[category]}
          value={line.cellular}
          onChange={(cellular) => change(cellular ? { cellular } : { cellular, imei1: '' })}
        />
      )}
    </>
  )
}

/**
 * Returns what the shop knows about the line's IMEI or serial number. `undefined`: nothing is known yet, or the request has
 * failed.
 */
export function useNumberLookup(line: DeviceFormLine, on: boolean): ImeiLookup | undefined {
  const hasImei = takesImei(line)
  const serial = useDebouncedText(line.serial)
  const byImei = useImeiLookupQuery(on && hasImei ? line.imei1 : '')
  const bySerial = useSerialLookupQuery(on && !hasImei && serial === line.serial ? serial : '')
  const { data } = hasImei ? byImei : bySerial
  return line.unit_id && data?.device?.id === line.unit_id ? undefined : data
}

export const isNumberTaken = (lookup?: ImeiLookup) =>
  Boolean(lookup?.device && holdsItsNumber(lookup.device.status))

/** Warns that another branch has the unit in stock, so that it should be transferred and not bought. */
export function InBranchBadge({ lookup }: { lookup: ImeiLookup | undefined }) {
  const shop = lookup?.in_branch
  return shop ? <Badge tone="bad" text={withValues('stock.inBranch', { shop })} /> : null
}

/** Whether no shop of the business knows the number. An IMEI that looks mistyped doesn't count as new. */
export const isNewNumber = ({ found, in_branch, luhn_ok }: ImeiLookup) =>
  !found && !in_branch && luhn_ok !== false

interface NumberProps extends LineProps {
  edit: boolean
  /** Another unit that is being entered together with this one has the same IMEI or serial number. */
  isTwice: boolean
  lookup: ImeiLookup | undefined
  focus: boolean
  asksImei2: boolean
}

export function NumberFields({ line, change, edit, isTwice, lookup, focus, asksImei2 }: NumberProps) {
  const { pick } = useUiLanguage()
  const error = isTwice ? 'many.dup' : undefined
  const badges = lookup && <LookupBadges lookup={lookup} hasImei={takesImei(line)} />
  if (!takesImei(line)) {
    return (
      <>
        {badges}
        <SerialField
          line={line}
          change={change}
          label="devcat.serial"
          hint={line.category === 'laptop' ? 'devx.laptopSerialHint' : 'devcat.serialHint'}
          error={error}
          disabled={edit}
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
        autoFocus={focus}
        disabled={edit}
        error={error}
        exclude={line.imei2}
        value={line.imei1}
        onChange={(imei1) => change({ imei1 })}
      />
      {badges}
      {asksImei2 && (
        <ImeiField
          name="imei2"
          label="stock.imei2"
          help="device.imei2"
          autoComplete="off"
          second
          exclude={line.imei1}
          value={line.imei2}
          onChange={(imei2) => change({ imei2 })}
        />
      )}
      <SerialField line={line} change={change} />
    </>
  )
}

export const typedSerial = (text: string) => foldDigits(text).toUpperCase().slice(0, 24)

/**
 * The field for the serial number. Its default label says that the number is optional, because units with an IMEI don't need one.
 */
export const SerialField = ({
  line,
  change,
  ...field
}: LineProps & Partial<Parameters<typeof TextField>[0]>) => (
  <TextField
    name="serial"
    label="devx.serialOpt"
    help="device.serial"
    dir="ltr"
    autoComplete="off"
    maxLength={24}
    error={isSerialInvalid(line) ? 'devx.serialBad' : undefined}
    {...field}
    value={line.serial}
    onChange={(serial) => change({ serial: typedSerial(serial) })}
  />
)

function LookupBadges({ lookup, hasImei }: { lookup: ImeiLookup; hasImei: boolean }) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const { device } = lookup
  const say = (key: TextKey) => pick(hasImei ? key : nonPhoneText(key))
  const seen = `${say('stock.seenBefore')} · ${fillIn(pick('stock.timesBought'), { n: lookup.times_bought })}`
  return (
    <div role="status" className="-mt-1 flex flex-wrap items-center gap-x-2 gap-y-1 *:max-w-full">
      {lookup.luhn_ok === false && <Badge tone="gold" text="stock.luhnBad" />}
      <InBranchBadge lookup={lookup} />
      {lookup.found ? (
        <Badge tone={isNumberTaken(lookup) ? 'bad' : 'gold'} text={{ en: seen }} />
      ) : (
        isNewNumber(lookup) && <Badge tone="ok" text={{ en: say('stock.notSeen') }} />
      )}
      {device && isNumberTaken(lookup) && <Badge tone="bad" text={`stock.status.${device.status}`} />}
      {device && <InlineButton text="devx.openHistory" onClick={() => navigate(`/stock/${device.id}`)} />}
    </div>
  )
}

export const BarcodeFields = ({ line, change }: LineProps) => (
  <div className="grid grid-cols-2 items-end gap-3">
    <TextField
      label="barcode.manufacturer"
      help="label.manufacturer"
      dir="ltr"
      autoComplete="off"
      maxLength={64}
      value={line.manufacturer_code ?? ''}
      onChange={(manufacturer_code) => change({ manufacturer_code })}
    />
    <TextField
      name="barcode"
      label="barcode.custom"
      help="label.ownBarcode"
      dir="ltr"
      autoComplete="off"
      maxLength={64}
      value={line.barcode ?? ''}
      onChange={(barcode) => change({ barcode })}
    />
  </div>
)
