/*
 * Defines how a sheet of phones, laptops, tablets and watches is offered, imported and exported.
 * On import, each row becomes a line of checked values, the whole sheet is tested for duplicates,
 * and the valid lines are grouped by supplier phone number and cut into steps. Each step later
 * resolves its catalogue names and then books its lines together, either as one unpaid purchase
 * bill or, without a supplier number, as opening stock. Errors and notes are collected on the
 * shared `Row` objects, and `row.isValid` decides which lines go on to the next stage, so the
 * order of these stages matters.
 */
import { OpeningStockRequest } from '../../../contract/stock/devices.ts'
import {
  blocksNumberReuse,
  type DeviceCategory,
  isSerial,
  normalizeSerial,
} from '../../../contract/stock/values.ts'
import { PurchaseRequest } from '../../../contract/trade/purchases.ts'
import { listBrands, listColours, listStorages } from '../../catalogue/catalogue.ts'
import { listViaJson, sql } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { listInChunks, splitIntoChunks } from '../../core/pagination.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { mapInTimeSlices } from '../../core/time-slices.ts'
import { numbersOf } from '../../stock/moves.ts'
import { bookOpeningStock } from '../../stock/opening-stock.ts'
import { isNotRemovedSql, isOwnedByShopSql } from '../../stock/unit-sql.ts'
import { categoryWords, conditionWords, ptaWords } from '../../stock/unit-words.ts'
import { describeUnitState } from '../../stock/units.ts'
import { bookPurchase } from '../../trade/purchases/book.ts'
import type { Chunk, Step } from '../chunks.ts'
import {
  bilingual,
  listHelp,
  notesColumn,
  optionalColumn,
  optionalHelp,
  requiredColumn,
  sampleRowText,
  toChoice,
  toChoices,
} from '../columns.ts'
import type { Row } from '../row.ts'
import type { ImportContext, SheetDefinition } from '../sheet.ts'
import { resolveCatalogueNames } from './catalogue-names.ts'
import { findOrAddPerson } from './people.ts'
import { listUnitsByNumbers } from './units.ts'

/**
 * The samples use the same words as the lists of choices, so a sample row reads like a row that a
 * user fills in from the lists.
 */
const { used, box_pack } = conditionWords
const { pta_approved, non_pta } = ptaWords

/**
 * The cells of a sample are matched to `columns` by position, both here and when an uploaded
 * sample is recognised. A column added in the middle therefore needs a cell at the same place in
 * each sample. The keys are also used by `readUnitLine` and as column names in the export query,
 * so rename them in all three.
 */
