import { type Sql, sql } from '../../core/database/database.ts'
import { expectOk } from '../goods.ts'
import { type Answer, type Deed, type Deeds, reason, type Till, type Write } from './till.ts'

/** Creates a deed that sends the given request for a random repair that matches the condition. */
const forRepair =
  (
    filter: Sql,
    route: Write,
    createBody: (till: Till) => object | Promise<object>,
    undo?: (till: Till, id: string) => Promise<Answer>,
  ): Deed =>
  async (till) => {
    const repair = await till.pickRow(
      sql`select id from repair_job where ${till.inBranchSql} and ${filter} order by no`,
    )
    if (!repair) return
    const answer = await till.byAnybody(route, { id: repair.id, ...(await createBody(till)) })
    return { ...answer, ...(undo && { undo: () => undo(till, repair.id) }) }
  }
const isOpenSql = sql`closed_on is null`

const forLabTrip =
  (route: Write, createBody: (till: Till) => object): Deed =>
  async (till) => {
    const trip = await till.pickRow(sql`
      select job_id as id, id as trip_id from lab_trip where ${till.inBranchSql} and status = 'at_lab' order by created_at`)
    return trip && till.byAnybody(route, { ...trip, ...createBody(till) })
  }

const cancel = (till: Till, id: string) => till.byManager('POST /repairs/:id/cancel', { id, reason })
const reopen = (till: Till, id: string) => till.byManager('POST /repairs/:id/reopen', { id, reason })
const withUndo = (till: Till, answer: Answer) => ({ ...answer, undo: () => cancel(till, answer.body.id) })

export const repairDeeds: Deeds = {
  "customer's phone taken in": [
    3,
    async (till) => {
      const repair = { party_id: await till.pickParty(), device_desc: 'Redmi 12', fault_text: 'dead' }
      return withUndo(
        till,
        await till.byAnybody('POST /repairs', { ...repair, advance: till.randomPart(150_050) }),
      )
    },
  ],
  'own unit taken in': [
    2,
    async (till) => {
      const unit = await till.pickUnit(sql`status in ('in_stock', 'faulty')`)
      if (!unit) return
      const answer = await till.byAnybody('POST /repairs', { device_id: unit.id, fault_text: 'dead' })
      // Sometimes end the repair without success, because deleting such a repair must restore the phone, too.
      if (answer.status < 400 && till.chance(0.5))
        await expectOk(
          till.owner.post(`/repairs/${answer.body.id}/status`, { status: 'returned_unrepaired' }),
        )
      return withUndo(till, answer)
    },
  ],
  'parts listed': [
    3,
    forRepair(isOpenSql, 'PUT /repairs/:id/parts', async (till) => ({
      parts: [(await till.pickItem()).id, null].map((accessory_id) => ({
        accessory_id,
        description: 'Part',
        qty: till.integer(2),
        unit_price: till.amount(900),
      })),
    })),
  ],
  'labour set': [2, forRepair(isOpenSql, 'PATCH /repairs/:id', (till) => ({ labour: till.amount(2000) }))],
  repaired: [3, forRepair(isOpenSql, 'POST /repairs/:id/status', () => ({ status: 'repaired' }))],
  'not repaired': [
    2,
    forRepair(isOpenSql, 'POST /repairs/:id/status', () => ({ status: 'returned_unrepaired' }), reopen),
  ],
  'sent to a lab': [
    4,
    forRepair(isOpenSql, 'POST /repairs/:id/lab', async (till) => ({ lab_party_id: await till.pickParty() })),
  ],
  'back from the lab': [
    4,
    forLabTrip('POST /repairs/:id/lab/:trip_id/back', (till) => ({
      outcome: till.pick(['fixed', 'fixed', 'not_fixed']),
      final_cost: till.randomPart(120_033),
      paid_now: till.randomPart(130_000),
    })),
  ],
  'trip cancelled': [1, forLabTrip('POST /repairs/:id/lab/:trip_id/cancel', () => ({ reason }))],
  'given back': [
    6,
    async (till) => {
      const repair = await till.pickRow(
        sql`select id from repair_job where ${till.inBranchSql} and status = 'repaired' order by no`,
      )
      if (!repair) return
      const money = { paid: till.randomPart(200_000), outside_cost: till.randomPart(80_025) }
      const answer = await till.byAnybody('POST /repairs/:id/deliver', { ...repair, ...money })
      return { ...answer, undo: () => reopen(till, repair.id) }
    },
  ],
  'giving back undone': [
    2,
    async (till) => {
      const repair = await till.pickRow(sql`
        select id from repair_job where ${till.inBranchSql} and status in ('delivered', 'returned_unrepaired') order by closed_on, no`)
      return repair && reopen(till, repair.id)
    },
  ],
  'own unit back from repair': [
    1,
    async (till) => {
      const repair = await till.pickRow<{ id: string; device_id: string }>(sql`
        select id, device_id from repair_job where ${till.inBranchSql} and device_id is not null and ${isOpenSql} order by no`)
      if (!repair) return
      const event = { id: repair.device_id, type: 'repair_returned' }
      const answer = await till.byAnybody('POST /devices/:id/events', event)
      return { ...answer, undo: () => reopen(till, repair.id) }
    },
  ],
  'job cancelled': [
    1,
    async (till) => {
      const repair = await till.pickRow(
        sql`select id from repair_job where ${till.inBranchSql} and status <> 'cancelled' order by no`,
      )
      return repair && cancel(till, repair.id)
    },
  ],
}
