import { expect } from 'vitest'
import type { ChangePreview } from '../../../contract/corrections.ts'
import { sumOf, toPaisa, toRupees } from '../../../contract/money.ts'
import { sql } from '../../core/database/database.ts'
import { livePurchase } from './purchases.ts'
import { liveSale } from './sales.ts'
import { type Answer, type Deeds, readBalances, reason, type Till } from './till.ts'

type Line = { id: string; paisa: number }

/**
 * A random return of lines that are still with the customer. `instead`: the old return, if this is an edit. Its lines can be
 * returned again.
 */
async function someReturn(till: Till, invoice_id: string, instead: string | null = null) {
  const lines = till.some(
    await till.list<Line>(sql`
      select id, net_total_paisa as paisa from sale_line
      where sale_id = ${invoice_id} and (return_id is null or return_id = ${instead}) order by position`),
  )
  const value = sumOf(lines, (line) => line.paisa)
  const kept = till.pick([0, Math.floor(value / 10)])
  return {
    invoice_id,
    line_ids: lines.map(({ id }) => id),
    settlement: till.pick(['refund', 'refund', 'income', 'credit']),
    ...(till.chance(0.5) && { refund_amount: till.partOf(value - kept), kept_amount: toRupees(kept) }),
    cash_account_id: till.chance(0.3) ? await till.account() : null,
    item_condition: till.pick(['ok', 'ok', 'damaged']),
  }
}

const liveReturn = (till: Till, kind: 'sale' | 'purchase') =>
  till.one<{ id: string; sale_id: string }>(sql`
    select id, sale_id from bill_return where ${till.here} and kind = ${kind} and voided_at is null order by no`)

const undoReturn = (till: Till, id: string) =>
  asPreviewed(till, till.owner.get(`/returns/${id}/void-preview`), (token) =>
    till.byManager('POST /returns/:id/void', { id, reason, ...token }),
  )
const withUndo = (till: Till, answer: Answer) => ({ ...answer, undo: () => undoReturn(till, answer.body.id) })

/** Checks that a change has exactly the effects that its preview showed: on money, khatas and units. */
async function asPreviewed(till: Till, asked: Promise<Answer>, confirm: (token: object) => Promise<Answer>) {
  const preview: ChangePreview = (await asked).body
  const before = await readBalances(till)
  const answer = await confirm({ preview_token: preview.token })
  expect(answer.status < 400, JSON.stringify([preview, answer.body])).toBe(preview.ok === true)
  if (!preview.ok) return answer
  const shown = new Map(before)
  for (const { account, change } of preview.cash!)
    shown.set(account, (before.get(account) ?? 0) + toPaisa(change))
  for (const { name, after } of preview.khata!) shown.set(name, toPaisa(after))
  expect(await readBalances(till)).toEqual(shown)
  for (const { device_id, after } of preview.devices!)
    expect(await till.list(sql`select status from device where id = ${device_id}`)).toEqual([
      { status: after },
    ])
  return answer
}

export const returnDeeds: Deeds = {
  "customer's return": [
    8,
    async (till) => {
      const sale = await liveSale(till, sql`not is_returned`)
      if (!sale) return
      const back = await someReturn(till, sale.id)
      const answer = await asPreviewed(till, till.owner.post('/returns/sale/preview', back), (token) =>
        till.byAnybody('POST /returns/sale', { ...back, ...token }),
      )
      return withUndo(till, answer)
    },
  ],
  "customer's return edited": [
    3,
    async (till) => {
      const old = await liveReturn(till, 'sale')
      if (!old) return
      const sale = await someReturn(till, old.sale_id, old.id)
      return asPreviewed(
        till,
        till.owner.post(`/returns/${old.id}/replace/preview`, { sale, reason }),
        (token) => till.byManager('POST /returns/:id/replace', { id: old.id, sale, reason, ...token }),
      )
    },
  ],
  "customer's return undone": [
    3,
    async (till) => {
      const old = await liveReturn(till, 'sale')
      return old && undoReturn(till, old.id)
    },
  ],
  'return to the seller': [
    6,
    async (till) => {
      const bill = await livePurchase(till, sql`returned_paisa < subtotal_paisa - discount_paisa`)
      if (!bill) return
      const lines = till.some(
        await till.list<Line>(sql`
          select id, net_cost_paisa as paisa from purchase_line
          where purchase_id = ${bill.id} and return_id is null order by position`),
      )
      const value = sumOf(lines, (line) => line.paisa)
      const cut = till.pick([0, Math.floor(value / 10)])
      const back = {
        purchase_id: bill.id,
        line_ids: lines.map(({ id }) => id),
        cut_amount: toRupees(cut),
        refund_amount: till.chance(0.5) ? till.partOf(value - cut) : 0,
        cash_account_id: till.chance(0.3) ? await till.account() : null,
      }
      const answer = await asPreviewed(till, till.owner.post('/returns/purchase/preview', back), (token) =>
        till.byManager('POST /returns/purchase', { ...back, ...token }),
      )
      return withUndo(till, answer)
    },
  ],
  'phone that a branch had returned to the seller': [
    1,
    async (till) => {
      const line = await till.one<{ id: string; purchase_id: string }>(sql`
        select line.id, purchase_id from purchase_line line
        join device on device.shop_id = line.shop_id and device.id = device_id and device.round = line.round
        where line.${till.here} and return_id is null and not is_void and status = 'in_stock' and reserved_party_id is null and exists (
          select from device_event event
          where event.shop_id = device.shop_id and event.device_id = device.id and event.round = line.round and type = 'transferred_in'
        ) order by line.day, line.id`)
      if (!line) return
      const answer = await till.byManager('POST /returns/purchase', {
        purchase_id: line.purchase_id,
        line_ids: [line.id],
      })
      expect(answer.status, JSON.stringify(answer.body)).toBe(200)
      return withUndo(till, answer)
    },
  ],
  'return to the seller undone': [
    2,
    async (till) => {
      const old = await liveReturn(till, 'purchase')
      return old && undoReturn(till, old.id)
    },
  ],
}
