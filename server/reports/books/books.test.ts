/*
 * Compares a shop's accounting reports with figures worked out by hand. The tests trade through
 * the example days or set up a small shop, read the reports as the owner, then change something
 * such as a bill, an account or a category and read again. The example days build on each other's
 * balances, so they run in order. The same amounts are reached through the balance sheet, trial
 * balance, chart, ledger and CSV export, so a change that reaches one report but not the others
 * shows up here.
 */
import { expect, test } from 'vitest'
import { shopDay } from '../../../contract/days.ts'
import type { CashAccount } from '../../../contract/money/accounts.ts'
import type { ExpenseCategory } from '../../../contract/money/expenses.ts'
import type {
  BalanceSheet,
  LedgerAccount,
  LedgerPage,
  TrialBalance,
} from '../../../contract/reports/books.ts'
import type { BooksChecks } from '../../../contract/reports/checks.ts'
import type { DayReport } from '../../../contract/reports/day.ts'
import type { ProfitLoss } from '../../../contract/reports/tabs.ts'
import { sql } from '../../core/database/database.ts'
import { enterPhone, expectOk, sell } from '../../testing/goods.ts'
import { startShop, type TestUser, testApp } from '../../testing/shop.ts'
import { exampleDays, startWorkedExample } from '../../testing/worked-example.ts'

const sheetOn = (user: TestUser, day: string) =>
  expectOk<BalanceSheet>(user.get(`/reports/balance-sheet?as_of=${day}`))
/**
 * Turns the lines into an object by key, so a test can name just the lines it checks. If two lines
 * had the same key, the last one would win.
 */
const amounts = (lines: BalanceSheet['assets']) =>
  Object.fromEntries(lines.map((line) => [line.key, line.amount]))
const ledgerOf = (user: TestUser, account: string, from: string, to: string, more = '') =>
  expectOk<LedgerPage>(
    user.get(`/reports/general-ledger?account=${account}&date_from=${from}&date_to=${to}${more}`),
  )

/**
 * Stops before the fourth day, which voids a sale of the second day. Tests run that day themselves
 * when they need to read the reports before or after it.
 */
async function tradeThreeDays() {
  const example = await startWorkedExample()
  await example.secondDay()
  await example.thirdDay()
  return example
}

test("the balance sheet of a day matches the worked example, and doesn't change if a bill or an account is deleted later", async () => {
  const { owner, galla, bank, fourthDay } = await tradeThreeDays()
  // The figures keep has = owes + share. On the second day, 143,590 of money + 18,600 receivable +
  // 1,050 inventory = 163,240, and the share is 135,000 capital + 13,150 profit - 5,000 drawings =
  // 143,150. The profit runs on from the start: -500, then -500 + 13,650 = 13,150, then 13,150 -
  // 5,000 = 8,150. On the last two days the shop owes 90 more than the payable, which is sales
  // tax.
  const byHand = [
    {
      has: 175_000,
      owes: 40_500,
      share: 134_500,
      receivable: 5_000,
      inventory: 121_500,
      payable: 40_500,
      profit: -500,
    },
    {
      has: 163_240,
      owes: 20_090,
      share: 143_150,
      receivable: 18_600,
      inventory: 1_050,
      payable: 20_000,
      profit: 13_150,
    },
    {
      has: 158_640,
      owes: 20_490,
      share: 138_150,
      receivable: 8_200,
      inventory: 40_750,
      payable: 20_400,
      profit: 8_150,
    },
  ]
  const read = async (day: string) => {
    const sheet = await sheetOn(owner, day)
    expect(sheet.balanced).toBe(true)
    const lines = amounts([...sheet.assets, ...sheet.liabilities, ...sheet.owner])
    return { has: sheet.total_assets, owes: sheet.total_liabilities, share: sheet.total_owner, ...lines }
  }
  // Promise.all keeps the order of the days, so each result is compared with the entry of byHand
  // for the same day.
  const readAll = () => Promise.all(exampleDays.slice(0, 3).map(read))
  expect(await readAll()).toMatchObject(byHand)
  // These steps come after the three days, so reading those days again must give the same figures.
  // A sheet built from the current bills and the current list of accounts would lose the voided
  // sale and the deleted bank.
  await fourthDay()
  const transfer = { from_account_id: bank.id, to_account_id: galla.id, amount: 4_500 }
  await expectOk(owner.post('/ledger/transfers', transfer))
  await expectOk(owner.delete(`/ledger/accounts/${bank.id}`))
  expect(await readAll()).toMatchObject(byHand)
  expect(await read(exampleDays[3])).toMatchObject({
    profit: -850,
    inventory: 90_750,
    capital: 135_000,
    owner_drawing: -5_000,
  })
  // A day before the first trade gives zeros instead of an error, and a day far ahead gives the
  // state after the latest entry.
  expect(await read('2025-03-02')).toMatchObject({ has: 0, owes: 0, share: 0 })
  expect(await read('2099-01-01')).toEqual(await read(exampleDays[3]))
})

