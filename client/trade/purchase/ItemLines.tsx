import { Cable, Trash2 } from 'lucide-react'
import { type ComponentProps, useEffect, useEffectEvent, useId, useState } from 'react'
import { packUnits } from '../../../contract/accessories/values.ts'
import { toPaisa, toRupees } from '../../../contract/money.ts'
import { isImei } from '../../../contract/stock/values.ts'
import { ItemPicker } from '../../accessories/ItemPicker.tsx'
import { findItemsByCode } from '../../accessories/record.ts'
import { newUuid } from '../../foundation/connection/keys.ts'
import { isOnline } from '../../foundation/connection/online.ts'
import { apiRequest } from '../../foundation/connection/requests.ts'
import { useTradeLines } from '../../foundation/connection/session.ts'
import { formatMoney, formatNumber } from '../../foundation/format/index.ts'
import {
  AmountField,
  BottomSheet,
  Button,
  ChipButton,
  ChoiceChips,
  DotSeparated,
  HelpBefore,
  IconButton,
  NumberField,
  Text,
  TextField,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { beep, lookupBarcode, useBarcodeScan } from '../../foundation/scan/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { deviceLineFromCode } from '../../stock/form/line.ts'
import { listCachedItems } from '../sale/cart/cachedStock.ts'
import { shortTimeout } from '../sale/cart/useCart.ts'
import type { DraftProps, MiscLine, PurchaseDraft } from './draft.ts'
import { lineQuantity, packSize } from './request.ts'

interface Props extends DraftProps {
  /** The scanned barcode with which the purchase was started. */
  initialCode: string
  /** The review sheet is open. Scanned goods are still added to the bill. */
  isReviewing: boolean
  /** True while the bill is being saved. Scans are then refused, because the goods would be missing on the saved bill. */
  isLocked: () => boolean
}

/** The goods of a purchase that aren't units: the shop's items, and other typed goods. */
export function ItemLines({ draft, changeDraft, initialCode, isReviewing, isLocked }: Props) {
  const tradeLines = useTradeLines()
  const isBillEmpty = !draft.devices.length && !draft.misc.length
  // Set while the sheet that adds an item is open.
  const [itemPicker, setItemPicker] = useState<ItemPickerStart | undefined>(
    initialCode && isBillEmpty && !tradeLines.devices ? { code: initialCode } : undefined,
  )
  const addLine = (line: Omit<MiscLine, 'key'>) =>
    changeDraft(({ misc }) => ({ misc: [...misc, withNewKey(line)] }))
  const changeLine = ({ key }: MiscLine, changes: Partial<MiscLine>) =>
    changeDraft(({ misc }) => ({
      misc: misc.map((line) => (line.key === key ? { ...line, ...changes } : line)),
    }))
  const addItem: ComponentProps<typeof ItemPicker>['onPick'] = (item, typedQtyAndCost) => {
    // Each scan adds one piece, also if the user had to pick the item.
    if (itemPicker?.sharedCode && !typedQtyAndCost)
      changeDraft(({ misc }) => ({ misc: addPiece(misc, item) }))
    else addLine(lineFromItem(item, typedQtyAndCost))
    setItemPicker(undefined)
  }

  useScannedGoods({ draft, changeDraft }, setItemPicker, {
    // While the user picks the item of a shared code, further scans wait for their turn.
    underSheet: isReviewing || itemPicker?.sharedCode !== undefined,
    isLocked,
    isPickerOpen: itemPicker !== undefined,
  })

  return (
    <>
      {tradeLines.accessories && (
        <WithHelp help="purchase.items">
          <Button
            full
            variant={tradeLines.devices ? 'secondary' : 'primary'}
            size={tradeLines.devices ? 'md' : 'lg'}
            icon={<Cable size={20} />}
            text="items.buyButton"
            onClick={() => setItemPicker({})}
          />
        </WithHelp>
      )}
      {draft.misc.map((line) => (
        <ItemLine
          key={line.key}
          line={line}
          changeLine={(changes) => changeLine(line, changes)}
          onRemove={() => changeDraft({ misc: draft.misc.filter((other) => other !== line) })}
        />
      ))}
      {draft.kind === 'supplier' && (
        <div className="space-y-1.5">
          {/* The text mentions "the button above", so it must be shown below the button for items. */}
          <Text
            text={tradeLines.accessories ? 'buy.typedHint' : 'purchase.onlyOnTheBill'}
            size="sm"
            tone="muted"
          />
          <ChipButton
            text="counter.otherItem"
            onClick={() => addLine({ description: '', qty: '1', unit_cost: '' })}
          />
        </div>
      )}
      <BottomSheet
        open={itemPicker !== undefined}
        onClose={() => setItemPicker(undefined)}
        title="items.buyTitle"
      >
        <ItemPicker
          mode="buy"
          scannedCode={itemPicker?.code}
          sharedCode={itemPicker?.sharedCode}
          onPick={addItem}
        />
      </BottomSheet>
    </>
  )
}

/** `code`: a scanned code that no item of the shop has yet. `sharedCode`: one that several items have, so the user picks. */
interface ItemPickerStart {
  code?: string
  sharedCode?: string
}

/**
 * Adds scanned goods to the bill, one code at a time and not while a form is open. An unknown code opens the form for a phone, or
 * the sheet for an item in a shop that doesn't trade phones.
 */
function useScannedGoods(
  { draft, changeDraft }: DraftProps,
  openItemPicker: (start: ItemPickerStart) => void,
  {
    underSheet,
    isLocked,
    isPickerOpen,
  }: Pick<Props, 'isLocked'> & { underSheet: boolean; isPickerOpen: boolean },
) {
  const tradeLines = useTradeLines()
  useBarcodeScan(
    (code) => (isLocked() ? beep('error') : changeDraft(({ scanned }) => ({ scanned: [...scanned, code] }))),
    { restoresField: true, underSheet },
  )
  const [isLookingUp, setLookingUp] = useState(false)
  const canAddNextScan = !isLookingUp && !draft.editing && !isPickerOpen
  const { scanned } = draft
  const addNextScan = useEffectEvent(async (code: string) => {
    setLookingUp(true)
    const scanResult = await lookUpPurchasedGoods(code)
    const needsForm = !scanResult.item && !scanResult.isShared && !scanResult.isReceiptOrSlip
    beep(scanResult.item || scanResult.unitNumber || isImei(code) ? 'ok' : 'error')
    // If the user leaves this step and comes back, the same code may be looked up twice. Add it only once.
    changeDraft((latestDraft) =>
      latestDraft.scanned[0] === code
        ? {
            scanned: latestDraft.scanned.slice(1),
            ...(scanResult.item && { misc: addPiece(latestDraft.misc, scanResult.item) }),
            ...(needsForm &&
              tradeLines.devices && {
                editing: findOrCreateUnitLine(latestDraft, scanResult.unitNumber ?? code),
              }),
          }
        : {},
    )
    if (needsForm && !tradeLines.devices) openItemPicker({ code })
    if (scanResult.isShared) openItemPicker({ sharedCode: code })
    setLookingUp(false)
  })
  useEffect(() => {
    if (scanned[0] && canAddNextScan) void addNextScan(scanned[0])
  }, [scanned, canAddNextScan])
}

interface ScanResult {
  item?: ItemPickArguments[0] | undefined
  /** Several items have the code. */
  isShared?: boolean
  /** The number of a phone that the shop knows. */
  unitNumber?: string | undefined
  /** The code of a receipt or a repair slip, which aren't goods. */
  isReceiptOrSlip?: boolean
}

/** Looks up a scanned code. Without a connection, or if it is too slow, uses the items cached on this device. */
async function lookUpPurchasedGoods(code: string): Promise<ScanResult> {
  const searchCache = () => {
    const [item, otherItem] = findItemsByCode(listCachedItems(), code)
    return otherItem ? { isShared: true } : { item }
  }
  if (!isOnline()) return searchCache()
  try {
    const {
      kind,
      item,
      device,
      matched: matchedField,
      sale,
      repair,
    } = await lookupBarcode(code, shortTimeout)
    if (kind === 'items') return { isShared: true }
    if (item)
      return { item: await apiRequest('GET', `/api/v1/accessories/${item.id}`, undefined, shortTimeout) }
    // All boxes of a model have the same maker's barcode, so the server may have found another phone. Use the scanned code
    // instead.
    const unitNumber = matchedField === "Maker's barcode" ? code : device ? (device.imei1 ?? code) : undefined
    return { unitNumber, isReceiptOrSlip: Boolean(sale || repair) }
  } catch {
    return searchCache()
  }
}

const withNewKey = (line: Omit<MiscLine, 'key'>): MiscLine => ({ key: newUuid(), ...line })

/** Adds one piece of an item, to its line or as a new line. `unit` says whether a line counts pieces or packs. */
function addPiece(lines: MiscLine[], item: ItemPickArguments[0]): MiscLine[] {
  const existingLine = lines.find(({ accessory_id, unit }) => accessory_id === item.id && unit === 'piece')
  if (!existingLine) return [...lines, withNewKey(lineFromItem(item))]
  return lines.map((line) =>
    line === existingLine ? { ...line, qty: String(lineQuantity(line) + 1) } : line,
  )
}

const findOrCreateUnitLine = ({ devices, kind }: PurchaseDraft, number: string) =>
  devices.find(({ imei1, serial }) => [imei1, serial].includes(number)) ?? deviceLineFromCode(number, kind)

type ItemPickArguments = Parameters<ComponentProps<typeof ItemPicker>['onPick']>

function lineFromItem(...[item, typedQtyAndCost]: ItemPickArguments): Omit<MiscLine, 'key'> {
  const pieceCost = Number(typedQtyAndCost?.cost || item.avg_cost)
  return {
    description: [item.name, item.variant].filter(Boolean).join(' · '),
    qty: typedQtyAndCost?.qty || '1',
    unit_cost: pieceCost ? String(pieceCost) : '',
    filledPieceCost: pieceCost,
    accessory_id: item.id,
    unit: 'piece',
    // The number of pieces in each kind of pack.
    sizes: item.units,
  }
}

interface LineProps {
  line: MiscLine
  changeLine: (changes: Partial<MiscLine>) => void
}

function ItemLine({ line, changeLine, onRemove }: LineProps & { onRemove: () => void }) {
  const { cls } = useUiLanguage()
  // Field names repeat in every line, so each line needs its own prefix.
  const id = useId()
  return (
    <div data-testid="misc-line" data-part={line.key} className="card space-y-3 p-4">
      <div className={`flex gap-2 ${line.accessory_id ? 'items-center' : 'items-end'}`}>
        <div className="min-w-0 flex-1">
          {line.accessory_id ? (
            <bdi className={`font-semibold ${cls('lg')}`}>{line.description}</bdi>
          ) : (
            <TextField
              id={`${id}name`}
              label="purchase.miscDesc"
              help="purchase.miscItem"
              maxLength={300}
              value={line.description}
              onChange={(description) => changeLine({ description })}
            />
          )}
        </div>
        <IconButton icon={<Trash2 size={18} />} label="purchase.remove" onClick={onRemove} />
      </div>
      {line.accessory_id && <PackChoice line={line} changeLine={changeLine} />}
      <div className="grid grid-cols-[2fr_3fr] gap-2">
        <NumberField
          id={`${id}qty`}
          label="purchase.qty"
          help="common.qty"
          decimals={0}
          placeholder="1"
          error={lineQuantity(line) < 1 ? 'items.atLeastOne' : undefined}
          value={line.qty}
          onChange={(qty) => changeLine({ qty })}
        />
        <AmountField
          compact
          id={`${id}cost`}
          label="purchase.unitCost"
          help="purchase.unitCost"
          value={line.unit_cost}
          onChange={(unit_cost) => changeLine({ unit_cost, filledPieceCost: undefined })}
        />
      </div>
    </div>
  )
}

/**
 * Chooses whether the quantity counts pieces or a kind of pack (`unit`), such as cartons. Shows how many pieces the packs contain,
 * because stock is counted in pieces.
 */
function PackChoice({ line, changeLine }: LineProps) {
  const { pick, cls } = useUiLanguage()
  const piecesPerPack = packSize(line)
  const cost = Number(line.unit_cost)
  const options = packUnits
    .filter((unit) => unit === 'piece' || line.sizes?.[unit])
    .map((unit) => ({
      value: unit,
      text: { en: pick(`acc.units.${unit}`) + (unit === 'piece' ? '' : ` ×${line.sizes![unit]}`) },
    }))
  return (
    <>
      <HelpBefore help="purchase.packUnit">
        <ChoiceChips
          options={options}
          value={line.unit ?? 'piece'}
          onChange={(unit) =>
            changeLine({
              unit,
              ...(line.filledPieceCost && {
                // The cost of a piece is rounded: a dozen for 4,000 costs 333.33 each. Packs have whole prices.
                unit_cost: String(
                  unit === 'piece'
                    ? line.filledPieceCost
                    : Math.round(line.filledPieceCost * packSize({ ...line, unit })),
                ),
              }),
            })
          }
        />
      </HelpBefore>
      {piecesPerPack > 1 && (
        <p className={`font-semibold text-emerald-deep ${cls('sm')}`}>
          <DotSeparated>
            {`= ${formatNumber(lineQuantity(line) * piecesPerPack)} ${pick('purchase.pieces', lineQuantity(line) * piecesPerPack)}`}
            {cost > 0 && (
              <>
                <bdi className="number">
                  {formatMoney(toRupees(Math.round(toPaisa(cost) / piecesPerPack)))}
                </bdi>{' '}
                {pick('purchase.perPiece')}
              </>
            )}
          </DotSeparated>
        </p>
      )}
    </>
  )
}
