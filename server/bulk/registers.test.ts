import Papa from 'papaparse'
import readSheets from 'read-excel-file/node'
import { expect, test } from 'vitest'
import writeExcelFile from 'write-excel-file/node'
import { BulkKind, type BulkPreview } from '../../contract/bulk.ts'
import { utcDay } from '../../contract/days.ts'
import type { Expense } from '../../contract/money/expenses.ts'

import type { Party } from '../../contract/parties.ts'
import type { SecurityEvent } from '../../contract/reports/audit-staff.ts'
import type { Purchase } from '../../contract/trade/purchases.ts'

import {
  amountSpellings,
  countSpellings,
  daySpellings,
  phoneSpellings,
} from '../../contract/typed/spellings.ts'

import { checkBooks } from '../testing/books.ts'
import { download } from '../testing/downloads.ts'
import {
  addParty,
  buy,
  enterPhone,
  expectOk,
  phoneLine,
  readLedger,
  sell,
  unitLine,
} from '../testing/goods.ts'
import { csv, rowResults, uploadSheet } from '../testing/sheets.ts'
import { startShop } from '../testing/shop.ts'
import { travelTo } from '../testing/worked-example.ts'

const khatas = async ({ owner }: Awaited<ReturnType<typeof startShop>>) =>
  (await owner.get('/parties')).body
    .map(({ name, phone, balance }: Record<string, unknown>) => [name, phone, balance].join(' '))
    .sort()

test('importing a corrected sheet of people again adds only the people who are missing', async () => {
  const shop = await startShop()
  const heading = 'name,phone,type,opening,direction'
  const first = csv(
    heading,
    'Asif,,Customer,12000,Owes me',
    'Ali,,Customer,500,Owes me',
    'Ali,,Customer,500,Owes me',
    'Bilal,03001234567,Customer,700,Owes me',
    'Danish,,Customer,2100,Owes me',
    'Hamza,,Customer,-900,Owes me',
    'Madina,,Supplier,"85,000",I owe',
  )
  const options = { skip_errors: true }
  const { counts } = (await uploadSheet(shop, 'import/people', first, options)).body
  expect(counts).toMatchObject({ ok: 5, warn: 1, error: 1 })

  // Asif has paid since, so today's balance no longer identifies him.
  const [asif] = (await shop.owner.get('/parties?q=asif')).body
  await shop.owner.post('/payments', { party_id: asif.id, direction: 'in', amount: 2000 })

  const corrected = csv(
    heading,
    'Asif,03007654321,Customer,12000,Owes me',
    'Ali,,Customer,500,Owes me',
    'Ali,,Customer,500,Owes me',
    'Ali,,Customer,500,Owes me',
    'Bilal,03001234567,Customer,700,Owes me',
    'Danish,,Customer,1200,Owes me',
    'Hamza,,Customer,900,Owes me',
    'Madina,,Supplier,"85,000",I owe',
  )
  expect(rowResults((await uploadSheet(shop, 'preview/people', corrected)).body)).toEqual([
    expect.stringMatching(/^skip/),
    expect.stringMatching(/^skip/),
    expect.stringMatching(/^skip/),
    expect.stringMatching(/^warn.*second khata/),
    expect.stringMatching(/^skip/),
    expect.stringMatching(/^error.*Danish is in already, with Rs. 2,100/),
    'ok',
    expect.stringMatching(/^skip/),
  ])
  await uploadSheet(shop, 'import/people', corrected, options)
  const after = [
    'Ali  500',
    'Ali  500',
    'Ali  500',
    'Asif  10000',
    'Bilal 03001234567 700',
    'Danish  2100',
    'Hamza  900',
    'Madina  -85000',
  ]
  expect(await khatas(shop)).toEqual(after)
  expect(
    (await uploadSheet(shop, 'import/people', Buffer.concat([corrected, csv('', '')]), options)).code,
  ).toBe('bulk_has_errors')
  expect(await khatas(shop)).toEqual(after)
  await checkBooks(shop.id)
})

