import { type Day, middayOf } from '../../contract/days.ts'
import { type Paisa, sumOf, toPaisa } from '../../contract/money.ts'
import type { OpeningBalanceEntry, OpeningBalanceItem } from '../../contract/parties.ts'
import { readKhata } from '../books/khata.ts'
import { credit, debit, postEntry, reverseEntries } from '../books/ledger.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { allocateDocumentNumber } from '../core/document-numbers.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../core/http/requests.ts'
import { markVoided } from '../core/mark-voided.ts'
import { createDebt, deleteDebt } from './debts.ts'

/** Balances from people's paper khatas, from the time before the shop used this program. */
export const openingBalances = defineRoutes((on) => {
  on.get('/ledger/parties/:id/opening-balances', { who: ownerOrManager }, (tx, asker, { id }) =>
    listOpeningBalances(tx, asker.shop, id),
  )
  on.post('/ledger/parties/:id/opening-balance', { who: ownerOrManager, idempotent: true }, addOpeningBalance)
  on.post('/ledger/opening-balances/:id/undo', { who: ownerOrManager, idempotent: true }, voidOpeningBalance)
})

async function listOpeningBalances(tx: Transaction, shop: string, partyId: string) {
  const rows = await tx.list<Omit<OpeningBalanceEntry, 'at'> & { day: Day }>(sql`
    select id as group_id, party_owes, rupees(amount_paisa) as amount, memo, day, voided_at is not null as deleted
    from opening_balance where shop_id = ${shop} and party_id = ${partyId} order by day desc, created_at desc`)
  return rows.map(({ day, ...row }): OpeningBalanceEntry => ({ ...row, at: middayOf(day).toISOString() }))
}

/** Adds an old balance to a party's khata. Stock, cash and profit do not change. */
export async function addOpeningBalance(
  tx: Transaction,
  asker: Asker,
  request: RequestTo<'POST /ledger/parties/:id/opening-balance'>,
) {
  const party = await readKhata(tx, asker.shop, request.id)
  const { party_owes, items, memo } = request
  const settledPaisa = toPaisa(request.settled)
  const amount = items ? sumItemValues(items) - settledPaisa : toPaisa(request.amount ?? 0)
  if (amount <= 0) throw new Refusal('nothing_left')
  const day = request.as_of ?? asker.day

  const no = await allocateDocumentNumber(tx, asker.shop, 'opening_balance', 'OLD')
  const { id } = await tx.one<{ id: string }>(sql`
    insert into opening_balance (shop_id, no, party_id, party_owes, amount_paisa, items, settled_paisa, memo, day, user_id)
    values (${asker.shop}, ${no}, ${party.id}, ${party_owes}, ${amount}, ${items ? JSON.stringify(items) : null},
      ${items ? settledPaisa : null}, ${memo}, ${day}, ${asker.user.id})
    returning id`)
  const document = { id, no }
  const khataAccount = { party: party.id, movement: 'other' } as const
  await postEntry(
    tx,
    asker,
    { type: 'opening_balance', document, day, party: party.id, memo },
    party_owes
      ? [debit(khataAccount, amount), credit('equity', amount)]
      : [debit('equity', amount), credit(khataAccount, amount)],
  )
  await createDebt(tx, asker, {
    type: 'opening_balance',
    document,
    party: party.id,
    direction: party_owes ? 'in' : 'out',
    day,
    amount_paisa: amount,
  })
  await logActivity(tx, asker, {
    action: 'opening_balance',
    entity: 'party',
    ref: party.name,
    amount_paisa: amount,
    security: {
      kind: 'opening_balance',
      label: party.name,
      ref: no,
      reason: memo,
      amount_paisa: party_owes ? amount : -amount,
      link: { type: 'party', id: party.id },
    },
  })
  return { group_id: id }
}

const sumItemValues = (items: OpeningBalanceItem[]) =>
  sumOf(items, ({ qty, rate }) => qty * toPaisa(Number(rate)))

export async function voidOpeningBalance(
  tx: Transaction,
  asker: Asker,
  { id, reason }: RequestTo<'POST /ledger/opening-balances/:id/undo'>,
) {
  const { no, party_id, amount_paisa } = await tx.read<{ no: string; party_id: string; amount_paisa: Paisa }>(
    sql`select no, party_id, amount_paisa from opening_balance where shop_id = ${asker.shop} and id = ${id}`,
  )
  const party = await readKhata(tx, asker.shop, party_id)
  if (!(await markVoided(tx, asker, 'opening_balance', id, reason))) throw new Refusal('already_voided')
  await reverseEntries(tx, asker, id, { kind: 'void', reason })
  // The payments that had paid this balance become free money again.
  await deleteDebt(tx, asker, id)
  await logActivity(tx, asker, {
    action: 'reverse',
    entity: 'ledger_group',
    ref: party.name,
    amount_paisa,
    security: {
      kind: 'reversal',
      label: party.name,
      ref: no,
      reason,
      link: { type: 'party', id: party.id },
    },
  })
}
