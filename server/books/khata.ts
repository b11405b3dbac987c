import type { Paisa } from '../../contract/money.ts'
import { listViaJson, sql, type Transaction } from '../core/database/database.ts'
import { type Asker, canManage } from '../core/http/requests.ts'
import { describeEntry, type KhataEntry } from './khata-words.ts'

/** A party with the balance of its khata. */
export interface Khata {
  id: string
  name: string
  name_ur: string | null
  phone: string | null
  /** Positive: the party owes the shop. */
  balance_paisa: Paisa
}

export function readKhata(tx: Transaction, shop: string, id: string): Promise<Khata> {
  return tx.read<Khata>(sql`
    select id, name, name_ur, phone, balance_paisa from party where shop_id = ${shop} and id = ${id}`)
}

export type KhataRow = KhataEntry & ReturnType<typeof describeEntry>

/**
 * Everything that changed a khata, oldest first, each row with the balance after it. For a salesman, a purchase that somebody else
 * entered is one row without amounts (`is_secret`), because they can be the cost of one phone.
 */
export async function listKhata(tx: Transaction, asker: Asker, party: string): Promise<KhataRow[]> {
  const { shop, user } = asker
  const allEntries = await listViaJson<KhataEntry>(
    tx,
    sql`
    select entry.id as entry_id, line.day, moment(entry.at) as at, entry.type, entry.document_id, entry.document_no, entry.memo,
      line.debit_paisa, line.credit_paisa, entry.reversed, entry.reverses_id, entry.reversal_kind, line.khata_movement as movement,
      entry.type like 'purchase%' and entry.user_id <> ${user.id} and not ${canManage(asker)} as is_secret,
      coalesce(entry.party_id <> line.party_id, false) as is_moved_away,
      line.khata_movement = 'sale_returns' and exists (
        select from journal_line other where other.shop_id = line.shop_id and other.entry_id = line.entry_id and account = 'other_income'
      ) as has_cut,
      sum(line.debit_paisa - line.credit_paisa) over (order by line.day, line.id) as balance_paisa
    from journal_line line
    join journal_entry entry on entry.shop_id = line.shop_id and entry.id = line.entry_id
    where line.shop_id = ${shop} and line.party_id = ${party}
    order by line.day, line.id`,
  )
  const entries = allEntries.filter(
    (entry, index) => !entry.is_secret || allEntries[index + 1]?.entry_id !== entry.entry_id,
  )
  return entries.map((entry, index) => {
    const isFirstOfEntry = entries[index - 1]?.entry_id !== entry.entry_id
    const isLastOfEntry = entries[index + 1]?.entry_id !== entry.entry_id
    const hiddenAmounts = entry.is_secret && { debit_paisa: 0, credit_paisa: 0 }
    return { ...entry, ...hiddenAmounts, ...describeEntry(entry, { isFirstOfEntry, isLastOfEntry }) }
  })
}

/** The total that parties owe the shop, and the total that the shop owes them. The two aren't offset. */
export const sumKhatas = (tx: Transaction, shop: string) =>
  tx.one<{ receivable_paisa: Paisa; payable_paisa: Paisa }>(sql`
    select coalesce(sum(greatest(balance_paisa, 0)), 0)::bigint as receivable_paisa,
      coalesce(sum(greatest(-balance_paisa, 0)), 0)::bigint as payable_paisa
    from party where shop_id = ${shop} and balance_paisa <> 0`)
