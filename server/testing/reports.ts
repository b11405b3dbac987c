import { expect } from 'vitest'
import { z } from 'zod'
import type { Address } from '../../contract/answers.ts'
import { api } from '../../contract/api.ts'
import type { Day } from '../../contract/days.ts'
import type { TestUser } from './shop.ts'

/* These tell of what was deleted, too: its papers, who did it, and that there was more than one entry. */
const tellOfDeleted = [
  ...['/staff-activity', '/shop-audit/staff', '/shop-audit/security', '/shop-audit/verification'],
  ...['/shop-audit/report', '/shop-audit/reconcile', '/shop-audit/invoices', '/reports/overview/export'],
  ...['/invoices', '/payments', '/expenses', '/repairs/report', '/reports/general-ledger'],
  ...['/exports/sales', '/exports/purchases', '/exports/expenses', '/exports/general-ledger'],
]
/** The way back from a branch is a transfer as well, and a deleted item that had pieces once more is on the lists again. */
const countsOfDeleted = ['recent', 'voided', 'transfers', 'transferred', 'items_low', 'items_out']

/** Every address of a shop's figures that can be asked for a day. */
const reports = Object.entries<Address>(api).flatMap(([name, { query }]) => {
  const path = name.replace('GET ', '')
  const asked = query
    ? Object.keys(z.toJSONSchema(query, { io: 'input', unrepresentable: 'any' }).properties ?? {})
    : []
  const isReport =
    /^GET \/(?!admin)[^:]*$/.test(name) && (asked.includes('date_from') || asked.includes('as_of'))
  return isReport && !tellOfDeleted.includes(path) ? path : []
})

/** What all reports say of each of these days. */
export async function readReports(user: TestUser, days: Day[]) {
  const said = new Map<string, unknown>()
  for (const day of new Set(days))
    for (const path of reports) {
      const { status, body } = await user.get(
        `${path}?date_from=${day}&date_to=${day}&as_of=${day}&format=csv`,
      )
      const figures = JSON.stringify(body, (key, value) =>
        countsOfDeleted.includes(key) ? undefined : value,
      )
      said.set(`${path} on ${day}`, status === 200 ? JSON.parse(figures) : status)
    }
  return said
}

/** Whatever was done and undone between the two looks. */
export function expectSame(now: Map<string, unknown>, before: Map<string, unknown>, undone: string) {
  for (const [report, said] of before)
    expect.soft(now.get(report), `${report}, undone: ${undone}`).toEqual(said)
}
