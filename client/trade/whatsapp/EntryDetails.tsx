import type { Device } from '../../../contract/stock/devices.ts'
import { blocksNumberReuse } from '../../../contract/stock/values.ts'
import { useTradeLines } from '../../foundation/connection/session.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import { Badge, CardList, KeyValueRow, ListRow, Notice } from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { findPaidAndUdhaar } from './formDrafts.ts'
import { personLabel } from './KindChoice.tsx'
import { filterUnitsInStock, isInStock } from './lookups.ts'
import { isSaleOrPurchase } from './message.ts'
import type { ParsedEntry } from './parse.ts'

interface Props {
  entry: ParsedEntry
  units: (Device | null | undefined)[]
}

export function EntryFields({ entry, units }: Props) {
  const { pick } = useUiLanguage()
  const { kind, method, condition, pta, battery } = entry
  // Values that the form doesn't take over: a price for several phones, and further phones of a purchase.
  const isPriceForSeveral =
    kind === 'sale' && entry.price !== undefined && filterUnitsInStock(units).length > 1
  const unreadTexts = [
    ...entry.unknown,
    ...(isPriceForSeveral ? [`${pick('wa.f.price')}: ${formatMoney(entry.price!)}`] : []),
    ...(kind === 'purchase' ? entry.imeis.slice(1) : []),
  ]
  const { paid, udhaar } = findPaidAndUdhaar(entry)
  const formatAmountIf = (applies: boolean, amount?: number) =>
    applies && amount !== undefined && formatMoney(amount)
  const fields: [TextValue, string | false | undefined][] = [
    ['wa.f.mobile', entry.mobile],
    ['wa.f.imei', entry.imeis.join(', ')],
    [personLabel(kind), entry.person],
    ['wa.f.phone', entry.phone],
    ['wa.f.price', formatAmountIf(kind === 'sale', entry.price)],
    ['wa.f.cost', formatAmountIf(kind === 'purchase', entry.cost)],
    ['wa.f.asking', formatAmountIf(kind === 'purchase', entry.asking)],
    ['wa.f.paid', formatAmountIf(isSaleOrPurchase(kind), paid)],
    ['wa.f.udhaar', formatAmountIf(isSaleOrPurchase(kind), udhaar)],
    ['wa.f.amount', formatAmountIf(!isSaleOrPurchase(kind), entry.amount)],
    ['wa.f.method', method && pick(`wa.method.${method}`)],
    ['wa.f.condition', condition && pick(`wa.cond.${condition}`)],
    ['wa.f.pta', pta && pick(`wa.pta.${pta}`)],
    ['wa.f.battery', battery !== undefined && `${battery}%`],
    ['wa.f.due', entry.due],
    ['wa.f.by', entry.by],
    ['wa.f.note', entry.note],
  ]
  return (
    <>
      <div className="card divide-y divide-line px-4 py-1 empty:hidden">
        {fields.map(([label, value]) => value && <KeyValueRow key={String(label)} k={label} v={value} />)}
      </div>
      {unreadTexts.length > 0 && (
        <Notice title="wa.notRead">
          <bdi className="block break-words">{unreadTexts.join(' · ')}</bdi>
        </Notice>
      )}
    </>
  )
}

/** Shows for each phone in the message whether it can be sold or bought. */
export function EntryPhones({ entry, units }: Props) {
  const { mobiles: sellsMobiles } = useTradeLines()
  if (!entry.imeis.length)
    return (
      <Notice
        title={sellsMobiles ? 'wa.noImei' : `wa.noSerial.${entry.kind === 'sale' ? 'sale' : 'purchase'}`}
      />
    )
  return (
    <CardList>
      {entry.imeis.map((imei, index) => {
        const unit = units[index]
        return (
          <ListRow
            key={imei}
            wrap
            title={<span className="number">{imei}</span>}
            sub={unit && `${unit.brand_name} ${unit.model_name}`}
            right={
              unit !== undefined && (
                <Badge {...(entry.kind === 'purchase' ? purchaseBadgeProps(unit) : saleBadgeProps(unit))} />
              )
            }
          />
        )
      })}
    </CardList>
  )
}

function saleBadgeProps(unit: Device | null) {
  if (unit && isInStock(unit)) return { text: 'wa.inStock', tone: 'ok' } as const
  return { text: unit ? 'wa.notInStock' : 'wa.notFound', tone: 'bad' } as const
}

const purchaseBadgeProps = (unit: Device | null) =>
  unit && blocksNumberReuse(unit.status)
    ? ({ text: 'wa.alreadyIn', tone: 'bad' } as const)
    : ({ text: 'wa.newPhone', tone: 'ok' } as const)
