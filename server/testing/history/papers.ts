import { expect } from 'vitest'
import { type Paisa, sumOf, toPaisa } from '../../../contract/money.ts'
import type { PublicBill } from '../../../contract/trade/bills.ts'
import { sql } from '../../core/database/database.ts'
import { expectOk } from '../goods.ts'
import { sendRequest, testApp } from '../shop.ts'
import type { Branch } from './till.ts'

/** Reads the printed documents that people get from a shop, and checks that the rows add up to the totals. */
export async function checkPapers({ id: shop, owner }: Branch) {
  const { database } = await testApp()
  const { bills, payments, khatas } = await database.snapshot((tx) =>
    tx.one<{
      bills: { id: string; token: string; party: string | null }[]
      payments: string[]
      khatas: { party: string; day: string; owes: Paisa }[]
    }>(sql`
      select
        (select json_agg(json_build_object('id', id, 'token', public_token, 'party', party_id)) from sale where shop_id = ${shop} and voided_at is null) as bills,
        (select coalesce(json_agg(id), '[]') from payment where shop_id = ${shop} and voided_at is null) as payments,
        (select json_agg(khata) from (
          select party_id as party, percentile_disc(0.5) within group (order by day) as day,
            sum(debit_paisa - credit_paisa) as owes
          from journal_line
          where shop_id = ${shop} and party_id is not null group by party_id
        ) khata) as khatas`),
  )
  const read = (path: string) => expectOk<string>(owner.get(path))
  const unpaidByParty = new Map<string | null, Paisa>()
  for (const { id, token, party } of bills) {
    const publicBill = await readPublicBill(token)
    checkBill(await read(`/sales/${id}/receipt`), publicBill)
    unpaidByParty.set(party, (unpaidByParty.get(party) ?? 0) + toPaisa(publicBill.due))
  }
  for (const { party, owes } of khatas)
    expect(unpaidByParty.get(party) ?? 0).toBeLessThanOrEqual(Math.max(0, owes))
  for (const id of payments) checkReceipt(await read(`/payments/${id}/receipt`))
  for (const { party, day } of khatas)
    for (const khataPath of ['statement?', `ledger?date_from=${day}&`, `ledger?date_to=${day}&`])
      checkKhata(await read(`/exports/parties/${party}/${khataPath}format=pdf`))
}

const readPublicBill = async (token: string) =>
  // Use another IP address for each request. Otherwise the server would refuse them as too many.
  (await sendRequest(`/public/bill/${token}`, undefined, { method: 'GET', address: token }))
    .body as PublicBill

function checkBill(page: string, publicBill: PublicBill) {
  const amountTexts = new Map(
    Array.from(page.matchAll(/<dt>([^<]*)<\/dt><dd>(.*?)<\/dd>/g), ([, name, text]) => [name!, text!]),
  )
  const sumAmounts = (...names: string[]) => sumOf(names, (name) => parsePaisa(amountTexts.get(name)))
  const [goods] = /<table class="goods">.*?<\/table>/s.exec(page)!
  const lines = parseRows(goods).filter(({ cells }) => cells.length === 4)
  const printedTotals = {
    total: sumAmounts('Total'),
    returned: sumAmounts('Goods returned'),
    due: sumAmounts('Left to pay'),
  }
  const fromKhata = [...amountTexts.keys()].filter((name) => name.startsWith('From '))
  const paid = sumAmounts('Old phone in exchange', 'Paid', ...fromKhata, 'Paid later')
  const freeMoney = sumAmounts('Your money with the shop')
  const takenOffUnpaid = sumAmounts('Taken off what was left to pay')
  const settledOtherwise = sumAmounts(
    'Money handed back',
    'Kept by the shop',
    'Set against your other bills',
    'Kept for you on your khata',
  )
  expect(
    {
      lines: sumOf(lines, ({ cells }) => parsePaisa(cells[3])),
      ...printedTotals,
      total: paid + takenOffUnpaid + freeMoney + printedTotals.due,
      returned: takenOffUnpaid + settledOtherwise,
    },
    page,
  ).toEqual({
    lines: sumAmounts('Subtotal') || sumAmounts('Total without tax') || printedTotals.total,
    ...printedTotals,
  })
  expect(
    [publicBill.total, publicBill.paid, publicBill.returned, publicBill.held, publicBill.due].map(toPaisa),
    publicBill.no,
  ).toEqual([printedTotals.total, paid, printedTotals.returned, freeMoney, printedTotals.due])
}

function checkReceipt(page: string) {
  const parts = parseRows(page).filter((row) => !row.isTotal)
  const [, amount] = /class="amount"><b>(.*?)<\/b>/.exec(page)!
  if (parts.length)
    expect(
      sumOf(parts, ({ cells }) => parsePaisa(cells[1])),
      page,
    ).toBe(parsePaisa(amount))
}

function checkKhata(page: string) {
  const rows = parseRows(page)
  const total = rows.pop()
  if (!total) return
  const columnNames = Array.from(page.matchAll(/<th\b[^>]*>(.*?)<\/th>/gs), ([, name]) => name!)
  const readAmount = (row: Row, name: string) =>
    parsePaisa(
      row.cells.at(columnNames.findIndex((columnName) => columnName.startsWith(name)) - columnNames.length),
    )
  const readTakenAndGiven = (row: Row) =>
    [readAmount(row, 'Taken from the shop'), readAmount(row, 'Given to the shop')] as const
  const readBalance = (row: Row) => readAmount(row, 'Left to pay') - readAmount(row, 'Owed by the shop')
  const [taken, given] = readTakenAndGiven(total)
  const liveAmounts = rows.filter((row) => !row.isStruckThrough).map(readTakenAndGiven)
  expect([sumOf(liveAmounts, ([side]) => side), sumOf(liveAmounts, ([, side]) => side)], page).toEqual([
    taken,
    given,
  ])
  const openingBalance = page.includes('Balance before') ? readBalance(rows[0]!) : 0
  expect(openingBalance + taken - given, page).toBe(readBalance(total))
}

type Row = ReturnType<typeof parseRows>[number]

const parseRows = (page: string) =>
  Array.from(page.matchAll(/<tr([^>]*)>(.*?)<\/tr>/gs), ([, rowAttributes, row]) => ({
    isStruckThrough: rowAttributes!.includes('gone'),
    isTotal: rowAttributes!.includes('total'),
    cells: Array.from(row!.matchAll(/<td[^>]*>(.*?)<\/td>/gs), ([, cell]) => cell!),
  })).filter(({ cells }) => cells.length)

/** Parses an amount as it is printed, such as "− Rs. 10,000.50". */
const parsePaisa = (printedAmount = ''): Paisa =>
  toPaisa(Number(printedAmount.replace(/<[^>]*>|Rs\.|[\s,]/g, '').replace('−', '-')))
