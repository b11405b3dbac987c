import type { Day } from '../../contract/days.ts'
import { type Paisa, sumOf, toRupees } from '../../contract/money.ts'
import type { Statement, StatementEntry } from '../../contract/parties.ts'
import { type Khata, type KhataRow, listKhata, readKhata } from '../books/khata.ts'
import type { KhataWords } from '../books/khata-words.ts'
import { describeWhoOwes } from '../books/who-owes.ts'
import { logActivity } from '../core/activity.ts'
import { listViaJson, sql, type Transaction } from '../core/database/database.ts'
import { column, table } from '../core/documents/content.ts'
import {
  type BilingualText,
  bilingualName,
  createPaper,
  type Paper,
  type Text,
} from '../core/documents/paper.ts'
import { exportReport } from '../core/documents/reports.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { addKhataPaymentNotes } from './khata-payments.ts'

/** Khatas on the screen and on paper: one party's entries, and a list of everybody's balance. */
export const statements = defineRoutes((on) => {
  on.get('/ledger/parties/:id/statement', { who: shopStaff }, readStatement)
  on.get('/exports/khata', { who: shopStaff }, exportKhatas)
  on.get('/exports/parties/:id/statement', { who: shopStaff }, exportStatement)
})

async function readStatement(
  tx: Transaction,
  asker: Asker,
  { id }: RequestTo<'GET /ledger/parties/:id/statement'>,
): Promise<Statement> {
  await readKhata(tx, asker.shop, id)
  const rows = await addKhataPaymentNotes(tx, asker.shop, await listKhata(tx, asker, id))
  return { rows: rows.map(toStatementEntry) }
}

const describeRow = ({ what, note }: KhataRow, language: keyof KhataWords) =>
  [what[language], note?.[language]].filter(Boolean).join(' · ')

const toStatementEntry = (row: KhataRow): StatementEntry => ({
  entry_id: row.entry_id,
  at: row.at,
  memo: describeRow(row, 'en'),
  memo_roman: describeRow(row, 'roman'),
  memo_ur: describeRow(row, 'ur'),
  document_type: row.type,
  document_id: row.document_id,
  debit: toRupees(row.debit_paisa),
  credit: toRupees(row.credit_paisa),
  ...(!row.is_secret && { balance: toRupees(row.balance_paisa) }),
  reversed: row.reversed,
})

interface PartyBalance {
  name: string
  name_ur: string | null
  phone: string | null
  balance_paisa: Paisa
  last_entry_on: Day | null
}

async function exportKhatas(tx: Transaction, asker: Asker, query: RequestTo<'GET /exports/khata'>) {
  const paper = await createPaper(tx, asker, query)
  const parties = await listViaJson<PartyBalance>(
    tx,
    sql`
    select name, name_ur, phone, balance_paisa, last_entry_on
    from party where shop_id = ${asker.shop} and balance_paisa <> 0 order by balance_paisa desc, name`,
  )
  // Log this export: the file contains the phone number of everybody with a balance.
  await logActivity(tx, asker, { action: 'export', entity: 'party', ref: `udhaar-khata.${query.format}` })
  const amountToGet = ({ balance_paisa }: PartyBalance) => (balance_paisa > 0 ? balance_paisa : null)
  const amountToGive = ({ balance_paisa }: PartyBalance) => (balance_paisa < 0 ? -balance_paisa : null)
  const [totalToGet, totalToGive] = [amountToGet, amountToGive].map((getAmount) =>
    paper.formatPaisa(sumOf(parties, (party) => getAmount(party) ?? 0)),
  )
  return exportReport(paper, {
    title: { en: 'Udhaar khata', ur: 'ادھار کھاتہ' },
    period: { as_of: asker.day },
    content: [
      table(parties, [
        column('text', 'Name', 'نام', (party) => bilingualName(party.name, party.name_ur)),
        column('code', 'Mobile number', 'موبائل نمبر', (party) => party.phone),
        column('money', 'To get', 'لینے ہیں', amountToGet, { total: 'sum' }),
        column('money', 'To give', 'دینے ہیں', amountToGive, { total: 'sum' }),
        column('day', 'Last entry', 'آخری اندراج', (party) => party.last_entry_on),
      ]),
    ],
    result: {
      en: `The shop has ${totalToGet} to get and ${totalToGive} to give.`,
      ur: `دکان نے ${totalToGet} لینے ہیں اور ${totalToGive} دینے ہیں۔`,
    },
  })
}

