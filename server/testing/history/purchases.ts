import { expect } from 'vitest'
import { sumOf, toPaisa, toRupees } from '../../../contract/money.ts'
import type { Purchase, PurchaseLine } from '../../../contract/trade/purchases.ts'
import { type Sql, sql } from '../../core/database/database.ts'
import { aPhone } from '../goods.ts'
import { type Deeds, readBalances, reason, type Till } from './till.ts'
import { randomPhone } from './units.ts'

/** A random purchase: phones with these IMEIs, sometimes new phones, and items. */
async function randomPurchase(till: Till, imeis: string[] = []) {
  const phones = await Promise.all(imeis.map((imei1) => aPhone({ imei1 })))
  for (let remaining = till.pick([0, 1, 1, 2]); remaining > 0; remaining--)
    phones.push(await randomPhone(till))
  const devices = phones.map((device) => ({ device, cost: till.amount(60_000) }))
  const misc = []
  for (let remaining = till.pick([0, 1, 2]) || Number(!devices.length); remaining > 0; remaining--)
    misc.push({
      accessory_id: till.chance(0.85) ? (await till.pickItem()).id : null,
      description: 'Goods',
      qty: till.integer(7),
      unit: till.pick(['piece', 'piece', 'piece', 'piece', 'dozen', 'box']),
      unit_cost: till.amount(400),
    })
  const subtotal =
    sumOf(devices, (line) => toPaisa(line.cost)) + sumOf(misc, (line) => line.qty * toPaisa(line.unit_cost))
  const discount = till.chance(0.4) ? till.integer(Math.floor(subtotal / 10)) : 0
  const freight = till.chance(0.4) ? till.integer(70_000) : 0
  return {
    devices,
    misc,
    discount: toRupees(discount),
    extra_costs: toRupees(freight),
    kind: till.pick(['supplier', 'supplier', 'supplier', 'walk_in', 'shop']),
    party_id: await till.pickParty(),
    paid: till.randomPart(subtotal - discount + freight),
    payment: till.payment(),
    due_date: till.dueDay(),
    purchased_at: till.chance(0.15) ? `${till.pastDay()}T12:00:00+05:00` : null,
  }
}

export const pickLivePurchase = (till: Till, filter: Sql = sql`true`) =>
  till.pickRow<{ id: string; total_paisa: number }>(sql`
    select id, total_paisa from purchase where ${till.inBranchSql} and voided_at is null and ${filter} order by no`)

export const purchaseDeeds: Deeds = {
  purchase: [
    16,
    async (till) => {
      const answer = await till.byAnybody('POST /purchases', await randomPurchase(till), { late: true })
      return {
        ...answer,
        undo: () => till.byManager('POST /purchases/:id/void', { id: answer.body.id, reason }),
      }
    },
  ],
  'purchase edited': [
    5,
    async (till) => {
      const id = (await pickLivePurchase(till))?.id
      if (!id) return
      const units = await till.list<{ imei1: string }>(sql`
        select imei1 from purchase_line join device on device.id = device_id where purchase_id = ${id} order by position`)
      const bill = await randomPurchase(
        till,
        till.pickSome(units).map(({ imei1 }) => imei1),
      )
      return till.byManager('POST /purchases/:id/replace', { id, ...bill, reason })
    },
  ],
  'purchase saved again': [
    4,
    async (till) => {
      const id = (await pickLivePurchase(till, sql`exchange_id is null`))?.id
      if (!id) return
      const readFigures = async (id: string) => {
        const { total, balance_due } = await till.read<Purchase>(`/purchases/${id}`)
        return { total, balance_due, balances: await readBalances(till) }
      }
      const previousFigures = await readFigures(id)
      const {
        lines,
        paid_for_rest: paid,
        ...previousPurchase
      } = await till.read<Purchase>(`/purchases/${id}`)
      const unreturnedLines = lines.filter((line) => !line.returned_at)
      const sumLines = (amountOf: (line: PurchaseLine) => number) =>
        toRupees(sumOf(unreturnedLines, (line) => toPaisa(amountOf(line))))
      const units = unreturnedLines.filter((line) => line.device_id)
      const bill = {
        ...{
          id,
          reason,
          kind: previousPurchase.kind,
          party_id: previousPurchase.party_id,
          payment: previousPurchase.payment,
          paid: paid!,
        },
        devices: await Promise.all(
          units.map(async (line) => ({ device: await aPhone({ imei1: line.imei1 }), cost: line.unit_cost! })),
        ),
        misc: unreturnedLines.flatMap((line) =>
          line.device_id ? [] : { ...line, unit_cost: line.unit_cost! },
        ),
        discount: sumLines((line) => line.qty * line.unit_cost! - line.net_cost!),
        extra_costs: sumLines((line) => line.landed_cost! - line.net_cost!),
      }
      const answer = await till.byManager('POST /purchases/:id/replace', bill)
      expect(answer.code).not.toBe('paid_above_total')
      if (answer.status < 400)
        expect(await readFigures(answer.body.id), JSON.stringify(bill)).toEqual(previousFigures)
      return answer
    },
  ],
  'purchase edited after a return': [
    4,
    async (till) => {
      const id = (await pickLivePurchase(till, sql`returned_paisa > 0 and exchange_id is null`))?.id
      if (!id) return
      const { lines, party_id } = await till.read<Purchase>(`/purchases/${id}`)
      const imeis = lines.flatMap((line) => (line.returned_at ? [] : (line.imei1 ?? [])))
      const bill = { ...(await randomPurchase(till, imeis)), party_id, purchased_at: null }
      return till.byManager('POST /purchases/:id/replace', { id, ...bill, reason })
    },
  ],
  'purchase deleted': [
    3,
    async (till) => {
      const bill = await pickLivePurchase(till)
      return bill && till.byManager('POST /purchases/:id/void', { id: bill.id, reason })
    },
  ],
  'seller corrected': [
    3,
    async (till) => {
      const bill = await pickLivePurchase(till)
      const party_id = await till.pickParty()
      return bill && till.byManager('POST /purchases/:id/party', { id: bill.id, party_id, reason })
    },
  ],
  'paid amount corrected': [
    5,
    async (till) => {
      const bill = await pickLivePurchase(till)
      if (!bill) return
      const correction = { paid_now: till.randomPart(bill.total_paisa), payment: till.payment(), reason }
      return till.byManager('POST /purchases/:id/paid', { id: bill.id, ...correction })
    },
  ],
  'purchase price corrected': [
    5,
    async (till) => {
      const unit = await till.pickUnit(
        sql`source_type = 'purchase' and status in ('in_stock', 'on_loan', 'in_repair')`,
      )
      const correction = { cost: till.amount(60_000), mode: till.pick(['paid', 'khata']), reason }
      return unit && till.byManager('POST /purchases/cost', { device_id: unit.id, ...correction })
    },
  ],
}
