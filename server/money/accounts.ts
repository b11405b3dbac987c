import {
  type AccountBook,
  type AccountTransfer,
  type CashAccount,
  CashAccountChanges,
  CashAccountRequest,
  TransferFilter,
  TransferRequest,
} from '../../contract/accounts.ts'
import { type Paisa, toPaisa, toRupees } from '../../contract/money.ts'
import { ReasonRequest } from '../../contract/payments.ts'
import { findAccount, listBook, listMoves, lockMove } from '../books/cash-accounts.ts'
import { credit, debit, post, reverse } from '../books/ledger.ts'
import { note } from '../core/activity.ts'
import { removeUnused, type Sql, sql, type Transaction } from '../core/database.ts'
import { nextNumber } from '../core/numbers.ts'
import { Refusal } from '../core/refusal.ts'
import { type Asker, everyone, owner, ownerOrManager, subject } from '../core/requests.ts'

/** The shop's drawers, banks and wallets, and money moved between them. */
export const accounts = subject((on) => {
  on.get('/ledger/accounts', { who: everyone }, async (tx, asker) =>
    listAccounts(tx, sql`shop_id = ${asker.shop}`),
  )
  on.post('/ledger/accounts', { who: owner, body: CashAccountRequest, once: true }, openAccount)
  on.patch('/ledger/accounts/:id', { who: owner, body: CashAccountChanges, once: true }, changeAccount)
  on.delete('/ledger/accounts/:id', { who: owner }, deleteAccount)
  on.get('/ledger/accounts/:id/book', { who: ownerOrManager }, readBook)

  on.get('/ledger/transfers', { who: ownerOrManager, query: TransferFilter }, listTransfers)
  on.post('/ledger/transfers', { who: ownerOrManager, body: TransferRequest, once: true }, moveMoney)
  on.post('/ledger/groups/:id/reverse', { who: ownerOrManager, body: ReasonRequest, once: true }, undoMove)
})

type AccountRow = Omit<CashAccount, 'balance' | 'opening_balance'> & {
  balance_paisa: Paisa
  opening_paisa: Paisa
}

async function listAccounts(tx: Transaction, which: Sql): Promise<CashAccount[]> {
  const rows = await tx.list<AccountRow>(sql`
    select id, name, name_ur, kind, balance_paisa, opening_paisa, is_default, account_no from cash_account
    -- A deleted payment can bring money back into an account that was deleted: then it is here again.
    where ${which} and (hidden_at is null or balance_paisa <> 0)
    order by is_default desc, kind in ('cheque', 'remittance'), created_at, id`)
  return rows.map(({ balance_paisa, opening_paisa, ...account }) => ({
    ...account,
    balance: toRupees(balance_paisa),
    opening_balance: toRupees(opening_paisa),
  }))
}

async function readAccount(tx: Transaction, shop: string, id: string): Promise<CashAccount> {
  const [account] = await listAccounts(tx, sql`shop_id = ${shop} and id = ${id}`)
  if (!account) throw new Refusal('not_found')
  return account
}

async function openAccount(
  tx: Transaction,
  asker: Asker,
  account: ReturnType<typeof CashAccountRequest.parse>,
) {
  const { id } = await tx.one<{ id: string }>(sql`
    insert into cash_account (shop_id, kind, name, name_ur, account_no, opened_on)
    values (${asker.shop}, ${account.kind}, ${account.name}, ${account.name_ur}, ${account.account_no}, ${asker.day})
    returning id`)
  await setOpening(tx, asker, id, toPaisa(account.opening_balance))
  await note(tx, asker, { action: 'create', entity: 'cash_account', ref: account.name })
  return readAccount(tx, asker.shop, id)
}

async function changeAccount(
  tx: Transaction,
  asker: Asker,
  { id, name, opening_balance }: ReturnType<typeof CashAccountChanges.parse> & { id: string },
) {
  const account = await findAccount(tx, asker.shop, id)
  // The Urdu name was that of the old one.
  if (name && name !== account.name) {
    await tx.run(
      sql`update cash_account set name = ${name}, name_ur = null where shop_id = ${asker.shop} and id = ${id}`,
    )
  }
  if (opening_balance !== undefined) await setOpening(tx, asker, id, toPaisa(opening_balance))
  await note(tx, asker, { action: 'update', entity: 'cash_account', ref: name ?? account.name })
  return readAccount(tx, asker.shop, id)
}

