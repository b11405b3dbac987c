import type { Paisa } from '../../../contract/money.ts'
import { formatAmount } from '../../../contract/money-text.ts'
import { isImei } from '../../../contract/stock/values.ts'
import { groupIntoLots } from '../../../contract/trade/lots.ts'
import { formatDay } from '../../core/documents/format.ts'
import { type Html, html, ltr } from '../../core/documents/html.ts'
import type { Paper, Words } from '../../core/documents/paper.ts'
import { boxItemWords } from '../../stock/unit-words.ts'
import type { IssuedBill, IssuedLine } from './bill.ts'

/**
 * Renders the goods of a bill with their warranty and accessories. Identical phones share one row with a list of their numbers.
 */
export function renderLines(paper: Paper, { lines }: IssuedBill): Html {
  const { say, settings } = paper
  const hasPaisa = lines.some((line) => line.unit_price_paisa % 100)
  const amount = (paisa: Paisa) => ltr(formatAmount(paisa, hasPaisa ? { decimals: 2 } : settings.currency))
  const currency = html` <small>${ltr(settings.currency.symbol)}</small>`
  const isRoll = paper.format === 'thermal'

  const writeLot = (lot: IssuedLine[]) => {
    const line = lot[0]!
    const qty = lot.length * line.qty
    const numbers = lot.length > 1 ? lot.map(({ unit }) => [unit!.imei1, unit!.imei2]) : []
    const remarks = [...(numbers.length ? [] : listNumbers(line)), ...listRemarks(paper, line)]
    const goods = html`<b class="${line.is_returned && 'gone'}"><bdi>${line.label}</bdi></b>${remarks.map((remark) => remark && html`<small>${remark}</small>`)}`
    const sums = html`<td class="end">${qty}</td><td class="end">${amount(line.unit_price_paisa)}</td><td class="end"><b>${amount(qty * line.unit_price_paisa)}</b></td>`
    const above = numbers.length > 0 && 'above'
    return html`${
      isRoll
        ? html`<tr class="above"><td class="long" colspan="4">${goods}</td></tr><tr class="${above}"><td></td>${sums}</tr>\n`
        : html`<tr class="${above}"><td class="long">${goods}</td>${sums}</tr>\n`
    }${inRows(numbers).map(
      (row) =>
        html`<tr><td class="long numbers" colspan="4">${row.map((own) => html`<small>${ltr(own.filter(Boolean).join(' / '))}</small>`)}</td></tr>\n`,
    )}`
  }
  return html`<table class="goods">
<thead><tr><th>${say({ en: 'Item', ur: 'چیز' })}</th><th class="end">${say({ en: 'Qty', ur: 'تعداد' })}</th><th class="end">${say({ en: 'Price', ur: 'قیمت' })}</th><th class="end">${say({ en: 'Amount', ur: 'رقم' })}${currency}</th></tr></thead>
<tbody>${groupIntoLots(lines, likeness).map(writeLot)}</tbody>
</table>`
}

/** The values that must be equal for phones to be combined into one lot: everything except their own numbers. */
const likeness = ({ unit, ...line }: IssuedLine, at: number) =>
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
    : at

/** Splits a long list of numbers into several table rows, because a page can only break between rows. */
function inRows<Own>(numbers: Own[]): Own[][] {
  const most = 24
  return numbers.length ? [numbers.slice(0, most), ...inRows(numbers.slice(most))] : []
}

const listNumbers = ({ unit }: IssuedLine) => [
  unit && ltr(`${isImei(unit.imei1) ? 'IMEI' : 'S/N'} ${unit.imei1}`),
  unit?.imei2 && ltr(`IMEI 2 ${unit.imei2}`),
]

function listRemarks({ say, lang }: Paper, line: IssuedLine) {
  const { unit, warranty_days: days, warranty_terms: terms, lock_type: lock } = line
  const { given = [], pending = [] } = line.accessories ?? {}
  const comma = lang === 'ur' ? '، ' : ', '
  const strong = (words: Words) => html`<b>${say(words)}</b>`
  // Returned goods have no warranty or accessories anymore.
  if (line.is_returned) return [unit?.cpu && ltr(unit.cpu), strong({ en: 'Returned', ur: 'واپس ہو گیا' })]
  const until = line.warranty_until && ltr(formatDay(line.warranty_until))
  const owed = pending.map(
    ({ kind, promised_at: by }, at) =>
      html`${at > 0 && comma}${say(boxItemWords[kind])}${by && html` (${ltr(formatDay(by))})`}`,
  )
  return [
    unit?.cpu && ltr(unit.cpu),
    until &&
      (lang === 'ur' ? html`${days} دن وارنٹی، ${until} تک` : html`Warranty ${days} days, until ${until}`),
    until && terms && html`<bdi>${terms}</bdi>`,
    given.length > 0 &&
      `${say({ en: 'Given with it', ur: 'ساتھ دیا' })}: ${given.map((kind) => say(boxItemWords[kind])).join(comma)}`,
    owed.length > 0 && html`${say({ en: 'Still to be given', ur: 'ابھی دینا باقی' })}: ${owed}`,
    line.is_faulty && strong({ en: 'Sold as faulty', ur: 'خراب حالت میں بیچا گیا' }),
    lock &&
      strong({ en: `Sold as locked${locks[lock] ?? ''}`, ur: `لاک حالت میں بیچا گیا${locks[lock] ?? ''}` }),
  ]
}

const locks: Record<string, string> = { icloud: ': iCloud', google: ': Google FRP' }