export const stock: SheetDefinition = {
  title: bilingual('Phones', 'موبائل'),
  columns: [
    requiredColumn(
      'imei1',
      'code',
      bilingual('IMEI', 'IMEI'),
      bilingual(
        '15 digits. For a laptop, or a tablet or watch without a SIM: its serial number.',
        '15 ہندسے۔ لیپ ٹاپ، یا بغیر سم کے ٹیبلٹ اور گھڑی کا سیریل نمبر۔',
      ),
    ),
    requiredColumn(
      'brand',
      'text',
      bilingual('Brand', 'برانڈ'),
      bilingual('From the list, or a new one.', 'فہرست میں سے، یا نیا۔'),
    ),
    requiredColumn(
      'model',
      'text',
      bilingual('Model', 'ماڈل'),
      bilingual(
        'Without brand and storage: Galaxy A15, iPhone 13.',
        'برانڈ اور اسٹوریج کے بغیر: Galaxy A15، iPhone 13',
      ),
    ),
    requiredColumn('condition', 'text', bilingual('Condition', 'حالت'), listHelp),
    optionalColumn(
      'pta',
      'text',
      bilingual('PTA', 'پی ٹی اے'),
      bilingual('From the list. Empty means unknown.', 'فہرست میں سے۔ خالی ہو تو معلوم نہیں۔'),
    ),
    requiredColumn(
      'cost',
      'number',
      bilingual('Cost', 'لاگت'),
      bilingual('What you paid for it, in rupees.', 'آپ نے کتنے میں خریدا، روپوں میں۔'),
    ),
    optionalColumn('asking', 'number', bilingual('Asking price', 'مانگی قیمت'), optionalHelp),
    optionalColumn(
      'supplier_name',
      'text',
      bilingual('Supplier name', 'سپلائر کا نام'),
      bilingual('Needed when his number is new to the shop.', 'نمبر دکان میں نیا ہو تو ضروری ہے۔'),
    ),
    optionalColumn(
      'supplier_phone',
      'code',
      bilingual('Supplier phone', 'سپلائر کا موبائل نمبر'),
      bilingual(
        "Empty: your own old stock, and no money moves. Otherwise each supplier's rows become an unpaid purchase bill on his khata, of at most 100 phones.",
        'خالی ہو تو آپ کا اپنا پرانا اسٹاک، اور رقم پر اثر نہیں پڑتا۔ ورنہ ہر سپلائر کی قطاروں کا ادھار بل اس کے کھاتے میں بنتا ہے، ایک بل میں زیادہ سے زیادہ 100 موبائل۔',
      ),
    ),
    optionalColumn(
      'storage',
      'text',
      bilingual('Storage', 'اسٹوریج'),
      bilingual('From the list, or such as 128GB.', 'فہرست میں سے، یا جیسے 128GB'),
    ),
    optionalColumn(
      'colour',
      'text',
      bilingual('Colour', 'رنگ'),
      bilingual('From the list, or a new one.', 'فہرست میں سے، یا نیا۔'),
    ),
    optionalColumn('imei2', 'code', bilingual('IMEI 2', 'IMEI 2'), optionalHelp),
    optionalColumn(
      'battery',
      'number',
      bilingual('Battery health', 'بیٹری ہیلتھ'),
      bilingual('1 to 100.', '1 سے 100 تک۔'),
    ),
    optionalColumn(
      'category',
      'text',
      bilingual('Kind', 'قسم'),
      bilingual('Empty means a phone.', 'خالی ہو تو موبائل۔'),
    ),
    optionalColumn('location', 'text', bilingual('Shelf', 'جگہ'), optionalHelp),
    notesColumn,
  ],
  // biome-ignore format: a table
  samples: [
    ['350000000000006', 'Xiaomi', 'Redmi 12', used, pta_approved, 22_000, 25_000, null, null, '128GB', null, null, null, null, null, sampleRowText],
    ['350000000000014', 'Samsung', 'Galaxy A15', box_pack, pta_approved, 44_000, 48_000, 'Madina Traders', '03000000002', '128GB', null, null, null, null, null, sampleRowText],
    ['350000000000022', 'Apple', 'iPhone 13', used, non_pta, 120_000, 132_000, null, null, '256GB', null, null, 87, null, null, sampleRowText],
  ],
  async listChoices(tx, shop) {
    const { cpid_label } = (await readShopSettings(tx, shop)).device_prefs
    // Use names instead of ids as values, because the user may also type a name that isn't on the list yet.
    const toNameChoices = (rows: { name: string; name_ur?: string | null }[]) =>
      rows.map((row) => toChoice({ ...row, id: row.name }))
    // The shop's own label comes after the fixed words, so it wins if they have the same key.
    // Spreading a null or empty label adds nothing, and the list then has just the fixed words.
    return {
      brand: toNameChoices(await listBrands(tx, shop)),
      condition: toChoices(conditionWords),
      pta: toChoices({ ...ptaWords, ...(cpid_label && { cpid: bilingual(cpid_label, cpid_label) }) }),
      storage: toNameChoices(await listStorages(tx, shop)),
      colour: toNameChoices(await listColours(tx, shop)),
      category: toChoices(categoryWords),
    }
  },

  /** Plans to book many phones together: to book two thousand one by one would take a minute. */
  async planSteps(context, rows) {
    const lines = await mapInTimeSlices(rows, readUnitLine)
    // Needs the lines of the whole sheet, because the two rows of a duplicate may belong to
    // different suppliers and so to different steps. It must run before the filter below, which
    // drops the rows it fails.
    await failDuplicateUnits(context, lines)
    // With 250 valid phones from one supplier this gives three steps of 100, 100 and 50 lines, and
    // so up to three bills. Old stock is cut at the same limit, although it gets no bill.
    return groupBySupplier(lines.filter(({ row }) => row.isValid)).flatMap((group) =>
      splitIntoChunks(group, maxUnitsPerBill).map(
        (billLines): Step => ({
          rows: billLines.map(({ row }) => row),
          processRows: (chunk) => bookUnits(context, chunk, billLines),
        }),
      ),
    )
  },

  // Lists the ids first, then reads the details for one chunk of ids at a time. Both queries need
  // the same order: the first decides which phones share a chunk, the second their order within
  // it. The left joins keep phones that have no storage, colour or supplier.
  listExportRecords: (tx, shop) =>
    listInChunks(
      tx,
      sql`
    select device.id from device join brand on brand.id = brand_id join model on model.id = model_id
    where device.shop_id = ${shop} and ${isOwnedByShopSql} order by ${orderSql}`,
      (ids) =>
        listViaJson(
          tx,
          sql`
    select imei1, brand.name as brand, model.name as model, condition, pta_status as pta, rupees(cost_paisa) as cost,
      rupees(asking_paisa) as asking, party.name as supplier_name, party.phone as supplier_phone, storage.name as storage,
      colour.name as colour, imei2, battery_health as battery, device.category, location, device.notes
    from device
    join brand on brand.id = device.brand_id
    join model on model.id = model_id
    left join storage on storage.id = storage_id
    left join colour on colour.id = colour_id
    left join party on party.shop_id = device.shop_id and party.id = source_party_id
    where device.shop_id = ${shop} and device.id = any(${ids}::uuid[]) order by ${orderSql}`,
        ),
    ),
}

