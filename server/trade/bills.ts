import type { DeleteBlocker } from '../../contract/corrections.ts'
import { maxRupees } from '../../contract/fields.ts'
import type { PaymentDetails } from '../../contract/money/payments.ts'
import { type Paisa, type Rupees, toRupees } from '../../contract/money.ts'
import { undoItemMoves } from '../accessories/moves.ts'
import { findOrCreateCashAccount } from '../books/cash-accounts.ts'
import { type Reversal, type ReversalResult, reverseEntries } from '../books/ledger.ts'
import { joinSql, rawSql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Asker } from '../core/http/requests.ts'
import { markVoided } from '../core/mark-voided.ts'
import { saveSecurityEvents } from '../core/security-events.ts'
import { checkNotVoided } from '../core/state-tokens.ts'
import { deleteDebt, listPaymentBlockers } from '../money/debts.ts'
import { undoUnitMoves } from '../stock/moves.ts'
import { type BillKind, billKinds } from './bill-kinds.ts'
import { cancelBillMessages } from './bill-messages.ts'
import type { CarriedReturns } from './carried-returns.ts'

/* The rules that sales and purchases share. */

/** Options for bills that replace another one or belong to an exchange. */
export interface BillOptions {
  /** The new bill's id and number, if the caller needed them before the bill is saved. */
  document?: { id: string; no: string }
  /** The old version of an edited bill. It must be reversed already. The new bill keeps its day, and the user who entered it. */
  replacedBill?: LiveBill & { reversalResult: ReversalResult; carriedReturns?: CarriedReturns | undefined }
  /**
   * Set if the bill is the purchase or the sale of an exchange. `trade_in_paisa`: the part of its total that is paid with the
   * other phone, not with money.
   */
  exchange?: { id: string; trade_in_paisa: Paisa }
}

/** Allows a few paisa of difference between the total on the screen and the server's. */
export const isNearlySameAmount = (computedAmount: Paisa, shownAmount: Paisa) =>
  Math.abs(computedAmount - shownAmount) <= 5

/** Checks what was paid with a bill, and returns it. A difference of a few paisa is rounded away. */
export function checkPaidAmount(total: Paisa, tradeIn: Paisa, paid: Paisa): Paisa {
  if (total <= 0) throw new Refusal('empty_bill')
  const toPay = total - tradeIn
  if (isNearlySameAmount(toPay, paid)) return toPay
  if (paid > toPay) throw new Refusal('paid_above_total', { total: formatRupees(toPay) })
  return paid
}

/**
 * Returns the cash account that receives or pays the bill's money. An edited bill keeps its account if the method of payment
 * stays the same.
 */
export async function chooseCashAccount(
  tx: Transaction,
  asker: Asker,
  paid: Paisa,
  request: { paid: Rupees; payment?: PaymentDetails | null | undefined },
  { replacedBill }: BillOptions,
) {
  if (!paid) return null
  // If the whole payment of the edited bill was for goods that were returned, the screen sends no payment method. Keep the old
  // account then.
  const canKeepAccount =
    (!request.paid && replacedBill?.carriedReturns) ||
    paymentMethodKey(replacedBill?.payment) === paymentMethodKey(request.payment)
  return (
    (canKeepAccount && replacedBill?.cash_account_id) ||
    findOrCreateCashAccount(tx, asker.shop, asker.day, request.payment)
  )
}

const paymentMethodKey = (payment: PaymentDetails | null | undefined) =>
  payment ? [payment.method, 'bank' in payment && payment.bank].join() : 'cash'

export const formatRupees = (paisa: Paisa) => toRupees(paisa).toLocaleString('en')

export function refuseTooLargeAmount(rupees: number) {
  if (rupees > maxRupees) throw new Refusal('amount_too_large')
}

/**
 * Inserts a bill with its lines. The column names come from the keys of `bill` and of the first line, so they must never come
 * from a request.
 */
export function insertBill(tx: Transaction, shop: string, kind: BillKind, bill: object, lines: object[]) {
  const columns = rawSql(Object.keys(lines[0]!).join(', '))
  return tx.run(sql`
    with bill as (
      insert into ${rawSql(kind)} (shop_id, ${rawSql(Object.keys(bill).join(', '))}) values (${shop}, ${joinSql(Object.values(bill))})
    )
    insert into ${rawSql(kind)}_line (shop_id, ${columns})
    select ${shop}::uuid, ${columns} from jsonb_populate_recordset(null::${rawSql(kind)}_line, ${JSON.stringify(lines)}::jsonb)`)
}

