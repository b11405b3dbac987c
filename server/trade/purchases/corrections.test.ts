import { expect, test } from 'vitest'
import { addDays, shopDay } from '../../../contract/days.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import type { Purchase } from '../../../contract/trade/purchases.ts'
import { checkBooks } from '../../testing/books.ts'
import {
  addParty,
  buy,
  enterItem,
  enterPhone,
  expectOk,
  itemLine,
  phoneLine,
  readLedger,
  sell,
  unitLine,
} from '../../testing/goods.ts'
import { startShop, type TestUser } from '../../testing/shop.ts'

const reason = 'Typed wrong'
const easypaisa = { method: 'online', bank: 'Easypaisa' } as const
const today = () => shopDay(new Date())

const khata = async (user: TestUser, party: string) => (await user.get(`/parties/${party}`)).body.balance
async function accounts(user: TestUser) {
  const all: { kind: string; balance: number }[] = (await user.get('/ledger/accounts')).body
  return Object.fromEntries(all.filter(({ balance }) => balance).map(({ kind, balance }) => [kind, balance]))
}
const payLater = (user: TestUser, { party_id }: Purchase, amount: number) =>
  expectOk(user.post('/payments', { party_id, direction: 'out', amount }))

test('an edited purchase keeps its units, their ID checks, the pack size and all notes that the edit leaves out', async () => {
  const { id, owner } = await startShop()
  const cable = await enterItem(owner, { opening_qty: 0, pack_units: { box: 20 } })
  const kept = await phoneLine(40_000, { condition: 'used', notes: 'Scratch' })
  const dropped = await phoneLine(10_000)
  const misc = [{ ...itemLine(cable, 2, 1000), unit: 'box' as const }]
  const notes = { reference: 'Lot 7', supplier_invoice_no: 'H-12', due_date: addDays(today(), 9) }
  const purchased_at = `${addDays(today(), -3)}T06:30:15.000Z`
  const old = await buy(owner, {
    devices: [kept, dropped],
    misc,
    ...notes,
    extra_costs_note: 'Rickshaw',
    purchased_at,
  })
  const unit = old.lines[0]!.device_id
  await expectOk(owner.put(`/devices/${unit}/verification`, { egadget_result: 'flagged' }))
  await expectOk(
    owner.patch(`/accessories/${cable.id}`, {
      name: 'Cable',
      category: 'cable',
      price: 300,
      pack_units: { box: 50 },
    }),
  )

  const devices = [{ device: { ...kept.device, notes: null }, cost: 41_000 }]
  const body = {
    kind: old.kind,
    party_id: old.party_id,
    devices,
    misc,
    paid: 3000,
    reason,
    extra_costs_note: null,
  }
  const send = (key: string) => owner.post(`/purchases/${old.id}/replace`, body, { 'idempotency-key': key })
  const key = crypto.randomUUID()
  const edited = await expectOk<Purchase>(send(key))
  expect(edited).toMatchObject({
    ...notes,
    purchased_at,
    extra_costs_note: null,
    balance_due: 40_000,
    lines: [{ device_id: unit, verification_status: 'flagged' }, { pieces: 40 }],
  })
  expect((await owner.get(`/purchases/${old.id}`)).body).toMatchObject({
    status: 'voided',
    replaced_by: { id: edited.id, no: edited.no },
  })
  expect((await send(key)).body.id).toBe(edited.id)
  expect((await send(crypto.randomUUID())).code).toBe('already_replaced')
  expect((await owner.get('/devices')).body).toMatchObject([{ id: unit, notes: 'Scratch' }])
  expect(await readLedger(id)).toEqual({ cash: -3000, people: -40_000, inventory: 43_000 })
  await checkBooks(id)
})

test('a unit entered as a laptop can’t become a phone without an IMEI, by an edit or by another purchase', async () => {
  const { owner } = await startShop()
  const { device } = await phoneLine(9_000, { imei1: null, condition: 'used' })
  const laptop = { ...device, category: 'laptop', serial: 'C02XK1ABJG5H' } as const
  const { id, kind, party_id, lines } = await buy(owner, { devices: [{ device: laptop, cost: 9_000 }] })
  const { barcode } = (await owner.get(`/devices/${lines[0]!.device_id}`)).body
  const asPhone = { kind, party_id, paid: 0, devices: [{ device: { ...device, barcode }, cost: 9_000 }] }
  expect((await owner.post(`/purchases/${id}/replace`, { ...asPhone, reason })).code).toBe('bad_imei')
  await sell(owner, {
    devices: [{ device_id: lines[0]!.device_id!, price: 12_000 }],
    override_reason: reason,
  })
  expect((await owner.post('/purchases', asPhone)).code).toBe('bad_imei')
})