/** The new opening balance takes the old one's place: the difference counts on the account's first day. */
async function setOpening(tx: Transaction, asker: Asker, id: string, opening: Paisa) {
  const before = await tx.one<{ opening_paisa: Paisa; opened_on: string }>(sql`
    select opening_paisa, opened_on from cash_account where shop_id = ${asker.shop} and id = ${id} for no key update`)
  const difference = opening - before.opening_paisa
  if (!difference) return
  await tx.run(
    sql`update cash_account set opening_paisa = ${opening} where shop_id = ${asker.shop} and id = ${id}`,
  )
  await post(
    tx,
    asker,
    { type: 'opening_balance', document: { id }, day: before.opened_on, memo: 'Opening balance' },
    [debit({ cash: id, reason: 'opening' }, difference), credit('opening_cash', difference)],
  )
}

async function deleteAccount(tx: Transaction, asker: Asker, { id }: { id: string }) {
  const account = await tx.find<{ name: string; is_default: boolean; balance_paisa: Paisa }>(sql`
    select name, is_default, balance_paisa from cash_account where shop_id = ${asker.shop} and id = ${id} for update`)
  if (!account) throw new Refusal('not_found')
  if (account.is_default) throw new Refusal('main_account')
  if (account.balance_paisa !== 0) throw new Refusal('account_holds_money', { name: account.name })
  const removed = await removeUnused(
    tx,
    sql`delete from cash_account where shop_id = ${asker.shop} and id = ${id}`,
  )
  if (!removed)
    await tx.run(sql`update cash_account set hidden_at = now() where shop_id = ${asker.shop} and id = ${id}`)
  await note(tx, asker, { action: 'delete', entity: 'cash_account', ref: account.name })
}

// Years of a busy drawer are more than a phone can show.
const longestBook = 500

async function readBook(tx: Transaction, asker: Asker, { id }: { id: string }): Promise<AccountBook> {
  await findAccount(tx, asker.shop, id)
  const lines = await listBook(tx, asker.shop, id, longestBook)
  return {
    rows: lines.map((line) => ({
      entry_id: line.entry_id,
      memo: [line.document_no, line.party_name, line.memo].filter(Boolean).join(' · ') || null,
      at: line.at.toISOString(),
      in: toRupees(line.debit_paisa),
      out: toRupees(line.credit_paisa),
      balance: toRupees(line.balance_paisa),
      reversed: line.reversed,
    })),
  }
}

async function moveMoney(
  tx: Transaction,
  asker: Asker,
  { amount, note: memo, ...move }: ReturnType<typeof TransferRequest.parse>,
) {
  if (move.from_account_id === move.to_account_id) throw new Refusal('same_account')
  const from = await findAccount(tx, asker.shop, move.from_account_id)
  const to = await findAccount(tx, asker.shop, move.to_account_id)
  const document = { id: crypto.randomUUID(), no: await nextNumber(tx, asker.shop, 'transfer', 'TRF') }
  await post(tx, asker, { type: 'transfer', document, memo }, [
    debit({ cash: to.id, reason: 'transfer_in' }, toPaisa(amount)),
    credit({ cash: from.id, reason: 'transfer_out' }, toPaisa(amount)),
  ])
  await note(tx, asker, {
    action: 'create',
    entity: 'ledger_group',
    ref: `${from.name} → ${to.name}`,
    amountPaisa: toPaisa(amount),
  })
  return { id: document.id }
}

async function listTransfers(
  tx: Transaction,
  asker: Asker,
  { limit }: { limit: number },
): Promise<AccountTransfer[]> {
  const moves = await listMoves(tx, asker.shop, limit)
  return moves.map(({ amount_paisa, at, ...move }) => ({
    ...move,
    amount: toRupees(amount_paisa),
    at: at.toISOString(),
  }))
}

/** Undoes a move between accounts, and nothing else: bills, payments and expenses have their own ways back. */
async function undoMove(tx: Transaction, asker: Asker, { id, reason }: { id: string; reason: string }) {
  const move = await lockMove(tx, asker.shop, id)
  if (!move) throw new Refusal('not_found')
  if (move.reversed) throw new Refusal('already_voided')
  await reverse(tx, asker, id, { cause: 'delete', reason })
  await note(tx, asker, { action: 'reverse', entity: 'ledger_group', ref: move.document_no })
}
