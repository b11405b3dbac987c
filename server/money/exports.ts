import type { Day } from '../../contract/days.ts'
import { type DocumentLanguage, ExportQuery, PeriodExportQuery } from '../../contract/documents.ts'
import { type Paisa, toPaisa, toRupees } from '../../contract/money.ts'
import type { OldGoodsLine } from '../../contract/parties.ts'
import { findParty, type KhataRow, listKhata } from '../books/khata.ts'
import { entryWords } from '../books/words.ts'
import { listLong, noSql, sql, type Transaction } from '../core/database.ts'
import type { WritePage } from '../core/documents.ts'
import { type Asker, everyone, subject } from '../core/requests.ts'
import { type Column, dayText, exporter, type Sheet } from '../core/sheets.ts'
import { listExpenses } from './expenses.ts'

/** The lists of people and money that leave the shop. */
export const moneyExports = (writePage: WritePage) =>
  subject((on) => {
    const answer = exporter(writePage)
    const everything = { who: everyone, query: ExportQuery, ownTransactions: true } as const
    const period = { who: everyone, query: PeriodExportQuery, ownTransactions: true } as const
    on.get('/exports/khata', everything, answer(writeKhatas))
    on.get('/exports/parties/:id/statement', everything, answer(writeStatement))
    on.get('/exports/parties/:id/ledger', period, answer(writeLedger))
    on.get('/exports/expenses', period, answer(writeExpenses))
  })

interface Period {
  date_from?: Day | undefined
  date_to?: Day | undefined
}

const column = (kind: Column['kind'], en: string, ur: string): Column => ({ kind, name: { en, ur } })
const date = column('day', 'Date', 'تاریخ')
const number = column('code', 'No.', 'نمبر')
const details = column('text', 'Details', 'تفصیل')
const total = { en: 'Total', ur: 'کل' }

async function writeKhatas(
  tx: Transaction,
  asker: Asker,
  { lang }: { lang: DocumentLanguage },
): Promise<Sheet> {
  const people = await listLong<{
    name: string
    phone: string | null
    balance_paisa: Paisa
    last_entry_on: Day | null
  }>(
    tx,
    sql`
    select name, phone, balance_paisa, last_entry_on from party
    where shop_id = ${asker.shop} and balance_paisa <> 0 order by balance_paisa desc, name`,
  )
  const sumOf = (side: 1 | -1) =>
    people.reduce((sum, { balance_paisa }) => sum + Math.max(0, side * balance_paisa), 0)
  return {
    file: 'udhaar-khata',
    title: { en: 'Udhaar khata', ur: 'ادھار کھاتہ' },
    columns: [
      column('text', 'Name', 'نام'),
      column('code', 'Mobile number', 'موبائل نمبر'),
      column('money', 'To get', 'لینے ہیں'),
      column('money', 'To give', 'دینے ہیں'),
      column('day', 'Last entry', 'آخری اندراج'),
    ],
    rows: people.map(({ name, phone, balance_paisa, last_entry_on }) => ({
      cells: [
        name,
        phone,
        balance_paisa > 0 ? balance_paisa : null,
        balance_paisa < 0 ? -balance_paisa : null,
        last_entry_on,
      ],
    })),
    sums: [[total[lang], null, sumOf(1), sumOf(-1), null]],
  }
}

const khataColumns = [
  date,
  column('text', 'Entry', 'اندراج'),
  number,
  details,
  column('money', 'Debit', 'ڈیبٹ'),
  column('money', 'Credit', 'کریڈٹ'),
  column('money', 'Balance', 'بقایا'),
]

const undone = { en: 'undone', ur: 'منسوخ' }

const writeRow = (row: KhataRow, lang: DocumentLanguage, memo = row.memo) => ({
  cells: [
    row.day,
    // Said in words too: plain text strikes nothing through.
    entryWords[row.type][lang] + (row.reversed && !row.type.endsWith('_void') ? ` (${undone[lang]})` : ''),
    row.document_no,
    memo,
    row.debit_paisa || null,
    row.credit_paisa || null,
    row.balance_paisa,
  ],
  gone: row.reversed,
})

async function writeStatement(
  tx: Transaction,
  asker: Asker,
  { id, lang }: { id: string; lang: DocumentLanguage },
): Promise<Sheet> {
  const party = await findParty(tx, asker.shop, id)
  return {
    file: `khata-${party.name}`,
    title: { en: 'Khata', ur: 'کھاتہ' },
    about: [party.name, party.phone].filter(Boolean).join(' · '),
    columns: khataColumns,
    rows: (await listKhata(tx, asker.shop, id)).map((row) => writeRow(row, lang)),
  }
}