/**
 * Ends with the id so that phones with equal names and no IMEI still have a fixed order. A query
 * that uses it must have `brand`, `model` and `device` under these names.
 */
const orderSql = sql`brand.name, model.name, imei1, device.id`

/**
 * The help text of `supplier_phone` states this limit in both languages, so change them together.
 */
const maxUnitsPerBill = 100

type Line = ReturnType<typeof readUnitLine>

/**
 * Books the lines of one step. They all have the same supplier number, or all have none, because
 * `groupBySupplier` made the group.
 */
async function bookUnits(context: ImportContext, chunk: Chunk, supplierLines: Line[]) {
  await resolveCatalogueNames(chunk, supplierLines)
  // Filters again, although `planSteps` passed only valid lines: rows may have failed since, for
  // example over a catalogue name. The rows given to `save` and the lines that are booked must
  // come from this same list.
  const validLines = supplierLines.filter(({ row }) => row.isValid)
  await chunk.save(
    validLines.map(({ row }) => row),
    () => {
      // The first line can speak for all of them, since the number is the key of the group.
      const { phone: supplierPhoneNumber } = validLines[0]!.supplier
      return supplierPhoneNumber
        ? bookSupplierBill(context, chunk, validLines, supplierPhoneNumber)
        : bookOldStock(chunk, validLines)
    },
  )
}

/**
 * Turns a row into the values that the booking functions need, and reports what is wrong with them
 * on the row. It returns a line even for a failed row, so that the duplicate check can still look
 * at its numbers.
 */