test('a phone without an IMEI whose lock was removed can still be edited on its purchase and transferred', async () => {
  const { id, owner, openBranch } = await startShop()
  const branch = await openBranch()
  const other = await phoneLine(40_000)
  const { device } = await phoneLine(9_000, { imei1: null, condition: 'used', lock_type: 'icloud' })
  let bill = await buy(owner, { devices: [{ device, cost: 9_000 }, other] })
  const unit = bill.lines[0]!.device_id!
  const { barcode } = await expectOk<Device>(owner.patch(`/devices/${unit}`, { lock_type: null }))
  const { kind, party_id } = bill
  const replace = (imei1: string | null) =>
    owner.post(`/purchases/${bill.id}/replace`, {
      ...{ kind, party_id, paid: 0, reason },
      devices: [{ device: { ...device, lock_type: null, imei1, barcode }, cost: 9_500 }, other],
    })
  expect((await replace('12345')).code).toBe('bad_imei')
  for (const imei1 of [null, barcode]) {
    bill = await expectOk(replace(imei1))
    expect(bill.lines).toMatchObject([{ device_id: unit, unit_cost: 9_500 }, { unit_cost: 40_000 }])
  }

  const send = (from: TestUser, to_shop_id: string, device_id: string) =>
    expectOk(from.post('/transfers', { to_shop_id, devices: [device_id], items: [] }))
  await send(owner, branch.id, unit)
  const [branchUnit] = (await branch.owner.get('/devices')).body
  expect(branchUnit).toMatchObject({ barcode, cost_price: 9_500 })
  await send(branch.owner, id, branchUnit.id)
  expect((await owner.get(`/devices/${unit}`)).body).toMatchObject({ status: 'in_stock', barcode })
  await checkBooks(id)
})

test('a corrected IMEI leaves older bills unchanged, and is used when the phone goes to a branch again', async () => {
  const { id, owner, openBranch } = await startShop()
  const branch = await openBranch()
  const send = (from: TestUser, to_shop_id: string, device_id: string) =>
    expectOk(from.post('/transfers', { to_shop_id, devices: [device_id] }))
  const correctImei = async ({ id, kind, party_id, lines }: Purchase) => {
    const { barcode } = (await owner.get(`/devices/${lines[0]!.device_id}`)).body
    const devices = [await phoneLine(41_000, { barcode })]
    const edit = { kind, party_id, devices, paid: 0, reason }
    const edited = await expectOk<Purchase>(owner.post(`/purchases/${id}/replace`, edit))
    return { unit: edited.lines[0]!.device_id!, imei1: devices[0]!.device.imei1 }
  }

  const soldPhone = await enterPhone(owner)
  const sale = await sell(owner, { devices: [unitLine(soldPhone, 45_000)] })
  const boughtByItsImei = await buy(owner, { devices: [await phoneLine(41_000, { imei1: soldPhone.imei1 })] })
  const otherPhone = await correctImei(boughtByItsImei)
  expect((await owner.get(`/sales/${sale.id}`)).body.lines).toMatchObject([{ imei1: soldPhone.imei1 }])
  expect((await owner.get('/devices?status=in_stock')).body).toMatchObject([
    { id: otherPhone.unit, imei1: otherPhone.imei1, barcode: expect.not.stringMatching(soldPhone.barcode) },
  ])

  const bill = await buy(owner, { devices: [await phoneLine(41_000)] })
  await send(owner, branch.id, bill.lines[0]!.device_id!)
  const [branchUnit] = (await branch.owner.get('/devices')).body
  await send(branch.owner, id, branchUnit.id)
  const samePhone = await correctImei(bill)
  expect(samePhone.unit).toBe(bill.lines[0]!.device_id)
  await send(owner, branch.id, samePhone.unit)
  expect((await branch.owner.get('/devices')).body).toMatchObject([
    { id: branchUnit.id, imei1: samePhone.imei1 },
  ])
  for (const shop of [id, branch.id]) await checkBooks(shop)
})

