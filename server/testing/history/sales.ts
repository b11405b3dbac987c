import { expect } from 'vitest'
import { addDays } from '../../../contract/days.ts'
import { roundDownRupees, subtractRupees, toPaisa, toRupees } from '../../../contract/money.ts'
import type { Party } from '../../../contract/parties.ts'
import { calculateSaleTotals } from '../../../contract/trade/sale-totals.ts'
import type { Sale } from '../../../contract/trade/sales.ts'
import { type Sql, sql } from '../../core/database/database.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { unchangedEdit } from '../goods.ts'
import { testApp } from '../shop.ts'
import { type Deeds, readBalances, reason, type Till } from './till.ts'
import { randomPhone } from './units.ts'

/**
 * A random sale of these units, or of units from the shelf. `editedSale`: the old sale, if this is an edit. Its lines keep their
 * tax rates.
 */
async function randomSale(till: Till, ids: string[] = [], editedSale?: Sale) {
  let party_id = till.chance(0.75) ? await till.pickParty() : null
  const prices = new Map(ids.map((id) => [id, till.amount(70_000)]))
  for (let remaining = ids.length ? 0 : till.pick([0, 1, 1, 2]); remaining > 0; remaining--) {
    const unit = await till.pickUnit(sql`status in ('in_stock', 'faulty')`)
    if (unit) prices.set(unit.id, toRupees(unit.cost_paisa + till.integer(900_000)))
    party_id = unit?.reserved_party_id ?? party_id
  }
  const devices = [...prices].map(([device_id, price]) => ({ device_id, price, accessories_given: ['box'] }))
  const misc = []
  for (let remaining = till.pick([0, 1, 2]) || Number(!devices.length); remaining > 0; remaining--) {
    const accessory_id = till.chance(0.85) ? (await till.pickItem()).id : null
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
  const saleWithoutReturns = editedSale && {
    ...editedSale,
    lines: editedSale.lines.filter((line) => !line.returned_at),
  }
  const { total } = calculateSaleTotals({ ...bill, units: devices, edited: saleWithoutReturns }, settings)
  const paid = party_id ? till.randomPart(toPaisa(total)) : total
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

/** Creates a random new sale. Its total is returned separately, because only an edit sends the total. */
async function randomNewSale(till: Till) {
  const { total, ...sale } = await randomSale(till)
  return { sale, total }
}

export const pickLiveSale = (till: Till, filter: Sql = sql`true`) =>
  till.pickRow(
    sql`select id from sale where ${till.inBranchSql} and voided_at is null and ${filter} order by no`,
  )

const pickPlan = (till: Till) =>
  till.pickRow<{ id: string; due_paisa: number }>(sql`
    select plan.id, due_paisa from installment_plan plan join debt on document_id = sale_id
    where plan.shop_id = ${till.id} and cancelled_at is null order by document_no`)

export const saleDeeds: Deeds = {
  sale: [
    16,
    async (till) => {
      const answer = await till.byAnybody('POST /sales', (await randomNewSale(till)).sale, { late: true })
      return { ...answer, undo: () => till.byManager('POST /sales/:id/void', { id: answer.body.id, reason }) }
    },
  ],
  "sale that the customer's money pays": [
    5,
    async (till) => {
      const parties = await till.read<Party[]>('/parties')
      const creditor = parties.find((party) => party.bills_balance <= -1)
      if (!creditor) return
      const { sale, total } = await randomNewSale(till)
      const from_khata = Math.min(roundDownRupees(-creditor.bills_balance), total)
      const answer = await till.byAnybody('POST /sales', {
        ...sale,
        party_id: creditor.id,
        due_date: null,
        paid: subtractRupees(total, from_khata),
        from_khata,
      })
      // The khata and the payment cover the whole bill, so nothing must be left to pay.
      expect(answer.code).not.toBe('customer_money_used')
      if (answer.status < 400) expect(answer.body.balance_due).toBe(answer.body.held)
      return { ...answer, undo: () => till.byManager('POST /sales/:id/void', { id: answer.body.id, reason }) }
    },
  ],
  'sale with the change kept': [
    2,
    async (till) => {
      const { sale, total } = await randomNewSale(till)
      const cash = { paid: total, payment: null, cash_tendered: Math.ceil(total) + 500 }
      return till.byAnybody('POST /sales', { ...sale, ...cash, khata_adjust: till.amount(499) })
    },
  ],
  'sale paid from abroad': [
    2,
    async (till) => {
      const { sale, total } = await randomNewSale(till)
      const payment = till.fromAbroad(total + till.amount(1500))
      return till.byAnybody('POST /sales', { ...sale, paid: total, payment })
    },
  ],
  'sale on installments': [
    4,
    async (till) => {
      const { sale, total } = await randomNewSale(till)
      const installments = {
        months: till.pick([3, 6, 12]),
        first_due: till.pick([null, till.pastDay(), addDays(till.pastDay(), -28)]),
      }
      const paid = Math.floor(total / 4)
      const payment = till.chance(0.3) ? till.fromAbroad(paid) : sale.payment
      return till.byAnybody('POST /sales', { ...sale, paid, payment, installments, due_date: null })
    },
  ],
  'installment taken': [
    3,
    async (till) => {
      const plan = await pickPlan(till)
      if (!plan) return
      const money = { amount: till.randomPart(plan.due_paisa) || 100, payment: till.payment() }
      return till.byAnybody('POST /installments/:id/collect', { id: plan.id, ...money })
    },
  ],
  'plan cancelled': [
    1,
    async (till) => {
      const plan = await pickPlan(till)
      return plan && till.byManager('POST /installments/:id/cancel', { id: plan.id, reason })
    },
  ],
  'sale edited': [
    5,
    async (till) => {
      const id = (await pickLiveSale(till))?.id
      if (!id) return
      const previousSale = await till.read<Sale>(`/sales/${id}`)
      const units = till.pickSome(previousSale.lines).flatMap((line) => line.device_id ?? [])
      return till.byManager('POST /sales/:id/replace', {
        id,
        ...(await randomSale(till, units, previousSale)),
        reason,
      })
    },
  ],
  'sale saved again': [
    4,
    async (till) => {
      const id = (await pickLiveSale(till, sql`exchange_id is null`))?.id
      if (!id) return
      const readFigures = async (id: string) => {
        const { total, tax_amount, balance_due, cash_tendered, lines } = await till.read<Sale>(`/sales/${id}`)
        const lineFigures = lines.map(({ net_total, warranty_days }) => [net_total, warranty_days]).sort()
        return {
          total,
          tax_amount,
          balance_due,
          cash_tendered,
          lineFigures,
          balances: await readBalances(till),
        }
      }
      const previousFigures = await readFigures(id)
      const edit = unchangedEdit(await till.read<Sale>(`/sales/${id}`))
      const answer = await till.byManager('POST /sales/:id/replace', { id, ...edit, below_cost_ok: true })
      expect(['older_screen', 'preview_stale', 'paid_above_total']).not.toContain(answer.code)
      if (answer.status < 400)
        expect(await readFigures(answer.body.id), JSON.stringify(edit)).toEqual(previousFigures)
      return answer
    },
  ],
  'sale edited after a return': [
    4,
    async (till) => {
      const id = (
        await pickLiveSale(till, sql`returned_paisa > 0 and not is_fully_returned and exchange_id is null`)
      )?.id
      if (!id) return
      const previousSale = await till.read<Sale>(`/sales/${id}`)
      const { party_id } = previousSale
      const units = previousSale.lines.flatMap((line) => (line.returned_at ? [] : (line.device_id ?? [])))
      const sale = await randomSale(till, units, previousSale)
      const paid = party_id ? sale.paid : sale.total
      return till.byManager('POST /sales/:id/replace', { id, ...sale, party_id, paid, reason })
    },
  ],
  'sale deleted': [
    4,
    async (till) => {
      const sale = await pickLiveSale(till)
      return sale && till.byManager('POST /sales/:id/void', { id: sale.id, reason })
    },
  ],
  'customer corrected': [
    3,
    async (till) => {
      const sale = await pickLiveSale(till)
      const party_id = await till.pickParty()
      return sale && till.byManager('POST /sales/:id/customer', { id: sale.id, party_id, reason })
    },
  ],
  exchange: [
    5,
    async (till) => {
      const unit = await till.pickUnit(sql`status = 'in_stock' and verification_status <> 'pending'`)
      if (!unit) return
      const [price, value] = [unit.cost_paisa + till.integer(900_000), toPaisa(till.amount(60_000))]
      const answer = await till.byAnybody('POST /exchanges', {
        party_id: unit.reserved_party_id ?? (await till.pickParty()),
        trade_in: [{ device: await randomPhone(till), cost: toRupees(value) }],
        devices: [{ device_id: unit.id, price: toRupees(price) }],
        [price > value ? 'paid' : 'refund']: till.randomPart(Math.abs(price - value)),
        payment: till.payment(),
      })
      return {
        ...answer,
        undo: () => till.byManager('POST /exchanges/:id/void', { id: answer.body.id, reason }),
      }
    },
  ],
  "exchange that the customer's money pays": [
    4,
    async (till) => {
      const parties = await till.read<Party[]>('/parties')
      const creditor = parties.find((party) => party.bills_balance <= -1)
      const unit = await till.pickUnit(sql`status = 'in_stock' and verification_status <> 'pending'`)
      if (!creditor || !unit) return
      const [value, difference] = [till.amount(60_000), toRupees(unit.cost_paisa + till.integer(900_000))]
      const from_khata = Math.min(roundDownRupees(-creditor.bills_balance), difference)
      const answer = await till.byAnybody('POST /exchanges', {
        party_id: creditor.id,
        trade_in: [{ device: await randomPhone(till), cost: value }],
        devices: [{ device_id: unit.id, price: toRupees(toPaisa(value) + toPaisa(difference)) }],
        paid: subtractRupees(difference, from_khata),
        from_khata,
        payment: till.payment(),
      })
      expect(answer.code).not.toBe('customer_money_used')
      if (answer.status < 400) {
        const sale = await till.read<Sale>(`/sales/${answer.body.invoice_id}`)
        expect(sale.balance_due).toBe(sale.held)
      }
      return {
        ...answer,
        undo: () => till.byManager('POST /exchanges/:id/void', { id: answer.body.id, reason }),
      }
    },
  ],
  'exchange deleted': [
    2,
    async (till) => {
      const exchange = await till.pickRow(
        sql`select id from exchange where ${till.inBranchSql} and voided_at is null order by no`,
      )
      return exchange && till.byManager('POST /exchanges/:id/void', { id: exchange.id, reason })
    },
  ],
}
