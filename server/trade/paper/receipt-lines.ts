import type { Paisa } from '../../../contract/money.ts'
import { formatAmount } from '../../../contract/money-text.ts'
import { isImei } from '../../../contract/stock/values.ts'
import { formatDay } from '../../core/documents/format.ts'
import { type Html, html, ltr } from '../../core/documents/html.ts'
import type { BilingualText, Paper } from '../../core/documents/paper.ts'
import { groupIntoLots } from '../../core/lots.ts'
import { boxItemWords } from '../../stock/unit-words.ts'
import type { IssuedBill, IssuedLine } from './bill.ts'

/** Renders the goods of a bill with their warranty and box items. Identical phones share one row with a list of their numbers. */
export function renderLines(paper: Paper, { lines }: IssuedBill): Html {
  const { localize, settings } = paper
  const hasPaisa = lines.some((line) => line.unit_price_paisa % 100)
  const formatPrice = (paisa: Paisa) =>
    ltr(formatAmount(paisa, hasPaisa ? { decimals: 2 } : settings.currency))
  const currency = html` <small>${ltr(settings.currency.symbol)}</small>`
  const isThermalRoll = paper.format === 'thermal'

  const renderLot = (lot: IssuedLine[]) => {
    const line = lot[0]!
    const qty = lot.length * line.qty
    const serialNumbers = lot.length > 1 ? lot.map(({ unit }) => [unit!.imei1, unit!.imei2]) : []
    const remarks = [
      ...(serialNumbers.length ? [] : formatUnitNumbers(line)),
      ...listLineRemarks(paper, line),
    ]
    const goods = html`<b class="${line.is_returned && 'gone'}"><bdi>${line.label}</bdi></b>${remarks.map((remark) => remark && html`<small>${remark}</small>`)}`
    const amountCells = html`<td class="end">${qty}</td><td class="end">${formatPrice(line.unit_price_paisa)}</td><td class="end"><b>${formatPrice(qty * line.unit_price_paisa)}</b></td>`
    // The class `above` keeps a row on the same page as the next one, and draws no line between the two.
    const rowClass = serialNumbers.length > 0 && 'above'
    return html`${
      isThermalRoll
        ? html`<tr class="above"><td class="long" colspan="4">${goods}</td></tr><tr class="${rowClass}"><td></td>${amountCells}</tr>\n`
        : html`<tr class="${rowClass}"><td class="long">${goods}</td>${amountCells}</tr>\n`
    }${splitIntoRows(serialNumbers).map(
      (row) =>
        html`<tr><td class="long numbers" colspan="4">${row.map((unitNumbers) => html`<small>${ltr(unitNumbers.filter(Boolean).join(' / '))}</small>`)}</td></tr>\n`,
    )}`
  }
  return html`<table class="goods">
<thead><tr><th>${localize({ en: 'Item', ur: 'چیز' })}</th><th class="end">${localize({ en: 'Qty', ur: 'تعداد' })}</th><th class="end">${localize({ en: 'Price', ur: 'قیمت' })}</th><th class="end">${localize({ en: 'Amount', ur: 'رقم' })}${currency}</th></tr></thead>
<tbody>${groupIntoLots(lines, lotKey).map(renderLot)}</tbody>
</table>`
}

/** The values that must be equal for phones to be combined into one lot: everything except their own numbers. */
const lotKey = ({ unit, ...line }: IssuedLine, index: number) =>
  unit
    ? [
        line.label,
        line.unit_price_paisa,
        line.warranty_days,
        line.accessories,
        unit.cpu,
        line.is_returned,
        line.is_faulty,
        line.lock_type,
      ]
    : index

/** Splits a long list of numbers into several table rows, because a page can only break between rows. */
function splitIntoRows<Item>(items: Item[]): Item[][] {
  const maxPerRow = 24
  return items.length ? [items.slice(0, maxPerRow), ...splitIntoRows(items.slice(maxPerRow))] : []
}

const formatUnitNumbers = ({ unit }: IssuedLine) => [
  unit && ltr(`${isImei(unit.imei1) ? 'IMEI' : 'S/N'} ${unit.imei1}`),
  unit?.imei2 && ltr(`IMEI 2 ${unit.imei2}`),
]

function listLineRemarks({ localize, lang }: Paper, line: IssuedLine) {
  const { unit, warranty_days: warrantyDays, warranty_terms: warrantyTerms, lock_type: lockType } = line
  const { given = [], pending = [] } = line.accessories ?? {}
  const comma = lang === 'ur' ? '، ' : ', '
  const renderBold = (words: BilingualText) => html`<b>${localize(words)}</b>`
  // Returned goods have no warranty or box items anymore.
  if (line.is_returned) return [unit?.cpu && ltr(unit.cpu), renderBold({ en: 'Returned', ur: 'واپس ہو گیا' })]
  const warrantyEnd = line.warranty_until && ltr(formatDay(line.warranty_until))
  const owedBoxItems = pending.map(
    ({ kind, promised_at: promisedDay }, index) =>
      html`${index > 0 && comma}${localize(boxItemWords[kind])}${promisedDay && html` (${ltr(formatDay(promisedDay))})`}`,
  )
  return [
    unit?.cpu && ltr(unit.cpu),
    warrantyEnd &&
      (lang === 'ur'
        ? html`${warrantyDays} دن وارنٹی، ${warrantyEnd} تک`
        : html`Warranty ${warrantyDays} days, until ${warrantyEnd}`),
    warrantyEnd && warrantyTerms && html`<bdi>${warrantyTerms}</bdi>`,
    given.length > 0 &&
      `${localize({ en: 'Given with it', ur: 'ساتھ دیا' })}: ${given.map((kind) => localize(boxItemWords[kind])).join(comma)}`,
    owedBoxItems.length > 0 &&
      html`${localize({ en: 'Still to be given', ur: 'ابھی دینا باقی' })}: ${owedBoxItems}`,
    line.is_faulty && renderBold({ en: 'Sold as faulty', ur: 'خراب حالت میں بیچا گیا' }),
    lockType &&
      renderBold({
        en: `Sold as locked${lockNames[lockType] ?? ''}`,
        ur: `لاک حالت میں بیچا گیا${lockNames[lockType] ?? ''}`,
      }),
  ]
}

const lockNames: Record<string, string> = { icloud: ': iCloud', google: ': Google FRP' }
