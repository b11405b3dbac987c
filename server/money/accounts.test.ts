import { expect, test } from 'vitest'
import { addDays } from '../../contract/days.ts'
import type { CashAccount } from '../../contract/money/accounts.ts'
import type { Expense } from '../../contract/money/expenses.ts'
import type { Payment } from '../../contract/money/payments.ts'
import type { StaffActivityRow } from '../../contract/reports/staff-activity.ts'
import { sql } from '../core/database/database.ts'
import { checkBooks } from '../testing/books.ts'
import { addParty, expectOk } from '../testing/goods.ts'
import { startShop, testApp } from '../testing/shop.ts'

test('a transfer between accounts can be reversed, and only an empty account can be deleted', async () => {
  const shop = await startShop()
  const { owner } = shop
  const manager = await shop.hire('manager')
  const [galla, bank] = (await owner.get('/ledger/accounts')).body
  const wallet = (
    await owner.post('/ledger/accounts', { kind: 'easypaisa', name: 'Easypaisa', opening_balance: 5_000 })
  ).body
  const unused = (await owner.post('/ledger/accounts', { kind: 'bank', name: 'HBL' })).body
  const move = (
    await manager.post('/ledger/transfers', {
      from_account_id: wallet.id,
      to_account_id: bank.id,
      amount: 5_000,
    })
  ).body
  expect((await owner.delete(`/ledger/accounts/${galla.id}`)).code).toBe('main_account')
  expect((await owner.delete(`/ledger/accounts/${bank.id}`)).body.error).toMatchObject({
    code: 'account_holds_money',
    message_ur: expect.stringMatching(/^بینک کا/),
  })

  const rows = (await owner.get(`/ledger/accounts/${wallet.id}/book`)).body.rows
  expect(rows).toMatchObject([
    { out: 5_000, balance: 0 },
    { in: 5_000, balance: 5_000 },
  ])
  for (const { id } of [wallet, unused])
    expect((await owner.delete(`/ledger/accounts/${id}`)).status).toBe(204)
  await expectOk(owner.patch(`/ledger/accounts/${bank.id}`, { name: 'Meezan' }))
  expect((await owner.get('/ledger/accounts')).body).toMatchObject([
    { name: 'Cash (galla)' },
    { name: 'Meezan' },
  ])
  const [{ id: category_id }] = (await owner.get('/expenses/categories')).body
  const tea = (await owner.post('/expenses', { category_id, amount: 50 })).body
  for (const refused of [
    await owner.post('/ledger/transfers', { from_account_id: bank.id, to_account_id: wallet.id, amount: 1 }),
    await owner.post('/ledger/transfers', { from_account_id: wallet.id, to_account_id: bank.id, amount: 1 }),
    await owner.put(`/expenses/${tea.id}`, { category_id, amount: 50, cash_account_id: wallet.id }),
  ])
    expect(refused.code).toBe('not_found')

  // Reversing the transfer returns the money to the deleted account, so the account is restored, too.
  expect((await owner.post(`/ledger/groups/${move.id}/reverse`, { reason: 'wrong bank' })).status).toBe(204)
  expect((await owner.post(`/ledger/groups/${move.id}/reverse`, { reason: 'wrong bank' })).code).toBe(
    'already_voided',
  )
  expect((await owner.get('/ledger/accounts')).body.at(-1)).toMatchObject({
    name: 'Easypaisa',
    balance: 5_000,
  })
  expect((await owner.get('/ledger/transfers')).body).toMatchObject([
    {
      id: move.id,
      from_name: 'Easypaisa',
      to_name: 'Meezan',
      amount: 5_000,
      posted_by_name: 'manager',
      reversed: true,
    },
  ])
  await checkBooks(shop.id)
})