test.each([
  { typed: 'that of a phone that was sold before', correct: 'new' },
  { typed: 'new', correct: 'that of a phone that was sold before' },
])(
  'ID check and notes move to the right phone if its IMEI is corrected (typed IMEI: $typed, correct IMEI: $correct)',
  async ({ typed }) => {
    const { id, owner } = await startShop()
    const soldPhone = await enterPhone(owner)
    await sell(owner, { devices: [unitLine(soldPhone, 45_000)] })
    const soldImei = { imei1: soldPhone.imei1 }
    const [typedImei, correctImei] = typed === 'new' ? [{}, soldImei] : [soldImei, {}]
    const line = await phoneLine(30_000, { condition: 'used', notes: 'Scratch', ...typedImei })
    const bill = await buy(owner, { kind: 'walk_in', devices: [line] })
    const wrongPhone = bill.lines[0]!.device_id!
    const { barcode } = (await owner.get(`/devices/${wrongPhone}`)).body
    const checkOf = (phone: string) => `/devices/${phone}/verification`
    await expectOk(owner.put(checkOf(wrongPhone), { cnic_no: '35202-7654321-3', egadget_result: 'clear' }))

    const devices = [await phoneLine(30_000, { condition: 'used', barcode, ...correctImei })]
    const edit = { kind: bill.kind, party_id: bill.party_id, devices, paid: 0, reason }
    const edited = await expectOk<Purchase>(owner.post(`/purchases/${bill.id}/replace`, edit))
    const phone = edited.lines[0]!.device_id!
    expect(phone).not.toBe(wrongPhone)
    expect((await owner.get(checkOf(phone))).body).toMatchObject({ cnic_no: '35202-7654321-3' })
    expect((await owner.get(`/devices/${phone}`)).body.notes).toBe('Scratch')
    await checkBooks(id)
  },
)

test.each([
  { added: 'sold before', bought: 'again' },
  { added: 'new', bought: 'again' },
  { added: 'new', bought: 'for the first time' },
])(
  'a phone ($added) added to a purchase doesn’t inherit the ID check of another phone (bought $bought)',
  async ({ added, bought }) => {
    const { id, owner } = await startShop()
    const soldPhones = [await enterPhone(owner), await enterPhone(owner)] as const
    await sell(owner, { devices: soldPhones.map((phone) => unitLine(phone, 45_000)) })
    const [soldPhone, other] = soldPhones
    const usedLine = (imei1: string | null, barcode?: string) =>
      phoneLine(30_000, { condition: 'used', ...(imei1 && { imei1 }), ...(barcode && { barcode }) })
    const checkedLine = await usedLine(bought === 'again' ? soldPhone.imei1 : null)
    const bill = await buy(owner, { kind: 'walk_in', devices: [checkedLine] })
    const checked = await expectOk<Device>(owner.get(`/devices/${bill.lines[0]!.device_id}`))
    const check = {
      ...{ cnic_no: '35202-7654321-3', cnic_front_path: 'front.jpg', cnic_back_path: 'back.jpg' },
      ...{ seller_photo_path: 'face.jpg', egadget_result: 'clear', declaration_signed: true },
      device_photos: ['a.jpg', 'b.jpg'],
    }
    await expectOk(owner.put(`/devices/${checked.id}/verification`, check))

    const devices = [
      await usedLine(added === 'new' ? null : other.imei1, checked.barcode),
      await usedLine(checked.imei1),
    ]
    const edit = { kind: bill.kind, party_id: bill.party_id, devices, paid: 0, reason }
    const { lines } = await expectOk<Purchase>(owner.post(`/purchases/${bill.id}/replace`, edit))
    const phones = await Promise.all(lines.map((line) => owner.get(`/devices/${line.device_id}`)))
    expect(phones.map(({ body }) => body.verification_status)).toEqual(['pending', 'clear'])
    expect((await owner.get(`/devices/${checked.id}/verification`)).body).toMatchObject(check)
    await checkBooks(id)
  },
)

test('an edited purchase corrects a phone’s original asking price only if no other price was asked since', async () => {
  const { owner } = await startShop()
  const line = await phoneLine(40_000, {}, { asking_price: 4_500 })
  const old = await buy(owner, { devices: [line] })
  const unit = old.lines[0]!.device_id
  const edit = (bill: { id: string }, asking_price: number) =>
    expectOk<{ id: string }>(
      owner.post(`/purchases/${bill.id}/replace`, {
        kind: 'supplier',
        party_id: old.party_id,
        devices: [{ ...line, asking_price }],
        paid: 0,
        reason,
      }),
    )
  const asked = async () => {
    const { summary } = (await owner.get(`/devices/${unit}/money`)).body
    return [summary.original_asking, summary.asking_price]
  }
  const corrected = await edit(old, 45_000)
  expect(await asked()).toEqual([45_000, 45_000])
  await expectOk(owner.patch(`/devices/${unit}`, { asking_price: 47_000 }))
  await edit(await edit(corrected, 47_000), 48_000)
  expect(await asked()).toEqual([45_000, 48_000])
})

