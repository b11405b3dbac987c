/*
 * Checks the report figures against a shop whose trades and expected amounts are known in advance.
 * Most tests replay the worked example up to some day, then call the figure functions in a
 * transaction or ask the API, and compare exact sums. Two rules recur: profit follows the day of
 * the bill, even when the bill is changed later, while balances of past days stay as they were.
 * The remaining tests damage the books directly in the database, or check how report periods and
 * chart buckets are chosen. Amounts named `_paisa` are hundredths of the rupee amounts that
 * `inRupees` gives.
 */
import { expect, test } from 'vitest'
import { rawSql, sql, type Transaction } from '../../core/database/database.ts'
import { aSale, expectOk, unitLine } from '../../testing/goods.ts'
import { startShop, testApp } from '../../testing/shop.ts'
import { exampleDays, startWorkedExample, travelTo } from '../../testing/worked-example.ts'
import { withDebt } from '../../trade/bill-sql.ts'
import { listBillTotals, payStatusSql, sumBills } from './by-bill.ts'
import { listAccountBalances, listProfits, readProfit } from './by-book.ts'
import { khatasOnDaySql, readKhataMovements, sumKhatasOn } from './khatas.ts'
import { listMoneyAccountsOn, readMoneyFlows } from './money.ts'
import { listBuckets, oneDay } from './periods.ts'
import { inRupees } from './rupees.ts'
import { sumStockOn } from './stock.ts'

const read = async <Result>(work: (tx: Transaction) => Promise<Result>) =>
  (await testApp()).database.snapshot(work)
/**
 * The weekly totals below need `first` to be Monday 3 March, the start of the last bucket, and
 * `fourth` to lie in the same week.
 */
const [first, second, , fourth] = exampleDays

