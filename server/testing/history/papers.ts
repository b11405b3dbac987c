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
  const asked = new Map<string | null, Paisa>()
  for (const { id, token, party } of bills) {
    const check = await readPublicBill(token)
    checkBill(await read(`/sales/${id}/receipt`), check)
    asked.set(party, (asked.get(party) ?? 0) + toPaisa(check.due))
  }
  for (const { party, owes } of khatas) expect(asked.get(party) ?? 0).toBeLessThanOrEqual(Math.max(0, owes))
  for (const id of payments) checkReceipt(await read(`/payments/${id}/receipt`))
  for (const { party, day } of khatas)
    for (const khata of ['statement?', `ledger?date_from=${day}&`, `ledger?date_to=${day}&`])
      checkKhata(await read(`/exports/parties/${party}/${khata}format=pdf`))
}

const readPublicBill = async (token: string) =>
  // Use another IP address for each request. Otherwise the server would refuse them as too many.
  (await sendRequest(`/public/bill/${token}`, undefined, { method: 'GET', address: token }))
    .body as PublicBill

function checkBill(page: string, check: PublicBill) {
  const sums = new Map(
    Array.from(page.matchAll(/<dt>([^<]*)<\/dt><dd>(.*?)<\/dd>/g), ([, name, text]) => [name!, text!]),
  )
  const sum = (...names: string[]) => sumOf(names, (name) => paisaOf(sums.get(name)))
  const [goods] = /<table class="goods">.*?<\/table>/s.exec(page)!
  const lines = rowsOf(goods).filter(({ cells }) => cells.length === 4)
  const said = { total: sum('Total'), returned: sum('Goods returned'), due: sum('Left to pay') }
  const fromKhata = [...sums.keys()].filter((name) => name.startsWith('From '))
  const paid = sum('Old phone in exchange', 'Paid', ...fromKhata, 'Paid later')
  const held = sum('Your money with the shop')
  const offTheRest = sum('Taken off what was left to pay')
  const gone = sum(
    'Money handed back',
    'Kept by the shop',
    'Set against your other bills',
    'Kept for you on your khata',
  )
  expect(
    {
      lines: sumOf(lines, ({ cells }) => paisaOf(cells[3])),
      ...said,
      total: paid + offTheRest + held + said.due,
      returned: offTheRest + gone,
    },
    page,
  ).toEqual({ lines: sum('Subtotal') || sum('Total without tax') || said.total, ...said })
  expect([check.total, check.paid, check.returned, check.held, check.due].map(toPaisa), check.no).toEqual([
    said.total,
    paid,
    said.returned,
    held,
    said.due,
  ])
  const parts = (of: { amount: number }[]) => sumOf(of, ({ amount }) => toPaisa(amount))
  expect(parts(check.refund)).toBe(said.returned)
  if (check.paid_in.length) expect(parts(check.paid_in), check.no).toBe(paid)
  if (check.installments.length)
    expect([
      sumOf(check.installments, (due) => toPaisa(due.left)),
      parts(check.installments) - sumOf(check.installments, (due) => toPaisa(due.paid)),
    ]).toEqual([said.due, held + said.due])
}

function checkReceipt(page: string) {
  const parts = rowsOf(page).filter((row) => !row.isTotal)
  const [, amount] = /class="amount"><b>(.*?)<\/b>/.exec(page)!
  if (parts.length)
    expect(
      sumOf(parts, ({ cells }) => paisaOf(cells[1])),
      page,
    ).toBe(paisaOf(amount))
}

function checkKhata(page: string) {
  const rows = rowsOf(page)
  const total = rows.pop()
  if (!total) return
  const names = Array.from(page.matchAll(/<th\b[^>]*>(.*?)<\/th>/gs), ([, name]) => name!)
  const amount = (row: Row, name: string) =>
    paisaOf(row.cells.at(names.findIndex((one) => one.startsWith(name)) - names.length))
  const sides = (row: Row) => [amount(row, 'Taken from the shop'), amount(row, 'Given to the shop')] as const
  const left = (row: Row) => amount(row, 'Left to pay') - amount(row, 'Owed by the shop')
  const [taken, given] = sides(total)
  const counted = rows.filter((row) => !row.isGone).map(sides)
  expect([sumOf(counted, ([side]) => side), sumOf(counted, ([, side]) => side)], page).toEqual([taken, given])
  const before = page.includes('Balance before') ? left(rows[0]!) : 0
  expect(before + taken - given, page).toBe(left(total))
}

type Row = ReturnType<typeof rowsOf>[number]

const rowsOf = (page: string) =>
  Array.from(page.matchAll(/<tr([^>]*)>(.*?)<\/tr>/gs), ([, look, row]) => ({
    isGone: look!.includes('gone'),
    isTotal: look!.includes('total'),
    cells: Array.from(row!.matchAll(/<td[^>]*>(.*?)<\/td>/gs), ([, cell]) => cell!),
  })).filter(({ cells }) => cells.length)

/** Parses an amount as it is printed, such as "− Rs. 10,000.50". */
const paisaOf = (written = ''): Paisa =>
  toPaisa(Number(written.replace(/<[^>]*>|Rs\.|[\s,]/g, '').replace('−', '-')))
