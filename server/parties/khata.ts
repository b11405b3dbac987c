import { type Day, middayOf } from '../../contract/days.ts'
import { type Paisa, toPaisa, toRupees } from '../../contract/money.ts'
import {
  type OldGoodsLine,
  type OpeningBalanceEntry,
  OpeningBalanceRequest,
  type Statement,
  type StatementEntry,
} from '../../contract/parties.ts'
import { ReasonRequest } from '../../contract/payments.ts'
import { findParty, type KhataRow, listKhata, lockParty } from '../books/khata.ts'
import { credit, debit, post, reverse } from '../books/ledger.ts'
import { note } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database.ts'
import { nextNumber } from '../core/numbers.ts'
import { Refusal } from '../core/refusal.ts'
import { type Asker, everyone, ownerOrManager, subject } from '../core/requests.ts'
import { closeDebt, openDebt } from '../money/debts.ts'
import { recountLending } from '../money/lending.ts'

/** A party's khata: its rows, and the old balances that came from the paper one. */
export const khata = subject((on) => {
  on.get(
    '/ledger/parties/:id/statement',
    { who: everyone },
    async (tx, asker, { id }): Promise<Statement> => {
      await findParty(tx, asker.shop, id)
      return { rows: (await listKhata(tx, asker.shop, id)).map(toStatementEntry) }
    },
  )
  on.get('/ledger/parties/:id/opening-balances', { who: ownerOrManager }, (tx, asker, { id }) =>
    listOldBalances(tx, asker.shop, id),
  )
  on.post(
    '/ledger/parties/:id/opening-balance',
    { who: ownerOrManager, body: OpeningBalanceRequest, once: true },
    bookOldBalance,
  )
  on.post(
    '/ledger/opening-balances/:id/undo',
    { who: ownerOrManager, body: ReasonRequest, once: true },
    undoOldBalance,
  )
})

const toStatementEntry = (row: KhataRow): StatementEntry => ({
  entry_id: row.entry_id,
  at: row.at.toISOString(),
  memo: [row.document_no, row.memo].filter(Boolean).join(' · ') || null,
  document_type: row.type,
  document_id: row.document_id,
  debit: toRupees(row.debit_paisa),
  credit: toRupees(row.credit_paisa),
  balance: toRupees(row.balance_paisa),
  reversed: row.reversed,
})

async function listOldBalances(tx: Transaction, shop: string, party: string): Promise<OpeningBalanceEntry[]> {
  const rows = await tx.list<
    Omit<OpeningBalanceEntry, 'amount' | 'at'> & { amount_paisa: Paisa; day: Day }
  >(sql`
    select id as group_id, party_owes, amount_paisa, memo, day, undone_at is not null as deleted from old_balance
    where shop_id = ${shop} and party_id = ${party} order by day desc, created_at desc`)
  return rows.map(({ amount_paisa, day, ...row }) => ({
    ...row,
    amount: toRupees(amount_paisa),
    at: middayOf(day).toISOString(),
  }))
}

/** Brings what was open before the shop began here onto the khata. Stock, money and profit stay as they are. */
async function bookOldBalance(
  tx: Transaction,
  asker: Asker,
  request: ReturnType<typeof OpeningBalanceRequest.parse> & { id: string },
) {
  const party = await lockParty(tx, asker.shop, request.id)
  const { items, settled } = request
  const amount = items ? worthOf(items) - toPaisa(settled) : toPaisa(request.amount ?? 0)
  if (amount <= 0) throw new Refusal('nothing_left')
  const day = request.as_of ?? asker.day

  const no = await nextNumber(tx, asker.shop, 'old_balance', 'OLD')
  const { id } = await tx.one<{ id: string }>(sql`
    insert into old_balance (shop_id, no, party_id, party_owes, amount_paisa, goods, settled_paisa, memo, day, user_id)
    values (${asker.shop}, ${no}, ${party.id}, ${request.party_owes}, ${amount}, ${items ? JSON.stringify(items) : null}, ${items ? toPaisa(settled) : null},
      ${request.memo}, ${day}, ${asker.user.id})
    returning id`)
  const document = { id, no }
  const onKhata = { party: party.id, movement: 'other' } as const
  await post(
    tx,
    asker,
    { type: 'opening_balance', document, day, party: party.id, memo: request.memo },
    request.party_owes
      ? [debit(onKhata, amount), credit('equity', amount)]
      : [debit('equity', amount), credit(onKhata, amount)],
  )
  await openDebt(tx, asker.shop, {
    type: 'opening_balance',
    document,
    party: party.id,
    direction: request.party_owes ? 'in' : 'out',
    day,
    amount_paisa: amount,
  })
  await note(tx, asker, { action: 'opening_balance', entity: 'party', ref: party.name, amountPaisa: amount })
  return { group_id: id }
}

const worthOf = (goods: OldGoodsLine[]) =>
  goods.reduce((sum, line) => sum + line.qty * toPaisa(Number(line.rate)), 0)

async function undoOldBalance(tx: Transaction, asker: Asker, { id, reason }: { id: string; reason: string }) {
  const found = await tx.find<{ party_id: string }>(
    sql`select party_id from old_balance where shop_id = ${asker.shop} and id = ${id}`,
  )
  if (!found) throw new Refusal('not_found')
  const party = await lockParty(tx, asker.shop, found.party_id)
  const undone = await tx.find<{ amount_paisa: number }>(sql`
    update old_balance set undone_at = now(), undone_by = ${asker.user.id}, undo_reason = ${reason}
    where shop_id = ${asker.shop} and id = ${id} and undone_at is null returning amount_paisa`)
  if (!undone) throw new Refusal('already_voided')
  await reverse(tx, asker, id, { cause: 'delete', reason })
  // Money that had paid it is free again, len-den among it.
  await closeDebt(tx, asker.shop, id)
  await recountLending(tx, asker.shop, party.id)
  await note(tx, asker, {
    action: 'reverse',
    entity: 'ledger_group',
    ref: party.name,
    amountPaisa: undone.amount_paisa,
  })
}