test("deleting a bill later removes its profit from the bill's day, but keeps all balances of that day", async () => {
  const { shop, owner, units, secondDay, fourthDay } = await startWorkedExample()
  await secondDay()
  const profitOn = async (day: string) => inRupees(await read((tx) => readProfit(tx, shop.id, oneDay(day))))
  expect(await profitOn(first)).toMatchObject({ net_profit: -500, expenses: { purchases: 50_000 } })
  // Net profit is 144,100 - 120,450 - 10,000 = 13,650. Collected tax and the owner's drawing don't
  // lower it.
  expect(await profitOn(second)).toMatchObject({
    gross_sales: 145_100,
    discounts: 1_000,
    net_sales: 144_100,
    cogs: 120_450,
    total_expenses: 10_000,
    net_profit: 13_650,
    tax_collected: 90,
    owner_drawing: 5_000,
  })
  // Read before the fourth day's deletion, so that the same query can be compared afterwards.
  const balances = await read((tx) => listAccountBalances(tx, shop.id, second))

  await fourthDay()
  await expectOk(owner.patch(`/devices/${units.c.id}`, { asking_price: 55_000 }))
  // The deleted bill was 59,000 for a phone that cost 50,000, so its day loses 9,000 of profit:
  // 13,650 becomes 4,650. The day of the deletion shows no loss.
  expect([(await profitOn(second)).net_profit, (await profitOn(fourth)).net_profit]).toEqual([4_650, 0])
  await read(async (tx) => {
    // The expected lists below follow the order of these keys, because `mapDays` keeps it.
    const ends = { before: '2025-03-02', first, second, fourth }
    expect(await listAccountBalances(tx, shop.id, second)).toEqual(balances)
    // Today's sums are corrected by what changed after each day: 18,600 receivable today, less the
    // 13,600 added after the first day, gives 5,000.
    expect(Object.values(await sumKhatasOn(tx, shop.id, ends)).map(inRupees)).toEqual([
      { receivable: 0, payable: 0, receivable_parties: 0, payable_parties: 0 },
      { receivable: 5_000, payable: 40_500, receivable_parties: 1, payable_parties: 1 },
      { receivable: 18_600, payable: 20_000, receivable_parties: 2, payable_parties: 1 },
      { receivable: 18_600, payable: 20_000, receivable_parties: 2, payable_parties: 1 },
    ])
    // The same first day for each khata: a negative balance is what the shop owes, here 40,500
    // rupees.
    expect(
      await tx.list(sql`select balance_paisa from ${khatasOnDaySql(shop.id, first)} khata order by 1`),
    ).toEqual([{ balance_paisa: -4_050_000 }, { balance_paisa: 500_000 }])
    expect(Object.values(await sumStockOn(tx, { shop: shop.id, day: fourth }, ends)).map(inRupees)).toEqual([
      { count: 0, cost_value: 0, asking_value: 0 },
      { count: 3, cost_value: 120_000, asking_value: 144_000 },
      { count: 0, cost_value: 0, asking_value: 0 },
      { count: 1, cost_value: 50_000, asking_value: 55_000 },
    ])
    // The default account is sorted first, so the first row is the cash drawer.
    const [galla] = await listMoneyAccountsOn(tx, shop.id, ends)
    expect(galla?.paisa).toEqual({
      before: 0,
      first: 4_850_000,
      second: 10_909_000,
      fourth: 5_009_000,
    })
    // Reversed sales are an `in` reason that moves money out. The amount equals the drawer's drop
    // from 10,909,000 to 5,009,000, and reasons with a sum of 0 are left out.
    expect((await readMoneyFlows(tx, shop.id, oneDay(fourth))).out).toEqual({
      reversal_of_sales_now: 5_900_000,
    })
    // These movements explain the khata sums above, in rupees: 5,000 + 18,600 given + 3,000 lent -
    // 8,000 received = 18,600 receivable, and 40,500 - 20,500 paid = 20,000 payable.
    expect(await readKhataMovements(tx, shop.id, oneDay(second))).toMatchObject({
      udhaar_given: 1_860_000,
      received: 800_000,
      paid: 2_050_000,
      lent: 300_000,
      other: 0,
    })
    // The deleted bill is left out: net sales of 144,100 plus 90 tax, less 59,000, is 85,190.
    expect(inRupees(await sumBills(tx, 'sale', shop.id, oneDay(second)))).toEqual({
      bills: 2,
      phones: 2,
      billed: 85_190,
      total: 85_190,
      exchanged: 0,
      on_credit: 18_600,
    })
    // More than 31 days, so the buckets are weeks. The first starts on Thursday 30 January with
    // the period, the other five on Mondays.
    const weeks = { date_from: '2025-01-30', date_to: fourth }
    // The week adds up its days after the deletion: -500 + 4,650 = 4,150 rupees.
    expect((await listProfits(tx, shop.id, weeks)).at(-1)).toMatchObject({
      bucket: first,
      net_profit_paisa: 415_000,
    })
    expect((await listBillTotals(tx, 'purchase', shop.id, weeks)).map((row) => row.total_paisa)).toEqual([
      0, 0, 0, 0, 0, 9_200_000,
    ])
    expect(
      await tx.list(sql`
        select ${payStatusSql('purchase')} as status from purchase ${withDebt('purchase')} where purchase.shop_id = ${shop.id} order by no`),
    ).toEqual([{ status: 'partial' }, { status: 'paid' }])
  })
})

test('an edited bill counts once, on its original day', async () => {
  const { shop, owner, bills, people, units, secondDay } = await startWorkedExample()
  await secondDay()
  // Moves only the clock. The example's own fourth day, which deletes a bill, isn't run here.
  await travelTo(fourth)
  const edited = aSale({ party_id: people.sana.id, devices: [unitLine(units.c, 62_000)] })
  await expectOk(owner.post(`/sales/${bills.sana}/replace`, { ...edited, reason: 'Wrong price' }))
  await read(async (tx) => {
    // The price rises from 59,000 to 62,000, so the profit of the original day rises by 3,000,
    // from 13,650 to 16,650 rupees.
    expect((await readProfit(tx, shop.id, oneDay(second))).net_profit_paisa).toBe(1_665_000)
    expect((await readProfit(tx, shop.id, oneDay(fourth))).net_profit_paisa).toBe(0)
    expect((await sumStockOn(tx, { shop: shop.id, day: fourth }, { second })).second.count).toBe(0)
  })
  expect((await owner.get('/shop-audit/reconcile?preset=all_time')).body.ok).toBe(true)
})