/** A line of a printed khata: an entry, or the balance that was carried forward. */
export type KhataLine = Partial<Omit<KhataRow, 'what' | 'note'>> & {
  what: BilingualText
  note?: Text | null
  balance_paisa: Paisa
}

export function createKhataReport(paper: Paper, party: Khata, lines: KhataLine[]) {
  const shownEntryIds = new Set(lines.map((line) => line.entry_id))
  const reversedEntryIds = new Set(lines.flatMap((line) => line.reverses_id ?? []))
  // Strike out an entry and its reversal, and leave them out of the totals, but only if both are on this paper.
  const isStruckOut = ({ entry_id, reverses_id }: KhataLine) =>
    reverses_id ? shownEntryIds.has(reverses_id) : reversedEntryIds.has(entry_id ?? '')
  const createColumnSum = (field: 'debit_paisa' | 'credit_paisa') => (rows: KhataLine[]) =>
    rows.some((line) => line.is_secret)
      ? null
      : sumOf(rows, (line) => (isStruckOut(line) ? 0 : (line[field] ?? 0)))
  // What the party owes and what the shop owes have separate columns, so that nobody has to understand a minus sign.
  const hasBalance = (sign: 1 | -1) => lines.some((line) => line.balance_paisa * sign > 0)
  const balanceColumn = (en: string, ur: string, sign: 1 | -1) => {
    const cellAmount = (line?: KhataLine) =>
      line && line.balance_paisa * sign >= 0 ? Math.abs(line.balance_paisa) : null
    return column('money', en, ur, (line: KhataLine) => (line.is_secret ? null : cellAmount(line)), {
      total: (rows) => cellAmount(rows.at(-1)),
    })
  }
  // Mark reversed entries in words too, because a CSV file can't strike text through.
  const describeEntry = (line: KhataLine): BilingualText => {
    const { en, ur } = line.what
    if (!line.reversed || line.reversal_kind) return { en, ur }
    return isStruckOut(line)
      ? { en: `${en} (undone)`, ur: `${ur} (منسوخ)` }
      : { en: `${en} (undone later)`, ur: `${ur} (بعد میں منسوخ)` }
  }
  return {
    person: { name: bilingualName(party.name, party.name_ur), details: [party.phone] },
    content: [
      table(
        lines,
        [
          column('day', 'Date', 'تاریخ', (line) => line.day),
          column('text', 'Entry', 'اندراج', describeEntry),
          column('text', 'Details', 'تفصیل', (line) => line.note),
          // Don't call these columns "Goods" and "Payments": a party can also sell goods to the shop, and receive money from it.
          column('money', 'Taken from the shop', 'دکان سے لیا', (line) => line.debit_paisa || null, {
            total: createColumnSum('debit_paisa'),
          }),
          column('money', 'Given to the shop', 'دکان کو دیا', (line) => line.credit_paisa || null, {
            total: createColumnSum('credit_paisa'),
          }),
          (hasBalance(1) || !hasBalance(-1)) && balanceColumn('Left to pay', 'باقی', 1),
          hasBalance(-1) && balanceColumn('Owed by the shop', 'دکان کے ذمے', -1),
        ],
        { rowStyle: (line) => isStruckOut(line) && 'gone' },
      ),
    ],
    result: describeWhoOwes(paper, party, lines.at(-1)?.balance_paisa ?? 0),
  }
}

/**
 * The number of phones that the party has on amanat. The khata doesn't contain them, so the paper would otherwise say that nobody
 * owes anything.
 */
export async function describeAmanat(tx: Transaction, { shop }: Paper, partyId: string) {
  const { count } = await tx.one<{ count: number }>(sql`
    select count(*)::int as count from loan where shop_id = ${shop} and party_id = ${partyId} and status = 'out'`)
  return count > 0 && { en: `Phones on amanat now: ${count}`, ur: `ابھی امانت پر موبائل: ${count}` }
}

async function exportStatement(
  tx: Transaction,
  asker: Asker,
  { id, ...query }: RequestTo<'GET /exports/parties/:id/statement'>,
) {
  const paper = await createPaper(tx, asker, query)
  const party = await readKhata(tx, asker.shop, id)
  const rows = await addKhataPaymentNotes(tx, asker.shop, await listKhata(tx, asker, id))
  return exportReport(paper, {
    title: { en: 'Khata', ur: 'کھاتہ' },
    period: { date_from: rows[0]?.day, date_to: asker.day },
    about: [await describeAmanat(tx, paper, id)],
    ...createKhataReport(paper, party, rows),
  })
}
