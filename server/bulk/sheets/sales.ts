import { type Day, shopDay } from '../../../contract/days.ts'
import { toPaisa, toRupees } from '../../../contract/money.ts'
import { normalizeSerial } from '../../../contract/stock/values.ts'
import { SaleRequest } from '../../../contract/trade/sales.ts'
import { isDayOpen } from '../../books/days.ts'
import { paymentMethodWords } from '../../books/entry-words.ts'
import { timestampOn } from '../../books/ledger.ts'
import { listViaJson, sql } from '../../core/database/database.ts'
import { formatDay } from '../../core/documents/format.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { listInChunks } from '../../core/pagination.ts'
import { mapInTimeSlices } from '../../core/time-slices.ts'
import { numbersOf } from '../../stock/moves.ts'
import { describeUnitState, type Unit } from '../../stock/units.ts'
import { isUnreturnedLineSql } from '../../trade/bill-sql.ts'
import { bookSale } from '../../trade/sales/book.ts'
import { listUnitDeals } from '../../trade/unit-deals.ts'
import { type Step, singleRowStep } from '../chunks.ts'
import { bilingual, type Cell, dateHelp, optionalColumn, requiredColumn, toChoices } from '../columns.ts'
import type { Row } from '../row.ts'
import type { ImportContext, SheetDefinition } from '../sheet.ts'
import { findOrAddPerson } from './people.ts'
import { listUnitsByNumbers } from './units.ts'

/** The payment methods. Except for `cash`, the key is the bank of an online payment. */
const paymentMethods = {
  cash: paymentMethodWords.cash,
  Bank: paymentMethodWords.bank,
  Easypaisa: paymentMethodWords.easypaisa,
  JazzCash: paymentMethodWords.jazzcash,
}

const sampleCustomer = bilingual('Sample customer', 'نمونے کا گاہک')