test('if an account is deleted during a transfer into it, only one of the two succeeds', async () => {
  const shop = await startShop()
  const { owner } = shop
  const manager = await shop.hire('manager')
  const [galla] = (await owner.get('/ledger/accounts')).body
  for (let round = 0; round < 5; round++) {
    const { id } = (await owner.post('/ledger/accounts', { kind: 'bank', name: 'HBL' })).body
    const move = { from_account_id: galla.id, to_account_id: id, amount: 100 }
    const [moved, deleted] = await Promise.all([
      manager.post('/ledger/transfers', move),
      owner.delete(`/ledger/accounts/${id}`),
    ])
    expect([
      ['moved', 'account_holds_money'],
      ['not_found', 'deleted'],
    ]).toContainEqual([moved.code ?? 'moved', deleted.code ?? 'deleted'])
  }
  await checkBooks(shop.id)
})

test('a payment cannot be reversed like a transfer, and a salesman sees no account balances', async () => {
  const { owner, hire } = await startShop()
  const [galla] = (await owner.get('/ledger/accounts')).body
  const party = (await owner.post('/parties', { name: 'Ali', kinds: ['customer'] })).body.id
  const payment = (await owner.post('/payments', { party_id: party, direction: 'in', amount: 500 })).body.id
  expect((await owner.post(`/ledger/groups/${payment}/reverse`, { reason: 'a mistake' })).status).toBe(404)

  const [manager, salesman] = [await hire('manager'), await hire('salesman')]
  expect((await manager.patch(`/ledger/accounts/${galla.id}`, { opening_balance: 5 })).code).toBe('forbidden')
  expect((await manager.get(`/ledger/accounts/${galla.id}/book`)).status).toBe(200)
  expect((await salesman.get(`/ledger/accounts/${galla.id}/book`)).code).toBe('forbidden')
  expect((await salesman.get('/reports/dashboard')).body.cash_in_hand).toBeNull()
})

test('an edited expense keeps its number, a stale edit is rejected, and a category in use cannot be deleted', async () => {
  const shop = await startShop()
  const { owner } = shop
  const [rent, bills] = (await owner.get('/expenses/categories')).body
  const [salesman, technician] = [await shop.hire('salesman'), await shop.hire('technician')]
  const expense = (
    await salesman.post('/expenses', { category_id: rent.id, amount: 900, description: 'March' })
  ).body
  const { id: party_id } = (await owner.post('/parties', { name: 'Ali', kinds: ['supplier'] })).body
  const change = {
    party_id,
    category_id: bills.id,
    amount: 1_000.5,
    cash_account_id: expense.cash_account_id,
    date: expense.date,
    staff_user_id: technician.id,
  }
  const stranger = await (await startShop()).hire('technician')
  expect((await owner.put(`/expenses/${expense.id}`, { ...change, staff_user_id: stranger.id })).status).toBe(
    404,
  )
  const corrected = (await owner.put(`/expenses/${expense.id}`, change)).body
  expect(corrected).toMatchObject({
    id: expense.id,
    no: expense.no,
    category_key: 'bills',
    amount: 1_000.5,
    description: null,
    staff_name: 'technician',
    party_name: 'Ali',
    user_name: 'salesman',
  })
  expect((await owner.get('/ledger/accounts')).body[0].balance).toBe(-1_000.5)
  const late = { category_id: bills.id, amount: 900, expense_token: expense.expense_token }
  expect((await owner.put(`/expenses/${expense.id}`, late)).code).toBe('preview_stale')
  // A change of any single field makes the previous `expense_token` stale.
  const [, bank] = (await owner.get('/ledger/accounts')).body
  let { expense_token } = corrected
  for (const changed of [
    { cash_account_id: bank.id },
    { category_id: rent.id },
    { amount: 1_000 },
    { date: addDays(expense.date, -1) },
    { description: 'April' },
    { notes: 'by hand' },
    { staff_user_id: null },
    { party_id: null },
  ]) {
    const edited = await owner.put(`/expenses/${expense.id}`, { ...change, ...changed, expense_token })
    expect(edited.status).toBe(200)
    expect((await owner.put(`/expenses/${expense.id}`, { ...change, expense_token })).code).toBe(
      'preview_stale',
    )
    expense_token = (await owner.put(`/expenses/${expense.id}`, change)).body.expense_token
  }
  expect((await owner.post('/expenses', { category_id: rent.id, amount: 0 })).code).toBe('validation')

  const { database } = await testApp()
  const [added] = await database.transaction((tx) =>
    tx.list<{ id: string }>(sql`
      insert into expense_category (shop_id, key, name) values (${shop.id}, 'parking', 'Parking'), (${shop.id}, 'guard', 'Guard')
      returning id`),
  )
  const own = added!.id
  const spent = (await owner.post('/expenses', { category_id: own, amount: 50 })).body
  expect((await owner.patch(`/expenses/categories/${own}`, { name: 'Parking and tolls' })).status).toBe(200)
  expect((await owner.delete(`/expenses/categories/${own}`)).code).toBe('category_in_use')
  expect((await owner.delete(`/expenses/categories/${rent.id}`)).code).toBe('built_in_category')
  const [latest] = (await owner.get('/expenses')).body
  expect(latest).toMatchObject({ id: spent.id, category_name: 'Parking and tolls' })
  const named = (await owner.get('/expenses/categories')).body.map(({ name }: { name: string }) => name)
  expect(named).toContain('Guard')
  await checkBooks(shop.id)
})