test('a purchase can be edited after a piece is sold, but sold pieces can’t be removed from it', async () => {
  const { id, owner } = await startShop()
  const cable = await enterItem(owner, { opening_qty: 0 })
  // The cost is a typing mistake: 1,600 instead of 160.
  const typed = await buy(owner, { misc: [itemLine(cable, 20, 1_600)], paid: 0 })
  await sell(owner, { misc: [itemLine(cable, 1, 300)] })
  const correct = (bill: { id: string }, line: object) =>
    owner.post(`/purchases/${bill.id}/replace`, {
      ...{ kind: 'supplier', party_id: typed.party_id, paid: 0, reason, misc: [line] },
    })
  expect((await owner.get(`/delete-check/purchase/${typed.id}?to_edit=true`)).body.ok).toBe(true)
  const corrected = await expectOk<{ id: string }>(correct(typed, itemLine(cable, 12, 160)))
  expect(await readLedger(id)).toMatchObject({ people: -1_920, inventory: 1_760, cogs: 160 })
  const anotherItem = await enterItem(owner, { name: 'Charger', opening_qty: 0 })
  expect((await correct(corrected, itemLine(anotherItem, 12, 160))).code).toBe('no_stock')
  await checkBooks(id)
})

test('a failed edit leaves the purchase unchanged, and a later payment blocks edits of the purchase and its seller', async () => {
  const { id, owner } = await startShop()
  const line = await phoneLine(40_000)
  const old = await buy(owner, { devices: [line] })
  const edit = { kind: 'supplier', party_id: old.party_id, paid: 0, devices: [line], reason }
  const path = `/purchases/${old.id}`

  expect((await owner.post(`${path}/replace`, { ...edit, devices: [line, line] })).code).toBe('unit_twice')
  expect((await owner.get(path)).body).toEqual(old)
  await payLater(owner, old, 1000)
  expect((await owner.post(`${path}/replace`, edit)).code).toBe('blocked')
  expect((await owner.post(`${path}/party`, { party_id: (await addParty(owner)).id, reason })).code).toBe(
    'blocked',
  )
  await checkBooks(id)
})

test('changing a purchase’s seller moves debt and payment to the new khata, and deletion clears both khatas', async () => {
  const { id, owner } = await startShop()
  const cable = await enterItem(owner, { opening_qty: 0 })
  const bill = await buy(owner, {
    devices: [await phoneLine(40_000)],
    misc: [itemLine(cable, 5, 100)],
    paid: 10_500,
  })
  const ali = await addParty(owner, 'Ali')
  const unit = `/devices/${bill.lines[0]!.device_id}`
  const move = () => owner.post(`/purchases/${bill.id}/party`, { party_id: ali.id, reason })

  await expectOk(move())
  expect((await move()).code).toBe('nothing_to_correct')
  expect([await khata(owner, bill.party_id), await khata(owner, ali.id)]).toEqual([0, -30_000])
  expect((await owner.get(unit)).body.source_party_name).toBe('Ali')
  expect((await owner.get(`${unit}/history`)).body.at(-1).data).toEqual({
    field: 'seller',
    from: 'Hamza',
    to: 'Ali',
    reason,
  })
  await checkBooks(id)
  await expectOk(owner.post(`/purchases/${bill.id}/void`, { reason }))
  expect([await khata(owner, bill.party_id), await khata(owner, ali.id), await readLedger(id)]).toEqual([
    0,
    0,
    {},
  ])
})

test('a purchase’s paid amount can be corrected after its phone is sold, and money returns to its source account', async () => {
  const { id, owner } = await startShop()
  const bill = await buy(owner, { devices: [await phoneLine(100_000)], paid: 50_000 })
  const path = `/purchases/${bill.id}/paid`
  await sell(owner, { devices: [unitLine({ id: bill.lines[0]!.device_id! }, 110_000)] })
  await payLater(owner, bill, 10_000)
  expect((await owner.get(path)).body).toEqual({
    paid_at_purchase: 50_000,
    max_at_purchase: 90_000,
    paid_later: 10_000,
  })
  expect((await owner.post(path, { paid_now: 90_001, reason })).code).toBe('paid_above_total')
  expect((await owner.post(path, { paid_now: 50_000, reason })).code).toBe('nothing_to_correct')

  await expectOk(owner.post(path, { paid_now: 90_000, payment: easypaisa, reason }))
  expect(await accounts(owner)).toEqual({ cash: 50_000, easypaisa: -40_000 })
  await expectOk(owner.post(path, { paid_now: 45_000, due_date: today(), reason }))
  expect(await accounts(owner)).toEqual({ cash: 55_000 })
  expect((await owner.get(`/purchases/${bill.id}`)).body).toMatchObject({
    paid: 55_000,
    balance_due: 45_000,
    due_date: today(),
  })
  await checkBooks(id)
})

