import type { CashAccountKind } from '../../contract/accounts.ts'
import type { Day } from '../../contract/days.ts'
import type { Paisa } from '../../contract/money.ts'
import { listLong, sql, type Transaction } from '../core/database.ts'
import { Refusal } from '../core/refusal.ts'

export interface MoneyPlace {
  id: string
  kind: CashAccountKind
  name: string
  name_ur: string | null
}

/** How somebody paid: nothing means cash over the counter. */
type Paid =
  { method: 'online'; bank: string } | { method: 'cheque' } | { method: 'remittance' } | null | undefined

/**
 * The account that a payment moves. Screens name the way of paying, never an account: cash is the main drawer, an
 * app or bank is the account of that name, and what is still on its way waits in a holding account. A missing
 * account is opened, so that no money is ever without a place.
 */
export async function accountFor(tx: Transaction, shop: string, today: Day, paid: Paid): Promise<MoneyPlace> {
  const kind = kindOf(paid)
  // A shop calls its account Meezan, or Alfalah 0123: without the "Bank" of the full name.
  const bank = paid?.method === 'online' ? paid.bank.toLowerCase().replace(/ ?\bbank\b ?/, '') : ''
  const find = () =>
    tx.find<MoneyPlace>(sql`
      select id, kind, name, name_ur from cash_account
      where shop_id = ${shop} and kind = ${kind} and hidden_at is null
      order by is_default desc, strpos(lower(name), ${bank}) > 0 desc, created_at, id limit 1`)
  const known = await find()
  if (known) return known
  // Two tills may miss the same account at the same moment: the second one finds what the first has opened.
  await tx.run(sql`select id from shop where id = ${shop} for no key update`)
  return (await find()) ?? (await openAccount(tx, shop, today, kind))
}

function kindOf(paid: Paid): CashAccountKind {
  if (!paid) return 'cash'
  if (paid.method !== 'online') return paid.method
  const bank = paid.bank.toLowerCase()
  return bank === 'easypaisa' || bank === 'jazzcash' ? bank : 'bank'
}

/** An account that a request names. A deleted one that gets money again is back in the lists. */
export async function findAccount(tx: Transaction, shop: string, id: string): Promise<MoneyPlace> {
  const account = await tx.find<MoneyPlace>(sql`
    select id, kind, name, name_ur from cash_account where shop_id = ${shop} and id = ${id}`)
  if (!account) throw new Refusal('not_found')
  return account
}

/** What a new shop starts with: its drawer and a bank. Wallets and holding accounts open with their first payment. */
export async function openFirstAccounts(tx: Transaction, shop: string, today: Day) {
  await openAccount(tx, shop, today, 'cash')
  await openAccount(tx, shop, today, 'bank')
}

const names: Record<CashAccountKind, [string, string]> = {
  cash: ['Cash (galla)', 'گلہ'],
  bank: ['Bank', 'بینک'],
  easypaisa: ['Easypaisa', 'ایزی پیسہ'],
  jazzcash: ['JazzCash', 'جاز کیش'],
  cheque: ['Cheques not yet cleared', 'چیک جو ابھی کلیئر نہیں ہوئے'],
  remittance: ['Money on its way from abroad', 'باہر سے آنے والی رقم'],
}

const openAccount = (tx: Transaction, shop: string, today: Day, kind: CashAccountKind) =>
  tx.one<MoneyPlace>(sql`
    insert into cash_account (shop_id, kind, name, name_ur, is_default, opened_on)
    values (${shop}, ${kind}, ${names[kind][0]}, ${names[kind][1]}, ${kind === 'cash'}, ${today})
    returning id, kind, name, name_ur`)

export interface BookLine {
  entry_id: string
  day: Day
  at: Date
  document_no: string | null
  party_name: string | null
  memo: string | null
  debit_paisa: Paisa
  credit_paisa: Paisa
  balance_paisa: Paisa
  reversed: boolean
}

