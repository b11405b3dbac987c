import { expect } from 'vitest'
import { toRupees } from '../../../contract/money.ts'
import { ptaCheckResults } from '../../../contract/stock/values.ts'
import { sql } from '../../core/database/database.ts'
import { aPhone, newImei } from '../goods.ts'
import { type Deeds, reason, type Till } from './till.ts'

/** A random phone: usually a new one, sometimes one that the shop has had before. */
export async function randomPhone(till: Till) {
  const isGoneSql = sql`status in ('sold', 'returned_to_supplier', 'transferred', 'removed')`
  const previousUnit = till.chance(0.3) ? await till.pickUnit(isGoneSql) : undefined
  return aPhone({
    ...(previousUnit && { imei1: previousUnit.imei1 }),
    ...till.pick([
      {},
      {},
      {},
      { condition: 'used' },
      { faults: ['lcd'] },
      { lock_type: 'google' },
    ] as object[]),
  })
}

const pickOpenLoan = (till: Till) =>
  till.pickRow<{ id: string; cost_paisa: number }>(sql`
    select loan.id, cost_paisa from loan join device on device.id = device_id
    where loan.shop_id = ${till.id} and loan.status = 'out' order by out_at`)

export const unitDeeds: Deeds = {
  'opening stock': [
    6,
    async (till) => {
      const phone = { ...(await randomPhone(till)), cost_price: till.amount(60_000) }
      const answer = await till.byManager('POST /devices/opening-stock', phone)
      const undo = () => till.byManager('POST /devices/:id/cancel-opening', { id: answer.body.id, reason })
      return answer.body.status === 'in_stock' ? { ...answer, undo } : answer
    },
  ],
  'opening stock removed': [
    1,
    async (till) => {
      const unit = await till.pickUnit(sql`source_type = 'opening_stock' and status = 'in_stock'`)
      return unit && till.byManager('POST /devices/:id/cancel-opening', { id: unit.id, reason })
    },
  ],
  'unit faulty or mended': [
    2,
    async (till) => {
      const isMended = till.chance(0.7)
      const unit = await till.pickUnit(sql`status = ${isMended ? 'faulty' : 'in_stock'}`)
      const event = isMended
        ? { type: 'faulty_cleared' }
        : { type: 'marked_faulty', data: { faults: ['mic'] } }
      return unit && till.byAnybody('POST /devices/:id/events', { id: unit.id, ...event })
    },
  ],
  'asking price changed': [
    1,
    async (till) => {
      const unit = await till.pickUnit()
      return unit && till.byManager('PATCH /devices/:id', { id: unit.id, asking_price: till.amount(70_000) })
    },
  ],
  'IMEI corrected': [
    1,
    async (till) => {
      const unit = await till.pickUnit()
      const imei1 = (till.chance(0.3) && (await till.pickUnit(sql`status <> 'in_stock'`))?.imei1) || newImei()
      return unit && till.byManager('POST /devices/:id/correct-imei', { id: unit.id, imei1, reason })
    },
  ],
  'ID check let pass': [
    2,
    async (till) => {
      const unit = await till.pickUnit(sql`verification_status = 'pending'`)
      return unit && till.byAnybody('POST /devices/:id/verification/override', { id: unit.id, reason })
    },
  ],
  'ID check filled': [
    1,
    async (till) => {
      const unit = await till.pickUnit(sql`verification_status = 'pending'`)
      const egadget_result = till.pick(['clear', 'flagged', 'not_checked'])
      return unit && till.byAnybody('PUT /devices/:id/verification', { id: unit.id, egadget_result })
    },
  ],
  'PTA checked': [
    1,
    async (till) => {
      const unit = await till.pickUnit()
      return (
        unit &&
        till.byAnybody('POST /devices/:id/pta-check', {
          id: unit.id,
          result: till.pick(ptaCheckResults),
          via: 'sms',
        })
      )
    },
  ],
  'unit taken apart': [
    1,
    async (till) => {
      const unit = await till.pickUnit(sql`lock_type is not null and status = 'in_stock'`)
      return unit && till.byManager('POST /devices/:id/use-for-parts', { id: unit.id, parts: ['Screen'] })
    },
  ],
  'missing unit written off': [
    1,
    async (till) => {
      const unit = await till.pickUnit()
      if (!unit) return
      const answer = await till.byManager('POST /devices/:id/use-for-parts', {
        ...{ id: unit.id, parts: [], note: reason, missing: true },
      })
      if (answer.status >= 400) return answer
      return { ...answer, undo: () => till.byManager('POST /devices/:id/turned-up', { id: unit.id }) }
    },
  ],
  'missing unit turned up': [
    1,
    async (till) => {
      const unit = await till.pickUnit(sql`status = 'used_for_parts' and lock_type is null`)
      return unit && till.byManager('POST /devices/:id/turned-up', { id: unit.id })
    },
  ],
  'unit reserved': [
    2,
    async (till) => {
      const id = (await till.pickUnit())?.id
      if (!id) return
      const answer = await till.byAnybody('POST /devices/:id/reserve', {
        id,
        party_id: await till.pickParty(),
      })
      return { ...answer, undo: () => till.byAnybody('POST /devices/:id/release', { id }) }
    },
  ],
  'unit released': [
    1,
    async (till) => {
      const unit = await till.pickUnit(sql`reserved_party_id is not null`)
      return unit && till.byAnybody('POST /devices/:id/release', { id: unit.id })
    },
  ],
  'amanat given': [
    4,
    async (till) => {
      const unit = await till.pickUnit()
      if (!unit) return
      const answer = await till.byAnybody('POST /loans', {
        device_id: unit.id,
        party_id: await till.pickParty(),
      })
      return {
        ...answer,
        undo: () => till.byManager('POST /loans/:id/cancel', { id: answer.body.id, reason }),
      }
    },
  ],
  'amanat back': [
    1,
    async (till) => {
      const loan = await pickOpenLoan(till)
      return loan && till.byAnybody('POST /loans/:id/return', { id: loan.id })
    },
  ],
  'amanat cancelled': [
    1,
    async (till) => {
      const loan = await pickOpenLoan(till)
      return loan && till.byManager('POST /loans/:id/cancel', { id: loan.id, reason })
    },
  ],
  'amanat sold': [
    2,
    async (till) => {
      const loan = await pickOpenLoan(till)
      if (!loan) return
      const price = loan.cost_paisa + till.integer(500_000)
      const sale = { id: loan.id, price: toRupees(price), paid: till.randomPart(price) }
      const answer = await till.byAnybody('POST /loans/:id/sell', sale)
      const undo = () => till.byManager('POST /sales/:id/void', { id: answer.body.invoice_id, reason })
      return { ...answer, undo }
    },
  ],
  'goods sent to the branch': [
    5,
    async (till) => {
      // Sometimes pick a unit that came from the other branch.
      const filter = till.chance(0.4)
        ? sql`status in ('in_stock', 'faulty') and source_type = 'branch_transfer'`
        : sql`status in ('in_stock', 'faulty')`
      const unit = till.chance(0.7) && (await till.pickUnit(filter))
      // If the two branches have different IMEIs for this phone, the transfer copies the corrected one, and an undo doesn't
      // restore the old one. So offer no undo then.
      const correctedImeis = unit
        ? await till.list(sql`
            select from branch_round here join branch_round there using (home_shop_id, home_device_id, home_round)
            join device record on record.shop_id = there.shop_id and record.id = there.device_id
            where here.device_id = ${unit.id} and there.shop_id = ${till.other.id} and imei1 <> ${unit.imei1}`)
        : []
      const answer = await till.byManager('POST /transfers', {
        to_shop_id: till.other.id,
        devices: unit ? [unit.id] : [],
        items: till.chance(0.6) ? [{ id: (await till.pickItem()).id, qty: till.integer(4) }] : [],
      })
      const undo = () => till.byManager('POST /transfers/:id/undo', { id: answer.body.id, reason })
      return correctedImeis.length ? answer : { ...answer, undo }
    },
  ],
  'phone sent back by the branch': [
    2,
    async (till) => {
      const unit = await till.pickUnit()
      if (!unit) return
      const { id, other } = till
      const transfer = await till.byManager('POST /transfers', { to_shop_id: other.id, devices: [unit.id] })
      if (transfer.status >= 400) return transfer
      const [unitInBranch] = await till.list(
        sql`select id from device where shop_id = ${other.id} and imei1 = ${unit.imei1} and status in ('in_stock', 'faulty')`,
      )
      const returnTransfer = await other.owner.post('/transfers', {
        to_shop_id: id,
        devices: [unitInBranch!.id],
      })
      expect(returnTransfer.status, JSON.stringify(returnTransfer.body)).toBe(200)
      return returnTransfer
    },
  ],
  'transfer undone': [
    4,
    async (till) => {
      const transfer = await till.pickRow(
        sql`select id from branch_transfer where ${till.inBranchSql} and undone_by_id is null order by no`,
      )
      return transfer && till.byManager('POST /transfers/:id/undo', { id: transfer.id, reason })
    },
  ],
}