export const sales: SheetDefinition = {
  title: bilingual('Sales', 'فروخت'),
  columns: [
    requiredColumn(
      'imei1',
      'code',
      bilingual('IMEI', 'IMEI'),
      bilingual(
        'Of a phone that is in stock here; without an IMEI, its serial number. Each row is one bill.',
        'اس موبائل کا جو یہاں اسٹاک میں ہے؛ IMEI نہ ہو تو سیریل نمبر۔ ہر قطار کا ایک بل بنتا ہے۔',
      ),
    ),
    requiredColumn(
      'price',
      'number',
      bilingual('Sale price', 'قیمتِ فروخت'),
      bilingual(
        'In rupees, after any discount. No sales tax is added.',
        'روپوں میں، رعایت کے بعد۔ سیلز ٹیکس نہیں لگتا۔',
      ),
    ),
    optionalColumn(
      'paid',
      'number',
      bilingual('Paid', 'وصول رقم'),
      bilingual(
        'Empty means paid in full, 0 means nothing. The rest goes on the khata.',
        'خالی ہو تو پوری رقم وصول، 0 ہو تو کچھ نہیں۔ باقی کھاتے میں جاتا ہے۔',
      ),
    ),
    optionalColumn(
      'customer_name',
      'text',
      bilingual('Customer name', 'گاہک کا نام'),
      bilingual('Needed when his number is new to the shop.', 'نمبر دکان میں نیا ہو تو ضروری ہے۔'),
    ),
    optionalColumn(
      'customer_phone',
      'code',
      bilingual('Customer phone', 'گاہک کا موبائل نمبر'),
      bilingual(
        'Needed when something stays on khata. Without it the bill is a walk-in sale.',
        'کھاتے میں کچھ باقی رہے تو ضروری ہے۔ اس کے بغیر بل عام گاہک کا بنتا ہے۔',
      ),
    ),
    optionalColumn('date', 'day', bilingual('Date', 'تاریخ'), dateHelp),
    optionalColumn(
      'method',
      'text',
      bilingual('Paid by', 'ادائیگی کا طریقہ'),
      bilingual('Empty means cash.', 'خالی ہو تو نقد۔'),
    ),
    optionalColumn(
      'warranty_days',
      'number',
      bilingual('Warranty days', 'وارنٹی کے دن'),
      bilingual('Empty means none.', 'خالی ہو تو کوئی نہیں۔'),
    ),
    optionalColumn(
      'reason',
      'text',
      bilingual('Why without ID check', 'شناختی چیک کے بغیر کیوں'),
      bilingual(
        'Only for a used phone whose ID check is still open.',
        'صرف اس پرانے موبائل کے لیے جس کا شناختی کارڈ چیک باقی ہے۔',
      ),
    ),
  ],
  samples: [
    [
      '350000000000006',
      25_000,
      25_000,
      sampleCustomer,
      '03000000001',
      '2025-03-25',
      paymentMethods.cash,
      7,
      null,
    ],
    [
      '350000000000014',
      48_000,
      30_000,
      sampleCustomer,
      '03000000002',
      '2025-03-25',
      paymentMethods.Easypaisa,
      null,
      null,
    ],
    ['350000000000022', 132_000, 0, sampleCustomer, '03000000003', '2025-03-26', null, null, null],
  ],
  listChoices: async () => ({ method: toChoices(paymentMethods) }),

  async planSteps(context, rows) {
    const numbers = await mapInTimeSlices(rows, readImeiOrSerial)
    const allUnits = await listUnitsByNumbers(
      context,
      numbers.filter((number) => number !== null),
    )
    const units = allUnits.filter(({ status }) => status !== 'removed')
    // If two units have had the same number, use the later one.
    const unitByNumber = new Map(
      units.flatMap((unit) => numbersOf(unit).map((number) => [number, unit] as const)),
    )
    const soldUnitIds = await listSoldUnitIds(context)
    return mapInTimeSlices(rows, (row, index) => {
      const number = numbers[index]
      const unit = number ? unitByNumber.get(number) : undefined
      if (number && !unit)
        row.fail('imei1', 'no phone with this number is in stock.', 'اس نمبر کا کوئی موبائل اسٹاک میں نہیں۔')
      return planSale(context, row, unit, soldUnitIds)
    })
  },

  listExportRecords: (tx, shop) =>
    listInChunks(
      tx,
      sql`select id from sale where shop_id = ${shop} and voided_at is null order by day, no`,
      async (ids) => {
        const isOneOfSql = sql`= any(${ids}::uuid[])`
        const deals = await listUnitDeals(tx, shop, 'sale', sql`bill.id ${isOneOfSql}`)
        const lines = await listViaJson<ExportedLine>(
          tx,
          sql`
          select sale.id as sale_id, device_id, imei1, rupees(net_total_paisa) as price, party.name as customer_name,
            party.phone as customer_phone, sale.day as date, nullif(warranty_days, 0) as warranty_days, override_reason as reason,
            case account.kind when 'cash' then 'cash' when 'easypaisa' then 'Easypaisa' when 'jazzcash' then 'JazzCash'
              when 'bank' then 'Bank' else account.name end as method
          from sale_line line
          join sale on sale.shop_id = line.shop_id and sale.id = sale_id
          join device on device.shop_id = line.shop_id and device.id = device_id
          left join party on party.shop_id = sale.shop_id and party.id = sale.party_id
          left join cash_account account on account.shop_id = sale.shop_id and account.id = cash_account_id
          where line.shop_id = ${shop} and ${isUnreturnedLineSql} and sale.id ${isOneOfSql} order by sale.day, sale.no, position`,
        )
        const paidByLine = new Map(
          deals.map((deal) => [deal.bill.id + deal.device_id, toRupees(deal.paid_paisa)]),
        )
        return lines.map((line) => ({ ...line, paid: paidByLine.get(line.sale_id + line.device_id) ?? null }))
      },
    ),
}

/**
 * Lists the phones that earlier uploads have sold, so that their rows are refused. Otherwise, if a customer has returned his phone,
 * a corrected sheet that is uploaded with all its rows would sell the phone again. Bills that replaced the uploaded ones count,
 * too.
 */
async function listSoldUnitIds({ database, asker }: ImportContext) {
  const lines = await database.transaction((tx) =>
    tx.list<{ device_id: string }>(sql`
      select device_id from sale_line
      where shop_id = ${asker.shop} and not is_void and device_id in (
        select device_id
        from bulk_import_record record join sale_line line on line.shop_id = record.shop_id and sale_id = record_id
        where record.shop_id = ${asker.shop} and kind = 'sale'
      )`),
  )
  return new Set(lines.map(({ device_id }) => device_id))
}

type ExportedLine = Record<string, Cell> & { sale_id: string; device_id: string }

/**
 * Reads an IMEI or a serial number. A text with a letter is a serial number, unless it is an IMEI that Excel has shortened to
 * 3.57E+14.
 */