function readUnitLine(row: Row) {
  const category = (row.readChoice('category') ?? 'phone') as DeviceCategory
  // Decides whether the first column holds an IMEI or a serial number. A phone always has an IMEI
  // and a laptop never. For the other kinds the typed text decides: 14 or more digits, spaces or
  // hyphens, such as 350000000000006, count as an IMEI, while DMPX1234 has letters and is read as
  // a serial number.
  const hasImei =
    category === 'phone' || (category !== 'laptop' && /^[\d\s-]{14,}$/.test(row.values.imei1 ?? ''))
  const imei1 = hasImei ? row.readImei('imei1') : null
  const imei2 = category === 'phone' ? row.readImei('imei2') : null
  // Removes spaces and capitalises before the check, so "dmpx 1234" becomes DMPX1234.
  const serial = hasImei ? null : (row.readText('imei1')?.replace(/\s/g, '').toUpperCase() ?? null)
  if (serial && !isSerial(serial))
    row.fail(
      'imei1',
      'a serial number has 4 to 24 letters and digits.',
      'سیریل نمبر میں 4 سے 24 حروف اور ہندسے ہوتے ہیں۔',
    )
  // The first test is needed because both numbers are null for a device with a serial number, and
  // two nulls are equal.
  if (imei2 && imei2 === imei1) row.fail('imei2', 'the same as the first IMEI.', 'پہلے IMEI جیسا ہی ہے۔')
  const line = {
    row,
    names: {
      brand: row.readChoice('brand', { allowOther: true }),
      model: row.readText('model', 80),
      storage: row.readChoice('storage', { allowOther: true }),
      colour: row.readChoice('colour', { allowOther: true }),
    },
    device: {
      category,
      cellular: hasImei,
      imei1,
      imei2,
      serial,
      condition: row.readChoice('condition'),
      pta_status: row.readChoice('pta') ?? 'unknown',
      battery_health: row.readPercent('battery'),
      location: row.readText('location', 60),
      notes: row.readText('notes'),
    },
    cost: row.readMoney('cost'),
    asking_price: row.readMoney('asking'),
    supplier: { name: row.readText('supplier_name', 120), phone: row.readPhone('supplier_phone') },
  }
  // The number alone decides how a line is booked. A line with only a name would land in old stock
  // and the name would be lost. This looks at the raw cell, so a number that was typed but
  // couldn't be read isn't reported as missing.
  if (line.supplier.name && !row.values.supplier_phone)
    row.fail(
      'supplier_phone',
      'needed with a supplier. Old stock? Leave the supplier empty.',
      'سپلائر کے ساتھ ضروری ہے۔ پرانا اسٹاک ہے؟ تو سپلائر خالی چھوڑیں۔',
    )
  if (line.cost === 0)
    row.note(
      'Without a cost, all of the price will count as profit.',
      'لاگت کے بغیر پوری قیمت منافع گنی جائے گی۔',
    )
  // An asking price of 20,000 with a cost of 22,000 gets the note. An empty cost counts as 0 here,
  // so it never causes one.
  if (line.asking_price && line.asking_price < (line.cost ?? 0))
    row.note('The asking price is under the cost.', 'مانگی قیمت لاگت سے کم ہے۔')
  return line
}

/**
 * Adds an error to each row whose phone the shop has or had, or that is twice in the sheet. A corrected sheet still has the phones
 * that were sold since it was first imported. Reports only the first number of a row that is a duplicate: two IMEIs of one phone
 * would give two equal errors.
 */
async function failDuplicateUnits(context: ImportContext, lines: Line[]) {
  // Puts the first IMEI first, which makes it the number that is reported if both are duplicates.
  // Serial numbers are normalised for the comparison only; the line keeps its own form.
  const listImeisAndSerial = ({ device: { imei1, imei2, serial } }: Line) =>
    [imei1, imei2, serial && normalizeSerial(serial)].filter((number) => number !== null)
  const units = await listUnitsByNumbers(context, lines.flatMap(listImeisAndSerial))
  // A map keeps the last entry of a repeated key, so the order of `units` matters: the latest unit
  // comes last and its state is reported. Removed units are left out, so a phone that was deleted
  // can be imported again.
  const existingUnitByNumber = new Map(
    units
      .filter(({ status }) => status !== 'removed')
      .flatMap((unit) => numbersOf(unit).map((number) => [number, unit] as const)),
  )
  const correctedImeis = await listCorrectedImeis(context)
  const firstRowByPhone = new Map<string, Row>()
  for (const line of lines) {
    const { row } = line
    for (const number of listImeisAndSerial(line)) {
      const unit = existingUnitByNumber.get(number)
      const correctedImei = correctedImeis.get(number)
      // For a number not seen before, this is the row itself. If rows 4 and 9 have the same IMEI,
      // row 4 is stored and passes, and row 9 finds row 4 and fails with its number.
      const firstRow = firstRowByPhone.get(number) ?? row
      firstRowByPhone.set(number, firstRow)
      // The order of these cases decides which message a row gets: a phone of the shop comes
      // before a corrected IMEI, and that before a repeat within the sheet. Only a number without
      // a finding goes on to the next one.
      if (unit) {
        row.failWith(new Refusal('duplicate_imei', { number, ...describeUnitState(unit) }))
        if (!blocksNumberReuse(unit.status))
          row.note(
            'Is it back? Enter it under "Add stock".',
            'واپس آ گیا ہے؟ تو اسے "اسٹاک ڈالیں" میں درج کریں۔',
          )
      } else if (correctedImei)
        row.fail(
          'imei1',
          `${number} was corrected here to ${correctedImei}. Another phone? Enter it under "Add stock".`,
          `${number} کو یہاں درست کر کے ${correctedImei} کیا گیا ہے۔ کوئی اور موبائل ہے؟ تو اسے "اسٹاک ڈالیں" میں درج کریں۔`,
        )
      else if (firstRow !== row)
        row.fail(
          'imei1',
          `the same phone is in row ${firstRow.rowNumber}.`,
          `یہی موبائل قطار ${firstRow.rowNumber} میں ہے۔`,
        )
      else continue
      break
    }
  }
}

