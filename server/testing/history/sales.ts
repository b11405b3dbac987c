import { expect } from 'vitest'
import { remainingRupees, roundDownRupees, toPaisa, toRupees } from '../../../contract/money.ts'
import type { Party } from '../../../contract/parties.ts'
import { saleTotals } from '../../../contract/trade/sale-totals.ts'
import type { Sale } from '../../../contract/trade/sales.ts'
import { type Sql, sql } from '../../core/database/database.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { asOpened } from '../goods.ts'
import { testApp } from '../shop.ts'
import { type Deeds, readBalances, reason, type Till } from './till.ts'
import { somePhone } from './units.ts'

/**
 * A random sale of these units, or of units from the shelf. `edited`: the old sale, if this is an edit. Its lines keep their tax
 * rates.
 */
async function someSale(till: Till, ids: string[] = [], edited?: Sale) {
  let party_id = till.chance(0.75) ? await till.party() : null
  const prices = new Map(ids.map((id) => [id, till.amount(70_000)]))
  for (let more = ids.length ? 0 : till.pick([0, 1, 1, 2]); more > 0; more--) {
    const unit = await till.unit(sql`status in ('in_stock', 'faulty')`)
    if (unit) prices.set(unit.id, toRupees(unit.cost_paisa + till.integer(900_000)))
    party_id = unit?.reserved_party_id ?? party_id
  }
  const devices = [...prices].map(([device_id, price]) => ({ device_id, price, accessories_given: ['box'] }))
  const misc = []
  for (let more = till.pick([0, 1, 2]) || Number(!devices.length); more > 0; more--) {
    const accessory_id = till.chance(0.85) ? (await till.item()).id : null
    const [tax] = await till.list<{ tax_rate: number; tax_inclusive: boolean }>(
      sql`select tax_rate, tax_inclusive from item where id = ${accessory_id}`,
    )
    misc.push({
      accessory_id,
      description: 'Goods',
      qty: till.integer(8),
      unit_price: till.amount(1200),
      ...tax,
    })
  }
  const bill = {
    devices,
    misc,
    discount: till.chance(0.4) ? till.amount(500) : 0,
    tax_rate: till.pick([0, 0, 18, 17.5]),
  }
  const settings = await (await testApp()).database.snapshot((tx) => readShopSettings(tx, till.id))
  const sold = edited && { ...edited, lines: edited.lines.filter((line) => !line.returned_at) }
  const { total } = saleTotals({ ...bill, units: devices, edited: sold }, settings)
  const paid = party_id ? till.partOf(toPaisa(total)) : total
  return {
    ...bill,
    party_id,
    paid,
    total,
    payment: till.payment(),
    due_date: till.dueDay(),
    override_reason: reason,
    below_cost_ok: true,
  }
}

export const liveSale = (till: Till, which: Sql = sql`true`) =>
  till.one(sql`select id from sale where ${till.here} and voided_at is null and ${which} order by no`)

const somePlan = (till: Till) =>
  till.one<{ id: string; due_paisa: number }>(sql`
    select plan.id, due_paisa from installment_plan plan join debt on document_id = sale_id
    where plan.shop_id = ${till.id} and cancelled_at is null order by document_no`)

