/*
 * Tests bulk import, preview, export and templates through the shop's HTTP routes, from the
 * uploaded bytes to the ledger. Most tests start a shop of their own, build a file as CSV or as a
 * workbook, preview it, import it, and then compare the row results, the ledger and the lists that
 * the shop returns. `checkBooks` follows where money or stock was booked. Some tests change the
 * surroundings: a faked clock splits the work into chunks, and a trigger or a constraint in the
 * database makes a single row fail.
 */
import { randomUUID } from 'node:crypto'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import readSheets from 'read-excel-file/node'
import { expect, onTestFinished, test, vi } from 'vitest'
import writeExcelFile from 'write-excel-file/node'
import { BulkKind } from '../../contract/bulk.ts'
import { addDays, shopDay } from '../../contract/days.ts'
import { sql } from '../core/database/database.ts'
import { checkBooks } from '../testing/books.ts'
import { download } from '../testing/downloads.ts'
import { addParty, enterPhone, newImei, readLedger, sell, unitLine } from '../testing/goods.ts'
import { csv, rowResults, uploadSheet } from '../testing/sheets.ts'
import { startShop, type TestShop, testApp } from '../testing/shop.ts'

const today = () => shopDay(new Date())
/**
 * Lines may have fewer cells than the headings. Called without lines, it gives a file with only
 * headings, which a test below needs.
 */
const phones = (...lines: string[]) =>
  csv('imei1,brand,model,condition,cost,supplier_name,supplier_phone', ...lines)

/**
 * `toEqual` compares the lengths too, so a list of patterns also fixes the number of rows in the
 * result.
 */
const matchEach = (...patterns: RegExp[]) => patterns.map((pattern) => expect.stringMatching(pattern))

test('imported phones become old stock or one bill per supplier, and a retry with the same key adds nothing', async () => {
  const shop = await startShop()
  const stockedPhone = await enterPhone(shop.owner)
  const repeatedImei = newImei()
  // The rows depend on each other: the third has the second's supplier phone and the same model in
  // another spelling, and the fifth repeats the IMEI of the first. The blank line has a result
  // too, so the list below has seven patterns.
  const file = phones(
    `${repeatedImei},samsung,Samsung Galaxy A15,Box pack,"Rs. 40,000"`,
    `${newImei()},Zorbo,Z1,used,10000,Madina,3001234567`,
    `${newImei()},Zorbo,z 1,box_pack,12000,,03001234567`,
    '',
    `${repeatedImei},Samsung,Galaxy A15,used,1`,
    `${stockedPhone.imei1},Samsung,Galaxy A15,used,1`,
    '3.56938E+14,Unheard,X,shiny,',
  )
  // Taken after one phone is already in stock, so that a preview or a refused import can be
  // compared with a ledger that isn't empty.
  const before = await readLedger(shop.id)
  const check = (await uploadSheet(shop, 'preview/stock', file)).body
  expect(rowResults(check)).toEqual(
    matchEach(
      /^ok$/,
      /^warn.*Zorbo, Z1.*Madina is new.*ID check/,
      /^ok$/,
      /^skip/,
      /^error.*in row 2/,
      /^error.*in stock/,
      /^error.*cut this number.*shiny.*Cost: fill/,
    ),
  )
  expect(check).toMatchObject({ can_import: false, already_imported_at: null })
  // With `create_catalogue: false` an unknown brand is an error and no longer a warning. Index 1
  // is the first Zorbo row, and `lang=ur` changes the language of its message.
  expect(
    rowResults((await uploadSheet(shop, 'preview/stock?lang=ur', file, { create_catalogue: false })).body)[1],
  ).toMatch(/^error.*"Zorbo" آپ کی فہرست میں نہیں/)

  // One key serves the refused import, the successful one and its retry, so this also shows that a
  // refusal doesn't use up the key.
  const key = randomUUID()
  expect((await uploadSheet(shop, 'import/stock', file, {}, key)).body.error).toMatchObject({
    code: 'bulk_has_errors',
    details: check,
  })
  // Neither the previews nor the refused import may book anything, not even the new supplier.
  expect(await readLedger(shop.id)).toEqual(before)
  expect((await shop.owner.get('/parties')).body).toEqual([])

  const done = await uploadSheet(shop, 'import/stock', file, { skip_errors: true }, key)
  // Both Zorbo phones have the supplier phone 03001234567, so they share one party and one bill.
  // "Z1" and "z 1" count as one model.
  expect(done.body.created).toMatchObject({ devices: 3, purchases: 1, parties: 1, brands: 1, models: 1 })
  expect((await uploadSheet(shop, 'import/stock', file, { skip_errors: true }, key)).body).toEqual(done.body)
  // The phone entered first cost 40,000, and the sheet adds 40,000 + 10,000 + 12,000, which makes
  // 102,000. The two phones without a supplier are equity, 80,000. The shop owes Madina the other
  // 22,000.
  expect(await readLedger(shop.id)).toEqual({ inventory: 102_000, equity: -80_000, people: -22_000 })
  expect((await shop.owner.get('/parties')).body).toMatchObject([{ phone: '03001234567', balance: -22_000 }])
  const history = (await shop.owner.get('/bulk/imports')).body
  expect(history).toMatchObject([{ kind: 'stock', by: 'Bilal', rows_ok: 3 }])
  // A preview recognises a file that was imported before and gives the time of that import.
  expect((await uploadSheet(shop, 'preview/stock', file)).body.already_imported_at).toBe(history[0].at)
  await checkBooks(shop.id)
})

