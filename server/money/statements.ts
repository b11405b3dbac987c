import type { z } from 'zod'
import type { Day } from '../../contract/days.ts'
import type { DocumentLanguage, ExportQuery, PeriodExportQuery } from '../../contract/documents.ts'
import { type Paisa, toRupees } from '../../contract/money.ts'
import type { OpeningBalanceItem, Statement, StatementEntry } from '../../contract/parties.ts'
import { entryWords } from '../books/entry-words.ts'
import { type Khata, type KhataRow, listKhata, readKhata } from '../books/khata.ts'
import { sayWhoOwes } from '../books/who-owes.ts'
import { listLong, sql, type Transaction } from '../core/database/database.ts'
import { column, table } from '../core/documents/content.ts'
import { bothNames, type Paper, takePaper, type Words } from '../core/documents/paper.ts'
import { exportReport } from '../core/documents/reports.ts'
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

interface Debtor {
  name: string
  name_ur: string | null
  phone: string | null
  balance_paisa: Paisa
  last_entry_on: Day | null
}

async function exportKhatas(tx: Transaction, asker: Asker, query: z.output<typeof ExportQuery>) {
  const paper = await takePaper(tx, asker, query)
  const people = await listLong<Debtor>(
    tx,
    sql`
    select name, name_ur, phone, balance_paisa, last_entry_on
    from party where shop_id = ${asker.shop} and balance_paisa <> 0 order by balance_paisa desc, name`,
  )
  const toGet = ({ balance_paisa }: Debtor) => (balance_paisa > 0 ? balance_paisa : null)
  const toGive = ({ balance_paisa }: Debtor) => (balance_paisa < 0 ? -balance_paisa : null)
  const [get, give] = [toGet, toGive].map((side) =>
    paper.money(people.reduce((sum, person) => sum + (side(person) ?? 0), 0)),
  )
  return exportReport(paper, {
    file: 'udhaar-khata',
    title: { en: 'Udhaar khata', ur: 'ادھار کھاتہ' },
    period: { as_of: asker.day },
    content: [
      table(people, [
        column('text', 'Name', 'نام', (person) => bothNames(person.name, person.name_ur)),
        column('code', 'Mobile number', 'موبائل نمبر', (person) => person.phone),
        column('money', 'To get', 'لینے ہیں', toGet, { total: 'sum' }),
        column('money', 'To give', 'دینے ہیں', toGive, { total: 'sum' }),
        column('day', 'Last entry', 'آخری اندراج', (person) => person.last_entry_on),
      ]),
    ],
    result: {
      en: `The shop has ${get} to get and ${give} to give.`,
      ur: `دکان نے ${get} لینے ہیں اور ${give} دینے ہیں۔`,
    },
  })
}

/** A row of a printed khata: an entry, or the balance that was carried forward. */
type KhataLine = Partial<KhataRow> & { what: Words; balance_paisa: Paisa }

function toKhataLine(row: KhataRow): KhataLine {
  const { en, ur } = entryWords[row.type]
  // Said in words too: plain text strikes nothing through.
  const isUndone = row.reversed && !row.type.endsWith('_void')
  return { ...row, what: isUndone ? { en: `${en} (undone)`, ur: `${ur} (منسوخ)` } : { en, ur } }
}

const describeKhata = (paper: Paper, party: Khata, lines: KhataLine[]) => ({
  person: { name: bothNames(party.name, party.name_ur), details: [party.phone] },
  content: [
    table(
      lines,
      [
        column('day', 'Date', 'تاریخ', (line) => line.day),
        column('text', 'Entry', 'اندراج', (line) => line.what),
        column('code', 'No.', 'نمبر', (line) => line.document_no),
        column('text', 'Details', 'تفصیل', (line) => line.memo),
        column('money', 'Debit', 'ڈیبٹ', (line) => line.debit_paisa || null, { total: 'sum' }),
        column('money', 'Credit', 'کریڈٹ', (line) => line.credit_paisa || null, { total: 'sum' }),
        column('money', 'Balance', 'بقایا', (line) => line.balance_paisa, {
          total: (all) => all.at(-1)?.balance_paisa,
        }),
      ],
      { look: (line) => line.reversed && 'gone' },
    ),
  ],
  result: sayWhoOwes(paper, party, lines.at(-1)?.balance_paisa ?? 0),
})

async function exportStatement(
  tx: Transaction,
  asker: Asker,
  { id, ...query }: z.output<typeof ExportQuery> & { id: string },
) {
  const paper = await takePaper(tx, asker, query)
  const party = await readKhata(tx, asker.shop, id)
  const rows = await listKhata(tx, asker.shop, id)
  return exportReport(paper, {
    file: `khata-${party.name}`,
    title: { en: 'Khata', ur: 'کھاتہ' },
    period: { date_from: rows[0]?.day, date_to: asker.day },
    ...describeKhata(paper, party, rows.map(toKhataLine)),
  })
}

/** The khata with what was dealt in: the goods of opening balances, and how each payment was made. */
async function exportLedger(
  tx: Transaction,
  asker: Asker,
  { id, ...query }: z.output<typeof PeriodExportQuery> & { id: string },
) {
  const { lang, date_from = '0001-01-01', date_to = '9999-12-31' } = query
  const paper = await takePaper(tx, asker, query)
  const party = await readKhata(tx, asker.shop, id)
  const rows = await listKhata(tx, asker.shop, id)
  const contents = await readContents(tx, asker.shop, id, lang)
  const before = rows.findLast((row) => row.day < date_from)
  const lines = rows
    .filter((row) => row.day >= date_from && row.day <= date_to)
    .map((row) =>
      toKhataLine({ ...row, memo: [contents.get(row.document_id), row.memo].filter(Boolean).join('\n') }),
    )
  if (before)
    lines.unshift({
      what: { en: 'Balance before', ur: 'پہلے کا بقایا' },
      balance_paisa: before.balance_paisa,
    })
  return exportReport(paper, {
    file: `ledger-${party.name}`,
    title: { en: 'Account ledger', ur: 'پورا کھاتہ' },
    period: query,
    ...describeKhata(paper, party, lines),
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
