import { expect } from 'vitest'
import type { ChangePreview } from '../../../contract/corrections.ts'
import { sumOf, toPaisa, toRupees } from '../../../contract/money.ts'
import { sql } from '../../core/database/database.ts'
import { pickLivePurchase } from './purchases.ts'
import { pickLiveSale } from './sales.ts'
import { type Answer, type Deeds, readBalances, reason, type Till } from './till.ts'

type Line = { id: string; paisa: number }

/**
 * A random return of lines that are still with the customer. `editedReturnId`: the old return, if this is an edit. Its lines can
 * be returned again.
 */
async function randomReturn(till: Till, invoice_id: string, editedReturnId: string | null = null) {
  const lines = till.pickSome(
    await till.list<Line>(sql`
      select id, net_total_paisa as paisa from sale_line
      where sale_id = ${invoice_id} and (return_id is null or return_id = ${editedReturnId}) order by position`),
  )
  const value = sumOf(lines, (line) => line.paisa)
  const keptAmount = till.pick([0, Math.floor(value / 10)])
  return {
    invoice_id,
    line_ids: lines.map(({ id }) => id),
    settlement: till.pick(['refund', 'refund', 'income', 'credit']),
    ...(till.chance(0.5) && {
      refund_amount: till.randomPart(value - keptAmount),
      kept_amount: toRupees(keptAmount),
    }),
    cash_account_id: till.chance(0.3) ? await till.pickAccount() : null,
    item_condition: till.pick(['ok', 'ok', 'damaged']),
  }
}

const pickLiveReturn = (till: Till, kind: 'sale' | 'purchase') =>
  till.pickRow<{ id: string; sale_id: string }>(sql`
    select id, sale_id from bill_return where ${till.inBranchSql} and kind = ${kind} and voided_at is null order by no`)

const undoReturn = (till: Till, id: string) =>
  confirmPreview(till, till.owner.get(`/returns/${id}/void-preview`), (token) =>
    till.byManager('POST /returns/:id/void', { id, reason, ...token }),
  )
const withUndo = (till: Till, answer: Answer) => ({ ...answer, undo: () => undoReturn(till, answer.body.id) })

/** Checks that a change has exactly the effects that its preview showed: on money, khatas and units. */
async function confirmPreview(
  till: Till,
  previewRequest: Promise<Answer>,
  confirm: (token: object) => Promise<Answer>,
) {
  const preview: ChangePreview = (await previewRequest).body
  const previousBalances = await readBalances(till)
  const answer = await confirm({ preview_token: preview.token })
  expect(answer.status < 400, JSON.stringify([preview, answer.body])).toBe(preview.ok === true)
  if (!preview.ok) return answer
  const expectedBalances = new Map(previousBalances)
  for (const { account, change } of preview.cash!)
    expectedBalances.set(account, (previousBalances.get(account) ?? 0) + toPaisa(change))
  for (const { name, after } of preview.khata!) expectedBalances.set(name, toPaisa(after))
  expect(await readBalances(till)).toEqual(expectedBalances)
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
      const sale = await pickLiveSale(till, sql`not is_fully_returned`)
      if (!sale) return
      const returnRequest = await randomReturn(till, sale.id)
      const answer = await confirmPreview(
        till,
        till.owner.post('/returns/sale/preview', returnRequest),
        (token) => till.byAnybody('POST /returns/sale', { ...returnRequest, ...token }),
      )
      return withUndo(till, answer)
    },
  ],
  "customer's return edited": [
    3,
    async (till) => {
      const previousReturn = await pickLiveReturn(till, 'sale')
      if (!previousReturn) return
      const sale = await randomReturn(till, previousReturn.sale_id, previousReturn.id)
      return confirmPreview(
        till,
        till.owner.post(`/returns/${previousReturn.id}/replace/preview`, { sale, reason }),
        (token) =>
          till.byManager('POST /returns/:id/replace', { id: previousReturn.id, sale, reason, ...token }),
      )
    },
  ],
  "customer's return undone": [
    3,
    async (till) => {
      const previousReturn = await pickLiveReturn(till, 'sale')
      return previousReturn && undoReturn(till, previousReturn.id)
    },
  ],
  'return to the seller': [
    6,
    async (till) => {
      const bill = await pickLivePurchase(till, sql`returned_paisa < subtotal_paisa - discount_paisa`)
      if (!bill) return
      const lines = till.pickSome(
        await till.list<Line>(sql`
          select id, net_cost_paisa as paisa from purchase_line
          where purchase_id = ${bill.id} and return_id is null order by position`),
      )
      const value = sumOf(lines, (line) => line.paisa)
      const cut = till.pick([0, Math.floor(value / 10)])
      const returnRequest = {
        purchase_id: bill.id,
        line_ids: lines.map(({ id }) => id),
        cut_amount: toRupees(cut),
        refund_amount: till.chance(0.5) ? till.randomPart(value - cut) : 0,
        cash_account_id: till.chance(0.3) ? await till.pickAccount() : null,
      }
      const answer = await confirmPreview(
        till,
        till.owner.post('/returns/purchase/preview', returnRequest),
        (token) => till.byManager('POST /returns/purchase', { ...returnRequest, ...token }),
      )
      return withUndo(till, answer)
    },
  ],
  'phone that a branch had returned to the seller': [
    1,
    async (till) => {
      const line = await till.pickRow<{ id: string; purchase_id: string }>(sql`
        select line.id, purchase_id from purchase_line line
        join device on device.shop_id = line.shop_id and device.id = device_id and device.round = line.round
        where line.${till.inBranchSql} and return_id is null and not is_void and status = 'in_stock' and reserved_party_id is null and exists (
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
      const previousReturn = await pickLiveReturn(till, 'purchase')
      return previousReturn && undoReturn(till, previousReturn.id)
    },
  ],
}