test('each account has either a debit or a credit in the trial balance, and its ledger ends with its balance', async () => {
  const { owner, galla, fourthDay } = await tradeThreeDays()
  await fourthDay()
  const trial = await expectOk<TrialBalance>(owner.get(`/reports/trial-balance?as_of=${exampleDays[2]}`))
  expect(trial).toMatchObject({ debit: 255_740, credit: 255_740, balanced: true })
  expect(trial.rows.filter((row) => row.debit && row.credit)).toEqual([])
  // Sales of 145,100 less the return of 48,000. The void of 60,000 on the fourth day isn't
  // included, because the report is read as of the third day.
  expect(trial.rows).toContainEqual({ key: 'sales', debit: 0, credit: 97_100 })

  const chart = await expectOk<LedgerAccount[]>(owner.get('/reports/chart-of-accounts'))
  const balances = Object.fromEntries(chart.map(({ key, balance }) => [key, balance]))
  expect(balances).toMatchObject({
    tax_payable: 90,
    owner_drawing: -5_000,
    'expense:rent': 10_000,
    payable: 20_400,
  })
  for (const { key, balance } of chart) {
    const page = await ledgerOf(owner, key, exampleDays[1], exampleDays[3])
    // Both khata ledgers show the same lines, so both close at the net balance 8,200 - 20,400 =
    // -12,200 and not at their own balance in the chart.
    const closing = ['receivable', 'payable'].includes(key) ? 8_200 - 20_400 : balance
    // An account without lines in the period has no last row. Its opening balance must then equal
    // its closing balance.
    expect([key, page.closing, page.rows.at(-1)?.balance ?? page.opening, page.count]).toEqual([
      key,
      closing,
      closing,
      page.rows.length,
    ])
    // The rows come from the journal lines and page.debit from the daily sums, so this compares
    // the two tables.
    expect(page.rows.reduce((sum, row) => sum + row.debit, 0)).toBe(page.debit)
  }

  // A deleted sale stays on its own day, and its void is a second line on the day of the deletion.
  // Both are marked as reversed. The void takes the balance from 97,100 to 37,100.
  const sales = await ledgerOf(owner, 'sales', exampleDays[0], exampleDays[3])
  expect(sales.rows.filter((row) => row.reversed)).toMatchObject([
    { type: 'invoice', date: exampleDays[1], party_name: 'Sana', credit: 60_000 },
    { type: 'invoice_void', date: exampleDays[3], debit: 60_000, balance: 37_100 },
  ])
  const whole = await ledgerOf(owner, `cash:${galla.id}`, exampleDays[1], exampleDays[3])
  expect(whole.opening).toBe(48_500)
  // The limit shortens the rows alone. The sums and the count still describe the whole period.
  expect(await ledgerOf(owner, `cash:${galla.id}`, exampleDays[1], exampleDays[3], '&limit=2')).toEqual({
    ...whole,
    rows: whole.rows.slice(0, 2),
  })

  const { body } = await owner.get(
    `/exports/general-ledger?account=sales&date_from=${exampleDays[0]}&format=csv`,
  )
  // A dot doesn't match a line break, so the label, the name and the amount must be in the same
  // row of the file.
  expect(body).toMatch(/Sale \(deleted\),.*Sana.*60000/)
  // The debits are 48,000 + 60,000 = 108,000. The last column holds the closing balance, 145,100 -
  // 108,000 = 37,100, and not a sum of the balances above it.
  expect(body).toMatch(/Total.*108000,145100,37100/)
})

