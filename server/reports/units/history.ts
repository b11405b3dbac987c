import { shopDay } from '../../../contract/days.ts'
import { isAboutSale, type UnitTimelineEntry } from '../../../contract/stock/unit-page.ts'
import type { DeviceEventType } from '../../../contract/stock/values.ts'
import { translateUnitNote } from '../../../contract/words/stored-texts.ts'
import type { Transaction } from '../../core/database/database.ts'
import { column, table } from '../../core/documents/content.ts'
import { type BilingualText, createPaper, type Paper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { checkResultText, faultText, idCheckSkippedWords, unitStatusWords } from '../../stock/unit-words.ts'
import { readUnit } from '../../stock/units.ts'
import { readUnitMoney } from './money.ts'

/** The whole history of a unit as a paper: for the police, an insurance company, or a dispute about who had the phone when. */
export const unitHistory = defineRoutes((on) => {
  on.get('/exports/devices/:id/history', { who: shopStaff }, exportHistory)
})

async function exportHistory(
  tx: Transaction,
  asker: Asker,
  { id, ...query }: RequestTo<'GET /exports/devices/:id/history'>,
) {
  const paper = await createPaper(tx, asker, query)
  const unit = await readUnit(tx, asker.shop, id)
  const { timeline } = await readUnitMoney(tx, asker.shop, unit)
  const amountOf = ({ amount }: UnitTimelineEntry) => amount
  const { status: storedStatus, lock_type } = unit
  const status = storedStatus === 'removed' ? undefined : unitStatusWords({ status: storedStatus, lock_type })
  return exportReport(paper, {
    title: { en: 'History of a device', ur: 'ڈیوائس کی ہسٹری' },
    period: { as_of: asker.day },
    person: { name: unit.label, details: [unit.imei1, unit.imei2] },
    content: [
      table(
        timeline,
        [
          column('day', 'Date', 'تاریخ', (entry) => entry.date ?? shopDay(new Date(entry.at))),
          column('text', 'What happened', 'کیا ہوا', ({ kind, event, data }) =>
            event === 'used_for_parts' && !data?.parts
              ? writtenOffText
              : eventWords[kind === 'event' ? event! : kind],
          ),
          column('code', 'No.', 'نمبر', (entry) => entry.no),
          column('text', 'With', 'کس کے ساتھ', (entry) => entry.party_name),
          column('rupees', 'Buying', 'خرید', (entry) => (isAboutSale(entry) ? null : amountOf(entry)), {
            secret: true,
          }),
          column('rupees', 'Selling', 'فروخت', (entry) => (isAboutSale(entry) ? amountOf(entry) : null)),
          column('text', 'Details', 'تفصیل', (entry) => formatDetails(paper, entry)),
          column('text', 'Entered by', 'درج کرنے والا', (entry) => entry.user_name),
        ],
        { totals: [] },
      ),
    ],
    ...(status && { result: { en: `Now: ${status.en}.`, ur: `اب: ${status.ur}۔` } }),
  })
}

const writtenOffText: BilingualText = { en: 'Missing: written off', ur: 'گم: اسٹاک سے نکالا' }

function formatDetails(
  { localize, formatRupees, showsSecrets }: Paper,
  { event, reason, data = {} }: UnitTimelineEntry,
): string {
  const { field = '', from, to } = data
  const formatValue = (changedValue: typeof from) =>
    typeof changedValue === 'number' ? formatRupees(changedValue) : (changedValue ?? '—')
  const changeText = localize({
    en: `from ${formatValue(from)} to ${formatValue(to)}`,
    ur: `پہلے ${formatValue(from)}، اب ${formatValue(to)}`,
  })
  const isAmountHidden = (field === 'cost' || field === 'paid') && !showsSecrets
  const toStrings = (value: unknown) => (Array.isArray(value) ? value.map(String) : [])
  return [
    event === 'price_changed' && changeText,
    event === 'corrected' &&
      `${localize(correctedFields[field] ?? field)}${isAmountHidden ? '' : `: ${changeText}`}`,
    data.override && localize(idCheckSkippedWords),
    data.result && localize(checkResultText(data.result)),
    data.lock_removed && localize({ en: 'The lock was removed', ur: 'لاک ہٹ گیا' }),
    data.to_shop ?? data.from_shop,
    ...toStrings(data.faults).map((fault) => localize(faultText(fault))),
    ...toStrings(data.parts),
    ...[data.note, reason ?? data.reason].map((text) => text && localize(translateUnitNote(text))),
  ]
    .filter(Boolean)
    .join(' · ')
}

const correctedFields: Record<string, BilingualText> = {
  imei1: { en: 'IMEI 1', ur: 'IMEI 1' },
  imei2: { en: 'IMEI 2', ur: 'IMEI 2' },
  model: { en: 'Model', ur: 'ماڈل' },
  seller: { en: 'Bought from', ur: 'جس سے خریدا' },
  cost: { en: 'Purchase price', ur: 'قیمتِ خرید' },
  customer: { en: 'Customer', ur: 'گاہک' },
  paid: { en: 'Paid at purchase', ur: 'خریداری پر دیا' },
}

const eventWords: Record<DeviceEventType | Exclude<UnitTimelineEntry['kind'], 'event'>, BilingualText> = {
  purchase: { en: 'Bought', ur: 'خریدا' },
  sale: { en: 'Sold', ur: 'بیچا' },
  payment_out: { en: 'Paid', ur: 'پیسے دیے' },
  payment_in: { en: 'Received', ur: 'پیسے ملے' },
  return_sale: { en: 'Sale returned', ur: 'گاہک سے واپس آیا' },
  return_purchase: { en: 'Returned to seller', ur: 'بیچنے والے کو واپس' },
  // Only for units that came in without a purchase, for example old stock.
  purchased: { en: 'Purchased', ur: 'خریدا' },
  verified: { en: 'Verified', ur: 'تصدیق ہوئی' },
  loaned_out: { en: 'Loaned out', ur: 'امانت پر دیا' },
  loan_returned: { en: 'Loan returned (amanat wapas)', ur: 'امانت واپس' },
  approval_out: { en: 'Given for approval', ur: 'پسند کے لیے دیا' },
  approval_returned: { en: 'Back from approval', ur: 'پسند سے واپس' },
  sold: { en: 'Sold', ur: 'فروخت ہوا' },
  sale_returned: { en: 'Sale returned', ur: 'فروخت واپس' },
  sent_to_repair: { en: 'Sent to repair', ur: 'مرمت کو بھیجا' },
  repair_returned: { en: 'Back from repair', ur: 'مرمت سے واپس' },
  marked_faulty: { en: 'Marked faulty', ur: 'خراب' },
  faulty_cleared: { en: 'Faulty cleared', ur: 'خرابی ٹھیک' },
  returned_to_supplier: { en: 'Returned to supplier', ur: 'سپلائر کو واپس' },
  price_changed: { en: 'Price changed', ur: 'قیمت بدلی' },
  note: { en: 'Note', ur: 'نوٹ' },
  barcode_assigned: { en: 'Barcode assigned', ur: 'بارکوڈ لگا' },
  label_printed: { en: 'Label printed', ur: 'لیبل پرنٹ ہوا' },
  transferred_out: { en: 'Sent to a branch', ur: 'برانچ کو بھیجا' },
  transferred_in: { en: 'Came from a branch', ur: 'برانچ سے آیا' },
  corrected: { en: 'Corrected', ur: 'درست کیا' },
  lock_checked: { en: 'Lock checked', ur: 'لاک چیک' },
  reclassified: { en: 'Type changed', ur: 'قسم بدلی' },
  reserved: { en: 'Reserved', ur: 'ریزرو ہوا' },
  unreserved: { en: 'Reservation released', ur: 'ریزرو ختم' },
  pta_checked: { en: 'PTA checked', ur: 'PTA چیک ہوا' },
  used_for_parts: { en: 'Taken apart for parts', ur: 'پرزوں کے لیے کھولا' },
}
