import type { Day } from '../../contract/days.ts'
import { type Paisa, toPaisa, toRupees } from '../../contract/money.ts'
import {
  listCashAccounts,
  listTransfers,
  readCashAccount,
  readLiveTransfer,
  readOpenCashAccount,
} from '../books/cash-accounts.ts'
import { chooseBookingDay } from '../books/days.ts'
import { credit, debit, postEntry, reverseEntries } from '../books/ledger.ts'
import { logActivity } from '../core/activity.ts'
import { deleteIfUnused, sql, type Transaction } from '../core/database/database.ts'
import { allocateDocumentNumber } from '../core/document-numbers.ts'
import { Refusal } from '../core/http/refusal.ts'
import {
  type Asker,
  defineRoutes,
  owner,
  ownerOrManager,
  type RequestTo,
  shopStaff,
} from '../core/http/requests.ts'
import { saveSecurityEvents } from '../core/security-events.ts'
import { readAccountBook } from './account-book.ts'

/** The shop's cash drawers, bank accounts and wallets, and transfers between them. */
export const accounts = defineRoutes((on) => {
  on.get('/ledger/accounts', { who: shopStaff }, (tx, asker) => listCashAccounts(tx, asker.shop))
  on.post('/ledger/accounts', { who: owner, idempotent: true }, addAccount)
  on.patch('/ledger/accounts/:id', { who: owner, idempotent: true }, changeAccount)
  on.delete('/ledger/accounts/:id', { who: owner }, deleteAccount)
  on.get('/ledger/accounts/:id/book', { who: ownerOrManager }, readAccountBook)

  on.get('/ledger/transfers', { who: ownerOrManager }, (tx, asker, { limit }) =>
    listTransfers(tx, asker.shop, limit),
  )
  on.post('/ledger/transfers', { who: ownerOrManager, idempotent: true }, transferMoney)
  on.post('/ledger/groups/:id/reverse', { who: ownerOrManager, idempotent: true }, voidTransfer)
})

async function addAccount(tx: Transaction, asker: Asker, account: RequestTo<'POST /ledger/accounts'>) {
  const { id } = await tx.one<{ id: string }>(sql`
    insert into cash_account (shop_id, kind, name, name_ur, account_no, opened_on)
    values (${asker.shop}, ${account.kind}, ${account.name}, ${account.name_ur}, ${account.account_no}, ${asker.day})
    returning id`)
  await setOpeningBalance(tx, asker, id, toPaisa(account.opening_balance))
  await logActivity(tx, asker, { action: 'create', entity: 'cash_account', ref: account.name })
  return readCashAccount(tx, asker.shop, id)
}

async function changeAccount(
  tx: Transaction,
  asker: Asker,
  { id, name, opening_balance }: RequestTo<'PATCH /ledger/accounts/:id'>,
) {
  const account = await readCashAccount(tx, asker.shop, id)
  // Clear the Urdu name: it translated the old name.
  if (name && name !== account.name) {
    await tx.run(
      sql`update cash_account set name = ${name}, name_ur = null where shop_id = ${asker.shop} and id = ${id}`,
    )
  }
  if (opening_balance !== undefined) await setOpeningBalance(tx, asker, id, toPaisa(opening_balance))
  await logActivity(tx, asker, { action: 'update', entity: 'cash_account', ref: name ?? account.name })
  return readCashAccount(tx, asker.shop, id)
}

/** Replaces the opening balance. The difference is posted on the account's first day, or today if that day is closed. */
async function setOpeningBalance(tx: Transaction, asker: Asker, accountId: string, openingBalance: Paisa) {
  const account = await tx.one<{ name: string; opening_paisa: Paisa; opened_on: Day }>(sql`
    select name, opening_paisa, opened_on from cash_account where shop_id = ${asker.shop} and id = ${accountId}`)
  const difference = openingBalance - account.opening_paisa
  if (!difference) return
  await tx.run(
    sql`update cash_account set opening_paisa = ${openingBalance} where shop_id = ${asker.shop} and id = ${accountId}`,
  )
  await postEntry(
    tx,
    asker,
    {
      type: 'opening_balance',
      document: { id: accountId },
      day: await chooseBookingDay(tx, asker.shop, account.opened_on),
      memo: 'Opening balance',
    },
    [debit({ cash: accountId, reason: 'opening' }, difference), credit('opening_cash', difference)],
  )
  await saveSecurityEvents(tx, asker, [
    {
      kind: 'opening_balance',
      label: account.name,
      before: toRupees(account.opening_paisa),
      after: toRupees(openingBalance),
      amount_paisa: difference,
    },
  ])
}

async function deleteAccount(
  tx: Transaction,
  asker: Asker,
  { id }: RequestTo<'DELETE /ledger/accounts/:id'>,
) {
  const account = await tx.read<{
    name: string
    name_ur: string
    is_default: boolean
    balance_paisa: Paisa
  }>(sql`
    select name, coalesce(name_ur, name) as name_ur, is_default, balance_paisa from cash_account where shop_id = ${asker.shop} and id = ${id}`)
  if (account.is_default) throw new Refusal('main_account')
  const { name, name_ur } = account
  if (account.balance_paisa !== 0) throw new Refusal('account_holds_money', { name, name_ur })
  const isDeleted = await deleteIfUnused(
    tx,
    sql`delete from cash_account where shop_id = ${asker.shop} and id = ${id}`,
  )
  if (!isDeleted)
    await tx.run(sql`update cash_account set deleted_at = now() where shop_id = ${asker.shop} and id = ${id}`)
  await logActivity(tx, asker, { action: 'delete', entity: 'cash_account', ref: account.name })
}

async function transferMoney(tx: Transaction, asker: Asker, request: RequestTo<'POST /ledger/transfers'>) {
  if (request.from_account_id === request.to_account_id) throw new Refusal('same_account')
  const fromAccount = await readOpenCashAccount(tx, asker.shop, request.from_account_id)
  const toAccount = await readOpenCashAccount(tx, asker.shop, request.to_account_id)
  const amount = toPaisa(request.amount)
  const document = {
    id: crypto.randomUUID(),
    no: await allocateDocumentNumber(tx, asker.shop, 'transfer', 'TRF'),
  }
  await postEntry(tx, asker, { type: 'transfer', document, memo: request.note }, [
    debit({ cash: toAccount.id, reason: 'transfer_in' }, amount),
    credit({ cash: fromAccount.id, reason: 'transfer_out' }, amount),
  ])
  const accountNames = `${fromAccount.name} → ${toAccount.name}`
  await logActivity(tx, asker, {
    action: 'create',
    entity: 'ledger_group',
    ref: accountNames,
    amount_paisa: amount,
    security: { kind: 'transfer', label: accountNames, ref: document.no, reason: request.note },
  })
  return { id: document.id }
}

/** Reverses a transfer and refuses everything else: bills, payments and expenses are voided by their own routes. */
async function voidTransfer(
  tx: Transaction,
  asker: Asker,
  { id, reason }: RequestTo<'POST /ledger/groups/:id/reverse'>,
) {
  const { document_no, memo, amount_paisa } = await readLiveTransfer(tx, asker.shop, id)
  await reverseEntries(tx, asker, id, { kind: 'void', reason })
  await logActivity(tx, asker, {
    action: 'reverse',
    entity: 'ledger_group',
    ref: document_no,
    security: { kind: 'reversal', label: memo, reason, amount_paisa },
  })
}
