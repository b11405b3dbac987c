/*
 * Tests the routes that change a unit after it has entered the stock: detail edits, IMEI
 * corrections, events, removal of old stock and taking apart. Each test starts its own shop,
 * enters units, sends requests as the owner or a salesman, and then reads back the unit, its
 * history, the activity log or the ledger. Steps within a test build on each other, because the
 * unit, its events and the shop's rules carry over from one request to the next. Refusals are
 * compared by error code.
 */
import { expect, test } from 'vitest'
import type { Device } from '../../../contract/stock/devices.ts'
import { checkBooks } from '../../testing/books.ts'
import {
  buy,
  enterPhone,
  expectOk,
  findModel,
  newImei,
  phoneLine,
  readLedger,
  sell,
  unitLine,
} from '../../testing/goods.ts'
import { givePin, sendRequest, staffPin, startShop, type TestUser } from '../../testing/shop.ts'

/**
 * Without an action the path has no trailing slash, so it addresses the unit itself; with
 * `history` it becomes `/devices/<id>/history`.
 */
const devicePath = ({ id }: { id: string }, action = '') => `/devices/${id}${action && `/${action}`}`
const historyOf = async (user: TestUser, unit: Device) => (await user.get(devicePath(unit, 'history'))).body
/**
 * Gives undefined if the response has no error, so `toBeUndefined()` below means that the request
 * was accepted.
 */
const codeOf = async (asked: ReturnType<TestUser['post']>) => (await asked).body?.error?.code
const lockedPhone = { condition: 'used', imei1: null, lock_type: 'icloud', pta_status: 'unknown' } as const
const laptop = { category: 'laptop', imei1: null, serial: 'C02-AB-1234' } as const

