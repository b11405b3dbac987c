import { afterEach, expect, test, vi } from 'vitest'
import { sql } from '../core/database/database.ts'
import { checkBooks } from '../testing/books.ts'
import { startShop, testApp } from '../testing/shop.ts'

/** Sets the server's clock, which determines the shop's business day. */
const onDay = (day: string) => vi.useFakeTimers({ toFake: ['Date'], now: new Date(`${day}T10:00:00+05:00`) })
afterEach(() => void vi.useRealTimers())

test('dashboard, cash drawer and ledger show the expected amounts over three days of payments and expenses', async () => {
  onDay('2026-03-01')
  const shop = await startShop()
  const { owner } = shop
  const manager = await shop.hire('manager')
  const { database } = await testApp()
  await database.transaction((tx) => tx.run(sql`update sign_in_token set expires_at = 'infinity'`))
  const [galla, bank] = (await owner.get('/ledger/accounts')).body
  const add = async (name: string) =>
    (await owner.post('/parties', { name, kinds: ['customer', 'supplier'] })).body.id
  const [bilal, hamza, ali] = [await add('Bilal'), await add('Hamza'), await add('Ali')]
  const owed = (party: string, party_owes: boolean, amount: number) =>
    owner.post(`/ledger/parties/${party}/opening-balance`, { party_owes, amount })
  const pay = (party_id: string, direction: 'in' | 'out', amount: number, more = {}) =>
    owner.post('/payments', { party_id, direction, amount, ...more })
  const spend = async (key: string, amount: number) => {
    const { body } = await owner.get('/expenses/categories')
    const category = body.find((known: { key: string }) => known.key === key)
    return (await owner.post('/expenses', { category_id: category.id, amount })).body.id
  }
  const figures = async () => (await owner.get('/reports/dashboard')).body
  const drawer = async () => (await owner.get('/expenses/day-close/preview')).body

  await owner.patch(`/ledger/accounts/${galla.id}`, { opening_balance: 100_000 })
  await owed(bilal, true, 5_000)
  await owed(hamza, false, 40_500)
  expect(await figures()).toMatchObject({
    cash_in_hand: 100_000,
    today_cash: 100_000,
    receivable: 5_000,
    payable: 40_500,
  })

  onDay('2026-03-02')
  await owed(ali, true, 18_600)
  await pay(ali, 'in', 8_000)
  await owner.post('/ledger/transfers', { from_account_id: galla.id, to_account_id: bank.id, amount: 25_000 })
  await pay(hamza, 'out', 20_500, { payment: { method: 'online', bank: 'HBL' } })
  await spend('rent', 10_000)
  await spend('owner_drawing', 5_000)
  await pay(bilal, 'out', 3_000, { purpose: 'lending', due_date: '2026-03-02' })
  expect(await figures()).toMatchObject({
    cash_in_hand: 69_500,
    today_cash: -35_000,
    today_bank: 4_500,
    receivable: 18_600,
    payable: 20_000,
    lending_late: 0,
    lending_we_owe_due: 0,
  })
  expect(await drawer()).toEqual({
    date: '2026-03-02',
    drawer_token: expect.any(String),
    since_midnight: 0,
    opening: 100_000,
    cash_in: 8_000,
    cash_out: 43_000,
    expected: 65_000,
    last_difference: 0,
    closed: false,
  })
  const counted = { date: '2026-03-02', counted: 64_900, difference: -100 }
  expect((await manager.post('/expenses/day-close', { counted: 64_900 })).body).toMatchObject(counted)
  expect((await owner.post('/expenses/day-close', { counted: 65_000 })).code).toBe('day_closed')

  onDay('2026-03-03')
  const tea = await spend('tea', 500)
  await owner.post(`/expenses/${tea}/void`, { reason: 'entered twice' })
  expect(await drawer()).toEqual({
    date: '2026-03-03',
    drawer_token: expect.any(String),
    since_midnight: 0,
    opening: 65_000,
    // An expense that is entered and deleted on the same day appears in neither sum.
    cash_in: 0,
    cash_out: 0,
    expected: 65_000,
    last_difference: -100,
    closed: false,
  })
  expect((await figures()).lending_late).toBe(1)

  const trialBalance = await database.transaction((tx) =>
    tx.list<{ account: string; paisa: number }>(sql`
      select account, sum(debit_paisa - credit_paisa)::bigint as paisa from journal_line where shop_id = ${shop.id}
      group by account having sum(debit_paisa - credit_paisa) <> 0 order by account`),
  )
  expect(Object.fromEntries(trialBalance.map(({ account, paisa }) => [account, paisa / 100]))).toEqual({
    cash: 69_500,
    people: -1_400,
    equity: 16_900,
    opening_cash: -100_000,
    owner_drawing: 5_000,
    'expense:rent': 10_000,
  })
  await checkBooks(shop.id)
})

test('the database rejects unbalanced journal entries and any change of existing entries', async () => {
  const { id: shop, owner } = await startShop()
  const [galla] = (await owner.get('/ledger/accounts')).body
  await owner.patch(`/ledger/accounts/${galla.id}`, { opening_balance: 100 })
  const { database } = await testApp()
  const attempts = [
    sql`insert into journal_line (shop_id, entry_id, day, account, debit_paisa)
        select shop_id, id, day, 'sales', 100 from journal_entry where shop_id = ${shop}`,
    sql`update journal_line set debit_paisa = 0, credit_paisa = 5 where shop_id = ${shop}`,
    sql`delete from journal_line where shop_id = ${shop}`,
    sql`update journal_entry set day = '2020-01-01' where shop_id = ${shop}`,
  ]
  for (const attempt of attempts) {
    await expect(database.transaction((tx) => tx.run(attempt))).rejects.toThrow(
      /does not balance|never changed/,
    )
  }
  await checkBooks(shop)
})