test('an edited payment or expense keeps its bank account and the user who entered it', async () => {
  const { owner, hire } = await startShop()
  const [salesman, ali] = [await hire('salesman'), await addParty(owner)]
  const [, bank] = await expectOk<CashAccount[]>(owner.get('/ledger/accounts'))
  const [rent] = (await owner.get('/expenses/categories')).body
  const online = { method: 'online', bank: 'HBL' }
  const taken = { party_id: ali.id, direction: 'in', amount: 700, payment: online }
  const payment = await expectOk<Payment>(salesman.post('/payments', taken))
  const expense = await expectOk<Expense>(salesman.post('/expenses', { category_id: rent.id, amount: 40 }))

  await expectOk(owner.put(`/payments/${payment.id}`, { amount: 900, reason: 'Typed wrong' }))
  const correct = (change: object) =>
    expectOk<Expense>(owner.put(`/expenses/${expense.id}`, { category_id: rent.id, amount: 40, ...change }))
  await correct({ cash_account_id: bank!.id })
  expect(await correct({ amount: 50 })).toMatchObject({ account_name: 'Bank', user_name: 'salesman' })
  expect((await owner.get('/payments')).body[0]).toMatchObject({ amount: 900, method: 'online' })
  const accounts = await expectOk<CashAccount[]>(owner.get('/ledger/accounts'))
  expect(accounts.map(({ balance }) => balance)).toEqual([0, 850])
  const staff = await expectOk<StaffActivityRow[]>(owner.get('/staff-activity'))
  expect(staff.map(({ user_name, received }) => [user_name, received])).toEqual([
    ['Bilal', 0],
    ['salesman', 900],
  ])
})

test('an online payment goes into the account named after its bank, not into an account with a similar name', async () => {
  const { owner } = await startShop()
  const party = await addParty(owner)
  const names = ['MCB Islamic', 'MCB', 'Zarai Taraqiati Bank (ZTBL)', 'Alfalah 0123']
  // If two accounts belong to the same bank, customers' payments go into the first one.
  for (const name of [...names, 'HBL Konnect', 'HBL Gulberg 0123', 'HBL new'])
    await expectOk(owner.post('/ledger/accounts', { kind: 'bank', name }))
  const paid = {
    'MCB Islamic': 100,
    MCB: 20,
    'Zarai Taraqiati Bank (ZTBL)': 3,
    'Bank Alfalah': 4_000,
    UBL: 50_000,
    HBL: 600_000,
  }
  for (const [bank, amount] of Object.entries(paid))
    await expectOk(
      owner.post('/payments', {
        party_id: party.id,
        direction: 'in',
        amount,
        payment: { method: 'online', bank },
      }),
    )
  const accounts: CashAccount[] = (await owner.get('/ledger/accounts')).body
  expect(Object.fromEntries(accounts.map(({ name, balance }) => [name, balance]))).toEqual({
    'Cash (galla)': 0,
    Bank: 50_000,
    'MCB Islamic': 100,
    MCB: 20,
    'Zarai Taraqiati Bank (ZTBL)': 3,
    'Alfalah 0123': 4_000,
    'HBL Konnect': 0,
    'HBL Gulberg 0123': 600_000,
    'HBL new': 0,
  })
})
