import type { Day } from '../../../contract/days.ts'
import type { CashAccountKind } from '../../../contract/ledger/accounts.ts'
import { bankKinds, type MoneyReason, onItsWayKinds } from '../../../contract/ledger/books.ts'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import { moneyMoves } from '../../books/cash-accounts.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { mapDays, type Period } from './periods.ts'

/*
 * Money by reason. Every entry counts on its own day: what a deleted bill gives back goes out on the day of the delete. Only
 * what was undone within the asked days counts as never moved. What the owner took and the sales tax that was paid over are no
 * expenses: they stand under other.
 */

/** The reasons of each side in the order in which they are listed, and what the day report calls them. */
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
/** Paisa by reason, in the order above; after them corrections from the other side, then `reversal_of_…`. No zeros. */
type ByReason = Record<string, Paisa>

export interface Flows {
  in: ByReason
  out: ByReason
  /** Moves between the shop's own accounts stand on both sides. */
  in_paisa: Paisa
  out_paisa: Paisa
  /** Without those moves and their undoing. */
  inflows_paisa: Paisa
  outflows_paisa: Paisa
  /** What moved for a reason, without all that was deleted or corrected: udhaar received, paid to people, transfers. */
  live: (reason: MoneyReason) => Paisa
}

/** Of all money accounts together, and by `of(id)` of one. */
export async function readFlows(tx: Transaction, shop: string, period: Period) {
  const moves = await tx.list<Move>(sql`
    select cash_account_id, why, sum(in_paisa)::bigint as "in", sum(out_paisa)::bigint as out, sum(live_paisa)::bigint as live
    from ${moneyMoves(shop, period)} move group by 1, 2`)
  return {
    ...flowsOf(moves),
    of: (account: string) => flowsOf(moves.filter((move) => move.cash_account_id === account)),
  }
}

type Move = { cash_account_id: string; why: string } & Record<Side | 'live', Paisa>

function flowsOf(moves: Move[]): Flows {
  const total = (side: Side | 'live', counts: (why: string) => boolean = () => true): Paisa =>
    sumOf(moves, (move) => (counts(move.why) ? move[side] : 0))
  const byReason = (side: Side) => {
    const reasons = Object.keys({ ...moneyReasons[side], ...moneyReasons.in, ...moneyReasons.out })
    return Object.fromEntries(
      [...reasons, ...reasons.map((reason) => `reversal_of_${reason}`)]
        .map((reason) => [reason, total(side, (why) => why === reason)])
        .filter(([, paisa]) => paisa !== 0),
    )
  }
  const isOutside = (why: string) => !why.includes('transfer_')
  return {
    in: byReason('in'),
    out: byReason('out'),
    in_paisa: total('in'),
    out_paisa: total('out'),
    inflows_paisa: total('in', isOutside),
    outflows_paisa: total('out', isOutside),
    live: (reason) => Math.abs(total('live', (why) => why.replace('reversal_of_', '') === reason)),
  }
}

type Group<S extends Side> = (typeof moneyReasons)[S][keyof (typeof moneyReasons)[S]] & string

/** One side under the day report's few headings, each of them there. */
export function groupReasons<S extends Side>(flows: Flows, side: S) {
  const headings: Record<string, string> = moneyReasons[side]
  const amounts = Object.entries(flows[side])
  return Object.fromEntries(
    Object.values(headings).map((heading) => [
      heading,
      sumOf(amounts, ([reason, paisa]) => ((headings[reason] ?? 'other') === heading ? paisa : 0)),
    ]),
  ) as Record<Group<S>, Paisa>
}

/** At the end of a day. */
export async function sumHeldOn(tx: Transaction, shop: string, day: Day) {
  const accounts = await listMoneyOn(tx, shop, { day })
  const held = (...kinds: CashAccountKind[]) =>
    sumOf(accounts, ({ kind, paisa }) => (kinds.includes(kind) ? paisa.day : 0))
  return {
    in_drawers: held('cash'),
    in_banks: held(...bankKinds),
    on_its_way: held(...onItsWayKinds),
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
 * Each money account at the end of the named days, `{ opening: dayBefore(period), closing: period.date_to }`: what it holds
 * now, less what moved it since. Deleted accounts are among them, for they may have held money then.
 */
export async function listMoneyOn<Name extends string>(
  tx: Transaction,
  shop: string,
  days: Record<Name, Day>,
): Promise<MoneyAccount<Name>[]> {
  const ends = [...new Set(Object.values<Day>(days))].sort()
  const since = await tx.list<{ cash_account_id: string; after: Day; paisa: Paisa }>(sql`
    select cash_account_id, (${ends}::date[])[width_bucket(day - 1, ${ends}::date[])] as after,
      sum(debit_paisa - credit_paisa)::bigint as paisa
    from ledger_day where shop_id = ${shop} and day > ${ends[0]} and account = 'cash' group by 1, 2`)
  const accounts = await tx.list<Omit<MoneyAccount<Name>, 'paisa'> & { balance_paisa: Paisa }>(sql`
    select id as cash_account_id, name, name_ur, kind, hidden_at is not null as is_hidden, balance_paisa
    from cash_account where shop_id = ${shop}
    order by is_default desc, kind in ('cheque', 'remittance'), created_at, id`)
  return accounts.map(({ balance_paisa, ...account }) => {
    const moves = since.filter((move) => move.cash_account_id === account.cash_account_id)
    const on = (day: Day) => balance_paisa - sumOf(moves, (move) => (move.after >= day ? move.paisa : 0))
    return { ...account, paisa: mapDays(days, on) }
  })
}