test('an edit ignores protected fields of a unit, and clears battery health and grade if it becomes box-packed', async () => {
  const { id, owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const phone = await enterPhone(owner, {
    condition: 'used',
    battery_health: 88,
    grade: 'a',
    warranty_months: 6,
    imei2: newImei(),
    specs: { os: 'Android' },
  })

  // `cost_price`, `imei1` and `status` must be dropped without an error, while `location` from the
  // same request is saved.
  await expectOk(
    sendRequest(
      devicePath(phone),
      { location: 'Rack 2', cost_price: 1, imei1: newImei(), status: 'sold' },
      { method: 'PATCH', token: salesman.token, shop: id },
    ),
  )
  // Spreading the unit as it was entered makes this an exact comparison: a changed cost, IMEI or
  // status would fail it. Only `words` may differ.
  expect((await owner.get(devicePath(phone))).body).toEqual({
    ...phone,
    words: expect.any(String),
    location: 'Rack 2',
  })
  expect(
    await expectOk(salesman.patch(devicePath(phone), { condition: 'box_pack', location: null })),
  ).toMatchObject({
    battery_health: null,
    grade: null,
    location: null,
    warranty_months: 6,
  })
  // Neither edit adds to the history. `editDetails` records an event only for a changed model or
  // IMEI, so the two events here are from before the edits.
  expect(await historyOf(owner, phone)).toHaveLength(2)
})

test('a changed model is recorded with both names, and old stock can still be removed afterwards', async () => {
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const phone = await enterPhone(owner)
  await expectOk(salesman.patch(devicePath(phone), await findModel('Galaxy A05')))
  expect((await historyOf(owner, phone)).at(-1)).toMatchObject({
    type: 'corrected',
    data: { field: 'model', from: 'Samsung Galaxy A15', to: 'Samsung Galaxy A05' },
  })
  const [logged] = (await owner.get(`/staff-activity/${salesman.id}/log`)).body
  // The log puts the old label before the arrow and the full name, with the IMEI, after it. If the
  // label stays the same, `changeUnit` leaves the prefix out.
  expect(logged.ref).toBe(`Samsung Galaxy A15 → Samsung Galaxy A05 (${phone.imei1})`)
  // This adds a `price_changed` event to the model correction. `deleteOpeningUnit` ignores both
  // kinds, so the removal on the next line still succeeds.
  await expectOk(owner.patch(devicePath(phone), { asking_price: 46_000 }))
  await expectOk(owner.post(devicePath(phone, 'cancel-opening'), { reason: 'Never was here' }))
})

test('a unit without an IMEI keeps its identifying number when it is edited', async () => {
  const { owner } = await startShop()
  for (const kind of [
    lockedPhone,
    laptop,
    { ...laptop, category: 'tablet', cellular: false, serial: 'DMPX1234' },
  ] as const) {
    // The edit below sends `serial: null`, but where `takesImei` is false, `editDetails` keeps the
    // stored serial. For the phone, both IMEIs are null before and after, so `changeImeis` finds
    // no changed field and never reaches its check that the two numbers differ.
    const unit = await enterPhone(owner, kind)
    expect(
      await expectOk(owner.patch(devicePath(unit), { location: 'Drawer', imei2: null, serial: null })),
    ).toEqual({
      ...unit,
      words: expect.any(String),
      location: 'Drawer',
    })
  }
})

test('invalid or forbidden changes of a unit are rejected and change nothing', async () => {
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const phone = await enterPhone(owner)
  const other = await enterPhone(owner, { imei2: newImei(), serial: 'R58-N1' })
  const sold = await enterPhone(owner)
  const computer = await enterPhone(owner, laptop)
  const locked = await enterPhone(owner, lockedPhone)
  // A sold unit is no longer free for events, but its IMEI stays taken: `changeImeis` looks for
  // duplicates among all units of the shop that weren't removed.
  await sell(owner, { devices: [unitLine(sold, 45_000)] })
  const { model_id: anotherBrands } = await findModel('iPhone 13')
  const reason = 'Typo'
  // Each case holds the expected code, the user, the unit, the action and the body. An empty
  // action means a PATCH of the unit itself. The first case adds a valid `location` to a taken
  // IMEI, to show that no part of a refused edit is saved. In the `same_imei` case the phone has
  // no second IMEI, so clearing it changes nothing.
  const cases: [string, TestUser, Device, string, object][] = [
    ['duplicate_imei', owner, phone, '', { imei2: other.imei1, location: 'Rack' }],
    ['duplicate_imei', owner, phone, '', { serial: 'r58n-1' }],
    ['bad_imei', owner, phone, '', { imei2: phone.imei1 }],
    ['bad_serial', owner, phone, '', { serial: 'A/1' }],
    ['not_found', owner, phone, '', { model_id: anotherBrands }],
    ['validation', owner, phone, '', { battery_health: 101 }],
    ['validation', owner, phone, '', { lock_type: 'google' }],
    ['not_locked', owner, phone, '', { lock_type: null }],
    ['forbidden', salesman, locked, '', { lock_type: null }],
    ['duplicate_imei', owner, phone, 'correct-imei', { imei1: other.imei2, reason }],
    ['duplicate_imei', owner, phone, 'correct-imei', { imei1: sold.imei1, reason }],
    ['bad_imei', owner, phone, 'correct-imei', { imei1: '123', reason }],
    ['same_imei', owner, phone, 'correct-imei', { imei1: phone.imei1, clear_imei2: true, reason }],
    ['has_no_imei', owner, computer, 'correct-imei', { imei1: newImei(), reason }],
    ['forbidden', salesman, phone, 'correct-imei', { imei1: newImei(), reason }],
    ['event_not_allowed', owner, phone, 'events', { type: 'sold' }],
    ['event_not_allowed', owner, sold, 'events', { type: 'sale_returned' }],
    ['empty_note', owner, phone, 'events', { type: 'note', note: '  ' }],
    ['no_fault_named', owner, phone, 'events', { type: 'marked_faulty', data: { faults: [] } }],
    ['unit_not_free', owner, sold, 'events', { type: 'marked_faulty', data: { faults: ['lcd'] } }],
    ['unit_not_free', owner, sold, 'events', { type: 'repair_returned' }],
    ['unit_not_free', owner, phone, 'events', { type: 'approval_returned' }],
    ['not_locked', owner, phone, 'use-for-parts', { parts: [] }],
    ['forbidden', salesman, locked, 'use-for-parts', { parts: [] }],
    ['not_untouched_opening', owner, sold, 'cancel-opening', { reason }],
    ['forbidden', salesman, phone, 'cancel-opening', { reason }],
  ]
  // One snapshot serves for all cases: if a refused request had still changed a listed unit, the
  // comparison after the loop would fail.
  const before = (await owner.get('/devices')).body
  for (const [code, user, unit, action, body] of cases)
    expect(
      await codeOf(user[action ? 'post' : 'patch'](devicePath(unit, action), body)),
      `${action} ${JSON.stringify(body)}`,
    ).toBe(code)
  expect((await owner.get('/devices')).body).toEqual(before)
})

test('a salesman changes the asking price only as the shop’s rule allows, and the history names the approver', async () => {
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const phone = await enterPhone(owner)
  await givePin(owner, '4821')
  const rule = (asking_change: string) =>
    expectOk(owner.patch('/shops/current', { sale_rules: { asking_change, below_asking: 'manager' } }))
  const ask = (asking_price: number, more = {}) =>
    codeOf(salesman.patch(devicePath(phone), { asking_price, ...more }))

  // The shop's rule hasn't been set yet, and at this point even the owner's correct PIN doesn't
  // let the salesman change the price.
  expect(await ask(44_000, { approval_pin: '4821' })).toBe('approval_required')
  await rule('pin')
  expect([await ask(44_000), await ask(44_000, { approval_pin: staffPin })]).toEqual([
    'pin_required',
    'pin_wrong',
  ])
  expect(await ask(44_000, { approval_pin: '4821', asking_reason: 'Slow' })).toBeUndefined()
  await rule('allow')
  // A price below the cost is accepted, too: an error would reveal the cost to the salesman.
  expect([await ask(100), await ask(100), await ask(0)]).toEqual([undefined, undefined, undefined])
  // Four accepted requests leave three events, since the second 100 equals the current price and
  // `changeAskingPrice` returns early. A price of 0 is stored as null, meaning no asking price.
  // The approver is named only for the change made with a PIN.
  expect((await historyOf(salesman, phone)).slice(2)).toMatchObject([
    { type: 'price_changed', data: { from: 45_000, to: 44_000, reason: 'Slow', approved_by: 'Bilal' } },
    { data: { from: 44_000, to: 100, approved_by: null } },
    { data: { from: 100, to: null } },
  ])
})

test('the two IMEIs of a phone can be swapped, and the history keeps the old numbers', async () => {
  const { owner } = await startShop()
  const phone = await enterPhone(owner, { imei2: newImei() })
  const { imei1, imei2, barcode } = phone
  const correct = (body: object) =>
    expectOk(owner.post(devicePath(phone, 'correct-imei'), { reason: 'Typo', ...body }))
  // A swap works because the search for duplicates leaves out the unit itself. Otherwise each
  // number would be refused as already taken by this same phone.
  expect(await correct({ imei1: imei2, imei2: imei1 })).toMatchObject({ imei1: imei2, imei2: imei1, barcode })
  expect(await correct({ clear_imei2: true })).toMatchObject({ imei1: imei2, imei2: null })
  // The swap was one request but gives two events, one per changed field. Clearing the second IMEI
  // gives the third, whose `from` is the number that the swap had put there.
  expect((await historyOf(owner, phone)).slice(2)).toMatchObject([
    { type: 'corrected', data: { field: 'imei1', from: imei1, to: imei2, reason: 'Typo' } },
    { data: { field: 'imei2', from: imei2, to: imei1 } },
    { data: { field: 'imei2', from: imei1, to: null } },
  ])
})

test('a unit is faulty until its faults are cleared, and a custom fault is offered as an option afterwards', async () => {
  const { owner } = await startShop()
  const phone = await enterPhone(owner)
  const post = (body: object) => expectOk(owner.post(devicePath(phone, 'events'), body))
  // The fault named twice is stored once: `checkEvent` removes duplicates and keeps the order in
  // which the faults were first named.
  expect(
    await post({ type: 'marked_faulty', data: { faults: ['lcd', 'hinge loose', 'lcd'] } }),
  ).toMatchObject({ status: 'faulty', faults: ['lcd', 'hinge loose'] })
  expect((await owner.get('/devices/options')).body.faults).toContain('hinge loose')
  expect(await post({ type: 'faulty_cleared' })).toMatchObject({ status: 'in_stock', faults: [] })
})

test('returning a unit from repair marks its open repair as delivered', async () => {
  const { owner } = await startShop()
  const phone = await enterPhone(owner, { faults: ['lcd'] })
  const job = (await owner.post('/repairs', { device_id: phone.id, fault_text: 'Lines' })).body
  // `checkEvent` returns no changed fields for this type. The new status and the closed repair,
  // read back below, must both follow from applying the event.
  expect((await owner.post(devicePath(phone, 'events'), { type: 'repair_returned' })).body.status).toBe(
    'in_stock',
  )
  expect((await owner.get(`/repairs/${job.id}`)).body.status).toBe('delivered')
})

test('old stock entered by mistake can be removed from stock and books, but not bought units or units with a note', async () => {
  const { id, owner } = await startShop()
  const remove = (unit: { id: string }) =>
    codeOf(owner.post(devicePath(unit, 'cancel-opening'), { reason: 'Mistake' }))
  // Both rounds of the loop use the same IMEI, so the second entry works only if the removal has
  // released the number. The second round also shows that a faulty unit still counts as being on
  // the shelf.
  const imei1 = newImei()
  for (const faults of [[], ['lcd']]) {
    const phone = await enterPhone(owner, { imei1, faults })
    expect(await remove(phone)).toBeUndefined()
    expect([(await owner.get(devicePath(phone))).status, await readLedger(id)]).toEqual([404, {}])
  }
  const sold = await enterPhone(owner)
  const bill = await sell(owner, { devices: [{ device_id: sold.id, price: 60_000 }] })
  // Voiding must come before the removal: it puts the unit back on the shelf and leaves no
  // unreversed sale event, which would block `deleteOpeningUnit`.
  await expectOk(owner.post(`/sales/${bill.id}/void`, { reason: 'Not sold' }))
  expect(await remove(sold)).toBeUndefined()
  const noted = await enterPhone(owner)
  await expectOk(owner.post(devicePath(noted, 'events'), { type: 'note', note: 'Scratch' }))
  await buy(owner, { devices: [await phoneLine()] })
  // The units still listed are the one with a note, which is a later event that isn't exempt, and
  // the bought one, whose source isn't opening stock.
  for (const unit of (await owner.get('/devices')).body)
    expect(await remove(unit)).toBe('not_untouched_opening')
  await checkBooks(id)
})

test('a locked phone can be taken apart once, at a loss, and a phone can be sold after it is unlocked', async () => {
  const { id, owner } = await startShop()
  const apart = await enterPhone(owner, { ...lockedPhone, cost_price: 9_000 })
  const takeApart = () => owner.post(devicePath(apart, 'use-for-parts'), { parts: ['Camera'], note: null })
  expect((await takeApart()).body.status).toBe('used_for_parts')
  // The phone keeps its `lock_type` when it is taken apart, so the second attempt passes the lock
  // check and is refused because of the unit's status instead.
  expect(await codeOf(takeApart())).toBe('unit_not_free')
  // Entering the phone put 9,000 into stock against equity, and taking it apart moved that amount
  // from stock to the loss. The stock is back at zero and doesn't appear; a second booking would
  // have shown 18,000.
  expect(await readLedger(id)).toEqual({ 'expense:stock_loss': 9_000, equity: -9_000 })

  // The failed `activation` check matters for the sale below: `removeLock` changes it to `cleared`
  // together with removing the lock, as the phone couldn't be sold otherwise.
  const freed = await enterPhone(owner, { ...lockedPhone, lock_checks: { activation: 'not_cleared' } })
  expect(await expectOk(owner.patch(devicePath(freed), { lock_type: null }))).toMatchObject({
    lock_type: null,
  })
  await sell(owner, { devices: [unitLine(freed, 45_000)] })
  await checkBooks(id)
})