test('the preview warns of a second khata if a customer is imported again with another phone number', async () => {
  const shop = await startShop()
  const sheet = (number: string) =>
    csv('name,phone,type,opening,direction', `Zain,${number},Customer,900,Owes me`)
  await uploadSheet(shop, 'import/people', sheet('03001234567'))
  const check = (await uploadSheet(shop, 'preview/people', sheet('03001234568'))).body
  expect(rowResults(check)).toEqual([expect.stringMatching(/^warn.*under 03001234567.*second khata/)])
})

test('the preview of a sheet of expenses skips rows that are booked already, even if one was edited in the app', async () => {
  const shop = await startShop()
  const heading = 'date,category,amount,description'
  const rent = '2026-01-05,Shop rent,15000,January'
  const tea = '2026-01-06,Tea and food,149.50,'
  await uploadSheet(shop, 'import/expenses', csv(heading, rent, tea, tea))
  // The owner corrects the rent in the app, and adds what was missing to his old sheet.
  const expenses: Expense[] = (await shop.owner.get('/expenses')).body
  const { id: rentId, category_id, expense_token } = expenses.find(({ amount }) => amount === 15_000)!
  await expectOk(
    shop.owner.put(`/expenses/${rentId}`, {
      category_id,
      expense_token,
      amount: 16_000,
      description: null,
    }),
  )
  const corrected = csv(heading, rent, tea, tea, tea, '2026-01-06,Tea and food,194.50,')
  const check = async () => (await uploadSheet(shop, 'preview/expenses', corrected)).body.counts
  expect(await check()).toMatchObject({ skip: 3, error: 0 })
  const otherAmount = csv(`${heading},account`, `${tea},Bank`, '2026-01-06,Tea and food,194.50,')
  expect(rowResults((await uploadSheet(shop, 'preview/expenses', otherAmount)).body)).toEqual([
    expect.stringMatching(/^skip.*Another account\? Change it under "Expenses"/),
    expect.stringMatching(/^warn.*on 06-01-2026, with Rs. 149.50. This row adds another/),
  ])
  const [{ id }] = (await shop.owner.get('/bulk/imports')).body
  await expectOk(shop.owner.post(`/bulk/imports/${id}/undo`))
  expect(await check()).toMatchObject({ skip: 0, error: 0 })
})

test('the preview warns about booked rows if a sheet of expenses without dates is uploaded again the next day', async () => {
  await travelTo('2026-01-05')
  const shop = await startShop()
  const lines = ['category,amount', 'Shop rent,15000', 'Tea and food,149.50']
  await uploadSheet(shop, 'import/expenses', csv(...lines))
  // The owner corrects the rent and its date in the app.
  const expenses = (await shop.owner.get('/expenses')).body
  const { id, category_id } = expenses.find(({ amount }: { amount: number }) => amount === 15_000)
  const rent = { category_id, amount: 16_000, description: 'January', date: '2026-01-03' }
  await expectOk(shop.owner.put(`/expenses/${id}`, rent))
  await travelTo('2026-01-06')
  const corrected = csv(...lines, 'Tea and food,350')
  expect(rowResults((await uploadSheet(shop, 'preview/expenses', corrected)).body)).toEqual([
    expect.stringMatching(/^warn.*on 03-01-2026, with Rs. 16,000/),
    expect.stringMatching(/^warn.*on 05-01-2026, with Rs. 149.50/),
    'ok',
  ])
})