export const saleDeeds: Deeds = {
  sale: [
    16,
    async (till) => {
      const answer = await till.byAnybody('POST /sales', await someSale(till), { late: true })
      return { ...answer, undo: () => till.byManager('POST /sales/:id/void', { id: answer.body.id, reason }) }
    },
  ],
  "sale that the customer's money pays": [
    5,
    async (till) => {
      const parties = await till.read<Party[]>('/parties')
      const his = parties.find((party) => party.bills_balance <= -1)
      if (!his) return
      const sale = await someSale(till)
      const from_khata = Math.min(roundDownRupees(-his.bills_balance), sale.total)
      const answer = await till.byAnybody('POST /sales', {
        ...sale,
        party_id: his.id,
        due_date: null,
        paid: remainingRupees(sale.total, from_khata),
        from_khata,
      })
      // The counter has taken only the rest, so the bill must be paid.
      expect(answer.code).not.toBe('preview_stale')
      if (answer.status < 400) expect(answer.body).toMatchObject({ status: 'paid', balance_due: 0 })
      return { ...answer, undo: () => till.byManager('POST /sales/:id/void', { id: answer.body.id, reason }) }
    },
  ],
  'sale with the change kept': [
    2,
    async (till) => {
      const sale = await someSale(till)
      const cash = { paid: sale.total, payment: null, cash_tendered: Math.ceil(sale.total) + 500 }
      return till.byAnybody('POST /sales', { ...sale, ...cash, khata_adjust: till.amount(499) })
    },
  ],
  'sale paid from abroad': [
    2,
    async (till) => {
      const sale = await someSale(till)
      const payment = till.fromAbroad(sale.total + till.amount(1500))
      return till.byAnybody('POST /sales', { ...sale, paid: sale.total, payment })
    },
  ],
  'sale on installments': [
    4,
    async (till) => {
      const sale = await someSale(till)
      const installments = { months: till.pick([3, 6, 12]), first_due: till.pick([null, till.pastDay()]) }
      const paid = Math.floor(sale.total / 4)
      const payment = till.chance(0.3) ? till.fromAbroad(paid) : sale.payment
      return till.byAnybody('POST /sales', { ...sale, paid, payment, installments, due_date: null })
    },
  ],
  'installment taken': [
    3,
    async (till) => {
      const plan = await somePlan(till)
      if (!plan) return
      const money = { amount: till.partOf(plan.due_paisa) || 100, payment: till.payment() }
      return till.byAnybody('POST /installments/:id/collect', { id: plan.id, ...money })
    },
  ],
  'plan cancelled': [
    1,
    async (till) => {
      const plan = await somePlan(till)
      return plan && till.byManager('POST /installments/:id/cancel', { id: plan.id, reason })
    },
  ],
  'sale edited': [
    5,
    async (till) => {
      const id = (await liveSale(till))?.id
      if (!id) return
      const old = await till.read<Sale>(`/sales/${id}`)
      const units = till.some(old.lines).flatMap((line) => line.device_id ?? [])
      return till.byManager('POST /sales/:id/replace', { id, ...(await someSale(till, units, old)), reason })
    },
  ],
  'sale saved again': [
    4,
    async (till) => {
      // Skip sales for which too much money came from abroad: saving them again would create the payment with the surplus again,
      // even if it was deleted.
      const id = (await liveSale(till, sql`exchange_id is null and advance_payment_id is null`))?.id
      if (!id) return
      const look = async (id: string) => {
        const { total, tax_amount, balance_due, cash_tendered, lines } = await till.read<Sale>(`/sales/${id}`)
        const sold = lines.map(({ net_total, warranty_days }) => [net_total, warranty_days]).sort()
        return { total, tax_amount, balance_due, cash_tendered, sold, balances: await readBalances(till) }
      }
      const before = await look(id)
      const edit = asOpened(await till.read<Sale>(`/sales/${id}`))
      const answer = await till.byManager('POST /sales/:id/replace', { id, ...edit, below_cost_ok: true })
      expect(['older_screen', 'preview_stale', 'paid_above_total']).not.toContain(answer.code)
      if (answer.status < 400) expect(await look(answer.body.id), JSON.stringify(edit)).toEqual(before)
      return answer
    },
  ],
  'sale edited after a return': [
    4,
    async (till) => {
      const id = (await liveSale(till, sql`returned_paisa > 0 and not is_returned and exchange_id is null`))
        ?.id
      if (!id) return
      const old = await till.read<Sale>(`/sales/${id}`)
      const { party_id } = old
      const units = old.lines.flatMap((line) => (line.returned_at ? [] : (line.device_id ?? [])))
      const sale = await someSale(till, units, old)
      const paid = party_id ? sale.paid : sale.total
      return till.byManager('POST /sales/:id/replace', { id, ...sale, party_id, paid, reason })
    },
  ],
  'sale deleted': [
    4,
    async (till) => {
      const sale = await liveSale(till)
      return sale && till.byManager('POST /sales/:id/void', { id: sale.id, reason })
    },
  ],
  'customer corrected': [
    3,
    async (till) => {
      const sale = await liveSale(till)
      const party_id = await till.party()
      return sale && till.byManager('POST /sales/:id/customer', { id: sale.id, party_id, reason })
    },
  ],
  exchange: [
    5,
    async (till) => {
      const unit = await till.unit(sql`status = 'in_stock' and verification_status <> 'pending'`)
      if (!unit) return
      const [price, value] = [unit.cost_paisa + till.integer(900_000), toPaisa(till.amount(60_000))]
      const answer = await till.byAnybody('POST /exchanges', {
        party_id: unit.reserved_party_id ?? (await till.party()),
        trade_in: [{ device: await somePhone(till), cost: toRupees(value) }],
        devices: [{ device_id: unit.id, price: toRupees(price) }],
        [price > value ? 'paid' : 'refund']: till.partOf(Math.abs(price - value)),
        payment: till.payment(),
      })
      return {
        ...answer,
        undo: () => till.byManager('POST /exchanges/:id/void', { id: answer.body.id, reason }),
      }
    },
  ],
  'exchange deleted': [
    2,
    async (till) => {
      const made = await till.one(
        sql`select id from exchange where ${till.here} and voided_at is null order by no`,
      )
      return made && till.byManager('POST /exchanges/:id/void', { id: made.id, reason })
    },
  ],
}