test('a deleted bank account and unused expense categories are left out of the chart of accounts', async () => {
  const { owner } = await startShop()
  const [cash] = await expectOk<CashAccount[]>(owner.get('/ledger/accounts'))
  const [hbl, mcb] = await Promise.all(
    ['HBL', 'MCB'].map((name) =>
      expectOk<CashAccount>(owner.post('/ledger/accounts', { kind: 'bank', name })),
    ),
  )
  const categories = await expectOk<ExpenseCategory[]>(owner.get('/expenses/categories'))
  const rent = categories.find(({ key }) => key === 'rent')
  await expectOk(owner.post('/expenses', { category_id: rent?.id, amount: 700 }))
  await expectOk(owner.delete(`/ledger/accounts/${mcb?.id}`))

  const chart = await expectOk<LedgerAccount[]>(owner.get('/reports/chart-of-accounts'))
  const keys = chart.map(({ key }) => key)
  expect(keys.filter((key) => key.startsWith('expense:'))).toEqual(['expense:rent'])
  expect(keys).toEqual(expect.arrayContaining([`cash:${cash?.id}`, `cash:${hbl?.id}`]))
  expect(keys).not.toContain(`cash:${mcb?.id}`)
  // No step puts money into HBL, yet the sheet must list it. What removes an account is its
  // deletion, not an empty balance.
  const names = (await sheetOn(owner, shopDay(new Date()))).assets.map(({ name }) => name)
  expect(names).toContain('HBL')
  expect(names).not.toContain('MCB')
})

test("paid sales tax is no longer owed and isn't an expense, even if it was entered as an expense in between", async () => {
  const { owner, payTax } = await tradeThreeDays()
  const read = async () => {
    const [sheet, pnl, day, audit] = [
      await sheetOn(owner, exampleDays[2]),
      await expectOk<ProfitLoss>(owner.get(`/reports/profit-loss?date_from=${exampleDays[2]}`)),
      await expectOk<DayReport>(owner.get(`/reports/day?date_from=${exampleDays[2]}`)),
      await expectOk<BooksChecks>(owner.get('/shop-audit/reconcile?preset=all_time')),
    ]
    const still_to_pay = amounts(sheet.liabilities).tax_payable
    const { expenses, other } = day.went_out
    return { still_to_pay, profit: pnl.net_profit, expenses, other, ok: audit.ok }
  }
  // Paying the tax raises other from 200 to 290 and leaves the profit at -5,000. The sheet then
  // has no tax_payable line, so still_to_pay must be set to undefined to replace the 90 copied
  // from unpaid.
  const unpaid = { still_to_pay: 90, profit: -5000, expenses: 0, other: 200, ok: true }
  const paid = { ...unpaid, still_to_pay: undefined, other: 290 }
  expect(await read()).toEqual(unpaid)
  const { id } = await payTax()
  expect(await read()).toEqual(paid)

  const categories = await expectOk<ExpenseCategory[]>(owner.get('/expenses/categories'))
  const changeCategory = (key: string) =>
    expectOk(
      owner.put(`/expenses/${id}`, {
        category_id: categories.find((one) => one.key === key)!.id,
        amount: 90,
      }),
    )
  // As an ordinary expense, the 90 lowers the profit to -5,090 and the tax is owed again. Changing
  // the category back, and then voiding the payment, must leave no trace of the earlier category.
  await changeCategory('taxes')
  expect(await read()).toEqual({ ...unpaid, profit: -5090, expenses: 90 })
  await changeCategory('tax_payable')
  expect(await read()).toEqual(paid)
  await expectOk(owner.post(`/expenses/${id}/void`, { reason: 'Not paid yet' }))
  expect(await read()).toEqual(unpaid)
})