test("importing a corrected sheet of phones again doesn't add a phone that was sold since", async () => {
  const shop = await startShop()
  const heading = 'imei1,brand,model,condition,cost,supplier_name,supplier_phone'
  const phone = (imei: string) => `${imei},Apple,iPhone 13,Box pack,80000,Madina,03001234567`
  await uploadSheet(shop, 'import/stock', csv(heading, phone('350000000000006'), phone('3500000000014')), {
    skip_errors: true,
  })
  const [unit] = (await shop.owner.get('/devices')).body
  await sell(shop.owner, { devices: [unitLine(unit, 90_000)] })

  const corrected = csv(heading, phone('350000000000006'), phone('350000000000014'))
  const { body } = await uploadSheet(shop, 'import/stock', corrected, { skip_errors: true })
  expect(body.created).toMatchObject({ devices: 1, purchases: 1 })
  expect(await khatas(shop)).toEqual(['Madina 03001234567 -160000'])
  expect(rowResults((await uploadSheet(shop, 'preview/stock', corrected)).body)).toEqual([
    expect.stringMatching(/^error.*already sold.*Is it back\? Enter it/),
    expect.stringMatching(/^error.*in stock/),
  ])
})

test('importing a sheet of phones again rejects a phone whose IMEI was corrected in the app', async () => {
  const shop = await startShop()
  const { owner } = shop
  const heading = 'imei1,brand,model,condition,cost,supplier_name,supplier_phone'
  const line = (imei: string, supplier: string) => `${imei},Apple,iPhone 13,Box pack,80000,${supplier}`
  const lines = [
    heading,
    line('350000000000007', 'Madina,03001234567'),
    line('350000000000015', 'Makka,03007654321'),
  ]
  await uploadSheet(shop, 'import/stock', csv(...lines))
  const findUnit = async (imei: string) => (await owner.get(`/devices?q=${imei}`)).body[0]
  const { id } = await findUnit('350000000000007')
  await expectOk(
    owner.post(`/devices/${id}/correct-imei`, { imei1: '350000000000006', reason: 'Typed wrong' }),
  )
  // The owner corrects the other IMEI by editing the purchase.
  const device = { ...(await findUnit('350000000000015')), imei1: '350000000000014' }
  const bill = (await owner.get('/purchases')).body.find(
    (purchase: Purchase) => purchase.party_name === 'Makka',
  )
  const { kind, party_id } = bill
  const edit = { kind, party_id, devices: [{ device, cost: 80_000 }], paid: 0, reason: 'Typed wrong' }
  await expectOk(owner.post(`/purchases/${bill.id}/replace`, edit))

  const corrected = csv(...lines, line('350000000000022', 'Madina,03001234567'))
  expect(rowResults((await uploadSheet(shop, 'import/stock', corrected)).body.error.details)).toEqual([
    expect.stringMatching(/^error.*corrected here to 350000000000006/),
    expect.stringMatching(/^error.*corrected here to 350000000000014/),
    expect.stringMatching(/^warn/),
  ])
})

test.each(['returned', 'bought back'])(
  "importing a sheet of sales again doesn't sell a %s phone a second time",
  async (way) => {
    const shop = await startShop()
    const { owner } = shop
    const phone = await enterPhone(owner)
    const file = csv('imei1,price', `${phone.imei1},45000`)
    await uploadSheet(shop, 'import/sales', file)
    const [imported] = (await owner.get('/sales')).body
    // The owner corrects the price in the app.
    const edit = { devices: [unitLine(phone, 44_000)], paid: 44_000, reason: 'Typed wrong' }
    const { id } = await expectOk<{ id: string }>(owner.post(`/sales/${imported.id}/replace`, edit))
    const [line] = (await owner.get(`/sales/${id}`)).body.lines
    const back = { invoice_id: id, line_ids: [line.id], settlement: 'refund' }
    if (way === 'returned') await expectOk(owner.post('/returns/sale', back))
    else await buy(owner, { devices: [await phoneLine(41_000, { imei1: phone.imei1 })] })
    const { body } = await uploadSheet(shop, 'import/sales', file)
    expect(rowResults(body.error.details)).toEqual([expect.stringMatching(/^error.*earlier upload has sold/)])
  },
)