test('a sale paid with the customer’s credit is owed again if the purchase behind it is corrected to paid in cash', async () => {
  const { id, owner } = await startShop()
  const ali = await addParty(owner)
  const bill = await buy(owner, { party_id: ali.id, devices: [await phoneLine(50_000)] })
  const devices = [unitLine(await enterPhone(owner), 60_000)]
  const sale = await sell(owner, { party_id: ali.id, devices, paid: 10_000, from_khata: 50_000 })
  // The purchased phone is sold now, so the purchase can't be edited. Only its paid amount can be corrected.
  await sell(owner, { devices: [unitLine({ id: bill.lines[0]!.device_id! }, 55_000)] })
  const path = `/purchases/${bill.id}/paid`
  const readBalances = async () => {
    const { balance_due, held } = (await owner.get(`/sales/${sale.id}`)).body
    return [await khata(owner, ali.id), balance_due - held]
  }
  const figures = { max_at_purchase: 50_000, paid_later: 0 }
  expect((await owner.get(path)).body).toEqual({ paid_at_purchase: 0, ...figures })

  await expectOk(owner.post(path, { paid_now: 50_000, reason }))
  expect([await readBalances(), (await owner.get(path)).body]).toEqual([
    [50_000, 50_000],
    { paid_at_purchase: 50_000, ...figures },
  ])
  await expectOk(owner.post(path, { paid_now: 20_000, reason }))
  expect(await readBalances()).toEqual([20_000, 20_000])
  await checkBooks(id)
})

test('a corrected payment is dated on the day of its purchase, or today if that day is closed', async () => {
  const { owner } = await startShop()
  const day = addDays(today(), -2)
  const bill = await buy(owner, { devices: [await phoneLine(9000)], purchased_at: `${day}T06:00:00.000Z` })
  const days = async () =>
    (await owner.get(`/ledger/parties/${bill.party_id}/statement`)).body.rows.map(({ at }: { at: string }) =>
      shopDay(new Date(at)),
    )
  await expectOk(owner.post(`/purchases/${bill.id}/paid`, { paid_now: 1000, reason }))
  await expectOk(owner.post('/expenses/day-close', { counted: 0 }))
  await expectOk(owner.post(`/purchases/${bill.id}/paid`, { paid_now: 2000, reason }))
  expect(await days()).toEqual([day, day, today()])
})

test.each([
  { rule: 'the difference is owed to the seller', mode: 'khata', cost: 43_000, paid: 20_000, owed: 22_000 },
  {
    rule: 'the seller owes the overpaid amount',
    mode: 'khata',
    cost: 15_000,
    paid: 20_000,
    owed: -6000,
  },
  { rule: 'a difference already paid isn’t owed', mode: 'paid', cost: 43_000, paid: 23_000, owed: 19_000 },
  {
    rule: 'the paid amount falls by a difference that was never paid',
    mode: 'paid',
    cost: 38_000,
    paid: 18_000,
    owed: 19_000,
  },
])('after a purchase price is corrected, $rule', async ({ mode, cost, paid, owed }) => {
  const { id, owner, hire } = await startShop()
  const bill = await buy(owner, {
    devices: [await phoneLine(40_000)],
    discount: 1000,
    paid: 20_000,
    payment: easypaisa,
  })
  const { device_id } = bill.lines[0]!
  await expectOk(owner.post('/purchases/cost', { device_id, cost, mode, reason }))

  expect((await owner.get(`/purchases/${bill.id}`)).body).toMatchObject({
    total: cost - 1000,
    paid,
    lines: [{ unit_cost: cost }],
  })
  expect((await owner.get(`/devices/${device_id}`)).body.cost_price).toBe(cost - 1000)
  expect([await khata(owner, bill.party_id), await accounts(owner)]).toEqual([-owed, { easypaisa: -paid }])
  const history = (await (await hire('salesman')).get(`/devices/${device_id}/history`)).body
  expect(history.at(-1).data).toEqual({ field: 'cost', from: null, to: null, reason })
  await checkBooks(id)
  await expectOk(owner.post(`/purchases/${bill.id}/void`, { reason }))
  expect(await readLedger(id)).toEqual({})
})

