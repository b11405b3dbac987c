import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { addDays, shopDay } from '../../contract/days.ts'
import { sql } from '../core/database/database.ts'
import { addDocument } from '../testing/documents.ts'
import { addParty, buy, expectOk, sell } from '../testing/goods.ts'
import { createUploadForm, startShop, type TestUser, testApp } from '../testing/shop.ts'

const charger = { description: 'Charger', qty: 1, unit_cost: 500 }
const inWords = (page: string) => page.replace(/<[^>]*>/g, ' ').replace(/\s+/g, ' ')
const attack = '=1+1 <img src=x onerror=alert(1)>'

test('printed pages and CSV files escape HTML and formulas in user input', async () => {
  const { owner } = await startShop('Hall Road Mobiles')
  const party = (await owner.post('/parties', { name: attack, phone: '+923001234567', kinds: ['customer'] }))
    .body.id
  const items = [{ description: 'Charger', qty: 2, rate: 450 }]
  await owner.post(`/ledger/parties/${party}/opening-balance`, { party_owes: true, items, settled: 100 })
  const payment = (
    await owner.post('/payments', { party_id: party, direction: 'in', amount: 300.5, notes: attack })
  ).body

  const pages = [
    `/payments/${payment.id}/receipt?format=thermal&lang=ur&autoprint=1`,
    '/exports/khata?format=pdf',
    `/exports/parties/${party}/statement?format=pdf&lang=ur`,
    `/exports/parties/${party}/ledger`,
  ]
  for (const path of pages) {
    const { status, body } = await owner.get(path)
    expect(status).toBe(200)
    expect(body).toContain('Hall Road Mobiles')
    expect(body).toContain('&lt;img src=x')
    expect(body).not.toContain('<img')
    // The content security policy allows only the script that starts printing, by its hash.
    const [, script] = /<script>(.*)<\/script>/.exec(body) ?? []
    if (script) expect(body).toContain(`sha256-${createHash('sha256').update(script).digest('base64')}`)
    expect(Boolean(script)).toBe(path.includes('autoprint'))
  }
  const ledger = (await owner.get(`/exports/parties/${party}/ledger`)).body
  expect(ledger).toContain('2 × 450 · Charger')

  const csv = await owner.get(`/exports/parties/${party}/statement?format=csv`)
  expect(csv.body).toContain("'=1+1")
  expect(csv.body).toMatch(/,300\.5,499\.5\r\nTotal,,,800,300\.5,499\.5\r\n$/)
  const workbook = await owner.get('/exports/khata?format=xlsx&lang=ur')
  expect(workbook.body.slice(0, 2)).toBe('PK')
})

test('a reprinted receipt shows the same balance, even if an earlier payment was corrected', async () => {
  const { owner } = await startShop()
  const party_id = (await owner.post('/parties', { name: 'Usman', kinds: ['customer'] })).body.id
  const pay = async (direction: string, amount: number) =>
    (await owner.post('/payments', { party_id, direction, amount })).body.id
  const [first, second, third] = [await pay('out', 5000), await pay('in', 1200), await pay('in', 4000)]
  const lastLines = () =>
    Promise.all(
      [second, third].map(async (id) => {
        const { body } = await owner.get(`/payments/${id}/receipt`)
        return /After this payment:\n(.*?)</.exec(body)?.[1]?.replace('\u00a0', ' ')
      }),
    )
  const printed = ['Usman owes the shop Rs. 3,800.', 'The shop owes Rs. 200 to Usman.']
  expect(await lastLines()).toEqual(printed)

  const correction = { amount: 9000, date: addDays(shopDay(new Date()), -3), reason: 'It was earlier' }
  expect((await owner.put(`/payments/${first}`, correction)).status).toBe(200)
  expect(await lastLines()).toEqual(printed)
})

test('the receipt of an edited payment shows the balance at the time of the payment, and lists each bill once', async () => {
  const { owner } = await startShop()
  const { id: party_id } = await addParty(owner, 'Usman')
  const sellFor = (unit_price: number) =>
    sell(owner, { party_id, misc: [{ ...charger, unit_price }], paid: 0 })
  const { no } = await sellFor(5_000)
  const first = await expectOk<{ id: string }>(
    owner.post('/payments', { party_id, direction: 'in', amount: 1_000 }),
  )
  await sellFor(300)
  const edit = (id: string, change: object) =>
    expectOk<{ id: string }>(owner.put(`/payments/${id}`, { reason: 'Typed wrong', ...change }))
  const wordsOf = async ({ id }: { id: string }) =>
    inWords(await expectOk<string>(owner.get(`/payments/${id}/receipt`)))
  const second = await edit(first.id, { amount: 1_200 })
  const third = await edit(second.id, { amount: 1_500 })
  const expectedText = `Set against Amount Rs. ${no} 1,500 After this payment: Usman owes the shop Rs. 3,500.`
  expect(await wordsOf(third)).toContain(expectedText)

  const earlier = await edit(third.id, { amount: 1_500, date: addDays(shopDay(new Date()), -2) })
  expect(await wordsOf(earlier)).toContain('After this payment: The shop owes Rs. 1,500 to Usman.')
})

