import { addDays, shopDay } from '../../contract/days.ts'
import type { Paisa } from '../../contract/money.ts'
import type { SecurityEvent, SecurityKind } from '../../contract/reports/audit-staff.ts'
import { sql, type Transaction } from './database/database.ts'
import { formatDay, formatNumber } from './documents/format.ts'
import type { Asker } from './http/requests.ts'

type Details = Pick<SecurityEvent, 'before' | 'after' | 'reason' | 'approved_by' | 'link' | 'log_entry'>

/** An entry of the owner's security list: a changed price, a broken rule, or a record that was reversed. */
export interface NewSecurityEvent extends Partial<Details> {
  kind: SecurityKind
  /** The unit, party or record that the entry is about. Default: `ref`. */
  label?: string | null
  /** The number or code of the record. */
  ref?: string | null
  /** Negative: the shop lost this amount. */
  amount_paisa?: Paisa | null
}

/**
 * Adds entries to the owner's security list. Each write that the owner should see calls this function itself, or gives `security`
 * to `logActivity`. Entries are never changed: they stay in the list even if the bill is deleted later.
 */
export async function saveSecurityEvents(
  tx: Transaction,
  { shop, user }: { shop: string; user: { id: string } },
  events: NewSecurityEvent[],
) {
  if (!events.length) return
  await tx.run(sql`
    insert into security_event (shop_id, user_id, kind, label, ref, before, after, reason, approved_by, amount_paisa, link, log_entry)
    select ${shop}::uuid, ${user.id}::uuid, event.* from jsonb_to_recordset(${JSON.stringify(events)}::jsonb)
      as event (kind text, label text, ref text, before jsonb, after jsonb, reason text, approved_by text,
        amount_paisa bigint, link jsonb, log_entry jsonb)`)
}

/**
 * Returns an entry for the security list if a new record is dated two or more days back: such a record changes figures that the
 * owner has already seen. Records of yesterday are usual after an evening without internet.
 */
export function describeBackdatedRecord({ isImporting, day }: Asker, link: NewSecurityEvent['link']) {
  const today = shopDay(new Date())
  const isOld = !isImporting && day < addDays(today, -1)
  return isOld && ({ kind: 'dated_back', before: formatDay(today), after: formatDay(day), link } as const)
}

type Fields = Record<string, string | number | null | undefined>

/** Returns only the fields that an edit has changed: a single field as it is, several as one text. */
export function describeEdit(previous: Fields, edited: Fields): Pick<SecurityEvent, 'before' | 'after'> {
  const changedFields = Object.keys(previous).filter(
    (field) => (previous[field] ?? '') !== (edited[field] ?? ''),
  )
  const describe = (fields: Fields) =>
    changedFields.length > 1
      ? changedFields.map((field) => formatValue(fields[field])).join(' · ')
      : (fields[changedFields[0]!] ?? null)
  return { before: describe(previous), after: describe(edited) }
}

const formatValue = (value: Fields[string]) =>
  typeof value === 'number' ? formatNumber(value) : value || '—'