test('editing a purchase back to its first price restores the ledger after a wrong price correction', async () => {
  const { id, owner } = await startShop()
  const line = await phoneLine(20_000)
  const bill = await buy(owner, { devices: [line], paid: 20_000 })
  const before = await readLedger(id)
  const { device_id } = bill.lines[0]!
  await expectOk(owner.post('/purchases/cost', { device_id, cost: 19_000, mode: 'khata', reason }))
  const { paid_for_rest: paid } = (await owner.get(`/purchases/${bill.id}`)).body
  const edit = { kind: 'supplier', party_id: bill.party_id, devices: [line], paid, reason }
  await expectOk(owner.post(`/purchases/${bill.id}/replace`, edit))
  expect(await readLedger(id)).toEqual(before)
  await checkBooks(id)
})

test('a price correction is rejected if nothing changes, the phone is sold, or the refund exceeds the payment', async () => {
  const { owner } = await startShop()
  const devices = [await phoneLine(40_000), await phoneLine(40_000)]
  const [unit, sold] = (await buy(owner, { devices, discount: 2000, paid: 500 })).lines.map(
    (line) => line.device_id!,
  )
  await sell(owner, { devices: [unitLine({ id: sold! }, 45_000)] })
  for (const [device_id, cost, code] of [
    [unit, 40_000, 'nothing_to_correct'],
    [unit, 999, 'price_below_discount'],
    [unit, 39_000, 'more_back_than_paid'],
    [sold, 41_000, 'sold_since_purchase'],
    [(await enterPhone(owner)).id, 41_000, 'no_purchase_bill'],
  ])
    expect((await owner.post('/purchases/cost', { device_id, cost, mode: 'paid', reason })).code).toBe(code)
})

test('a salesman reads the prices of his own purchase until the owner has edited it or corrected a price', async () => {
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const line = await phoneLine(31_313)
  const { id, kind, party_id, total } = await buy(salesman, { devices: [line] })
  expect(total).toBe(31_313)
  const edit = { kind, party_id, devices: [{ ...line, cost: 35_717 }], paid: 0, reason }
  const edited = await expectOk<Purchase>(owner.post(`/purchases/${id}/replace`, edit))
  const back = { purchase_id: edited.id, line_ids: [edited.lines[0]!.id] }
  const corrected = await buy(salesman, { devices: [await phoneLine(31_313)] })
  const { device_id } = corrected.lines[0]!
  await expectOk(owner.post('/purchases/cost', { device_id, cost: 35_717, mode: 'khata', reason }))
  for (const answer of [
    await salesman.get(`/purchases/${edited.id}`),
    await salesman.get(`/purchases/${corrected.id}`),
    await salesman.get('/purchases'),
    await salesman.post('/returns/purchase/preview', back),
  ])
    expect([answer.status, JSON.stringify(answer.body)]).toEqual([200, expect.not.stringContaining('35717')])
})

test('a salesman can’t correct purchases, and his export of purchases has no amounts', async () => {
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const bill = await buy(owner, { devices: [await phoneLine(41_111), await phoneLine(22_222)] })
  const deleted = await buy(owner, { devices: [await phoneLine(7777)] })
  await expectOk(owner.post(`/purchases/${deleted.id}/void`, { reason }))

  for (const path of [`${bill.id}/replace`, `${bill.id}/party`, `${bill.id}/paid`, 'cost'])
    expect((await salesman.post(`/purchases/${path}`, {})).status).toBe(403)
  const paid = await buy(owner, { devices: [await phoneLine(31_000), await phoneLine(19_999)], paid: 50_999 })
  const back = { purchase_id: paid.id, line_ids: [paid.lines[1]!.id], refund_amount: 19_999 }
  await expectOk(owner.post('/returns/purchase', back))
  const sheet = (await salesman.get('/exports/purchases?format=csv')).body
  for (const text of ['Galaxy A15 ×2', deleted.no]) expect(sheet).toContain(text)
  expect(sheet).not.toMatch(/63333|41111|22222|7777|19999|31000/)
  expect((await owner.get('/exports/purchases?format=csv')).body).toContain('19999')
  expect((await salesman.get(`/purchases/${paid.id}`)).body.returned_total).toBeUndefined()
})
