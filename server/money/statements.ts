import type { z } from 'zod'
import type { Day } from '../../contract/days.ts'
import type { DocumentLanguage, ExportQuery, PeriodExportQuery } from '../../contract/documents.ts'
import { type Paisa, toRupees } from '../../contract/money.ts'
import type { OpeningBalanceItem, Statement, StatementEntry } from '../../contract/parties.ts'
import { entryWords } from '../books/entry-words.ts'
import { type KhataRow, listKhata, readKhata } from '../books/khata.ts'
import { listLong, sql, type Transaction } from '../core/database/database.ts'
import { column, exportSheet, periodText } from '../core/documents/sheets.ts'
import { type Asker, shopStaff, subject } from '../core/http/requests.ts'

/** Khatas, on the screen and on paper: a party's rows, and who stands where. */
export const statements = subject((on) => {
  on.get('/ledger/parties/:id/statement', { who: shopStaff }, readStatement)
  on.get('/exports/khata', { who: shopStaff }, exportKhatas)
  on.get('/exports/parties/:id/statement', { who: shopStaff }, exportStatement)
  on.get('/exports/parties/:id/ledger', { who: shopStaff }, exportLedger)
})

async function readStatement(tx: Transaction, asker: Asker, { id }: { id: string }): Promise<Statement> {
  await readKhata(tx, asker.shop, id)
  return { rows: (await listKhata(tx, asker.shop, id)).map(toStatementEntry) }
}

const toStatementEntry = (row: KhataRow): StatementEntry => ({
  entry_id: row.entry_id,
  at: row.at,
  memo: [row.document_no, row.memo].filter(Boolean).join(' · ') || null,
  document_type: row.type,
  document_id: row.document_id,
  debit: toRupees(row.debit_paisa),
  credit: toRupees(row.credit_paisa),
  balance: toRupees(row.balance_paisa),
  reversed: row.reversed,
})

const total = { en: 'Total', ur: 'کل' }

async function exportKhatas(tx: Transaction, asker: Asker, query: z.output<typeof ExportQuery>) {
  const people = await listLong<{
    name: string
    phone: string | null
    to_get: Paisa | null
    to_give: Paisa | null
    last_entry_on: Day | null
  }>(
    tx,
    sql`
    select name, phone, case when balance_paisa > 0 then balance_paisa end as to_get,
      case when balance_paisa < 0 then -balance_paisa end as to_give, last_entry_on
    from party where shop_id = ${asker.shop} and balance_paisa <> 0 order by balance_paisa desc, name`,
  )
  const sum = (side: 'to_get' | 'to_give') => people.reduce((paisa, person) => paisa + (person[side] ?? 0), 0)
  return exportSheet(tx, asker, query, {
    file: 'udhaar-khata',
    title: { en: 'Udhaar khata', ur: 'ادھار کھاتہ' },
    columns: [
      column('text', 'Name', 'نام'),
      column('code', 'Mobile number', 'موبائل نمبر'),
      column('money', 'To get', 'لینے ہیں'),
      column('money', 'To give', 'دینے ہیں'),
      column('day', 'Last entry', 'آخری اندراج'),
    ],
    rows: people.map(({ name, phone, to_get, to_give, last_entry_on }) => ({
      cells: [name, phone, to_get, to_give, last_entry_on],
    })),
    sums: [[total[query.lang], null, sum('to_get'), sum('to_give'), null]],
  })
}

const khataColumns = [
  column('day', 'Date', 'تاریخ'),
  column('text', 'Entry', 'اندراج'),
  column('code', 'No.', 'نمبر'),
  column('text', 'Details', 'تفصیل'),
  column('money', 'Debit', 'ڈیبٹ'),
  column('money', 'Credit', 'کریڈٹ'),
  column('money', 'Balance', 'بقایا'),
]

const undone = { en: 'undone', ur: 'منسوخ' }

