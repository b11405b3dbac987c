import { expect } from 'vitest'
import { z } from 'zod'
import type { RouteContract } from '../../contract/answers.ts'
import { api } from '../../contract/api.ts'
import type { Day } from '../../contract/days.ts'
import type { TestUser } from './shop.ts'

/* These reports include voided records, so they change even if a deed is undone. */
const reportsWithVoided = [
  ...['/staff-activity', '/shop-audit/staff', '/shop-audit/security', '/shop-audit/verification'],
  ...['/shop-audit/report', '/shop-audit/reconcile', '/shop-audit/invoices', '/reports/overview/export'],
  ...['/invoices', '/payments', '/expenses', '/repairs/report', '/reports/general-ledger'],
  ...['/exports/sales', '/exports/purchases', '/exports/expenses', '/exports/general-ledger'],
]
/**
 * Don't compare these figures, because they can change even if a deed is undone. Undoing a transfer, for example, creates a
 * second transfer.
 */
const figuresWithVoided = ['recent', 'voided', 'transfers', 'transferred', 'items_low', 'items_out']

/** The URLs of all reports that accept a day and leave out voided records. */
const reportPaths = Object.entries<RouteContract>(api).flatMap(([name, { query }]) => {
  const path = name.replace('GET ', '')
  const parameters = query
    ? Object.keys(z.toJSONSchema(query, { io: 'input', unrepresentable: 'any' }).properties ?? {})
    : []
  const isReport =
    /^GET \/(?!admin)[^:]*$/.test(name) && (parameters.includes('date_from') || parameters.includes('as_of'))
  return isReport && !reportsWithVoided.includes(path) ? path : []
})

export async function readReports(user: TestUser, days: Day[]) {
  const answers = new Map<string, unknown>()
  for (const day of new Set(days))
    for (const path of reportPaths) {
      const { status, body } = await user.get(
        `${path}?date_from=${day}&date_to=${day}&as_of=${day}&format=csv`,
      )
      const figures = JSON.stringify(body, (key, value) =>
        figuresWithVoided.includes(key) ? undefined : value,
      )
      answers.set(`${path} on ${day}`, status === 200 ? JSON.parse(figures) : status)
    }
  return answers
}

/**
 * Checks that the reports are the same as before, after some deeds were done and undone. `undoneDeeds`: the names of these deeds,
 * for the error message.
 */
export function expectSameReports(
  latest: Map<string, unknown>,
  previous: Map<string, unknown>,
  undoneDeeds: string,
) {
  for (const [report, previousAnswer] of previous)
    expect.soft(latest.get(report), `${report}, undone: ${undoneDeeds}`).toEqual(previousAnswer)
}
