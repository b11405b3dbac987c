/*
 * Loads a shop's documents and journal into memory in one database snapshot, then works out
 * figures from those rows in plain TypeScript. Sales, purchases and repairs come mainly from their
 * documents, while cash moves, costs booked later and balances come from the journal lines. The
 * two returned functions share the loaded rows, so anything written afterwards isn't seen until
 * calculateByHand runs again. Amounts are added in paisa and become rupees only in the results.
 */
import type { Day } from '../../../contract/days.ts'
import { sumOf, toRupees } from '../../../contract/money.ts'
import { rawSql, sql } from '../../core/database/database.ts'
import type { Period } from '../../core/periods.ts'
import { testApp } from '../shop.ts'

// biome-ignore lint/suspicious/noExplicitAny: rows as they are stored
type Row = Record<string, any>

/**
 * These names go into the query through rawSql, so they must stay fixed table names, and each
 * table needs a shop_id column.
 */
const tables = [
  ...['sale', 'sale_line', 'purchase', 'purchase_line', 'bill_return', 'bill_return_line'],
  ...['payment', 'expense', 'repair_job', 'lab_trip', 'journal_entry', 'journal_line'],
] as const

/**
 * Calculates a shop's figures from its documents, as a clerk would do on paper. It uses no SQL of the reports and no stored sums.
 */