test('an imported sale changes stock, khata and money accounts like the same sale at the counter', async () => {
  const [bySheet, atCounter] = [await startShop(), await startShop()]
  const imeis = []
  for (let n = 0; n < 4; n++) imeis.push((await enterPhone(bySheet.owner)).imei1)
  // The first sale is dated before its phone came into stock, the second is below cost, and the
  // third leaves a debt without saying whose. The others sell a phone twice, take 1 more than the
  // price, and name an unknown IMEI.
  const file = csv(
    'IMEI,Sale price,Paid,Customer name,Customer phone,Paid by,Date',
    `${imeis[0]},45000,20000,Ali,+92 300 1234567,JazzCash,${addDays(today(), -3)}`,
    `${imeis[1]},39000,,,,,${today()}`,
    `${imeis[2]},45000,100`,
    `${imeis[0]},45000,0,Second buyer,03007654321,,${today()}`,
    `${imeis[3]},45000,45001,,,,${today()}`,
    `${newImei()},45000`,
  )
  expect(rowResults((await uploadSheet(bySheet, 'preview/sales', file)).body)).toEqual(
    matchEach(
      /^warn.*came into stock later/,
      /^error.*under the phone's cost/,
      /^error.*Customer phone/,
      /^error.*already sold/,
      /^error.*45,000/,
      /^error.*no phone/,
    ),
  )
  // `allow_below_cost` makes the second row valid, so two sales are booked and the other four rows
  // are skipped.
  const done = await uploadSheet(bySheet, 'import/sales', file, { skip_errors: true, allow_below_cost: true })
  expect(done.body.created).toMatchObject({ invoices: 2, parties: 1 })

  const { owner } = atCounter
  const units = []
  // The other shop gets four phones as well, so that the stock left after the sales can be equal.
  for (let n = 0; n < 4; n++) units.push(await enterPhone(owner))
  const ali = await addParty(owner, 'Ali', { phone: '03001234567' })
  await sell(owner, {
    party_id: ali.id,
    devices: [unitLine(units[0]!, 45_000)],
    paid: 20_000,
    payment: { method: 'online', bank: 'JazzCash' },
  })
  // The sheet leaves Paid empty in this row, which means paid in full. At the counter the 39,000
  // must be given.
  await sell(owner, { devices: [unitLine(units[1]!, 39_000)], paid: 39_000, below_cost_ok: true })

  // Compares names, bill numbers and amounts, but no ids, because those differ between two shops.
  // The bills are sorted so that the order of the list doesn't matter.
  const state = async ({ id, owner }: TestShop) => {
    await checkBooks(id)
    const balances = async (path: string) =>
      (await owner.get(path)).body.map(({ name, balance }: Record<string, unknown>) => [name, balance])
    const bills = (await owner.get('/sales')).body.map(
      ({ no, total, balance_due }: Record<string, unknown>) => [no, total, balance_due],
    )
    return [
      await readLedger(id),
      await balances('/parties'),
      await balances('/ledger/accounts'),
      bills.sort(),
      (await owner.get('/devices/stock-status')).body,
    ]
  }
  expect(await state(bySheet)).toEqual(await state(atCounter))
  // The row asked for a day three days ago, but the phone came into stock today, so the sale is
  // booked today.
  expect(String(await download(bySheet, '/bulk/export/sales?format=csv'))).toContain(
    `${imeis[0]},45000,20000,Ali,03001234567,${today()},JazzCash`,
  )
})

