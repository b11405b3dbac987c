import { type Paisa, toPaisa } from '../../../contract/money.ts'
import { formatAmount } from '../../../contract/money-text.ts'
import type { OpeningBalanceItem } from '../../../contract/parties.ts'
import { type KhataRow, listKhata, readKhata } from '../../books/khata.ts'
import { listViaJson, rawSql, sql, type Transaction } from '../../core/database/database.ts'
import { createPaper, type Paper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { groupIntoLots } from '../../core/lots.ts'
import { addKhataPaymentNotes } from '../../money/khata-payments.ts'
import { createKhataReport, describeAmanat, type KhataLine } from '../../money/statements.ts'
import { type BillKind, billKinds } from '../../trade/bill-kinds.ts'

/** A party's khata with details: the lines of each bill, return and old balance, and how each payment was made. */
export const partyLedger = defineRoutes((on) => {
  on.get('/exports/parties/:id/ledger', { who: shopStaff }, exportLedger)
})

async function exportLedger(
  tx: Transaction,
  asker: Asker,
  { id, ...query }: RequestTo<'GET /exports/parties/:id/ledger'>,
) {
  const { date_from = '0001-01-01', date_to = '9999-12-31' } = query
  const paper = await createPaper(tx, asker, query)
  const party = await readKhata(tx, asker.shop, id)
  const khataRows = await addKhataPaymentNotes(tx, asker.shop, await listKhata(tx, asker, id))
  const rows = addDocumentLines(paper, khataRows, await readDocumentLines(tx, paper, id))
  const lastRowBeforePeriod = rows.findLast((row) => row.day < date_from)
  const lines: KhataLine[] = rows.filter((row) => row.day >= date_from && row.day <= date_to)
  if (lastRowBeforePeriod)
    lines.unshift({
      what: { en: 'Balance before', ur: 'پہلے کا بیلنس' },
      balance_paisa: lastRowBeforePeriod.balance_paisa,
    })
  return exportReport(paper, {
    title: { en: 'Account ledger', ur: 'پورا کھاتہ' },
    period: query,
    about: [await describeAmanat(tx, paper, id)],
    ...createKhataReport(paper, party, lines),
  })
}

/** Adds the details of each document to its first row on the khata. */
function addDocumentLines(paper: Paper, rows: KhataRow[], linesByDocument: Map<string, string[]>) {
  return rows.map((row) => {
    const documentLines = linesByDocument.get(row.document_id) ?? []
    linesByDocument.delete(row.document_id)
    return {
      ...row,
      note: [...documentLines, row.note && paper.localize(row.note)].filter(Boolean).join('\n'),
    }
  })
}

const formatRupees = (rupees: number | string) => formatAmount(toPaisa(Number(rupees)), { decimals: 0 })

/** Numbers come before the name. After an Urdu name on an English page, they would be shown in the wrong place. */
const formatLine = (qty: number | string, rate: number | string | null, name: string) =>
  rate === null ? `${qty} × ${name}` : `${qty} × ${formatRupees(rate)} · ${name}`

/** Describes the contents of each document of the party. The keys are the documents' ids. */
async function readDocumentLines(tx: Transaction, paper: Paper, party: string) {
  const isOfPartySql = sql`shop_id = ${paper.shop} and party_id = ${party}`
  const linesByDocument = new Map<string, string[]>()
  const addLines = (id: string, ...lines: string[]) =>
    linesByDocument.get(id)?.push(...lines) ?? linesByDocument.set(id, lines)
  const addAmount = (id: string, paisa: Paisa | null, en: string, ur: string) =>
    paisa && addLines(id, `${paper.localize({ en, ur })}: ${formatRupees(paisa / 100)}`)

  for (const kind of ['sale', 'purchase'] as const) {
    const showsPrices = kind === 'sale' || paper.showsSecrets
    for (const { id, lines, discount, surcharge } of await listBills(tx, paper.shop, party, kind)) {
      // Without the prices, phones of the same model are one lot. Separate lots would reveal that their prices differ.
      const shownLines = showsPrices ? lines : lines.map((line) => ({ ...line, price: null }))
      for (const lot of groupIntoLots(shownLines, lotKey)) {
        const { qty, price, label, return_id } = lot[0]!
        const numbers = lot.flatMap(({ number }) => number ?? []).join(', ')
        const name = [label, numbers].filter(Boolean).join(' · ')
        addLines(id, formatLine(lot.length * qty, price, name))
        if (return_id) addLines(return_id, formatLine(lot.length * qty, null, name))
      }
      if (!showsPrices) continue
      addAmount(id, discount, 'Discount', 'رعایت')
      if (kind === 'sale') addAmount(id, surcharge, 'Tax', 'ٹیکس')
      else addAmount(id, surcharge, 'Extra costs', 'اضافی خرچ')
    }
  }

  const oldBalances = await tx.list<OldBalance>(
    sql`select id, party_owes, items, settled_paisa from opening_balance where ${isOfPartySql} and items is not null`,
  )
  for (const { id, party_owes, items, settled_paisa } of oldBalances) {
    // If the shop owes this old balance, the prices are what the shop paid. Show them only to users who may see costs.
    const showsPrices = party_owes || paper.showsSecrets
    addLines(
      id,
      ...items.map(({ qty, rate, description }) => formatLine(qty, showsPrices ? rate : null, description)),
    )
    addAmount(id, settled_paisa, 'Already settled', 'پہلے ادا')
  }

  const details = await listViaJson<{ id: string; words: string }>(
    tx,
    sql`
    select id, concat_ws(' · ', details ->> 'bank', details ->> 'sender_name', details ->> 'reference') as words
    from payment where ${isOfPartySql} and details is not null
    union all
    select id, concat_ws(' · ', device_desc, imei) from repair_job where ${isOfPartySql}`,
  )
  for (const { id, words } of details) addLines(id, words)
  return linesByDocument
}

interface OldBalance {
  id: string
  party_owes: boolean
  items: OpeningBalanceItem[]
  settled_paisa: Paisa | null
}

interface Bill {
  id: string
  discount: Paisa
  /** The amount added to the sum of the lines: tax on a sale, freight and other costs on a purchase. */
  surcharge: Paisa
  lines: BillLine[]
}

interface BillLine {
  qty: number
  /** `null`: the user may not see it. */
  price: number | null
  label: string
  /** The IMEI or serial number. `null`: the line isn't a unit. */
  number: string | null
  return_id: string | null
}

/** Units that differ only in their IMEI become one row. Two lines with the same item stay separate, as on the bill. */
const lotKey = ({ number, ...line }: BillLine, index: number) => (number ? line : index)

/** Lists voided bills, too: they stay on the khata, crossed out. */
const listBills = (tx: Transaction, shop: string, party: string, kind: BillKind) =>
  listViaJson<Bill>(
    tx,
    sql`
    select id, discount_paisa as discount, total_paisa - subtotal_paisa + discount_paisa as surcharge, (
      select coalesce(json_agg(json_build_object(
        'qty', qty, 'price', rupees(${rawSql(billKinds[kind].price)}), 'return_id', return_id,
        'label', label, 'number', (select imei1 from device where shop_id = line.shop_id and id = line.device_id)
      ) order by position), '[]')
      from ${rawSql(kind)}_line line where line.shop_id = bill.shop_id and line.${rawSql(kind)}_id = bill.id
    ) as lines
    from ${rawSql(kind)} bill
    where shop_id = ${shop} and id = any(array(
      select entry.document_id from journal_line line
      join journal_entry entry on entry.shop_id = line.shop_id and entry.id = line.entry_id
      where line.shop_id = ${shop} and line.party_id = ${party}
    ))`,
  )