export interface LiveBill {
  id: string
  no: string
  at: Date
  party_id: string | null
  party_name: string | null
  total_paisa: Paisa
  exchange_id: string | null
  user_id: string
  /** What was paid together with the bill: the amount, the method and the money account. */
  paid_paisa: Paisa
  payment: PaymentDetails | null
  cash_account_id: string | null
}

export async function readLiveBill(
  tx: Transaction,
  shop: string,
  kind: BillKind,
  id: string,
): Promise<LiveBill> {
  const row = await tx.read<LiveBill & { is_void: boolean; successor: string | null }>(sql`
    select id, no, at, party_id, total_paisa, exchange_id, user_id, paid_paisa, payment, cash_account_id, voided_at is not null as is_void,
      (select name from party where shop_id = bill.shop_id and id = bill.party_id) as party_name,
      (select no from ${rawSql(kind)} where shop_id = bill.shop_id and replaces_id = bill.id) as successor
    from ${rawSql(kind)} bill where shop_id = ${shop} and id = ${id}`)
  const { is_void, successor, ...bill } = row
  checkNotVoided({ is_void, successor })
  return bill
}

/**
 * Lists what prevents deleting a bill: its exchange, its returns and later payments. `isForEdit`: lists what prevents an edit, so
 * returns are left out.
 */
export async function listBillBlockers(
  tx: Transaction,
  shop: string,
  kind: BillKind,
  bill: LiveBill,
  isForEdit = false,
): Promise<DeleteBlocker[]> {
  const documentBlockers = await tx.list<DeleteBlocker>(sql`
    select 'in_exchange' as code, no as ref, null::float8 as amount,
      (select '/sales/' || id from sale where shop_id = ${shop} and exchange_id = exchange.id) as "to"
    from exchange where shop_id = ${shop} and id = ${bill.exchange_id}
    union all
    select 'has_return', no, rupees(amount_paisa), '/returns?id=' || id
    from bill_return where shop_id = ${shop} and ${rawSql(kind)}_id = ${bill.id} and voided_at is null and not ${isForEdit}`)
  return [...documentBlockers, ...(await listPaymentBlockers(tx, shop, bill.id))]
}

/**
 * Returns a function that tells whether a unit was returned after a given move. A unit can be on the same bill twice: it was
 * returned, and then an edit added it again.
 */
export async function createReturnedLaterCheck(
  tx: Transaction,
  shop: string,
  kind: BillKind,
  billId: string,
) {
  const returnEvents = await tx.list<{ id: string; seq: number }>(sql`
    select event.device_id as id, seq from ${rawSql(kind)}_line line
    join device_event event on event.shop_id = line.shop_id and event.device_id = line.device_id and document_id = return_id
    where line.shop_id = ${shop} and ${rawSql(kind)}_id = ${billId}`)
  return (move: { unit: { id: string }; seq: number }) =>
    returnEvents.some(({ id, seq }) => id === move.unit.id && seq > move.seq)
}

/** `withItsExchange`: the whole exchange is being deleted. Its two bills can't be deleted separately. */
export interface ReverseBillOptions {
  withItsExchange?: true
}

/** Reverses a bill's effect on goods, money and khata, and marks it as voided. Returns the result of `reverseEntries`. */
export async function reverseBill(
  tx: Transaction,
  asker: Asker,
  kind: BillKind,
  bill: LiveBill,
  reversal: Reversal,
  { blockers, withItsExchange }: ReverseBillOptions & { blockers: DeleteBlocker[] },
) {
  const remainingBlockers = blockers.filter(({ code }) => !(withItsExchange && code === 'in_exchange'))
  if (remainingBlockers.length) throw new Refusal('blocked', { no: bill.no }, { blockers: remainingBlockers })
  await undoUnitMoves(tx, asker, bill.id, reversal)
  await undoItemMoves(tx, asker, bill.id, reversal)
  const reversalResult = await reverseEntries(tx, asker, bill.id, reversal)
  // Keep the debt if the bill is being replaced: the new bill takes it over.
  if (reversal.kind === 'void') await deleteDebt(tx, asker, bill.id)
  await cancelBillMessages(tx, asker.shop, bill.id)
  await tx.run(sql`
    update ${rawSql(kind)}_line set is_void = true
    where shop_id = ${asker.shop} and ${rawSql(kind)}_id = ${bill.id}`)
  await markVoided(tx, asker, kind, bill.id, reversal.reason)
  // An edited bill is reported when its new version is saved.
  if (reversal.kind === 'void')
    await saveSecurityEvents(tx, asker, [
      {
        kind: 'void',
        label: bill.party_name,
        ref: bill.no,
        reason: reversal.reason,
        amount_paisa: -bill.total_paisa,
        link: { type: billKinds[kind].document, id: bill.id },
      },
    ])
  return reversalResult
}
