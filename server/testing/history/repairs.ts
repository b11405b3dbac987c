import { isDeepStrictEqual } from 'node:util'
import { type Sql, sql } from '../../core/database/database.ts'
import { type Answer, type Deed, type Deeds, reason, type Till, type Write } from './till.ts'

/** Creates a deed that sends the given request for a random repair that matches the condition. */
const forRepair =
  (which: Sql, address: Write, content: (till: Till) => object | Promise<object>): Deed =>
  async (till) => {
    const job = await till.one(sql`select id from repair_job where ${till.here} and ${which} order by no`)
    return job && till.byAnybody(address, { id: job.id, ...(await content(till)) })
  }
const isOpen = sql`closed_on is null`

const forLabTrip =
  (address: Write, content: (till: Till) => object): Deed =>
  async (till) => {
    const trip = await till.one(sql`
      select job_id as id, id as trip_id from lab_trip where ${till.here} and status = 'at_lab' order by created_at`)
    return trip && till.byAnybody(address, { ...trip, ...content(till) })
  }

const cancel = (till: Till, id: string) => till.byManager('POST /repairs/:id/cancel', { id, reason })
const reopen = (till: Till, id: string) => till.byManager('POST /repairs/:id/reopen', { id, reason })
const withUndo = (till: Till, answer: Answer) => ({ ...answer, undo: () => cancel(till, answer.body.id) })

export const repairDeeds: Deeds = {
  "customer's phone taken in": [
    3,
    async (till) => {
      const job = { party_id: await till.party(), device_desc: 'Redmi 12', fault_text: 'dead' }
      return withUndo(till, await till.byAnybody('POST /repairs', { ...job, advance: till.partOf(150_050) }))
    },
  ],
  'own unit taken in': [
    2,
    async (till) => {
      const unit = await till.unit(sql`status in ('in_stock', 'faulty')`)
      return (
        unit &&
        withUndo(till, await till.byAnybody('POST /repairs', { device_id: unit.id, fault_text: 'dead' }))
      )
    },
  ],
  'parts listed': [
    3,
    forRepair(isOpen, 'PUT /repairs/:id/parts', async (till) => ({
      parts: [(await till.item()).id, null].map((accessory_id) => ({
        accessory_id,
        description: 'Part',
        qty: till.integer(2),
        unit_price: till.amount(900),
      })),
    })),
  ],
  'labour set': [2, forRepair(isOpen, 'PATCH /repairs/:id', (till) => ({ labour: till.amount(2000) }))],
  repaired: [3, forRepair(isOpen, 'POST /repairs/:id/status', () => ({ status: 'repaired' }))],
  'not repaired': [
    2,
    forRepair(isOpen, 'POST /repairs/:id/status', (till) => ({
      status: 'returned_unrepaired',
      still_here: till.chance(0.4),
    })),
  ],
  'sent to a lab': [
    4,
    forRepair(isOpen, 'POST /repairs/:id/lab', async (till) => ({ lab_party_id: await till.party() })),
  ],
  'back from the lab': [
    4,
    forLabTrip('POST /repairs/:id/lab/:trip_id/back', (till) => ({
      outcome: till.pick(['fixed', 'fixed', 'not_fixed']),
      final_cost: till.partOf(120_033),
      paid_now: till.partOf(130_000),
    })),
  ],
  'trip cancelled': [1, forLabTrip('POST /repairs/:id/lab/:trip_id/cancel', () => ({ reason }))],
  'given back': [
    6,
    async (till) => {
      const job = await till.one(
        sql`select id from repair_job where ${till.here} and status = 'repaired' order by no`,
      )
      if (!job) return
      const money = { paid: till.partOf(200_000), outside_cost: till.partOf(80_025) }
      const findPieces = () =>
        till.one(sql`select sum(qty) as found from found_part where job_id = ${job.id}`)
      const before = await findPieces()
      const given = await till.byAnybody('POST /repairs/:id/deliver', { ...job, ...money })
      // Giving the phone back can restore parts that a stock count had written off as missing. Reopening the repair doesn't write
      // them off again, so offer no undo then.
      const foundNone = isDeepStrictEqual(await findPieces(), before)
      return foundNone ? { ...given, undo: () => reopen(till, job.id) } : given
    },
  ],
  'giving back undone': [
    2,
    async (till) => {
      const job = await till.one(sql`
        select id from repair_job where ${till.here} and status in ('delivered', 'returned_unrepaired') order by closed_on, no`)
      return job && reopen(till, job.id)
    },
  ],
  'own unit back from repair': [
    1,
    async (till) => {
      const unit = await till.unit(sql`status = 'in_repair'`)
      return unit && till.byAnybody('POST /devices/:id/events', { id: unit.id, type: 'repair_returned' })
    },
  ],
  'job cancelled': [
    1,
    async (till) => {
      const job = await till.one(
        sql`select id from repair_job where ${till.here} and status <> 'cancelled' order by no`,
      )
      return job && cancel(till, job.id)
    },
  ],
}
