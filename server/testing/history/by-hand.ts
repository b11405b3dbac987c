import type { Day } from '../../../contract/days.ts'
import { sumOf, toRupees } from '../../../contract/money.ts'
import { rawSql, sql } from '../../core/database/database.ts'
import type { Period } from '../../core/periods.ts'
import { testApp } from '../shop.ts'

// biome-ignore lint/suspicious/noExplicitAny: rows as they are stored
type Row = Record<string, any>

const tables = [
  ...['sale', 'sale_line', 'purchase', 'purchase_line', 'bill_return', 'bill_return_line'],
  ...['payment', 'expense', 'repair_job', 'lab_trip', 'journal_entry', 'journal_line'],
] as const

/**
 * Calculates a shop's figures from its documents, as a clerk would do on paper. It uses no SQL of the reports and no stored sums.
 */
export async function readByHand(shop: string) {
  const { database } = await testApp()
  const all = {} as Record<(typeof tables)[number], Row[]>
  const categories = await database.snapshot(async (tx) => {
    for (const table of tables)
      all[table as 'sale'] = await tx.list(sql`select * from ${rawSql(table)} where shop_id = ${shop}`)
    return tx.list<Row>(sql`select id, key from expense_category`)
  })
  const find = (rows: Row[], id: string) => rows.find((row) => row.id === id)!
  const total = (rows: Row[], field: string) => sumOf(rows, (row) => row[`${field}_paisa`])
  const net = (lines: Row[]) => total(lines, 'debit') - total(lines, 'credit')
  const withoutTax = (lines: Row[]) => total(lines, 'net_total') - total(lines, 'tax')
  const linesOf = (bills: Row[], bill: 'sale' | 'purchase') =>
    all[`${bill}_line`]!.filter((line) => bills.some(({ id }) => id === line[`${bill}_id`]))
  const entries = new Map(all.journal_entry!.map((entry) => [entry.id, entry]))
  const ledger = all.journal_line!.map((line): Row => ({ ...entries.get(line.entry_id), ...line }))

  function figuresOf({ date_from, date_to }: Period) {
    const live = (rows: Row[] | undefined, day = 'day') =>
      rows!.filter((row) => !row.voided_at && row[day] >= date_from && row[day] <= date_to)
    const booked = (account: string, ...notBy: string[]) =>
      net(
        live(ledger).filter(
          (line) => line.account === account && !line.reversed && !notBy.includes(line.type),
        ),
      )

    const [sales, purchases] = [live(all.sale), live(all.purchase)]
    const [sold, bought] = [linesOf(sales, 'sale'), linesOf(purchases, 'purchase')]
    const returns = live(all.bill_return).filter(({ kind }) => kind === 'sale')
    const cameBack = all
      .bill_return_line!.filter((line) => returns.some(({ id }) => id === line.return_id))
      .map((line) => find(all.sale_line!, line.sale_line_id))
    const everBack = all.bill_return!.filter(({ voided_at }) => !voided_at)
    const kept = sold.filter(
      ({ id }) =>
        !all.bill_return_line!.some((line) => line.sale_line_id === id && find(everBack, line.return_id)),
    )
    const sentBack = everBack.filter(({ purchase_id }) => find(purchases, purchase_id))
    const spent = live(all.expense)
    const ofKind = (kind: string) =>
      spent.filter(({ category_id }) => find(categories, category_id).key === kind)
    const [drawn, taxPaid] = [ofKind('owner_drawing'), ofKind('tax_payable')]
    const jobs = live(all.repair_job, 'closed_on').filter(({ party_id }) => party_id)
    const repairBills = total(
      jobs.filter(({ status }) => status === 'delivered'),
      'total',
    )
    const trips = all.lab_trip!.filter(({ job_id }) => find(jobs, job_id))
    const paid = (direction: string, isLending: boolean) =>
      total(
        live(all.payment).filter((one) => one.direction === direction && one.is_lending === isLending),
        'amount',
      )
    // A record that was entered and voided within these days has moved no money.
    const moved = live(ledger).filter(({ account }) => account === 'cash')
    const within = new Set(moved.map(({ entry_id }) => entry_id))
    // Find the journal entries for the owner's drawings and for sales tax, which aren't expenses. Search all days, because a
    // correction can be booked later.
    const noExpenses = ledger.flatMap(({ type, account, entry_id }) =>
      type === 'expense' && ['owner_drawing', 'tax_payable'].includes(account) ? [entry_id as string] : [],
    )
    const cash = moved.filter(
      ({ cause, reverses_id, reversed_by_id }) =>
        !(cause === 'void' && within.has(reverses_id)) &&
        !(within.has(reversed_by_id) && entries.get(reversed_by_id)?.cause === 'void'),
    )

    const net_sales = withoutTax(sold) - withoutTax(cameBack)
    // Pieces can be sold before they are bought. Their real cost is booked after the purchase, and is added here.
    const cogs = total(sold, 'cost') - total(returns, 'cost') + booked('cogs', 'invoice', 'sale_return')
    const expenses =
      total(spent, 'amount') -
      total(drawn, 'amount') -
      total(taxPaid, 'amount') +
      booked('purchases', 'expense') +
      booked('expense:stock_loss', 'expense')
    const repair_income = repairBills - total(jobs, 'parts_cost') - total(trips, 'final_cost')
    const other_income = total(returns, 'kept') - booked('other_income', 'sale_return')
    const paisa = {
      net_sales,
      cogs,
      expenses,
      repair_income,
      other_income,
      net_profit: net_sales - cogs - expenses + repair_income + other_income,
      sales_returns: withoutTax(cameBack),
      tax: total(sold, 'tax'),
      tax_net: total(sold, 'tax') - total(cameBack, 'tax'),
      drawings: total(drawn, 'amount'),
      tax_paid: total(taxPaid, 'amount'),
      billed: total(sold, 'net_total'),
      sales_total: total(kept, 'net_total'),
      sold_to_named: total(
        kept.filter(({ sale_id }) => find(sales, sale_id).party_id),
        'net_total',
      ),
      taken_for_repairs: net(
        cash.filter(({ money_reason, reversed }) => money_reason === 'repairs' && !reversed),
      ),
      profit_on_bills: withoutTax(kept) - total(kept, 'cost'),
      profit_on_sales: net_sales - cogs,
      // Cost that was booked after the sale, because the pieces had been sold before they were bought. It belongs to no bill.
      costs_found_later: booked('cogs', 'invoice', 'sale_return'),
      paid_with_bills: total(sales, 'paid'),
      exchanged: total(sales, 'set_off'),
      udhaar_given: total(sold, 'net_total') - total(sales, 'paid') - total(sales, 'set_off'),
      udhaar_taken: total(bought, 'landed_cost') - total(purchases, 'paid') - total(purchases, 'set_off'),
      udhaar_received: paid('in', false),
      paid_to_people: paid('out', false),
      lent: paid('out', true),
      borrowed: paid('in', true),
      bought: total(bought, 'landed_cost'),
      purchases: total(bought, 'landed_cost') - total(sentBack, 'amount') + total(sentBack, 'kept'),
      returned: total(cameBack, 'net_total'),
      refunded: total(returns, 'refund'),
      cuts: total(returns, 'kept'),
      repair_bills: repairBills,
      ...movesOf(cash, new Set(noExpenses)),
    }
    const phones = (lines: Row[]) => lines.filter(({ device_id }) => device_id).length
    return {
      ...(Object.fromEntries(
        Object.entries(paisa).map(([name, amount]) => [name, toRupees(amount)]),
      ) as typeof paisa),
      bills: sales.length,
      phones_sold: phones(sold),
      phones_bought: phones(bought),
      phones_returned: phones(cameBack),
    }
  }

  /** Adds up the money that came in and went out. If an amount was corrected, only the new amount counts. */
  function movesOf(cash: Row[], noExpenses: Set<string>) {
    const sums: Record<string, number> = {}
    for (const { entry_id, cash_account_id, money_reason, cause, debit_paisa, credit_paisa } of cash) {
      const reason = cause === 'correction' ? money_reason.replace('reversal_of_', '') : money_reason
      const key = `${cash_account_id} ${reason} ${noExpenses.has(entry_id)}`
      sums[key] = (sums[key] ?? 0) + debit_paisa - credit_paisa
    }
    return {
      money_in: sumOf(Object.values(sums), (paisa) => Math.max(paisa, 0)),
      money_out: sumOf(Object.values(sums), (paisa) => Math.max(-paisa, 0)),
    }
  }

  function balancesOn(day: Day) {
    const of = (account: string) => ledger.filter((line) => line.account === account && line.day <= day)
    const people = of('people')
    const khatas = [...new Set(people.map(({ party_id }) => party_id))].map((id) =>
      net(people.filter(({ party_id }) => party_id === id)),
    )
    return {
      money: toRupees(net(of('cash'))),
      inventory: toRupees(net(of('inventory'))),
      to_get: toRupees(sumOf(khatas, (paisa) => Math.max(paisa, 0))),
      to_give: toRupees(sumOf(khatas, (paisa) => Math.max(-paisa, 0))),
    }
  }

  return { figuresOf, balancesOn }
}
export type ByHand = Awaited<ReturnType<typeof readByHand>>