/** The khata with what was dealt in: the goods of old balances, and how each payment was made. */
async function writeLedger(
  tx: Transaction,
  asker: Asker,
  { id, lang, date_from, date_to }: { id: string; lang: DocumentLanguage } & Period,
): Promise<Sheet> {
  const party = await findParty(tx, asker.shop, id)
  const rows = await listKhata(tx, asker.shop, id)
  const contents = await readContents(tx, asker.shop, id, lang)
  const shown = rows.filter((row) => (!date_from || row.day >= date_from) && (!date_to || row.day <= date_to))
  const before = date_from ? rows.findLast((row) => row.day < date_from) : undefined
  const carried = { en: 'Balance before', ur: 'پہلے کا بقایا' }[lang]
  const days = [date_from, date_to].map((day) => (day ? dayText(day) : '…')).join(' – ')
  const debit = shown.reduce((sum, row) => sum + row.debit_paisa, 0)
  const credit = shown.reduce((sum, row) => sum + row.credit_paisa, 0)
  const closing = (shown.at(-1) ?? before)?.balance_paisa ?? 0
  return {
    file: `ledger-${party.name}`,
    title: { en: 'Account ledger', ur: 'پورا کھاتہ' },
    about: [party.name, party.phone, (date_from || date_to) && days].filter(Boolean).join(' · '),
    columns: khataColumns,
    rows: [
      ...(before ? [{ cells: [null, carried, null, null, null, null, before.balance_paisa] }] : []),
      ...shown.map((row) =>
        writeRow(row, lang, [contents.get(row.document_id), row.memo].filter(Boolean).join('\n') || null),
      ),
    ],
    sums: [[null, total[lang], null, null, debit, credit, closing]],
  }
}

const grouped = (amount: number | string) => Number(amount).toLocaleString('en-US')

/** What each of the party's documents is made of, by its id. */
async function readContents(
  tx: Transaction,
  shop: string,
  party: string,
  lang: DocumentLanguage,
): Promise<Map<string, string>> {
  const old = await tx.list<{ id: string; goods: OldGoodsLine[]; settled_paisa: Paisa }>(sql`
    select id, goods, settled_paisa from old_balance where shop_id = ${shop} and party_id = ${party} and goods is not null`)
  const paid = await tx.list<{
    id: string
    details: { bank?: string; reference?: string; sender_name?: string }
  }>(sql`
    select id, details from payment where shop_id = ${shop} and party_id = ${party} and details is not null`)
  // Figures first: after an Urdu name on an English page they would run into it.
  const listGoods = (goods: OldGoodsLine[], settled: Paisa) => [
    ...goods.map(({ description, qty, rate }) => `${qty} × ${grouped(rate)} · ${description}`),
    ...(settled ? [`${{ en: 'Already settled', ur: 'پہلے ادا' }[lang]}: ${grouped(toRupees(settled))}`] : []),
  ]
  return new Map([
    ...old.map(({ id, goods, settled_paisa }) => [id, listGoods(goods, settled_paisa).join('\n')] as const),
    ...paid.map(({ id, details }) => {
      return [id, [details.bank, details.sender_name, details.reference].filter(Boolean).join(' · ')] as const
    }),
  ])
}

async function writeExpenses(
  tx: Transaction,
  asker: Asker,
  { lang, date_from, date_to }: { lang: DocumentLanguage } & Period,
): Promise<Sheet> {
  const live = await listExpenses(
    tx,
    asker.shop,
    noSql,
    sql`and voided_at is null ${date_from ? sql`and day >= ${date_from}` : noSql} ${date_to ? sql`and day <= ${date_to}` : noSql}`,
  )
  const sumOf = (drawings: boolean) =>
    live.reduce(
      (sum, { category_key, amount }) =>
        sum + ((category_key === 'owner_drawing') === drawings ? toPaisa(amount) : 0),
      0,
    )
  const sums = [[null, null, total[lang], null, null, null, sumOf(false), null]]
  // What the owner took is no expense.
  if (sumOf(true))
    sums.push([
      null,
      null,
      { en: 'Owner took', ur: 'مالک نے لیا' }[lang],
      null,
      null,
      null,
      sumOf(true),
      null,
    ])
  return {
    file: 'expenses',
    title: { en: 'Expenses', ur: 'خرچے' },
    about:
      date_from || date_to
        ? [date_from, date_to].map((day) => (day ? dayText(day) : '…')).join(' – ')
        : undefined,
    columns: [
      number,
      date,
      column('text', 'Category', 'قسم'),
      details,
      column('text', 'Who', 'کون'),
      column('text', 'Account', 'اکاؤنٹ'),
      column('money', 'Amount', 'رقم'),
      column('text', 'Entered by', 'کس نے لکھا'),
    ],
    rows: live.map((expense) => ({
      cells: [
        expense.no,
        expense.date,
        (lang === 'ur' && expense.category_name_ur) || expense.category_name,
        expense.description,
        expense.staff_name ?? expense.party_name,
        expense.account_name,
        toPaisa(expense.amount),
        expense.user_name,
      ],
    })),
    sums,
  }
}