export async function calculateByHand(shop: string) {
  const { database } = await testApp()
  const rowsByTable = {} as Record<(typeof tables)[number], Row[]>
  const categories = await database.snapshot(async (tx) => {
    for (const table of tables)
      rowsByTable[table as 'sale'] = await tx.list(
        sql`select * from ${rawSql(table)} where shop_id = ${shop}`,
      )
    // Categories are read without a shop filter. That does no harm, because they are only looked
    // up by the ids in this shop's expenses.
    return tx.list<Row>(sql`select id, key from expense_category`)
  })
  // The `!` only satisfies the type checker. For an id without a row the result is undefined, and
  // several filters below rely on that to test membership.
  const findRow = (rows: Row[], id: string) => rows.find((row) => row.id === id)!
  const sumField = (rows: Row[], field: string) => sumOf(rows, (row) => row[`${field}_paisa`])
  // Accounts that grow by credit, such as other_income, come out negative here. Callers must
  // subtract them to add them.
  const sumDebits = (lines: Row[]) => sumField(lines, 'debit') - sumField(lines, 'credit')
  const withoutTax = (lines: Row[]) => sumField(lines, 'net_total') - sumField(lines, 'tax')
  const linesOf = (bills: Row[], bill: 'sale' | 'purchase') =>
    rowsByTable[`${bill}_line`]!.filter((line) => bills.some(({ id }) => id === line[`${bill}_id`]))
  const entries = new Map(rowsByTable.journal_entry!.map((entry) => [entry.id, entry]))
  // The line is spread last, so its own values win where both rows have a column of the same name.
  const ledger = rowsByTable.journal_line!.map((line): Row => ({ ...entries.get(line.entry_id), ...line }))

  function figuresOf({ date_from, date_to }: Period) {
    // Both ends of the period count. A row whose day is null fails the comparison, so a repair
    // without a closing day is left out.
    const listLive = (rows: Row[] | undefined, day = 'day') =>
      rows!.filter((row) => !row.voided_at && row[day] >= date_from && row[day] <= date_to)
    // Callers exclude the entry types whose amounts they already take from the documents, which
    // would otherwise count twice.
    const sumBooked = (account: string, ...excludedTypes: string[]) =>
      sumDebits(
        listLive(ledger).filter(
          (line) => line.account === account && !line.reversed && !excludedTypes.includes(line.type),
        ),
      )

    const [sales, purchases] = [listLive(rowsByTable.sale), listLive(rowsByTable.purchase)]
    const [soldLines, boughtLines] = [linesOf(sales, 'sale'), linesOf(purchases, 'purchase')]
    const returns = listLive(rowsByTable.bill_return).filter(({ kind }) => kind === 'sale')
    // A return is valued at the amounts of the original sale line, which may have been sold before
    // the period. So this searches all sale lines and not just soldLines.
    const returnedLines = rowsByTable
      .bill_return_line!.filter((line) => returns.some(({ id }) => id === line.return_id))
      .map((line) => findRow(rowsByTable.sale_line!, line.sale_line_id))
    // Returns of any day, unlike `returns` above. A phone sold in March and returned in April
    // stays in the net_sales of March, but drops out of its sales_total once the return exists.
    const allLiveReturns = rowsByTable.bill_return!.filter(({ voided_at }) => !voided_at)
    const unreturnedLines = soldLines.filter(
      ({ id }) =>
        !rowsByTable.bill_return_line!.some(
          (line) => line.sale_line_id === id && findRow(allLiveReturns, line.return_id),
        ),
    )
    // These follow the day of the purchase and not the day of the return.
    const purchaseReturns = allLiveReturns.filter(({ purchase_id }) => findRow(purchases, purchase_id))
    const expenseRows = listLive(rowsByTable.expense)
    const expensesOfKind = (kind: string) =>
      expenseRows.filter(({ category_id }) => findRow(categories, category_id).key === kind)
    const [drawings, taxPayments] = [expensesOfKind('owner_drawing'), expensesOfKind('tax_payable')]
    // Parts and lab costs count for all of these jobs, but only delivered ones add a bill.
    const closedRepairs = listLive(rowsByTable.repair_job, 'closed_on').filter(({ party_id }) => party_id)
    const repairBills = sumField(
      closedRepairs.filter(({ status }) => status === 'delivered'),
      'total',
    )
    const labTrips = rowsByTable.lab_trip!.filter(({ job_id }) => findRow(closedRepairs, job_id))
    const sumPayments = (direction: string, isLending: boolean) =>
      sumField(
        listLive(rowsByTable.payment).filter(
          (payment) => payment.direction === direction && payment.is_lending === isLending,
        ),
        'amount',
      )
    // A record that was entered and voided within these days has moved no money.
    const cashLines = listLive(ledger).filter(({ account }) => account === 'cash')
    const entryIdsInPeriod = new Set(cashLines.map(({ entry_id }) => entry_id))
    // Find the journal entries for the owner's drawings and for sales tax, which aren't expenses. Search all days, because a
    // correction can be booked later.
    const nonExpenseEntryIds = ledger.flatMap(({ type, account, entry_id }) =>
      type === 'expense' && ['owner_drawing', 'tax_payable'].includes(account) ? [entry_id as string] : [],
    )
    // Drops an entry and its void only if both are in the period. If 500 came in on the 28th and
    // was voided on the 30th, the period from 28 to 30 shows nothing, the 28th alone shows 500 in,
    // and the 30th alone shows 500 out.
    const countedCashLines = cashLines.filter(
      ({ reversal_kind, reverses_id, reversed_by_id }) =>
        !(reversal_kind === 'void' && entryIdsInPeriod.has(reverses_id)) &&
        !(entryIdsInPeriod.has(reversed_by_id) && entries.get(reversed_by_id)?.reversal_kind === 'void'),
    )

    const net_sales = withoutTax(soldLines) - withoutTax(returnedLines)
    // Pieces can be sold before they are bought. Their real cost is booked after the purchase, and is added here.
    const cogs =
      sumField(soldLines, 'cost') - sumField(returns, 'cost') + sumBooked('cogs', 'invoice', 'sale_return')
    const expenses_in_goods = sumBooked('purchases', 'expense') + sumBooked('expense:stock_loss', 'expense')
    // Drawings and tax payments are stored as expenses too, so they are taken off again.
    const expenses =
      sumField(expenseRows, 'amount') -
      sumField(drawings, 'amount') -
      sumField(taxPayments, 'amount') +
      expenses_in_goods
    const repair_income =
      repairBills - sumField(closedRepairs, 'parts_cost') - sumField(labTrips, 'final_cost')
    // Booked other income is a credit and thus negative: a cut of 500 and a booked credit of 200
    // give 500 - (-200) = 700.
    const other_income = sumField(returns, 'cut') - sumBooked('other_income', 'sale_return')
    // In net_profit, expenses already contains expenses_in_goods, so that figure must not be
    // subtracted a second time.
    const paisa = {
      net_sales,
      cogs,
      expenses,
      expenses_in_goods,
      repair_income,
      other_income,
      net_profit: net_sales - cogs - expenses + repair_income + other_income,
      sales_returns: withoutTax(returnedLines),
      tax: sumField(soldLines, 'tax'),
      tax_net: sumField(soldLines, 'tax') - sumField(returnedLines, 'tax'),
      drawings: sumField(drawings, 'amount'),
      tax_paid: sumField(taxPayments, 'amount'),
      billed: sumField(soldLines, 'net_total'),
      sales_total: sumField(unreturnedLines, 'net_total'),
      sales_without_tax: withoutTax(unreturnedLines),
      sold_to_named: sumField(
        unreturnedLines.filter(({ sale_id }) => findRow(sales, sale_id).party_id),
        'net_total',
      ),
      taken_for_repairs: sumDebits(
        countedCashLines.filter(({ money_reason, reversed }) => money_reason === 'repairs' && !reversed),
      ),
      profit_on_bills: withoutTax(unreturnedLines) - sumField(unreturnedLines, 'cost'),
      profit_on_sales: net_sales - cogs,
      paid_with_bills: sumField(sales, 'paid'),
      exchanged: sumField(sales, 'trade_in'),
      // What the shop paid to customers whose old phone was worth more than the one that they took for it.
      paid_to_exchangers: sumField(
        purchases.filter(({ exchange_id }) => exchange_id),
        'paid',
      ),
      udhaar_given: sumField(soldLines, 'net_total') - sumField(sales, 'paid') - sumField(sales, 'trade_in'),
      udhaar_taken:
        sumField(boughtLines, 'landed_cost') - sumField(purchases, 'paid') - sumField(purchases, 'trade_in'),
      udhaar_received: sumPayments('in', false),
      paid_to_people: sumPayments('out', false),
      lent: sumPayments('out', true),
      borrowed: sumPayments('in', true),
      bought: sumField(boughtLines, 'landed_cost'),
      purchases:
        sumField(boughtLines, 'landed_cost') -
        sumField(purchaseReturns, 'amount') +
        sumField(purchaseReturns, 'cut'),
      returned: sumField(returnedLines, 'net_total'),
      refunded: sumField(returns, 'refund'),
      cuts: sumField(returns, 'cut'),
      repair_bills: repairBills,
      ...sumCashMoves(countedCashLines, new Set(nonExpenseEntryIds)),
    }
    const phones = (lines: Row[]) => lines.filter(({ device_id }) => device_id).length
    // The counts are added after the conversion to rupees, because they aren't amounts of money.
    return {
      ...(Object.fromEntries(
        Object.entries(paisa).map(([name, amount]) => [name, toRupees(amount)]),
      ) as typeof paisa),
      bills: sales.length,
      phones_sold: phones(soldLines),
      phones_bought: phones(boughtLines),
      phones_returned: phones(returnedLines),
    }
  }

  /** Adds up the money that came in and went out. If an amount was corrected, only the new amount counts. */
  function sumCashMoves(cashLines: Row[], nonExpenseEntryIds: Set<string>) {
    const sums: Record<string, number> = {}
    for (const {
      entry_id,
      cash_account_id,
      money_reason,
      reversal_kind,
      debit_paisa,
      credit_paisa,
    } of cashLines) {
      // Removing the prefix puts a corrected amount and its reversal under one key. For 500 in,
      // corrected to 400, the sum is 500 - 500 + 400 = 400. Voids keep the prefix, so a void of an
      // earlier entry counts as a move of its own.
      const reason = reversal_kind === 'correction' ? money_reason.replace('reversal_of_', '') : money_reason
      // The last part keeps drawings and tax payments from being netted against expenses with the
      // same reason.
      const key = `${cash_account_id} ${reason} ${nonExpenseEntryIds.has(entry_id)}`
      sums[key] = (sums[key] ?? 0) + debit_paisa - credit_paisa
    }
    return {
      money_in: sumOf(Object.values(sums), (paisa) => Math.max(paisa, 0)),
      money_out: sumOf(Object.values(sums), (paisa) => Math.max(-paisa, 0)),
    }
  }

  function balancesOn(day: Day) {
    const linesOfAccount = (account: string) =>
      ledger.filter((line) => line.account === account && line.day <= day)
    const people = linesOfAccount('people')
    // Each party is netted separately. If one owes 300 and the shop owes another 100, to_get is
    // 300 and to_give is 100, not 200 and 0.
    const khatas = [...new Set(people.map(({ party_id }) => party_id))].map((id) =>
      sumDebits(people.filter(({ party_id }) => party_id === id)),
    )
    return {
      money: toRupees(sumDebits(linesOfAccount('cash'))),
      inventory: toRupees(sumDebits(linesOfAccount('inventory'))),
      to_get: toRupees(sumOf(khatas, (paisa) => Math.max(paisa, 0))),
      to_give: toRupees(sumOf(khatas, (paisa) => Math.max(-paisa, 0))),
    }
  }

  return { figuresOf, balancesOn }
}
export type HandCalculation = Awaited<ReturnType<typeof calculateByHand>>