const toSheetRow = (row: KhataRow, lang: DocumentLanguage, details = row.memo) => ({
  cells: [
    row.day,
    // Said in words too: plain text strikes nothing through.
    entryWords[row.type][lang] + (row.reversed && !row.type.endsWith('_void') ? ` (${undone[lang]})` : ''),
    row.document_no,
    details,
    row.debit_paisa || null,
    row.credit_paisa || null,
    row.balance_paisa,
  ],
  gone: row.reversed,
})

async function exportStatement(
  tx: Transaction,
  asker: Asker,
  { id, ...query }: z.output<typeof ExportQuery> & { id: string },
) {
  const party = await readKhata(tx, asker.shop, id)
  const rows = await listKhata(tx, asker.shop, id)
  return exportSheet(tx, asker, query, {
    file: `khata-${party.name}`,
    title: { en: 'Khata', ur: 'کھاتہ' },
    about: [party.name, party.phone].filter(Boolean).join(' · '),
    columns: khataColumns,
    rows: rows.map((row) => toSheetRow(row, query.lang)),
  })
}

/** The khata with what was dealt in: the goods of opening balances, and how each payment was made. */
async function exportLedger(
  tx: Transaction,
  asker: Asker,
  { id, ...query }: z.output<typeof PeriodExportQuery> & { id: string },
) {
  const { lang, date_from = '0001-01-01', date_to = '9999-12-31' } = query
  const party = await readKhata(tx, asker.shop, id)
  const rows = await listKhata(tx, asker.shop, id)
  const contents = await readContents(tx, asker.shop, id, lang)
  const before = rows.findLast((row) => row.day < date_from)
  const shown = rows.filter((row) => row.day >= date_from && row.day <= date_to)
  const carried = { en: 'Balance before', ur: 'پہلے کا بقایا' }[lang]
  const debit = shown.reduce((sum, row) => sum + row.debit_paisa, 0)
  const credit = shown.reduce((sum, row) => sum + row.credit_paisa, 0)
  const closing = (shown.at(-1) ?? before)?.balance_paisa ?? 0
  return exportSheet(tx, asker, query, {
    file: `ledger-${party.name}`,
    title: { en: 'Account ledger', ur: 'پورا کھاتہ' },
    about: [party.name, party.phone, periodText(query)].filter(Boolean).join(' · '),
    columns: khataColumns,
    rows: [
      ...(before ? [{ cells: [null, carried, null, null, null, null, before.balance_paisa] }] : []),
      ...shown.map((row) =>
        toSheetRow(row, lang, [contents.get(row.document_id), row.memo].filter(Boolean).join('\n') || null),
      ),
    ],
    sums: [[null, total[lang], null, null, debit, credit, closing]],
  })
}

/** What each of the party's documents is made of, by its id. */
async function readContents(
  tx: Transaction,
  shop: string,
  party: string,
  lang: DocumentLanguage,
): Promise<Map<string, string>> {
  const balances = await tx.list<{ id: string; items: OpeningBalanceItem[]; settled: number }>(sql`
    select id, items, rupees(settled_paisa) as settled from opening_balance
    where shop_id = ${shop} and party_id = ${party} and items is not null`)
  const payments = await tx.list<{ id: string; way: string }>(sql`
    select id, concat_ws(' · ', details ->> 'bank', details ->> 'sender_name', details ->> 'reference') as way
    from payment where shop_id = ${shop} and party_id = ${party} and details is not null`)
  const grouped = (amount: number | string) => Number(amount).toLocaleString('en-US')
  const settledBefore = { en: 'Already settled', ur: 'پہلے ادا' }[lang]
  const contents = new Map(payments.map(({ id, way }) => [id, way]))
  for (const { id, items, settled } of balances) {
    // Figures first: after an Urdu name on an English page they would run into it.
    const lines = items.map(({ description, qty, rate }) => `${qty} × ${grouped(rate)} · ${description}`)
    if (settled) lines.push(`${settledBefore}: ${grouped(settled)}`)
    contents.set(id, lines.join('\n'))
  }
  return contents
}