test('importing a sheet of items again rejects an item that was renamed in the app', async () => {
  const shop = await startShop()
  const lines = ['name,category,qty,cost,price', 'Cable,Cable,36,150,350']
  await uploadSheet(shop, 'import/items', csv(...lines))
  const [cable] = (await shop.owner.get('/accessories')).body
  await expectOk(shop.owner.patch(`/accessories/${cable.id}`, { name: 'Type-C cable' }))
  const corrected = csv(...lines, 'Ring light,Ring light,2,500,900')
  expect(rowResults((await uploadSheet(shop, 'import/items', corrected)).body.error.details)).toEqual([
    expect.stringMatching(/^error.*in the shop already/),
    'ok',
  ])
})

test('exported people keep their kinds and wholesale prices when they are imported into another shop or branch', async () => {
  const shop = await startShop()
  const { owner: there, id } = await shop.openBranch()
  await addParty(shop.owner, 'Madina', { kinds: ['customer', 'supplier'], wholesale: true })
  await addParty(shop.owner, 'Asif', { kinds: ['technician'] })
  for (const query of ['format=xlsx&lang=ur', 'format=csv']) {
    const file = await download(shop, `/bulk/export/people?${query}`)
    const other = query.includes('csv') ? { id, owner: there } : await startShop()
    await uploadSheet(other, 'import/people', file)
    const people = (await other.owner.get('/parties')).body
    expect(
      people.sort((a: Party, b: Party) => a.name.localeCompare(b.name)),
      query,
    ).toMatchObject([
      { name: 'Asif', kinds: ['technician'], wholesale: false },
      { name: 'Madina', kinds: ['customer', 'supplier'], wholesale: true },
    ])
  }
})

/** Saves a workbook as ordinary CSV, as spreadsheet programs do: letters that the code page lacks become question marks. */
async function saveAsCsv(workbook: Buffer, codePage: string) {
  const page = new TextDecoder(codePage).decode(Uint8Array.from({ length: 256 }, (_, byte) => byte))
  const data: unknown[][] = (await readSheets(workbook))[0]!.data
  const toText = (cell: unknown) => (cell instanceof Date ? utcDay(cell) : String(cell ?? ''))
  const text = Papa.unparse(data.map((cells) => cells.map(toText)))
  return Buffer.from([...text].map((letter) => (page.includes(letter) ? page.indexOf(letter) : 63)))
}

test.each(BulkKind.options)(
  'the %s template saved as a non-Unicode CSV is rejected, or all its sample rows are skipped',
  async (kind) => {
    const shop = await startShop()
    for (const lang of ['en', 'ur'])
      for (const codePage of ['windows-1252', 'windows-1256']) {
        const template = await download(shop, `/bulk/template/${kind}?lang=${lang}`)
        const { code, body } = await uploadSheet(shop, `preview/${kind}`, await saveAsCsv(template, codePage))
        if (code) expect(code).toBe('bulk_letters_lost')
        else expect(body.counts).toEqual({ ok: 0, warn: 0, error: 0, skip: 3 })
      }
  },
)