function readImeiOrSerial(row: Row) {
  const text = row.values.imei1 ?? ''
  return /[a-z]/i.test(text) && !text.includes('+') ? normalizeSerial(text) : row.readImei('imei1')
}

function planSale(
  { asker, options }: ImportContext,
  row: Row,
  unit: Unit | undefined,
  soldUnitIds: Set<string>,
): Step {
  const price = row.readMoney('price', 0.01)
  const paid = row.readMoney('paid') ?? price
  const customer = { name: row.readText('customer_name', 120), phone: row.readPhone('customer_phone') }
  const dayInSheet = row.readDay('date', asker.day) ?? asker.day
  const method = row.readChoice('method') ?? 'cash'
  const warranty_days = row.readCount('warranty_days', 0, 3650) ?? 0
  const override_reason = row.readText('reason', 500)
  if (!unit || price === null || paid === null) return { rows: [row], processRows: async () => {} }
  if (soldUnitIds.has(unit.id))
    row.fail(
      'imei1',
      'an earlier upload has sold this phone. Sold again? Enter it under "Sell".',
      'پہلے کی اپ لوڈ میں یہ موبائل بک چکا ہے۔ دوبارہ بکا ہے؟ تو اسے "بیچیں" میں درج کریں۔',
    )
  if (paid < price && !row.values.customer_phone)
    row.fail(
      'customer_phone',
      'needed, because something stays on khata.',
      'ضروری ہے، کیونکہ کھاتے میں کچھ باقی رہتا ہے۔',
    )
  const isLoss = toPaisa(price) < unit.cost_paisa
  if (isLoss && !options.allow_below_cost)
    row.fail(
      'price',
      "under the phone's cost. Correct it, or allow selling under cost.",
      'موبائل کی لاگت سے کم ہے۔ درست کریں، یا لاگت سے کم پر بیچنے کی اجازت دیں۔',
    )

  return singleRowStep(row, async (chunk) => {
    const { tx, asker, createdCounts, seenInSheet, createdRecords } = chunk
    if (seenInSheet.has(unit.id))
      throw new Refusal('not_sellable', describeUnitState({ ...unit, status: 'sold' }))
    const { name, phone } = customer
    const party = phone ? await findOrAddPerson(chunk, [row], 'customer', { name, phone }) : null
    if (!row.isValid) return
    const day = findBookingDay(dayInSheet, unit)
    const sale = SaleRequest.parse({
      party_id: party?.id,
      devices: [{ device_id: unit.id, price, warranty_days }],
      paid,
      payment: method === 'cash' ? null : { method: 'online', bank: method },
      override_reason,
      below_cost_ok: options.allow_below_cost,
    })
    const { id } = await bookSale(tx, { ...asker, day, at: timestampOn(asker, day) }, sale)
    createdRecords.add({ kind: 'sale', id })
    seenInSheet.set(unit.id, row.rowNumber)
    createdCounts.invoices++

    if (isLoss) row.note('Sold under its cost: a loss.', 'لاگت سے کم پر بکا: نقصان۔')
    if (customer.name && !party)
      row.note(
        'Without a phone number this is a walk-in sale.',
        'موبائل نمبر کے بغیر یہ بل عام گاہک کا بنے گا۔',
      )
    if (party && !row.values.paid)
      row.note(
        '"Paid" is empty, so it counts as paid in full.',
        '"وصول رقم" خالی ہے، اس لیے پوری رقم وصول گنی جائے گی۔',
      )
    if (day !== dayInSheet) {
      const date = formatDay(day)
      row.note(
        `It counts on ${date}: the phone came into stock later.`,
        `یہ ${date} میں گنی جائے گی: موبائل بعد میں اسٹاک میں آیا۔`,
      )
    }
    if (paid && !(await isDayOpen(tx, asker.shop, day)))
      row.note(
        'This day is closed, or before the shop began here: its money comes in today.',
        'یہ دن بند ہو چکا ہے یا دکان کے یہاں شروع ہونے سے پہلے کا ہے: اس کی رقم آج میں گنی جائے گی۔',
      )
  })
}

/** Returns the day on which the sale is booked. That can't be before the day on which the unit came in. */
function findBookingDay(dayInSheet: Day, unit: Unit): Day {
  const arrivalDay = shopDay(new Date(unit.came_in_at))
  return dayInSheet < arrivalDay ? arrivalDay : dayInSheet
}
