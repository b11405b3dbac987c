import type { EntryType } from '../../contract/books.ts'
import type { Day } from '../../contract/days.ts'
import type { Paisa } from '../../contract/money.ts'
import { listLong, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'

/** A person as the books know him. */
export interface Khata {
  id: string
  name: string
  name_ur: string | null
  phone: string | null
  /** Above 0 he owes the shop. */
  balance_paisa: Paisa
}

export async function readKhata(tx: Transaction, shop: string, id: string): Promise<Khata> {
  const party = await tx.find<Khata>(sql`
    select id, name, name_ur, phone, balance_paisa from party where shop_id = ${shop} and id = ${id}`)
  if (!party) throw new Refusal('not_found')
  return party
}

export interface KhataRow {
  entry_id: string
  day: Day
  at: string
  type: EntryType
  document_id: string
  document_no: string | null
  memo: string | null
  debit_paisa: Paisa
  credit_paisa: Paisa
  balance_paisa: Paisa
  reversed: boolean
}

/** Everything that moved a khata, oldest first, each row with the balance after it. */
export const listKhata = (tx: Transaction, shop: string, party: string) =>
  listLong<KhataRow>(
    tx,
    sql`
    select entry.id as entry_id, line.day, moment(entry.at) as at, entry.type, entry.document_id, entry.document_no, entry.memo,
      line.debit_paisa, line.credit_paisa, entry.reversed,
      sum(line.debit_paisa - line.credit_paisa) over (order by line.day, line.id) as balance_paisa
    from journal_line line
    join journal_entry entry on entry.shop_id = line.shop_id and entry.id = line.entry_id
    where line.shop_id = ${shop} and line.party_id = ${party}
    order by line.day, line.id`,
  )

/** What people owe the shop and what the shop owes people, each side by itself. */
export const sumKhatas = (tx: Transaction, shop: string) =>
  tx.one<{ receivable_paisa: Paisa; payable_paisa: Paisa }>(sql`
    select coalesce(sum(greatest(balance_paisa, 0)), 0)::bigint as receivable_paisa,
      coalesce(sum(greatest(-balance_paisa, 0)), 0)::bigint as payable_paisa
    from party where shop_id = ${shop} and balance_paisa <> 0`)
