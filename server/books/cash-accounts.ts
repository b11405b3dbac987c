import { type Day, startOfDay } from '../../contract/days.ts'
import { defaultAccountNames } from '../../contract/money/account-names.ts'
import type { AccountTransfer, CashAccount, CashAccountKind } from '../../contract/money/accounts.ts'
import { bankList } from '../../contract/money/banks.ts'
import { moneyInReasons, moneyOutReasons } from '../../contract/money/books.ts'
import { nonExpenseCategories } from '../../contract/money/expenses.ts'
import type { PaymentDetails } from '../../contract/money/payments.ts'
import type { Paisa } from '../../contract/money.ts'
import { rawSql, type Sql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { dayInPeriodSql, type Period } from '../core/periods.ts'

/**
 * Returns the id of the money account into which a payment goes, and opens the account if the shop has none of this kind. An
 * online payment goes into the account named after its bank.
 */
export async function findOrCreateCashAccount(
  tx: Transaction,
  shop: string,
  today: Day,
  payment: PaymentDetails | null | undefined,
): Promise<string> {
  const kind = accountKindFor(payment)
  // Ignore the word "Bank" when comparing names: a shop calls its account "Meezan" or "Alfalah 0123".
  const bankName = payment?.method === 'online' ? normalizeBankName(payment.bank) : ''
  // Other banks whose names contain this one: money for "HBL" must not go into the account "HBL Konnect".
  const longerBankNames = bankList
    .map(normalizeBankName)
    .filter((other) => other !== bankName && other.includes(bankName))
  const isOfBank = (name: string) =>
    name.includes(bankName) && !longerBankNames.some((other) => name.includes(other))
  const accounts = await tx.list<{ id: string; name: string }>(sql`
      select id, name from cash_account
      where shop_id = ${shop} and kind = ${kind} and deleted_at is null
      order by is_default desc, created_at, id`)
  const account = (bankName && accounts.find(({ name }) => isOfBank(normalizeBankName(name)))) || accounts[0]
  return account?.id ?? (await createAccount(tx, shop, today, kind))
}

const normalizeBankName = (name: string) =>
  name
    .toLowerCase()
    .replace(/\s*\bbank\b\s*/, ' ')
    .trim()

function accountKindFor(payment: PaymentDetails | null | undefined): CashAccountKind {
  if (!payment) return 'cash'
  if (payment.method !== 'online') return payment.method
  const bank = payment.bank.toLowerCase()
  return bank === 'easypaisa' || bank === 'jazzcash' ? bank : 'bank'
}

/** Opens the cash drawer and the bank account of a new shop. Any other account is opened by the first payment into it. */
export async function createFirstAccounts(tx: Transaction, shop: string, today: Day) {
  await createAccount(tx, shop, today, 'cash')
  await createAccount(tx, shop, today, 'bank')
}

async function createAccount(tx: Transaction, shop: string, today: Day, kind: CashAccountKind) {
  const { en, ur } = defaultAccountNames[kind]
  const { id } = await tx.one<{ id: string }>(sql`
    insert into cash_account (shop_id, kind, name, name_ur, is_default, opened_on)
    values (${shop}, ${kind}, ${en}, ${ur}, ${kind === 'cash'}, ${today})
    returning id`)
  return id
}

const selectAccountsSql = sql`
  select id, name, name_ur, kind, rupees(balance_paisa) as balance, rupees(opening_paisa) as opening_balance, is_default,
    account_no
  from cash_account`

/** A deleted account is listed again while it has a balance: voiding a payment can bring money back into it. */
const isAccountListedSql = sql`(deleted_at is null or balance_paisa <> 0)`

export const listCashAccounts = (tx: Transaction, shop: string) =>
  tx.list<CashAccount>(sql`
    ${selectAccountsSql}
    where shop_id = ${shop} and ${isAccountListedSql}
    order by is_default desc, kind in ('cheque', 'remittance'), created_at, id`)

/** Reads an account, even a deleted one. */
export const readCashAccount = (tx: Transaction, shop: string, id: string) =>
  readAccountWhere(tx, shop, id, sql`true`)

/** Reads an account for moving money. A deleted account isn't found, unless it still has a balance. */
export const readOpenCashAccount = (tx: Transaction, shop: string, id: string) =>
  readAccountWhere(tx, shop, id, isAccountListedSql)

function readAccountWhere(tx: Transaction, shop: string, id: string, condition: Sql): Promise<CashAccount> {
  return tx.read<CashAccount>(
    sql`${selectAccountsSql} where shop_id = ${shop} and id = ${id} and ${condition}`,
  )
}

/**
 * Lists the latest transfers between two money accounts. Each has one line for the account that paid and one for the account that
 * received.
 */
export const listTransfers = (tx: Transaction, shop: string, limit: number) =>
  tx.list<AccountTransfer>(sql`
    with latest as (
      select * from journal_entry where shop_id = ${shop} and type = 'transfer' and reverses_id is null
      order by day desc, at desc limit ${limit}
    )
    select latest.document_id as id, source.name as from_name, source.name_ur as from_name_ur,
      target.name as to_name, target.name_ur as to_name_ur, moment(latest.at) as at, latest.memo, latest.reversed,
      app_user.name as posted_by_name, rupees(source_line.credit_paisa) as amount
    from latest
    join journal_line source_line on source_line.shop_id = latest.shop_id and source_line.entry_id = latest.id and source_line.credit_paisa > 0
    join journal_line target_line on target_line.shop_id = latest.shop_id and target_line.entry_id = latest.id and target_line.debit_paisa > 0
    join cash_account source on source.shop_id = latest.shop_id and source.id = source_line.cash_account_id
    join cash_account target on target.shop_id = latest.shop_id and target.id = target_line.cash_account_id
    join app_user on app_user.id = latest.user_id
    order by latest.day desc, latest.at desc`)

/** Reads a transfer that isn't voided. Bills, payments and expenses aren't found. */
export async function readLiveTransfer(tx: Transaction, shop: string, id: string) {
  const transfer = await tx.read<{
    reversed: boolean
    document_no: string
    memo: string | null
    amount_paisa: Paisa
  }>(sql`
    select reversed, document_no, memo, (
      select sum(debit_paisa)::bigint from journal_line where shop_id = entry.shop_id and entry_id = entry.id
    ) as amount_paisa
    from journal_entry entry
    where shop_id = ${shop} and document_id = ${id} and type = 'transfer' and reverses_id is null`)
  if (transfer.reversed) throw new Refusal('already_voided')
  return transfer
}

interface AccountKindSums {
  /** The sums cover all accounts of this kind, for example all cash drawers. */
  kind: CashAccountKind
  balance_paisa: Paisa
  in_paisa: Paisa
  out_paisa: Paisa
}

/**
 * SQL for what came into and left each money account in a period, by reason. If more money was taken back than booked for a
 * reason, the reason begins with `reversal_of_`. `live_net_paisa`: what came in minus what left, without entries that were
 * reversed later.
 */
export const moneyMovesSql = (shop: string, period: Period) => sql`(
  with moved as (
    select cash_account_id, replace(reason, 'correction_of_', '') as reason, sum(debit_paisa - credit_paisa) as paisa, sum(live_net_paisa) as live_net_paisa
    from (
      select cash_account_id, reason, sum(debit_paisa) as debit_paisa, sum(credit_paisa) as credit_paisa, sum(live_net_paisa) as live_net_paisa
      from ledger_day where shop_id = ${shop} and ${dayInPeriodSql(period)} and account = 'cash' group by 1, 2
      union all ${moneyAdjustmentsSql(shop, period)}
    ) line group by 1, 2
  )
  select cash_account_id, greatest(paisa, 0) as in_paisa, greatest(-paisa, 0) as out_paisa, live_net_paisa,
    case when reason = any(${moneyInReasons}) and paisa < 0 or reason = any(${moneyOutReasons}) and paisa > 0 then 'reversal_of_' else '' end || reason as reason
  from moved
)`

/**
 * Returns SQL for rows that correct the sums of `ledger_day`. They remove money that was booked and voided in the same period, and
 * count the owner's drawings and paid taxes as `other_out` instead of `expenses`. The last column, `live_net_paisa`, stays as it is.
 */
const moneyAdjustmentsSql = (shop: string, period: Period) => {
  const hasMovedCashSql = (entryIdColumn: string) => sql`exists (
    select from journal_line line
    where line.shop_id = voiding_entry.shop_id and line.entry_id = ${rawSql(entryIdColumn)} and account = 'cash' and ${dayInPeriodSql(period, 'line.day')}
  )`
  return sql`(
  with voided_in_period as materialized (
    select unnest(array[voiding_entry.id, voiding_entry.reverses_id]) as entry_id from journal_entry voiding_entry
    where voiding_entry.shop_id = ${shop} and voiding_entry.reverses_id is not null and voiding_entry.written_at >= ${startOfDay(period.date_from)}
      and voiding_entry.reversal_kind = 'void' and ${hasMovedCashSql('voiding_entry.id')} and ${hasMovedCashSql('voiding_entry.reverses_id')}
  ),
  non_expense as materialized (
    select entry.id as entry_id from journal_entry entry
    join journal_line line on line.shop_id = entry.shop_id and line.entry_id = entry.id and account = any(${nonExpenseCategories})
    where entry.shop_id = ${shop} and entry.type = 'expense' and entry.id = any(array(
      select id from journal_entry where shop_id = ${shop} and type = 'expense' and ${dayInPeriodSql(period)}
      union all
      select entry_id from journal_line
      where shop_id = ${shop} and account = 'suspense' and cash_account_id is null and party_id is null and ${dayInPeriodSql(period)}
    ))
    except select entry_id from voided_in_period
  ),
  line as (
    select cash_account_id, debit_paisa, credit_paisa, entry_id = any(array(select entry_id from non_expense)) as is_non_expense,
      case when reversal_kind = 'correction' then replace(money_reason, 'reversal_of_', 'correction_of_') else money_reason end as reason
    from journal_line line join journal_entry entry on entry.shop_id = line.shop_id and entry.id = entry_id
    where line.shop_id = ${shop} and entry_id = any(array(select entry_id from voided_in_period union all select entry_id from non_expense))
      and account = 'cash' and ${dayInPeriodSql(period, 'line.day')}
  )
  select cash_account_id, reason, -debit_paisa, -credit_paisa, 0 from line
  union all
  select cash_account_id, replace(reason, 'expenses', 'other_out'), debit_paisa, credit_paisa, 0 from line where is_non_expense
)`
}

/** The shop's money now, and what came in and went out on one day, by kind of account. */
export const sumMoneyByAccountKind = (tx: Transaction, shop: string, day: Day) =>
  tx.list<AccountKindSums>(sql`
    select kind, sum(balance_paisa)::bigint as balance_paisa,
      coalesce(sum(moved.in_paisa), 0)::bigint as in_paisa, coalesce(sum(moved.out_paisa), 0)::bigint as out_paisa
    from cash_account
    left join (
      select cash_account_id as id, sum(in_paisa) as in_paisa, sum(out_paisa) as out_paisa
      from ${moneyMovesSql(shop, { date_from: day, date_to: day })} move group by 1
    ) moved using (id)
    where shop_id = ${shop}
    group by kind`)