/** Maps each IMEI that was wrong to the phone's present one. A sheet that is uploaded again may still contain the wrong IMEI. */
async function listCorrectedImeis({ database, asker }: ImportContext): Promise<Map<string, string>> {
  // Takes the present IMEI from the device, not from the event. After corrections from A to B and
  // from B to C, both A and B therefore lead to C.
  const corrections = await database.snapshot((tx) =>
    tx.list<{ wrong_imei: string; imei1: string }>(sql`
      select data ->> 'from' as wrong_imei, imei1
      from device_event event join device on device.shop_id = event.shop_id and device.id = device_id
      where event.shop_id = ${asker.shop} and type = 'corrected' and data ->> 'field' = 'imei1' and ${isNotRemovedSql}`),
  )
  return new Map(corrections.map(({ wrong_imei, imei1 }) => [wrong_imei, imei1]))
}

function groupBySupplier(lines: Line[]): Line[][] {
  const groups = new Map<string | null, Line[]>()
  // `push` returns the new length, which is at least 1, so the condition is true only if the
  // number has no group yet. Lines without a number share the group under null.
  for (const line of lines)
    if (!groups.get(line.supplier.phone)?.push(line)) groups.set(line.supplier.phone, [line])
  return [...groups.values()]
}

async function bookOldStock({ tx, asker, createdCounts, createdRecords }: Chunk, lines: Line[]) {
  const units = lines.map(({ device, cost, asking_price }) =>
    OpeningStockRequest.parse({ ...device, cost_price: cost, asking_price }),
  )
  const devices = await bookOpeningStock(tx, asker, units)
  // Records each phone by itself, so that undoing the import can delete one and keep another that
  // can't be removed.
  for (const { id } of devices) createdRecords.add({ kind: 'device', id })
  createdCounts.devices += devices.length
}

async function bookSupplierBill(
  { formatMoney }: ImportContext,
  chunk: Chunk,
  lines: Line[],
  supplierPhoneNumber: string,
) {
  const rows = lines.map(({ row }) => row)
  // One row with the name is enough for the whole bill. If several rows have different names, the
  // first one counts.
  const name = lines.find(({ supplier }) => supplier.name)?.supplier.name ?? null
  const party = await findOrAddPerson(chunk, rows, 'supplier', { name, phone: supplierPhoneNumber })
  // Without a person there is no khata for the bill, so nothing is booked or counted.
  if (!party) return
  // Takes the lines whole as its devices, unlike opening stock, which needs the cost under another
  // name. With nothing paid, the full total stays due.
  const { id, total_paisa } = await bookPurchase(
    chunk.tx,
    chunk.asker,
    PurchaseRequest.parse({ kind: 'supplier', party_id: party.id, devices: lines, paid: 0 }),
  )
  // Records the bill and not its phones: undoing the import voids the purchase as a whole.
  chunk.createdRecords.add({ kind: 'purchase', id })
  // The total belongs to the bill, so only its first row carries the amount and the note. On each
  // row, the same debt would be shown once for each phone.
  const [{ row }] = lines as [Line]
  row.unpaid_paisa = total_paisa
  if (total_paisa)
    row.note(
      `Unpaid bill of ${formatMoney(total_paisa)} on the khata of ${party.name}. Old stock? Leave the supplier empty.`,
      `${party.name} کے کھاتے میں ${formatMoney(total_paisa)} کا ادھار بل بنے گا۔ پرانا اسٹاک ہے؟ تو سپلائر خالی چھوڑیں۔`,
    )
  chunk.createdCounts.purchases++
  chunk.createdCounts.devices += lines.length
  // This note concerns the single phone, so each row that isn't sealed gets its own. Old stock
  // doesn't pass through here and gets none.
  for (const { row, device } of lines)
    if (device.condition !== 'box_pack')
      row.note(
        'Bought and not sealed: its ID check will be pending.',
        'خریدا ہوا اور سیل بند نہیں: اس کا شناختی کارڈ چیک باقی رہے گا۔',
      )
}