test.each([
  {
    kind: 'people',
    lines: ['name,type', '??? ???,Customer', 'Ali ????,Customer', '#N/A,Customer', 'Ali (who?),Customer'],
    says: [/CSV UTF-8/, /CSV UTF-8/, /formula.*#N\/A/, /^ok/],
  },
  {
    kind: 'people',
    lines: [
      'name,type,cnic',
      'Ali,Customer,35202 1234567 1',
      'Asif,Customer,3520212345677',
      'Amir,Customer,352021234567',
    ],
    says: [/^ok/, /^ok/, /^warn.*no whole CNIC/],
  },
  {
    kind: 'stock',
    lines: [
      'imei1,brand,model,condition,pta,cost,storage',
      '356938035643809,Samsung,Galaxy A15,Box pack,PTA approved,40000,128',
      '350000000000006,Samsung,Galaxy A15,New,Non PTA,40000,',
      '350000000000014,Samsung,Galaxy A15,Used,Non PTA,40000,4/128',
      '356938000000000,Samsung,Galaxy A15,Used,,40000,',
    ],
    says: [/^ok/, /^error.*New.*not on the Lists/, /^error.*such as 128GB/, /^error.*cut this number short/],
  },
  {
    kind: 'expenses',
    lines: ['category,amount', 'Shop rent,15000', 'tea and food,300', 'Tea and food,-300'],
    says: [/^ok/, /^ok/, /^error.*without a minus/],
  },
])(
  'the preview of $kind accepts common spellings and explains common mistakes (columns: $lines.0)',
  async ({ kind, lines, says }) => {
    const check = (await uploadSheet(await startShop(), `preview/${kind}`, csv(...lines))).body
    expect(rowResults(check)).toEqual(says.map((pattern) => expect.stringMatching(pattern)))
  },
)

test.each<{ kind: string; column: string; spellings: [string, unknown][]; refused: RegExp }>([
  { kind: 'expenses', column: 'amount', spellings: amountSpellings, refused: /an amount such as/ },
  { kind: 'expenses', column: 'date', spellings: daySpellings, refused: /a date such as/ },
  { kind: 'items', column: 'qty', spellings: countSpellings, refused: /a whole number/ },
  { kind: 'people', column: 'phone', spellings: phoneSpellings, refused: /a number such as/ },
])(
  'a sheet of $kind accepts the same spellings of $column as an input field, and rejects all others',
  async ({ kind, column, spellings, refused }) => {
    const rest = {
      expenses: { category: 'Tea and food', amount: '5' },
      people: { type: 'Customer' },
      items: { category: 'Charger', price: '900' },
    }
    const rows = spellings.map(([text], at) => ({
      name: `No. ${at}`,
      ...rest[kind as 'items'],
      [column]: text,
    }))
    const data = [Object.keys(rows[0]!), ...rows.map((row) => Object.values(row))]
    const workbook = await writeExcelFile([{ sheet: 'Tab', data }] as never).toBuffer()
    const check: BulkPreview = (await uploadSheet(await startShop(), `preview/${kind}`, workbook)).body
    for (const [at, [text, read]] of spellings.entries())
      expect([text, refused.test(check.rows[at]!.messages.join())]).toEqual([text, read === undefined])
    if (kind === 'people')
      expect(check.rows.map(({ values }) => values.phone)).toEqual(spellings.map(([, is]) => is))
  },
)

test('the preview writes the month of a date as a word, so that 03/04/2025 is clearly the 3rd of April', async () => {
  const shop = await startShop()
  const file = csv('date,category,amount', '03/04/2025,Shop rent,15000')
  for (const [lang, date] of [
    ['en', '3 April 2025'],
    ['ur', '3 اپریل، 2025'],
  ])
    expect((await uploadSheet(shop, `preview/expenses?lang=${lang}`, file)).body.rows[0].values.date).toBe(
      date,
    )
})

test('the preview of phones from a supplier shows the unpaid bill that the import will create', async () => {
  const shop = await startShop()
  const file = csv(
    'imei1,brand,model,condition,cost,supplier_name,supplier_phone',
    '356938035643809,Apple,iPhone 13,Box pack,100000,Hall Road Traders,03001234567',
    '350000000000006,Apple,iPhone 13,Box pack,80000,,0300-1234567',
    '350000000000014,Apple,iPhone 13,Box pack,70000,,',
    '350000000000022,Apple,iPhone 13,Box pack,60000,Makka,',
  )
  const check = (await uploadSheet(shop, 'preview/stock', file)).body
  expect(check.unpaid).toBe(180_000)
  expect(rowResults(check)).toEqual([
    expect.stringMatching(/Unpaid bill of Rs. 180,000 on the khata of Hall Road Traders/),
    'ok',
    'ok',
    expect.stringMatching(/^error.*Supplier phone: needed/),
  ])
})

test.each([
  {
    kind: 'items',
    lines: ['name,category,qty,cost,price', 'Charger,Charger,5,900,1500', 'Ring,Ring light,,,900'],
  },
  {
    kind: 'people',
    lines: ['name,phone,type,opening,direction', 'Asif,,Customer,500,Owes me', 'Ali,03001234567,Customer,,'],
  },
  {
    kind: 'stock',
    lines: [
      'imei1,brand,model,condition,cost,supplier_name,supplier_phone',
      '356938035643809,Apple,iPhone 13,Box pack,100000,Madina,03001234567',
      '350000000000006,Apple,iPhone 13,Box pack,80000,,',
    ],
  },
  { kind: 'expenses', lines: ['category,amount', 'Shop rent,15000'] },
])('an import of $kind can be undone, and the same file imported again', async ({ kind, lines }) => {
  const shop = await startShop()
  const file = csv(...lines)
  const rows = lines.length - 1
  await uploadSheet(shop, `import/${kind}`, file)
  const booked = await readLedger(shop.id)
  const [{ id }] = (await shop.owner.get('/bulk/imports')).body

  expect((await shop.owner.post(`/bulk/imports/${id}/undo`)).body).toEqual({
    taken_back: rows + Number(kind === 'stock'),
    kept: [],
  })
  expect(Object.values(await readLedger(shop.id)).filter(Boolean)).toEqual([])
  for (const path of ['/parties', '/accessories', '/devices'])
    expect((await shop.owner.get(path)).body).toEqual([])
  const [record] = (await shop.owner.get('/bulk/imports')).body
  expect(record).toMatchObject({ taken_back_at: expect.any(String), can_take_back: false })

  const check = (await uploadSheet(shop, `preview/${kind}`, file)).body
  expect(check).toMatchObject({ already_imported_at: null, counts: { error: 0, skip: 0 } })
  await uploadSheet(shop, `import/${kind}`, file)
  expect(await readLedger(shop.id)).toEqual(booked)
  await checkBooks(shop.id)
})

test('undoing an import of sales reverses the money and puts the phones back in stock', async () => {
  const shop = await startShop()
  const { imei1 } = await enterPhone(shop.owner)
  const before = await readLedger(shop.id)
  const file = csv('imei1,price,paid,customer_name,customer_phone', `${imei1},45000,20000,Ali,03001234567`)
  await uploadSheet(shop, 'import/sales', file)
  const [{ id }] = (await shop.owner.get('/bulk/imports')).body
  expect((await shop.owner.post(`/bulk/imports/${id}/undo`)).body).toEqual({ taken_back: 2, kept: [] })
  expect(await readLedger(shop.id)).toEqual(before)
  expect(await khatas(shop)).toEqual([])
  expect((await uploadSheet(shop, 'preview/sales', file)).body.counts).toMatchObject({ error: 0, skip: 0 })
  await checkBooks(shop.id)
})

test('an import of phones can be undone only after the import of their sales was undone', async () => {
  const shop = await startShop()
  const { owner } = shop
  await uploadSheet(
    shop,
    'import/stock',
    csv('imei1,brand,model,condition,cost', '356938035643809,Apple,iPhone 13,Box pack,1000'),
  )
  const sales = csv(
    'imei1,price,paid,customer_name,customer_phone',
    '356938035643809,1200,200,Asif,03001234567',
  )
  await uploadSheet(shop, 'import/sales', sales)
  const [sold, stock] = (await owner.get('/bulk/imports')).body
  const takeBack = async ({ id }: { id: string }) => (await owner.post(`/bulk/imports/${id}/undo`)).body
  expect(await takeBack(stock)).toMatchObject({
    taken_back: 0,
    kept: [expect.stringContaining('356938035643809')],
  })
  expect(await takeBack(sold)).toEqual({ taken_back: 2, kept: [] })
  expect(await takeBack(stock)).toEqual({ taken_back: 1, kept: [] })
  // The security list has one entry for each of the three undo requests, and none for Asif, whose khata was deleted with the
  // import.
  const { rows } = (await owner.get('/shop-audit/security?preset=today&kind=delete')).body
  expect(rows.map((row: SecurityEvent) => row.log_entry!.entity)).toEqual(Array(3).fill('bulk_import'))
  expect([await readLedger(shop.id), await khatas(shop), (await owner.get('/devices')).body]).toEqual([
    {},
    [],
    [],
  ])
  await checkBooks(shop.id)
})

test('undoing an import keeps a phone that was deleted and entered again by hand', async () => {
  const shop = await startShop()
  const { owner } = shop
  const line = (imei: string) => `${imei},Apple,iPhone 13,Box pack,10000`
  await uploadSheet(
    shop,
    'import/stock',
    csv('imei1,brand,model,condition,cost', line('350000000000006'), line('350000000000014')),
  )
  const [{ id }] = (await owner.get('/bulk/imports')).body
  const { device } = (await owner.get('/devices/imei/350000000000006')).body
  await expectOk(owner.post(`/devices/${device.id}/cancel-opening`, { reason: 'Cost typed wrong' }))
  await enterPhone(owner, { imei1: '350000000000006', cost_price: 100_000 })
  expect((await owner.post(`/bulk/imports/${id}/undo`)).body).toEqual({ taken_back: 2, kept: [] })
  expect((await owner.get('/devices')).body).toMatchObject([{ cost_price: 100_000 }])
})

test('undoing an import keeps people and items that were used since, and lists them', async () => {
  const shop = await startShop()
  const { owner } = shop
  await uploadSheet(
    shop,
    'import/people',
    csv(
      'name,phone,type,opening,direction',
      'Asif,,Customer,500,Owes me',
      'Ali,,Customer,700,Owes me',
      'Danish,,Customer,,',
      'Hamza,,Customer,300,Owes me',
      'Zain,,Customer,,',
      'Madina,03001234567,Supplier,90000,I owe',
    ),
  )
  await uploadSheet(
    shop,
    'import/items',
    csv(
      'name,category,qty,cost,price',
      'Cable,Cable,36,150,350',
      'Charger,Charger,5,900,1500',
      'Cover,Cover,3,100,300',
    ),
  )
  const find = async (name: string) => (await owner.get(`/parties?q=${name}`)).body[0].id
  const [cable] = (await owner.get('/accessories?q=cable')).body
  const [cover] = (await owner.get('/accessories?q=cover')).body
  await expectOk(owner.post('/payments', { party_id: await find('asif'), direction: 'in', amount: 500 }))
  await expectOk(
    owner.post('/payments', { party_id: await find('madina'), direction: 'out', amount: 40_000 }),
  )
  // Loans, reservations and repairs don't move any money yet.
  const [lent, kept] = [await enterPhone(owner), await enterPhone(owner)]
  await expectOk(owner.post('/loans', { device_id: lent.id, party_id: await find('hamza') }))
  await expectOk(owner.post(`/devices/${kept.id}/reserve`, { party_id: await find('zain') }))
  await expectOk(owner.post(`/accessories/${cover.id}/reserve`, { party_id: await find('madina'), qty: 1 }))
  await expectOk(
    owner.post('/repairs', { party_id: await find('danish'), device_desc: 'Oppo', fault_codes: ['screen'] }),
  )
  await sell(owner, {
    misc: [{ accessory_id: cable.id, description: 'Cable', qty: 1, unit_price: 350 }],
    paid: 350,
  })

  const answers = []
  for (const { id } of (await owner.get('/bulk/imports')).body)
    answers.push((await owner.post(`/bulk/imports/${id}/undo`)).body)
  expect(answers).toEqual([
    {
      taken_back: 1,
      kept: [expect.stringMatching(/^Cover is reserved/), expect.stringMatching(/^Pieces of Cable/)],
    },
    {
      taken_back: 1,
      kept: ['Madina', 'Zain', 'Hamza', 'Danish', 'Asif'].map((name) => expect.stringMatching(`^${name}`)),
    },
  ])
  expect(await khatas(shop)).toEqual([
    'Asif  0',
    'Danish  0',
    'Hamza  300',
    'Madina 03001234567 -50000',
    'Zain  0',
  ])
  await checkBooks(shop.id)
})