test('the expense category for paying sales tax is offered only while the shop charges or owes sales tax', async () => {
  const { owner, payTax } = await startWorkedExample()
  const isOffered = async () =>
    (await expectOk<ExpenseCategory[]>(owner.get('/expenses/categories'))).some(
      ({ key, is_hidden }) => key === 'tax_payable' && !is_hidden,
    )
  expect(await isOffered()).toBe(true)
  // 18% of 500 is 90, so 590 pays the bill in full and the shop owes 90 of tax.
  await sell(owner, { misc: [{ description: 'Cover', qty: 1, unit_price: 500 }], tax_rate: 18, paid: 590 })
  await expectOk(owner.patch('/shops/current', { tax_enabled: false }))
  // The shop no longer charges tax but still owes the 90, so the category has to stay until that
  // is paid.
  expect(await isOffered()).toBe(true)
  await payTax()
  expect(await isOffered()).toBe(false)
})

test('the Urdu ledger shows an expense under the Urdu name of its category', async () => {
  const { owner } = await startShop()
  const categories = await expectOk<{ id: string; key: string }[]>(owner.get('/expenses/categories'))
  const rent = categories.find(({ key }) => key === 'rent')!
  await expectOk(owner.post('/expenses', { category_id: rent.id, amount: 500, description: 'December' }))
  const { rows } = await expectOk<LedgerPage>(owner.get('/reports/general-ledger?account=expense:rent'))
  // The name of the category is translated, while the description that the user typed stays the
  // same in both languages.
  expect(rows).toMatchObject([{ memo: 'Shop rent · December', memo_ur: 'دکان کا کرایہ · December' }])
  const { body } = await owner.get('/exports/general-ledger?account=expense:rent&format=csv&lang=ur')
  expect(body).toContain('دکان کا کرایہ · December')
})

test('the balance sheet and the trial balance report an imbalance if a khata has a wrong stored balance', async () => {
  const { owner, people } = await startWorkedExample()
  const { database } = await testApp()
  // Writes to the table directly, so that the stored balance moves and the journal doesn't. A
  // difference of one paisa must be enough, so the reports can't compare with a tolerance.
  await database.transaction((tx) =>
    tx.run(sql`update party set balance_paisa = balance_paisa + 1 where id = ${people.bilal.id}`),
  )
  for (const report of ['balance-sheet', 'trial-balance'])
    expect((await owner.get(`/reports/${report}`)).body.balanced).toBe(false)
})

test('the books of both branches stay balanced after goods are transferred between them', async () => {
  const shop = await startShop()
  const branch = await shop.openBranch()
  const phone = await enterPhone(shop.owner, { cost_price: 30_000 })
  await expectOk(shop.owner.post('/transfers', { to_shop_id: branch.id, devices: [phone.id] }))
  // The phone leaves one branch and enters the other at its cost of 30,000. The branch_transfer
  // line carries that change on the owner's side of each sheet, with opposite signs, so the two
  // lines add up to zero.
  for (const [user, other] of [
    [shop.owner, -30_000],
    [branch.owner, 30_000],
  ] as const) {
    const sheet = await expectOk<BalanceSheet>(user.get('/reports/balance-sheet'))
    expect([sheet.balanced, amounts(sheet.owner).branch_transfer]).toEqual([true, other])
  }
})

test("the ledger of an unknown account, or of another shop's account, is refused with an error", async () => {
  const [{ owner }, other] = [await startShop(), await startShop()]
  const [theirs] = (await other.owner.get('/ledger/accounts')).body
  // The journal uses people for khatas, but it isn't the key of a ledger account. Plain JavaScript
  // objects inherit constructor, so a lookup by property name would find it. The key expense:none
  // looks like a deleted category but has no entries.
  for (const account of ['gold', 'people', 'constructor', 'cash:1', `cash:${theirs.id}`, 'expense:none'])
    for (const address of ['/reports/general-ledger', '/exports/general-ledger'])
      expect(await owner.get(`${address}?account=${account}`)).toMatchObject({
        status: 404,
        code: 'unknown_account',
      })
})