/** An account's latest entries, newest first. The running balance is counted back from today's. */
export async function listBook(
  tx: Transaction,
  shop: string,
  account: string,
  most: number,
): Promise<BookLine[]> {
  const lines = await listLong<BookLine>(
    tx,
    sql`
    with latest as (
      select entry_id, day, id, debit_paisa, credit_paisa from journal_line
      where shop_id = ${shop} and cash_account_id = ${account}
      order by day desc, id desc limit ${most}
    )
    select entry.id as entry_id, latest.day, entry.at, entry.document_no, party.name as party_name, entry.memo,
      debit_paisa, credit_paisa, entry.reversed,
      (cash_account.balance_paisa - coalesce(sum(debit_paisa - credit_paisa) over (
        order by latest.day desc, latest.id desc rows between unbounded preceding and 1 preceding), 0))::bigint as balance_paisa
    from latest
    join cash_account on cash_account.shop_id = ${shop} and cash_account.id = ${account}
    join journal_entry entry on entry.shop_id = ${shop} and entry.id = latest.entry_id
    left join party on party.shop_id = ${shop} and party.id = entry.party_id
    order by latest.day desc, latest.id desc`,
  )
  return lines.map((line) => ({ ...line, at: new Date(line.at) }))
}

export interface Move {
  id: string
  from_name: string
  from_name_ur: string | null
  to_name: string
  to_name_ur: string | null
  at: Date
  posted_by_name: string
  memo: string | null
  amount_paisa: Paisa
  reversed: boolean
}

/** The latest moves of money between accounts. */
export const listMoves = (tx: Transaction, shop: string, most: number) =>
  tx.list<Move>(sql`
    with latest as (
      select * from journal_entry where shop_id = ${shop} and type = 'transfer' and reverses_id is null
      order by day desc, at desc limit ${most}
    )
    select latest.document_id as id, source.name as from_name, source.name_ur as from_name_ur,
      target.name as to_name, target.name_ur as to_name_ur, latest.at, latest.memo, latest.reversed,
      app_user.name as posted_by_name, gone.credit_paisa as amount_paisa
    from latest
    join journal_line gone on gone.shop_id = latest.shop_id and gone.entry_id = latest.id and gone.credit_paisa > 0
    join journal_line come on come.shop_id = latest.shop_id and come.entry_id = latest.id and come.debit_paisa > 0
    join cash_account source on source.shop_id = latest.shop_id and source.id = gone.cash_account_id
    join cash_account target on target.shop_id = latest.shop_id and target.id = come.cash_account_id
    join app_user on app_user.id = latest.user_id
    order by latest.day desc, latest.at desc`)

/** A move between accounts, held until the transaction ends. Entries of bills, payments and expenses are none. */
export const lockMove = (tx: Transaction, shop: string, id: string) =>
  tx.find<{ reversed: boolean; document_no: string }>(sql`
    select reversed, document_no from journal_entry
    where shop_id = ${shop} and document_id = ${id} and type = 'transfer' and reverses_id is null for update`)

export interface DayOfMoney {
  /** The cash drawers together, or everything that is no drawer. */
  is_drawer: boolean
  balance_paisa: Paisa
  in_paisa: Paisa
  out_paisa: Paisa
}

/** What the shop's money is now and what moved it on a day: drawers and other accounts apart. */
export const sumMoney = (tx: Transaction, shop: string, day: Day) =>
  tx.list<DayOfMoney>(sql`
    select kind = 'cash' as is_drawer, sum(balance_paisa)::bigint as balance_paisa,
      coalesce(sum(in_paisa), 0)::bigint as in_paisa, coalesce(sum(out_paisa), 0)::bigint as out_paisa
    from cash_account
    left join lateral (
      select sum(debit_paisa) as in_paisa, sum(credit_paisa) as out_paisa from journal_line
      where journal_line.shop_id = cash_account.shop_id and cash_account_id = cash_account.id and day = ${day}
    ) moved on true
    where shop_id = ${shop}
    group by kind = 'cash'`)
