import { setTimeout as wait } from 'node:timers/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import type { AuditSecurity } from '../../../contract/reports/audit-staff.ts'
import {
  addParty,
  enterItem,
  expectOk,
  itemLine,
  sell,
  startStockedShop,
  unitLine,
} from '../../testing/goods.ts'
import { startShop, testApp } from '../../testing/shop.ts'
import { type Database, sql } from './database.ts'
import { migrate } from './migrations.ts'

let said: string[]
beforeEach(() => {
  said = []
  vi.spyOn(console, 'log').mockImplementation((line) => void said.push(line))
})

const step = '222_filed_amounts.sql'

/** The data as release 1.2.0 left it. Step 227 stays done: its tables can't be made twice. */
async function openOlder() {
  const { database } = await testApp()
  await database.transaction(async (tx) => {
    await tx.run(sql`delete from migration where name < '227'`)
    await tx.run(sql`insert into migration (name) values ('001_people.sql'), ('221_set_offs.sql')`)
    await tx.script(`
      drop table if exists security_event;
      alter table activity add if not exists of_user_id uuid, add if not exists paper_id uuid, add if not exists before_paisa bigint,
        add if not exists was text, add if not exists becomes text, add if not exists counts_on date;
      alter table sale add if not exists goods_before text, add if not exists goods_after text;
      alter table purchase add if not exists goods_before text, add if not exists goods_after text`)
  })
  return database
}
const hasRun = (database: Database) =>
  database.transaction((tx) => tx.find(sql`select from migration where name = ${step}`))

// Nobody else works with the embedded database.
const besideOthers = test.runIf(process.env.TEST_DATABASE_URL)

besideOthers.each([
  { who: 'a till that turns to what the update holds already', seconds: 0.5, isTold: false },
  { who: 'a dump, which takes longer than any till waits', seconds: 8, isTold: true },
])('an update waits for $who', async ({ seconds, isTold }) => {
  const database = await openOlder()
  const work = database.transaction(async (tx) => {
    await tx.run(sql`select from device`)
    await wait(seconds * 1000)
    await tx.run(sql`select from sign_in_token`)
  })
  await wait(200)
  await Promise.all([migrate(database), work])
  expect(await hasRun(database)).toBeTruthy()
  expect(said.some((line) => line.includes('This start waits until it has ended'))).toBe(isTold)
})

besideOthers('whoever waits for an update begins anew after it: he would find tables empty', async () => {
  const database = await openOlder()
  const till = database.transaction(async (tx) => {
    await tx.run(sql`select from device`)
    await wait(1000)
  })
  await wait(200)
  const updated = migrate(database)
  await wait(200)
  let tries = 0
  await database.snapshot((tx) => {
    tries++
    return tx.run(sql`select from sign_in_token`)
  })
  expect(tries).toBe(2)
  await Promise.all([till, updated])
})

test('data from before release 1.2.0 is refused, and opens after it was opened with that release', async () => {
  const database = await openOlder()
  await database.transaction((tx) => tx.run(sql`delete from migration where name like '221%'`))
  await expect(migrate(database)).rejects.toThrow('open it once with release 1.2.0')
  expect(await hasRun(database)).toBeUndefined()
  await migrate(await openOlder())
  expect(await hasRun(database)).toBeTruthy()
})

test('a reservation that release 1.2.0 used up for a part in a phone counts until the phone is given back', async () => {
  const { owner } = await startShop()
  const { id: party_id } = await addParty(owner)
  const { id } = await enterItem(owner)
  await expectOk(owner.post(`/accessories/${id}/reserve`, { party_id, qty: 3 }))
  const job = await expectOk<{ id: string }>(
    owner.post('/repairs', { party_id, device_desc: 'A15', fault_text: 'Battery' }),
  )
  const database = await openOlder()
  await database.transaction(async (tx) => {
    await tx.run(sql`
      insert into kept_part (shop_id, job_id, item_id, others, reservations)
      select shop_id, ${job.id}, item_id, 0, json_build_array(json_build_object('id', id, 'qty', 2))
      from item_reservation where item_id = ${id}`)
    await tx.run(sql`update item_reservation set qty_left = 1 where item_id = ${id}`)
  })
  await migrate(database)
  expect((await owner.get(`/accessories/${id}/reservations`)).body).toMatchObject([{ left: 3 }])
})

test('a bill that somebody has entered at the tax authority under release 1.2.0 counts as filed with what he entered', async () => {
  const { owner, id: shop } = await startShop()
  const misc = [{ description: 'Cable', qty: 1, unit_price: 500 }]
  const [turnedDown, filed] = [await sell(owner, { misc }), await sell(owner, { misc })]
  const database = await openOlder()
  await database.transaction((tx) =>
    tx.run(sql`
      insert into fbr_submission (shop_id, sale_id, env, status, fbr_invoice_no, filed_paisa, filed_tax_paisa, corrected_at, corrected_by, corrected_paisa, corrected_tax_paisa)
      values (${shop}, ${turnedDown.id}, 'production', 'rejected', null, null, null, now(), ${owner.id}, 50000, 0),
        (${shop}, ${filed.id}, 'production', 'sent', '70DI1', 90000, 0, now(), ${owner.id}, 50000, 0)`),
  )
  await migrate(database)
  for (const { id, lines } of [turnedDown, filed]) {
    const readState = async () => (await owner.get(`/fbr/invoice/${id}`)).body
    expect(await readState()).toMatchObject({ status: 'sent', has_changed: false })
    expect((await owner.get(`/sales/${id}/receipt`)).body).not.toContain('waiting to be sent')
    const line_ids = lines.map((line) => line.id)
    await expectOk(owner.post('/returns/sale', { invoice_id: id, line_ids, settlement: 'refund' }))
    expect(await readState()).toMatchObject({ has_changed: true })
  }
})

test('the security list still has what happened before the update', async () => {
  const { owner, phone, cable } = await startStockedShop()
  await expectOk(owner.patch(`/devices/${phone.id}`, { asking_price: 44_000 }))
  await sell(owner, { devices: [unitLine(phone, 39_000)], discount: 500, below_cost_ok: true })
  await expectOk(owner.post(`/accessories/${cable.id}/adjust`, { qty_delta: -2, note: 'Lost' }))
  const sale = await sell(owner, { misc: [itemLine(cable, 1, 300)] })
  await expectOk(owner.post(`/sales/${sale.id}/void`, { reason: 'Never sold' }))
  const readList = async () => {
    const { rows } = (await owner.get('/shop-audit/security')).body as AuditSecurity
    // Leave out the old stock: the migration lists all that was entered within one minute as one entry.
    return rows
      .filter(({ before }) => before !== 0)
      .map(({ kind, label, before, after, amount }) => [kind, label, before, after, amount])
      .sort()
  }
  const rows = await readList()
  await migrate(await openOlder())
  expect(await readList()).toEqual(rows)
})

test('an update of which one step fails changes nothing', async () => {
  const database = await openOlder()
  // The step can't remove a function that is in use.
  await database.transaction((tx) =>
    tx.script(`
      create function say_what_was_filed() returns int return 1;
      create view in_use as select say_what_was_filed()`),
  )
  await expect(migrate(database)).rejects.toThrow(`${step} failed`)
  expect(await hasRun(database)).toBeUndefined()
})
