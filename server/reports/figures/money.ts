import type { Day } from '../../../contract/days.ts'
import type { CashAccountKind } from '../../../contract/money/accounts.ts'
import { bankKinds, inTransitKinds, type MoneyReason } from '../../../contract/money/books.ts'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import { moneyMovesSql } from '../../books/cash-accounts.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { mapDays, type Period } from './periods.ts'

/* Money in and out, by reason. */

/** The reasons for money in and money out, in the order in which reports list them, each with its heading in the day report. */
export const moneyReasons = {
  in: {
    sales_now: 'sales',
    udhaar_received: 'udhaar_back',
    repairs: 'repairs',
    borrowed: 'lending',
    transfer_in: 'transfer',
    refund_from_supplier: 'other',
    opening: 'other',
    other_in: 'other',
  },
  out: {
    stock_now: 'stock',
    refunds: 'returns',
    expenses: 'expenses',
    paid_to_people: 'paid_out',
    lent: 'lending',
    transfer_out: 'transfer',
    repair_parts: 'other',
    other_out: 'other',
  },
} as const satisfies Record<Side, Partial<Record<MoneyReason, string>>>

type Side = 'in' | 'out'
/** Amounts by reason, in the order of `moneyReasons`. `reversal_of_…`: money that moved back. */
type AmountsByReason = Record<string, Paisa>

export interface MoneyFlows {
  in: AmountsByReason
  out: AmountsByReason
  /** Transfers between the shop's own accounts are included on both sides. */
  in_paisa: Paisa
  out_paisa: Paisa
  /** Money in and out without transfers between the shop's own accounts. */
  inflows_paisa: Paisa
  outflows_paisa: Paisa
  /** Returns the amount for a reason, without voided and corrected records. */
  liveAmount: (reason: MoneyReason) => Paisa
}

/**
 * Sums the money in and out of all money accounts together. `forAccount(id)` returns the same sums for one account.
 * `drawingsReason`: the reason for what the owner took for himself, and for sales tax paid to the government.
 */
export async function readMoneyFlows(
  tx: Transaction,
  shop: string,
  period: Period,
  drawingsReason: MoneyReason = 'other_out',
) {
  const moves = await tx.list<Move>(sql`
    select cash_account_id, replace(reason, 'other_out', ${drawingsReason}) as reason, sum(in_paisa)::bigint as "in", sum(out_paisa)::bigint as out, sum(live_net_paisa)::bigint as live
    from ${moneyMovesSql(shop, period)} move group by 1, 2`)
  return {
    ...sumFlows(moves),
    forAccount: (account: string) => sumFlows(moves.filter((move) => move.cash_account_id === account)),
  }
}

type Move = { cash_account_id: string; reason: string } & Record<Side | 'live', Paisa>

function sumFlows(moves: Move[]): MoneyFlows {
  const sumMoves = (side: Side | 'live', includesReason: (reason: string) => boolean = () => true): Paisa =>
    sumOf(moves, (move) => (includesReason(move.reason) ? move[side] : 0))
  const sumByReason = (side: Side) => {
    // List the reasons of this side first, and then those of the other side: a reversed payment moves money in the other direction.
    const reasons = Object.keys({ ...moneyReasons[side], ...moneyReasons.in, ...moneyReasons.out })
    return Object.fromEntries(
      [...reasons, ...reasons.map((reason) => `reversal_of_${reason}`)]
        .map((reason) => [reason, sumMoves(side, (moveReason) => moveReason === reason)])
        .filter(([, paisa]) => paisa !== 0),
    )
  }
  const isNoTransfer = (reason: string) => !reason.includes('transfer_')
  return {
    in: sumByReason('in'),
    out: sumByReason('out'),
    in_paisa: sumMoves('in'),
    out_paisa: sumMoves('out'),
    inflows_paisa: sumMoves('in', isNoTransfer),
    outflows_paisa: sumMoves('out', isNoTransfer),
    liveAmount: (reason) =>
      Math.abs(sumMoves('live', (moveReason) => moveReason.replace('reversal_of_', '') === reason)),
  }
}

type Heading<S extends Side> = (typeof moneyReasons)[S][keyof (typeof moneyReasons)[S]] & string

/** Groups money in or out under the few headings of the day report. A heading without money has the amount 0. */
export function groupReasons<S extends Side>(flows: MoneyFlows, side: S) {
  const headingByReason: Record<string, string> = moneyReasons[side]
  const amounts = Object.entries(flows[side])
  return Object.fromEntries(
    Object.values(headingByReason).map((heading) => [
      heading,
      sumOf(amounts, ([reason, paisa]) => ((headingByReason[reason] ?? 'other') === heading ? paisa : 0)),
    ]),
  ) as Record<Heading<S>, Paisa>
}

/** The shop's money at the end of a day: in cash drawers, in banks, and on its way (cheques and money from abroad). */
export async function sumMoneyOn(tx: Transaction, shop: string, day: Day) {
  const accounts = await listMoneyAccountsOn(tx, shop, { day })
  const sumBalances = (...kinds: CashAccountKind[]) =>
    sumOf(accounts, ({ kind, paisa }) => (kinds.includes(kind) ? paisa.day : 0))
  return {
    in_drawers: sumBalances('cash'),
    in_banks: sumBalances(...bankKinds),
    on_its_way: sumBalances(...inTransitKinds),
  }
}

interface MoneyAccount<Name extends string> {
  cash_account_id: string
  name: string
  name_ur: string | null
  kind: CashAccountKind
  is_hidden: boolean
  paisa: Record<Name, Paisa>
}

/**
 * Lists the balance of each money account at the end of each given day, for example `{ opening: dayBefore(period), closing:
 * period.date_to }`. Includes deleted accounts, because they may have had money on that day.
 */
export async function listMoneyAccountsOn<Name extends string>(
  tx: Transaction,
  shop: string,
  days: Record<Name, Day>,
): Promise<MoneyAccount<Name>[]> {
  const distinctDays = [...new Set(Object.values<Day>(days))].sort()
  const laterMoves = await tx.list<{ cash_account_id: string; after: Day; paisa: Paisa }>(sql`
    select cash_account_id, (${distinctDays}::date[])[width_bucket(day - 1, ${distinctDays}::date[])] as after,
      sum(debit_paisa - credit_paisa)::bigint as paisa
    from ledger_day where shop_id = ${shop} and day > ${distinctDays[0]} and account = 'cash' group by 1, 2`)
  const accounts = await tx.list<Omit<MoneyAccount<Name>, 'paisa'> & { balance_paisa: Paisa }>(sql`
    select id as cash_account_id, name, name_ur, kind, deleted_at is not null as is_hidden, balance_paisa
    from cash_account where shop_id = ${shop}
    order by is_default desc, kind in ('cheque', 'remittance'), created_at, id`)
  return accounts.map(({ balance_paisa, ...account }) => {
    const moves = laterMoves.filter((move) => move.cash_account_id === account.cash_account_id)
    const balanceOn = (day: Day) =>
      balance_paisa - sumOf(moves, (move) => (move.after >= day ? move.paisa : 0))
    return { ...account, paisa: mapDays(days, balanceOn) }
  })
}