// Each row has the key of the check that must fail, the SQL that does the damage, and what the
// check must report. Changing 700 paisa gives a difference of 7 rupees.
test.each([
  [
    'cash',
    `update cash_account set balance_paisa = balance_paisa + 700 where is_default`,
    { name: 'Cash (galla)', diff: 7 },
  ],
  [
    'groups_balanced',
    `update ledger_day set credit_paisa = credit_paisa + 700 where account = 'sales'`,
    { diff: 7 },
  ],
  [
    'party_balances',
    `update party set balance_paisa = balance_paisa - 700 where name = 'Ali'`,
    { name: 'Ali', diff: 7 },
  ],
  ['stock_units', `update device set status = 'in_stock' where cost_paisa = 3000000`, { diff: 1 }],
  [
    'allocations',
    `update debt set settled_paisa = settled_paisa + 100 where document_type = 'payment' and direction = 'out'`,
    { diff: 1 },
  ],
  [
    'account_kinds',
    `update ledger_day set account = 'expense:gone' where account = 'expense:rent'`,
    { name: 'expense:gone' },
  ],
])('the books check "%s" detects corrupted data', async (key, damage, found) => {
  const { shop, owner, secondDay } = await startWorkedExample()
  await secondDay()
  const check = async () => (await owner.get('/shop-audit/reconcile?preset=all_time')).body
  // The books must balance before the damage, or the failure below would prove nothing.
  expect((await check()).ok).toBe(true)
  // The appended condition limits the damage to this shop, so each statement in the table must end
  // with a `where` clause.
  await (await testApp()).database.transaction((tx) =>
    tx.run(sql`${rawSql(damage)} and shop_id = ${shop.id}`),
  )
  const { ok, checks } = await check()
  expect(ok).toBe(false)
  // The damage for `account_kinds` also makes an earlier check fail, which compares the daily sums with the journal lines.
  const failed = checks.filter((one: { ok: boolean }) => !one.ok).slice(key === 'account_kinds' ? 1 : 0)
  // The lists must have equal length, so a further failing check also fails the test.
  expect(failed).toMatchObject([{ key, ...found }])
})

// `as_of` defaults to the last day of the period but never passes today. Sunday ends a week:
// `this_week` goes back six days to 24 February. `all_time` is just today, because the new shop
// has no records.
test.each([
  ['', '2025-03-01', '2025-03-02', '2025-03-02'],
  ['preset=this_week', '2025-02-24', '2025-03-02', '2025-03-02'],
  ['preset=last_week', '2025-02-17', '2025-02-23', '2025-02-23'],
  ['preset=last_month&as_of=2025-01-15', '2025-02-01', '2025-02-28', '2025-01-15'],
  ['preset=this_year&as_of=2030-01-01', '2025-01-01', '2025-03-02', '2025-03-02'],
  ['preset=all_time', '2025-03-02', '2025-03-02', '2025-03-02'],
  ['preset=custom&date_from=2025-02-10&date_to=2025-04-01', '2025-02-10', '2025-04-01', '2025-03-02'],
])(
  'at 00:30 on Sunday 2 March, the report period "%s" is %s to %s',
  async (query, date_from, date_to, as_of) => {
    await travelTo('2025-03-02', '00:30')
    const { owner } = await startShop()
    expect((await owner.get(`/shop-audit/period?${query}`)).body).toMatchObject({ date_from, date_to, as_of })
  },
)

// A missing `date_to` still gives a period, so the year 1025 fails for its length, whereas 30
// February fails because no such day exists.
test.each([
  ['date_from=2025-03-02&date_to=2025-03-01', 'invalid_period'],
  ['date_from=1025-03-02', 'period_too_long'],
  ['date_from=2025-02-30', 'validation'],
  ['preset=soon', 'validation'],
])('the report period "%s" is rejected with its own error code', async (query, code) => {
  const { owner } = await startShop()
  expect(await owner.get(`/shop-audit/period?${query}`)).toMatchObject({ status: 422, code })
})

test('the first bar of a monthly chart starts with the period, and each later bar with its month', () => {
  // These 194 days are over the limit of 180 for weeks, so the buckets are months. The first day
  // is kept although it doesn't start a month.
  expect(listBuckets({ date_from: '2024-08-20', date_to: '2025-03-01' }).slice(0, 2)).toEqual([
    '2024-08-20',
    '2024-09-01',
  ])
})