test.each([
  {
    payment: { method: 'cheque', bank: 'Meezan', reference: '004512', cheque_date: '2027-02-15' },
    said: 'Bank Meezan Cheque no. 004512 Cheque date 15-02-2027',
  },
  {
    payment: {
      method: 'remittance',
      currency: 'KWD',
      country: 'Kuwait',
      foreign_amount: 120.755,
      rate: 910.4375,
      sender_name: 'Asif',
      service: 'Al Mulla',
      fee: 450,
    },
    said: 'Sent by Asif Country Kuwait Amount sent 120.755 KWD Rate 910.4375 Service Al Mulla Service fee Rs. 450',
  },
])('a receipt shows all details of a payment by $payment.method', async ({ payment, said }) => {
  const { owner } = await startShop()
  const party_id = (await owner.post('/parties', { name: 'Usman', kinds: ['customer'] })).body.id
  const { id } = (await owner.post('/payments', { party_id, direction: 'in', amount: 109_940, payment })).body
  const { body } = await owner.get(`/payments/${id}/receipt`)
  expect(inWords(body)).toContain(said)
})

test('a receipt lists all debts that the payment covered when it was made, and no later ones', async () => {
  const shop = await startShop()
  const { owner } = shop
  const { id: party_id } = await addParty(owner, 'Usman')
  const pay = (direction: string, amount: number, more = {}) =>
    expectOk<{ id: string; no: string }>(owner.post('/payments', { party_id, direction, amount, ...more }))
  await addDocument(shop, 'invoice', party_id, 1_000)
  await addDocument(shop, 'repair', party_id, 500)
  const lending = await pay('out', 3_000, { purpose: 'lending' })
  const { id } = await pay('in', 5_000)
  await addDocument(shop, 'lab', party_id, 200)
  await addDocument(shop, 'repair', party_id, 100)
  await pay('out', 250, { purpose: 'lending' })
  await pay('in', 550)
  const page = await expectOk<string>(owner.get(`/payments/${id}/receipt`))
  expect(inWords(page)).toContain(
    `Set against Amount Rs. invoice 1,000 repair 500 Len-den ${lending.no} 3,000 The khata 500 Total 5,000 `,
  )
})

test.each([
  {
    who: 'a dealer',
    deal: (party_id: string, owner: TestUser) => buy(owner, { party_id, misc: [charger], paid: 100 }),
    balance: 'Owed by the shop',
    rows: ['"Bought by the shop, PUR-000001",,,500,500', 'Paid by the shop with PUR-000001,,100,,400'],
  },
  {
    who: 'a customer',
    deal: (party_id: string, owner: TestUser) =>
      sell(owner, { party_id, misc: [{ ...charger, unit_price: 500 }], paid: 100 }),
    balance: 'Left to pay',
    rows: ['Bill INV-000001,,500,,500', 'Paid with INV-000001,,,100,400'],
  },
])(
  'the exported khata of $who shows what each side gave, and who owes the balance',
  async ({ deal, balance, rows }) => {
    const { owner } = await startShop()
    const { id } = await addParty(owner, 'Usman')
    await deal(id, owner)
    const csv = await expectOk<string>(owner.get(`/exports/parties/${id}/statement?format=csv`))
    expect(
      csv
        .split('\r\n')
        .map((line) => line.replace(/^[^,]+,/, ''))
        .slice(0, 3),
    ).toEqual([`Entry,Details,Taken from the shop (Rs.),Given to the shop (Rs.),${balance} (Rs.)`, ...rows])
  },
)

test('the exported list of expenses and its total exclude deleted expenses', async () => {
  const { owner } = await startShop()
  const [category] = (await owner.get('/expenses/categories')).body
  const spend = async (amount: number) =>
    (await owner.post('/expenses', { category_id: category.id, amount })).body.id
  await spend(700)
  const twice = await spend(6_100)
  expect((await owner.get('/exports/expenses?format=csv')).body).toMatch(/6100.*Total,+6800/s)
  await owner.post(`/expenses/${twice}/void`, { reason: 'Entered twice' })
  const { body } = await owner.get('/exports/expenses?format=csv')
  expect(body).not.toContain('6100')
  expect(body).toMatch(/Total,+700,/)
  expect((await owner.get('/exports/expenses')).body).toMatch(/The shop spent Rs.\s700\./)
})

test('the logo of the shop is embedded in printed pages', async () => {
  const { owner, id } = await startShop()
  const logo = Buffer.from('\x89PNG\r\n\x1a\n logo', 'latin1')
  const { path } = (await owner.post('/files', ...(await createUploadForm(logo, 'logo.png')))).body
  const { database } = await testApp()
  await database.transaction((tx) =>
    tx.run(sql`update shop set settings = ${JSON.stringify({ logo_path: path })} where id = ${id}`),
  )
  expect((await owner.get('/exports/khata')).body).toContain(
    `<img src="data:image/png;base64,${logo.toString('base64')}"`,
  )
})