// In each case the first two rows are valid and `errors` describes the rest. The ledger follows
// from the valid rows: people 125,000 − 500 = 124,500, items 36 × 150 = 5400, expenses 149.50 +
// 15,000 = 15,149.50, stock 100 + 200 = 300. The cells also vary in how they are written: Urdu
// digits, a decimal comma, "1,25,000", and semicolons between columns.
test.each([
  {
    kind: 'people',
    lines: [
      'name,phone,type,opening,direction',
      '=Asif,3001234567,Customer,"1,25,000",Owes me',
      'مدینہ,+971501234567,سپلائر,۵۰۰,I owe',
      'Twin,03001234567,Customer',
      'Who,,Customer,10',
    ],
    ledger: { people: 124_500, equity: -124_500 },
    errors: [/Asif/, /Who owes: fill/],
  },
  {
    kind: 'items',
    lines: [
      'name,category,qty,cost,price',
      'Cable,Cable,36,150,350',
      'Ring,Ring light,,,900',
      'cable,cable,1,1,1',
      'Glass,glass,2.5,1,1',
    ],
    ledger: { inventory: 5400, equity: -5400 },
    errors: [/already/, /whole number/],
  },
  {
    kind: 'expenses',
    lines: [
      'date;category;amount;account',
      ';tea and food;149,50;',
      '1/3/2021;Shop rent;15000;Bank',
      '31-02-2024;Sweets;25.000',
      `${addDays(today(), 2)};Other;1`,
    ],
    ledger: { 'expense:rent': 15_000, 'expense:tea': 149.5, cash: -15_149.5 },
    errors: [/Date.*Sweets.*Amount/, /not come yet/],
  },
  {
    kind: 'stock',
    lines: [
      'imei1,brand,model,condition,cost,storage,category',
      '356938035643809,Apple,iPhone 13,used,100,128,',
      'c02-xyz,Apple,Air 99,open box,200,3 tb,Laptop',
      '123,Apple,X,used,1',
      '350000000000030,Apple,X,used,1,big',
    ],
    ledger: { inventory: 300, equity: -300 },
    errors: [/15 digits/, /128GB/],
  },
])(
  'an import of $kind is booked, and importing its export into another shop gives the same ledger',
  async ({ kind, lines, ledger, errors }) => {
    const shop = await startShop()
    // The slice drops the two valid rows, so that the patterns start at the third.
    expect(rowResults((await uploadSheet(shop, `preview/${kind}`, csv(...lines))).body).slice(2)).toEqual(
      matchEach(...errors),
    )
    await uploadSheet(shop, `import/${kind}`, csv(...lines), { skip_errors: true })
    expect(await readLedger(shop.id)).toEqual(ledger)
    await checkBooks(shop.id)

    const plain = String(await download(shop, `/bulk/export/${kind}?format=csv`))
    // A cell that starts with = or + would run as a formula in a spreadsheet. "=Asif" and
    // "+971501234567" would match here if the export didn't put an apostrophe before them.
    expect(plain).not.toMatch(/(^|,)"?[=+]/m)
    // "1/3/2021" is read with the day first, so it's the 1st of March.
    if (kind === 'expenses') expect(plain).toContain('2021-03-01,Shop rent,15000,,Bank')
    for (const query of ['format=xlsx&lang=ur', 'format=csv']) {
      const other = await startShop()
      // Sent without `skip_errors`, so a single row of the export that the import can't read would
      // make this fail.
      expect(
        (await uploadSheet(other, `import/${kind}`, await download(shop, `/bulk/export/${kind}?${query}`)))
          .status,
      ).toBe(200)
      expect(await readLedger(other.id)).toEqual(ledger)
      // The second export must equal the first to the letter. This finds lost details that the
      // ledger doesn't show, such as a name or a phone number.
      expect(String(await download(other, `/bulk/export/${kind}?format=csv`))).toBe(plain)
    }
  },
)

// Takes the kinds from the contract, so a kind added there is tested here without a change.
test.each(BulkKind.options)(
  'the %s template has drop-downs and the tabs Help and Lists, and its sample rows are skipped',
  async (kind) => {
    const shop = await startShop()
    for (const lang of ['en', 'ur']) {
      const template = await download(shop, `/bulk/template/${kind}?lang=${lang}`)
      // The first tab's name isn't checked; only the two tabs after it have the same names in both
      // languages.
      expect((await readSheets(template)).map(({ sheet }) => sheet).slice(1)).toEqual(['Help', 'Lists'])
      expect(strFromU8(unzipSync(template)['xl/worksheets/sheet1.xml']!)).toContain('<formula1>Lists!$A$2:')
      // The three skipped rows are the samples. The blank rows made ready below them must not be
      // counted, and the tabs Help and Lists must not get the file refused.
      expect((await uploadSheet(shop, `preview/${kind}`, template)).body.counts).toEqual({
        ok: 0,
        warn: 0,
        error: 0,
        skip: 3,
      })
    }
  },
)

const people = 'Name\tType\tPhone\nعلی\tCustomer\t923001234567'
/**
 * The byte order mark becomes the bytes FF FE, by which `decode` in `read.mjs` recognises UTF-16.
 */
const utf16 = Buffer.from(`\uFEFF${people}`, 'utf16le')
// The name in the second case has as many commas as the headings have semicolons, so the separator
// must be found from the headings alone. Both phone numbers must end up in the same form,
// 03001234567.
test.each([
  { file: 'UTF-16 encoding and tab separators', bytes: utf16, name: 'علی' },
  {
    file: 'semicolons as separators',
    bytes: csv('name;type;phone', 'Ali, Bilal, and sons;Customer;300-1234567'),
    name: 'Ali, Bilal, and sons',
  },
])('a CSV file with $file can be imported', async ({ bytes, name }) => {
  const { rows } = (await uploadSheet(await startShop(), 'preview/people', bytes)).body
  expect(rows).toMatchObject([{ status: 'ok', values: { name, phone: '03001234567' } }])
})

test('an expense row without a date is rejected if a row above it has one', async () => {
  const shop = await startShop()
  const expenses = csv(
    'date,category,amount',
    ',Shop rent,100',
    '2026-01-05,Shop rent,15000',
    ',Shop rent,200',
  )
  // The first row may lack a date, because no row above it has one. The third comes after a dated
  // row, so its empty date looks like a mistake.
  expect(rowResults((await uploadSheet(shop, 'preview/expenses', expenses)).body)).toEqual([
    expect.not.stringContaining('Date'),
    expect.not.stringContaining('Date'),
    expect.stringMatching(/^error.*Date: empty, though a row above has a date/),
  ])
})

test('IMEIs and phone numbers in numeric cells keep all digits, and an ignored column is reported', async () => {
  // The title in row 1 moves the headings to row 2 and the phones to rows 3 and 4. The numbers are
  // stored as a spreadsheet would store them: an IMEI of 14 digits has lost its first 0, and a
  // battery health of 87% is 0.87.
  const workbook = await writeExcelFile([
    ['My phones'],
    [
      'IMEI',
      'Brand',
      'Model',
      'Condition',
      'Cost',
      'Supplier name',
      'Supplier phone',
      'Udhaar',
      'Battery health',
    ],
    [356938035643809, 'Apple', 'iPhone 13', 'Box pack', 0.1 + 0.2, 'Madina', 3001234567, null, 1],
    [13327001234568, 'Apple', 'iPhone 13', 'Used', 100, null, null, 500, 0.87],
  ]).toBuffer()
  // 0.1 + 0.2 is 0.30000000000000004, and rounding to 15 digits gives 0.3. Only row 4 has a value
  // under Udhaar, so the warning is expected there.
  expect((await uploadSheet(await startShop(), 'preview/stock', workbook)).body.rows).toMatchObject([
    {
      row: 3,
      values: { imei1: '356938035643809', cost: '0.3', supplier_phone: '03001234567', battery: '100' },
    },
    {
      row: 4,
      status: 'warn',
      values: { imei1: '013327001234568', battery: '87' },
      messages: matchEach(/Udhaar/, /first 0/),
    },
  ])
})

/**
 * 50,000,000 equal bytes pack into a small file, but unpacked they exceed the reader's 40 MB
 * (41,943,040 bytes). The name must end in .xml, or the reader would leave the file out without
 * counting it.
 */
const bomb = () => zipSync({ 'xl/sharedStrings.xml': new Uint8Array(50_000_000) }, { level: 1 })

/** Creates a workbook in which every tab has the same cells, given as XML. */
async function workbookOf(sheet: string, sheets = 1) {
  // Starts from a real workbook, so that everything but the cells is valid and a refusal can only
  // come from them.
  const blank = Array.from({ length: sheets }, (_, at) => ({ sheet: `${at}`, data: [['a']] }))
  const parts = unzipSync(new Uint8Array(await writeExcelFile(blank).toBuffer()))
  const page = strToU8(
    `<worksheet xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"><sheetData>${sheet}</sheetData></worksheet>`,
  )
  // The files of the sheets are numbered from 1, though the array starts at 0.
  const pages = blank.map((_, at) => [`xl/worksheets/sheet${at + 1}.xml`, page])
  return zipSync({ ...parts, ...Object.fromEntries(pages) }, { level: 1 })
}
const cellAt = (row: number, column: string) => `<row r="${row}"><c r="${column}${row}"><v>1</v></c></row>`
/** Creates a workbook with a list of two phones in each tab. If `rowSpan` is 2, both phones share one merged cost cell. */
const workbookOfLists = (tabs: string[], rowSpan: number) =>
  writeExcelFile(
    tabs.map((sheet) => ({
      sheet,
      data: [
        ['IMEI', 'Brand', 'Model', 'Condition', 'Cost'].map((value) => ({ value })),
        [...['1', 'Apple', 'X', 'Used'].map((value) => ({ value })), { value: 100, rowSpan }],
        ['2', 'Apple', 'X', 'Used'].map((value) => ({ value })),
      ],
    })) as never,
  ).toBuffer()
/**
 * Each row has a single cell, in the given column. The cells to its left are empty, but the reader
 * counts them too.
 */
const rowsTo = (last: number, column: string) =>
  Array.from({ length: last }, (_, at) => cellAt(at + 1, column)).join('')
// `bytes` is a function, so each file is built only when its own test runs. The codes come from
// different stages: some from the process that reads the file, others, such as too many rows or
// missing columns, from the checks after it.
test.each([
  {
    file: 'a picture',
    // Doesn't start like a ZIP file, so it's read as CSV, where a zero byte shows that it's no
    // text.
    bytes: () => Buffer.from('\x89PNG\r\n\x1a\n\0\0\0\rIHDR', 'latin1'),
    code: 'bulk_unreadable',
  },
  {
    file: 'a ZIP file that isn’t a workbook',
    bytes: () => zipSync({ 'a.xml': csv('<a/>') }),
    code: 'bulk_unreadable',
  },
  { file: 'a workbook that is a zip bomb', bytes: bomb, code: 'bulk_too_large' },
  {
    file: 'a sheet with a cell in column ZZZZZZZZ',
    // The reader accepts at most three letters and seven digits in a cell reference, so this one
    // is refused before any size is calculated.
    bytes: () => workbookOf(rowsTo(100_000, 'A') + cellAt(99_999_999_999, 'ZZZZZZZZ')),
    code: 'bulk_too_large',
  },
  {
    file: 'a sheet with row number 9,000,000,000',
    // "9e9" isn't made of digits alone, so it fails the pattern for references and is never used
    // as a number.
    bytes: () => workbookOf('<row r="9e9"><c r="A1"><v>1</v></c></row>'),
    code: 'bulk_too_large',
  },
  {
    file: 'a workbook with too many empty cells',
    // CV is column 100, so a tab has 4000 × 100 = 400,000 cells, far below the limit of 12 million
    // for one sheet. The file is refused because every cell, even an empty one, counts as ten
    // characters over all tabs.
    bytes: () => workbookOf(rowsTo(4000, 'CV'), 4),
    code: 'bulk_too_large',
  },
  {
    file: 'a sheet with cells merged across rows',
    // The cost cell covers rows 2 and 3, so its merged range has a different top and bottom row.
    bytes: () => workbookOfLists(['May'], 2),
    code: 'bulk_merged_cells',
  },
  {
    file: 'a workbook with lists in two tabs',
    bytes: () => workbookOfLists(['May', 'June'], 1),
    code: 'bulk_several_tabs',
  },
  {
    file: 'a CSV file in Latin-1 encoding',
    // In Latin-1 the é is a single byte that isn't valid UTF-8, so the strict decoder throws.
    bytes: () => Buffer.from('IMEI,Brand\n1,Café', 'latin1'),
    code: 'bulk_letters_lost',
  },
  { file: 'a CSV file with an unclosed quote', bytes: () => phones('"1,2', '3,4'), code: 'bulk_unreadable' },
  {
    file: '2,001 rows, one above the limit',
    // The headings don't count: these are 2001 rows below them.
    bytes: () => phones(...Array(2001).fill('1')),
    code: 'bulk_too_many_rows',
  },
  { file: 'a list of people as stock', bytes: () => utf16, code: 'bulk_columns_missing' },
  { file: 'an empty file', bytes: () => Buffer.alloc(0), code: 'empty_file' },
  { file: 'a file with only headings', bytes: () => phones(), code: 'bulk_empty' },
])(
  'importing $file is rejected with a specific error code, while sales continue',
  async ({ bytes, code }) => {
    const shop = await startShop()
    const file = await bytes()
    // The phones are entered before the upload starts, so that the eight sales run at the same
    // time as the import. From here on `phones` hides the helper of that name.
    const phones = await Promise.all(Array.from({ length: 8 }, () => enterPhone(shop.owner)))
    const [refused, ...sales] = await Promise.all([
      uploadSheet(shop, 'import/stock', file),
      ...phones.map((phone) => sell(shop.owner, { devices: [unitLine(phone, 45_000)], paid: 45_000 })),
    ])
    expect(refused.code).toBe(code)
    expect(sales).toHaveLength(8)
  },
)

/** Fakes the clock, so that every step of an import takes long enough to become a chunk of its own. */
function bookEachStepAlone() {
  let clock = 0
  // Every reading of the clock is a second later than the one before. The real clock returns even
  // if the test fails, so later tests aren't affected.
  const watch = vi.spyOn(performance, 'now').mockImplementation(() => (clock += 1000))
  onTestFinished(() => watch.mockRestore())
}

// In each case a later row depends on an earlier one: the same phone number, item, model or IMEI.
// Split into chunks, the import must still know what the chunks before it have added.
test.each([
  {
    kind: 'people',
    lines: () => [
      'name,phone,type',
      'Ali,03001234567,Customer',
      'Ali,,Customer',
      'Ayesha,03001234567,Supplier',
    ],
    says: [/^ok/, /second khata/, /^error.*Ali/],
  },
  {
    kind: 'items',
    lines: () => ['name,category,price', 'Cable,Cable,350', 'cable,Cable,350'],
    says: [/^ok/, /^error.*further up/],
  },
  {
    kind: 'stock',
    // The second pattern allows exactly two messages, separated by "|". It fails if the model
    // Zorbo Z1 is announced as new again, since the row above has already added it.
    lines: () => [
      'imei1,brand,model,condition,cost,supplier_name,supplier_phone',
      `${newImei()},Zorbo,Z1,box_pack,100,Madina,03001234567`,
      `${newImei()},Zorbo,Z1,box_pack,100,Makka,03001234568`,
      `${newImei()},zorbo,z 1,box_pack,100`,
    ],
    says: [/Zorbo, Z1.*Madina is new/, /^warn \| Makka is new[^|]*\| Unpaid bill[^|]*$/, /^ok/],
  },
  {
    kind: 'sales',
    // The third row has only a phone number and still leaves a debt. It's valid because the first
    // row has made Ali the customer with that number.
    lines: ([first, second]: string[]) => [
      'imei1,price,paid,customer_name,customer_phone',
      `${first},45000,0,Ali,03001234567`,
      `${first},45000`,
      `${second},45000,0,,03001234567`,
    ],
    says: [/Ali is new/, /^error.*already sold/, /^ok/],
  },
])(
  'the preview and import of $kind give the same result if the sheet is split into many chunks',
  async ({ kind, lines, says }) => {
    const shop = await startShop()
    const imeis = [await enterPhone(shop.owner), await enterPhone(shop.owner)].map(({ imei1 }) => imei1)
    const file = csv(...lines(imeis))
    // Made with the real clock, so it's the result to which the split runs are compared.
    const unsplitPreview = (await uploadSheet(shop, `preview/${kind}`, file)).body
    expect(rowResults(unsplitPreview)).toEqual(matchEach(...says))
    bookEachStepAlone()
    expect((await uploadSheet(shop, `preview/${kind}`, file)).body).toEqual(unsplitPreview)
    const { counts } = (await uploadSheet(shop, `import/${kind}`, file, { skip_errors: true })).body
    expect(counts).toEqual(unsplitPreview.counts)
    await checkBooks(shop.id)
  },
)

test('an interrupted import keeps the saved rows, and importing the file again adds only the missing rows', async () => {
  const shop = await startShop()
  const { database } = await testApp()
  // The trigger fires when the transaction is committed, so the check passes and only the import fails.
  await database.transaction((tx) =>
    tx.script(`
      create function fail_once() returns trigger language plpgsql as $$ begin raise exception 'the machine stops'; end $$;
      create constraint trigger fails after insert on expense deferrable initially deferred
        for each row when (new.amount_paisa = 30000) execute function fail_once()`),
  )
  // 30,000 paisa are 300 rupees, so the trigger hits the third row.
  const file = csv('category,amount', 'Shop rent,100', 'Shop rent,200', 'Shop rent,300', 'Shop rent,400')
  bookEachStepAlone()
  const key = randomUUID()
  expect((await uploadSheet(shop, 'import/expenses', file, {}, key)).code).toBe('fault')
  // Each row is a chunk with its own transaction, so 100 + 200 stay booked when the third one
  // fails.
  expect(await readLedger(shop.id)).toEqual({ 'expense:rent': 300, cash: -300 })
  const history = async () => (await shop.owner.get('/bulk/imports')).body
  expect(await history()).toMatchObject([{ rows_ok: 2, is_cut_off: true, created: { expenses: 2 } }])
  const check = (await uploadSheet(shop, 'preview/expenses', file)).body
  expect(rowResults(check)).toEqual(matchEach(/^skip.*In already/, /^skip.*In already/, /^ok/, /^ok/))

  await database.transaction((tx) => tx.script('drop trigger fails on expense'))
  // Makes the unfinished import look as if another server runs it: it gets a new `run_id`, and the
  // moment of its last saved chunk is set.
  const setLastSavedAt = (moment: string) =>
    database.transaction((tx) =>
      tx.script(
        `update bulk_import set run_id = gen_random_uuid(), last_saved_at = ${moment} where not is_complete`,
      ),
    )
  await setLastSavedAt('now()')
  expect(
    (await uploadSheet(shop, 'import/expenses', file)).code,
    'an import starts while another server is still importing the file',
  ).toBe('in_progress')
  // After two minutes without a saved chunk the other run counts as dead, and the import may be
  // taken over.
  await setLastSavedAt("now() - interval '2 minutes'")
  const done = await uploadSheet(shop, 'import/expenses', file, {}, key)
  // The answer covers the whole file: the two rows from the first attempt count among the four and
  // aren't reported as skipped.
  expect(done.body).toMatchObject({ created: { expenses: 4 }, counts: { ok: 4, skip: 0 } })
  expect((await uploadSheet(shop, 'import/expenses', file, {}, key)).body).toEqual(done.body)
  expect(await readLedger(shop.id)).toEqual({ 'expense:rent': 1000, cash: -1000 })
  expect(await history()).toMatchObject([{ rows_ok: 4, is_cut_off: false }])
  await checkBooks(shop.id)
})

test('if two users import the same sheet, its rows are booked once', async () => {
  const shop = await startShop()
  const manager = await shop.hire('manager')
  const file = csv('category,amount', 'Shop rent,100', 'Shop rent,200')
  // The manager previews while the rows are still new, so the preview is out of date when the
  // manager imports. The import must check the rows again and find nothing left to add.
  await uploadSheet({ owner: manager }, 'preview/expenses', file)
  expect((await uploadSheet(shop, 'import/expenses', file)).status).toBe(200)
  expect((await uploadSheet({ owner: manager }, 'import/expenses', file)).code).toBe('bulk_empty')
  expect(await readLedger(shop.id)).toEqual({ 'expense:rent': 300, cash: -300 })
})

test('the server answers other requests during a preview or import, and reports its progress', async () => {
  const shop = await startShop()
  const file = csv('category,amount', ...Array.from({ length: 300 }, () => 'Shop rent,100'))
  for (const step of ['preview', 'import']) {
    let isOver = false
    // Not awaited yet, so that the loop below can ask for progress while the sheet is being worked
    // on.
    const work = uploadSheet(shop, `${step}/expenses`, file).finally(() => (isOver = true))
    const progressReports: { step: string; done: number; total: number }[] = []
    while (!isOver) {
      const { body } = await shop.owner.get('/bulk/progress')
      if (body) progressReports.push(body)
    }
    expect((await work).status).toBe(200)
    expect(progressReports.at(-1)).toMatchObject({ step, total: 300 })
    // At least two different counts show that the server answered in the middle of the work and
    // not just at its start or end.
    expect(new Set(progressReports.map(({ done }) => done)).size).toBeGreaterThan(1)
  }
  expect((await shop.owner.get('/bulk/progress')).body).toBeNull()
})

test('a server fault in one row rolls back all rows of its chunk, even if errors may be skipped', async () => {
  const shop = await startShop()
  const { database } = await testApp()
  // The check of the sheet doesn't know this constraint, so the third row fails only in the
  // database. That is a fault of the server, which `skip_errors` must not skip.
  await database.transaction((tx) =>
    tx.run(sql`alter table party add constraint breaks check (name <> 'Breaks it')`),
  )
  const file = phones(
    `${newImei()},Zorbo,Z1,used,100`,
    `${newImei()},Zorbo,Z1,used,100,Madina,03001234567`,
    `${newImei()},Zorbo,Z1,used,100,Breaks it,03001234568`,
  )
  expect((await uploadSheet(shop, 'import/stock', file, { skip_errors: true })).code).toBe('fault')
  expect(await readLedger(shop.id)).toEqual({})
  // The first two rows were valid, but their phones, the supplier Madina and the new model must be
  // gone too, and the history must not list the import.
  for (const path of ['/devices', '/parties', '/purchases', '/bulk/imports', '/catalogue/models?q=zorbo'])
    expect((await shop.owner.get(path)).body).toEqual([])
})

test('only owners and managers can import and export sheets', async () => {
  const shop = await startShop()
  const salesman = await shop.hire('salesman')
  for (const path of ['export/stock', 'template/stock', 'imports'])
    expect((await salesman.get(`/bulk/${path}`)).status).toBe(403)
  for (const path of ['preview/people', 'import/people'])
    expect((await uploadSheet({ owner: salesman }, path, utf16)).status).toBe(403)
  // The same file that the salesman couldn't import is accepted from a manager, so the refusal was
  // due to the role.
  expect((await uploadSheet({ owner: await shop.hire('manager') }, 'import/people', utf16)).status).toBe(200)
  // Every plain object inherits a property named "constructor", so looking up the kind by name
  // alone could find something that isn't a kind.
  expect((await shop.owner.get('/bulk/export/constructor')).status).toBe(404)
})
