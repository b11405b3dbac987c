import { expect, test } from 'vitest'
import { addDays, shopDay } from '../../../contract/days.ts'
import type { Purchase } from '../../../contract/trade/purchases.ts'
import { dueDayAfter } from '../../../contract/trade/schedule.ts'
import { sql } from '../../core/database/database.ts'
import { checkBooks } from '../../testing/books.ts'
import {
  addParty,
  aSale,
  buy,
  enterItem,
  enterPhone,
  expectOk,
  itemLine,
  phoneLine,
  readLedger,
  sell,
  startStockedShop,
  unitLine,
} from '../../testing/goods.ts'
import { givePin, signInProvider, startShop, testApp } from '../../testing/shop.ts'
import { travelTo } from '../../testing/worked-example.ts'

const reason = { reason: 'A mistake' }

test('a sale updates stock, ledger and khata, and deleting the sale restores them', async () => {
  const { id, owner, hire } = await startShop()
  const ali = await addParty(owner)
  const phone = await enterPhone(owner, { accessories: [{ kind: 'box', came_with: true }] })
  const cable = await enterItem(owner)
  const before = await readLedger(id)

  const boxItems = {
    accessories_given: ['box' as const],
    accessories_pending: [{ kind: 'charger' as const }],
  }
  const misc = [itemLine(cable, 2, 300), { description: 'Setting up', qty: 1, unit_price: 400 }]
  const sale = await sell(owner, {
    party_id: ali.id,
    devices: [{ ...unitLine(phone, 48_000), ...boxItems }],
    misc,
    discount: 1000,
    tax_rate: 10,
    paid: 30_000,
  })
  expect(sale).toMatchObject({
    no: 'INV-000001',
    status: 'partially_paid',
    total: 52_800,
    balance_due: 22_800,
    party_balance_after: 22_800,
    profit: 7700,
  })
  expect(await readLedger(id)).toEqual({
    cash: 30_000,
    people: 22_800,
    inventory: 1200,
    equity: -41_500,
    sales: -49_000,
    discounts: 1000,
    tax_payable: -4800,
    cogs: 40_300,
  })
  expect((await owner.get(`/devices/${phone.id}`)).body).toMatchObject({
    status: 'sold',
    current_party_name: 'Ali',
    accessories: [{ given_at_sale: true }, { kind: 'charger', pending_from: 'shop' }],
  })
  const salesman = await hire('salesman')
  expect((await salesman.get(`/sales/${sale.id}`)).body).toMatchObject({
    profit: null,
    lines: [{ profit: null }, {}, {}],
  })
  expect((await salesman.get('/sales?status=partially_paid')).body).toMatchObject([{ id: sale.id }])
  expect((await salesman.post(`/sales/${sale.id}/void`, reason)).code).toBe('forbidden')
  await checkBooks(id)

  const payment = await expectOk<{ id: string }>(
    owner.post('/payments', { party_id: ali.id, direction: 'in', amount: 22_800 }),
  )
  expect((await owner.get(`/sales/${sale.id}`)).body).toMatchObject({ status: 'paid', paid: 52_800 })
  expect((await owner.post(`/sales/${sale.id}/void`, reason)).body.error.details.blockers).toMatchObject([
    { code: 'later_payment' },
  ])
  await expectOk(owner.post(`/payments/${payment.id}/void`, reason))
  await expectOk(owner.post(`/sales/${sale.id}/void`, reason))
  expect(await readLedger(id)).toEqual(before)
  expect((await owner.get(`/devices/${phone.id}`)).body).toEqual({
    ...phone,
    last_event_at: expect.any(String),
  })
  expect((await owner.get(`/accessories/${cable.id}`)).body).toEqual(cable)
  expect((await owner.post(`/sales/${sale.id}/void`, reason)).code).toBe('already_voided')
  await checkBooks(id)
})

test('an invalid sale is rejected and changes nothing in the ledger', async () => {
  const { id, owner, ali, phone, cable } = await startStockedShop()
  const party_id = ali.id
  const locked = await enterPhone(owner, { condition: 'used', lock_checks: { frp: 'not_cleared' } })
  const [unchecked] = (await buy(owner, { devices: [await phoneLine(100, { condition: 'used' })] })).lines
  const foreign = await enterPhone((await startShop()).owner)
  const before = await readLedger(id)
  const devices = [unitLine(phone, 45_000)]
  const payment = {
    method: 'remittance',
    currency: 'SAR',
    country: 'KSA',
    foreign_amount: 1000,
    rate: 74,
    sender_name: 'Umar',
  } as const
  const cases: [string, Parameters<typeof aSale>[0]][] = [
    ['empty_bill', {}],
    ['empty_bill', { devices, discount: 50_000, paid: 0 }],
    ['unit_twice', { devices: [...devices, ...devices] }],
    ['not_found', { devices: [unitLine(foreign, 45_000)] }],
    ['not_sellable', { devices: [unitLine(locked, 45_000)] }],
    ['not_sellable', { devices: [unitLine({ id: unchecked!.device_id! }, 45_000)] }],
    ['paid_above_total', { devices, paid: 45_001 }],
    ['udhaar_needs_customer', { devices, paid: 44_999 }],
    ['advance_needs_customer', { devices, payment }],
    ['not_as_sent', { party_id, devices, payment: { ...payment, foreign_amount: 200 }, paid: 0 }],
    ['not_as_sent', { party_id, devices, payment: { ...payment, foreign_amount: 200 } }],
    ['change_too_small', { party_id, devices, cash_tendered: 45_500, khata_adjust: 600 }],
    ['no_stock', { devices, misc: [itemLine(cable, 6, 300), itemLine(cable, 5, 300)] }],
    ['below_cost', { devices: [unitLine(phone, 39_999)], misc: [itemLine(cable, 1, 300)] }],
    ['below_cost', { devices, discount: 5_001 }],
    ['bad_plan', { party_id, devices, paid: 0, installments: { months: 6, monthly: 9000 } }],
    [
      'amount_too_large',
      { misc: [{ description: 'x', qty: 1_000_000, unit_price: 9_999_999_999 }], paid: 0 },
    ],
  ]
  for (const [code, sale] of cases)
    expect((await owner.post('/sales', aSale(sale))).code, JSON.stringify(sale)).toBe(code)
  expect(await readLedger(id)).toEqual(before)
  await checkBooks(id)
})

test('if two tills sell the same phone, one succeeds, and a retry of that sale isn’t booked twice', async () => {
  const { id, owner } = await startShop()
  const sale = aSale({ devices: [unitLine(await enterPhone(owner), 45_000)] })
  const made = new Date(Date.now() - 86_400_000)
  const send = (key: string) =>
    owner.post('/sales', sale, { 'idempotency-key': key, 'x-made-at': made.toISOString() })
  const answers = await Promise.all([send('0'), send('1')])
  expect(answers.map(({ code }) => code).sort()).toEqual(['not_sellable', undefined])
  const won = answers.findIndex(({ code }) => !code)
  expect((await send(String(won))).body).toEqual(answers[won]!.body)
  expect((await owner.get('/sales')).body).toMatchObject([{ date: addDays(shopDay(new Date()), -1) }])
  await checkBooks(id)
})

test('a sale is rejected if the phone’s asking price has changed since the screen loaded it', async () => {
  const { owner } = await startShop()
  const [phone, soldOffline] = [await enterPhone(owner), await enterPhone(owner)]
  for (const { id } of [phone, soldOffline])
    await expectOk(owner.patch(`/devices/${id}`, { asking_price: 48_000 }))
  const offer = async (unit: typeof phone, seen_asking_price: number, headers = {}) => {
    const devices = [{ ...unitLine(unit, 45_000), seen_asking_price }]
    return (await owner.post('/sales', aSale({ devices }), headers)).code
  }
  expect(await offer(phone, 45_000)).toBe('asking_changed')
  expect(await offer(phone, 48_000)).toBeUndefined()
  // The device's battery was empty, so its clock began in 2015.
  const lateWrite = { 'x-made-at': '2015-01-01T00:00:00.000Z' }
  expect(
    await offer(soldOffline, 45_000, lateWrite),
    'an offline sale is accepted, because the customer already has the phone',
  ).toBeUndefined()
})

test('a sale is rejected if its total differs from the screen’s; an offline sale keeps the total on the screen', async () => {
  const { owner } = await startShop()
  const cover = await enterItem(owner, { tax_rate: 5 })
  const sell = async (total: number, headers = {}) => {
    const seen_tax = { rate: 18, inclusive: false }
    const devices = [{ ...unitLine(await enterPhone(owner), 50_000), seen_tax }]
    const misc = [{ ...itemLine(cover, 1, 1_000), seen_tax: { ...seen_tax, rate: 5 } }]
    return owner.post('/sales', { devices, misc, tax_rate: 18, total, paid: total }, headers)
  }
  await expectOk(sell(60_050))
  await expectOk(owner.patch(`/accessories/${cover.id}`, { tax_rate: 18 }))
  await expectOk(owner.patch('/shops/current', { phones_tax_at_import: true }))
  expect((await sell(60_050)).code).toBe('preview_stale')
  const lateWrite = { 'x-made-at': new Date().toISOString() }
  expect((await sell(60_050, lateWrite)).body).toMatchObject({
    total: 60_050,
    tax_amount: 9_050,
    balance_due: 0,
  })
  await expectOk(sell(51_180))
})

test('an offline sale may use the lowest price that was valid on its day, unless that day is closed', async () => {
  await travelTo('2027-03-01')
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const [phone, other] = [await enterPhone(owner), await enterPhone(owner)]
  const cable = await enterItem(owner, { min_price: 250 })
  const offer = async (unit: typeof phone, price: number, cablePrice: number, headers = {}) => {
    const sale = aSale({ devices: [unitLine(unit, price)], misc: [itemLine(cable, 1, cablePrice)] })
    return (await salesman.post('/sales', sale, headers)).code
  }
  for (const { id } of [phone, other])
    for (const asking_price of [50_000, 48_000])
      await expectOk(owner.patch(`/devices/${id}`, { asking_price }))
  await expectOk(owner.patch(`/accessories/${cable.id}`, { min_price: 300 }))

  const lateWrite = { 'x-made-at': new Date().toISOString() }
  expect(await offer(phone, 45_000, 250)).toBe('approval_required')
  expect(await offer(phone, 44_999, 250, lateWrite)).toBe('approval_required')
  expect(await offer(phone, 45_000, 249, lateWrite)).toBe('approval_required')
  expect(await offer(phone, 45_000, 250, lateWrite)).toBeUndefined()
  const soldBelowAsking = await owner.get('/shop-audit/security?kind=below_asking')
  expect(soldBelowAsking.body.rows).toEqual([])
  await expectOk(owner.post('/expenses/day-close', { counted: 0 }))
  await travelTo('2027-03-02')
  expect(await offer(other, 45_000, 300, lateWrite)).toBe('approval_required')
})

test('an offline sale is accepted if its goods had no asking or minimum price when the sale was made', async () => {
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const phone = await enterPhone(owner, { asking_price: null })
  const cable = await enterItem(owner)
  await expectOk(owner.patch(`/devices/${phone.id}`, { asking_price: 50_000 }))
  await expectOk(owner.patch(`/accessories/${cable.id}`, { min_price: 300 }))
  const sale = aSale({ devices: [unitLine(phone, 45_000)], misc: [itemLine(cable, 1, 250)] })
  expect((await salesman.post('/sales', sale)).code).toBe('approval_required')
  const yesterday = { 'x-made-at': new Date(Date.now() - 86_400_000).toISOString() }
  await expectOk(salesman.post('/sales', sale, yesterday))
})

test('an offline sale at the old asking price is accepted after the purchase of its phone was edited twice', async () => {
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const line = await phoneLine(40_000, {}, { asking_price: 45_000 })
  let { id, party_id, lines } = await buy(owner, { devices: [line] })
  for (const extra_costs_note of ['Rickshaw', 'Rickshaw and tea']) {
    const edited = { kind: 'supplier', party_id, paid: 0, devices: [{ ...line, asking_price: 50_000 }] }
    const bill = { ...edited, extra_costs_note, reason: 'A mistake' }
    ;({ id, party_id, lines } = await expectOk<Purchase>(owner.post(`/purchases/${id}/replace`, bill)))
  }
  const sale = aSale({ devices: [unitLine({ id: lines[0]!.device_id! }, 45_000)] })
  const yesterday = { 'x-made-at': new Date(Date.now() - 86_400_000).toISOString() }
  await expectOk(salesman.post('/sales', sale, yesterday))
})

test('a raised minimum price applies immediately, even if the clock was ahead when the price was raised', async () => {
  await travelTo('2027-03-01', '12:50')
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const cable = await enterItem(owner, { min_price: 250 })
  await expectOk(owner.patch(`/accessories/${cable.id}`, { min_price: 300 }))
  await travelTo('2027-03-01', '12:05')
  const sale = aSale({ misc: [itemLine(cable, 1, 250)] })
  expect((await salesman.post('/sales', sale)).code).toBe('approval_required')
})

test('a salesman can sell below the asking price only as the shop’s rule allows, and never below cost', async () => {
  const { id, owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const phone = await enterPhone(owner)
  const cable = await enterItem(owner, { min_price: 250 })
  const offer = async (price: number, more = {}) =>
    (await salesman.post('/sales', aSale({ devices: [unitLine(phone, price)], ...more }))).code
  expect(await offer(44_000)).toBe('approval_required')
  await expectOk(
    owner.patch('/shops/current', { sale_rules: { below_asking: 'pin', asking_change: 'manager' } }),
  )
  expect(await offer(44_000), 'no owner has a PIN').toBe('approval_required')
  const { database } = await testApp()
  const provider = await signInProvider()
  await givePin(provider, '4321')
  await provider.post(`/admin/shops/${id}/enter`)
  expect(
    await offer(44_000, { approval_pin: '4321' }),
    'the PIN of the provider’s staff doesn’t count as an owner’s PIN',
  ).toBe('pin_wrong')
  await database.transaction((tx) =>
    tx.run(sql`delete from attempt where strpos(limit_key, ${salesman.id}) > 0`),
  )
  await givePin(owner, '4321')

  expect(await offer(44_000)).toBe('pin_required')
  expect(await offer(45_000, { misc: [itemLine(cable, 1, 200)] })).toBe('pin_required')
  expect(await offer(45_000, { misc: [itemLine(cable, 1, 100)], approval_pin: '4321' })).toBe(
    'approval_required',
  )
  expect(
    await offer(0, { devices: [], misc: [itemLine(cable, 2, 250)], paid: 500 }),
    'a sale at the minimum price needs no approval',
  ).toBeUndefined()
  expect(await offer(39_000, { approval_pin: '4321', below_cost_ok: true })).toBe('approval_required')
  expect(await offer(0, { devices: [{ ...unitLine(phone, 44_000), new_asking_price: 44_000 }] })).toBe(
    'approval_required',
  )
  expect(await offer(45_000, { discount: 1 }), 'a discount brings the price below the asking price').toBe(
    'pin_required',
  )
  expect(
    await offer(0, { devices: [], misc: [itemLine(cable, 2, 300)], discount: 101 }),
    'a discount brings the price below the minimum price',
  ).toBe('pin_required')
  expect(
    await offer(45_000, { approval_pin: '4321', discount: 5_001 }),
    'a discount brings the price below cost',
  ).toBe('approval_required')
  expect(await offer(44_000, { approval_pin: '4321', discount: 4_000 })).toBeUndefined()
  expect((await owner.get(`/devices/${phone.id}/history`)).body.at(-1)).toMatchObject({
    type: 'sold',
    data: { approved_by: 'Bilal' },
  })
  const guesses = []
  for (let pin = 1000; pin < 1006; pin++) guesses.push(await offer(44_000, { approval_pin: String(pin) }))
  expect(guesses).toEqual([...Array(5).fill('pin_wrong'), 'slow_down'])
})

test('a rejected price doesn’t reveal to a salesman which goods are below cost, and the owner sees the attempts', async () => {
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const [phone, other] = [await enterPhone(owner), await enterPhone(owner, { asking_price: null })]
  const offer = (price: number, otherPrice: number) =>
    salesman.post('/sales', aSale({ devices: [unitLine(phone, price), unitLine(other, otherPrice)] }))
  const setRule = (below_asking: string) =>
    expectOk(owner.patch('/shops/current', { sale_rules: { below_asking, asking_change: 'manager' } }))

  await setRule('allow')
  const answers = [await offer(39_999, 0.01), await offer(40_000, 0.01)]
  expect(answers[0]!.code).toBe('approval_required')
  expect(answers[1]!.body).toEqual(answers[0]!.body)
  await setRule('pin')
  await givePin(owner, '4321')
  expect([(await offer(39_999, 50_000)).code, (await offer(40_000, 50_000)).code]).toEqual([
    'pin_required',
    'pin_required',
  ])

  // A sale that is rejected for another reason gets the same error above and below the cost.
  await setRule('allow')
  const { id: party_id } = await addParty(owner)
  for (const price of [39_999, 40_000]) {
    const sale = { party_id, devices: [unitLine(phone, price)], paid: 0, from_khata: 1 }
    expect((await salesman.post('/sales', sale)).code).toBe('customer_money_used')
  }

  const log = (await owner.get(`/staff-activity/${salesman.id}/log`)).body
  expect(log).toMatchObject([
    { action: 'price_refused', amount: 0.01 },
    { action: 'price_refused', amount: 39_999 },
  ])
})

test('a flagged phone is sold only by the owner with a reason, and reserved goods only to their customer', async () => {
  const { id, owner, hire, ali, phone, cable } = await startStockedShop()
  const { database } = await testApp()
  await database.transaction(async (tx) => {
    await tx.run(
      sql`update device set verification_status = 'flagged', reserved_party_id = ${ali.id} where id = ${phone.id}`,
    )
    await tx.run(sql`
      insert into item_reservation (shop_id, item_id, party_id, qty, qty_left, user_id) values (${id}, ${cable.id}, ${ali.id}, 8, 8, ${owner.id})`)
  })
  const sale = aSale({
    party_id: ali.id,
    devices: [unitLine(phone, 45_000)],
    misc: [itemLine(cable, 5, 300)],
    override_reason: 'Police cleared it',
  })
  expect((await owner.post('/sales', { ...sale, party_id: null })).code).toBe('not_sellable')
  expect((await owner.post('/sales', aSale({ misc: [itemLine(cable, 3, 300)] }))).code).toBe('no_stock')
  const manager = await hire('manager')
  expect((await manager.post('/sales', sale)).code).toBe('device_flagged')
  expect((await owner.post('/sales', { ...sale, override_reason: null })).code).toBe('device_flagged')
  await expectOk(owner.post('/sales', sale))
  const { timeline } = (await owner.get(`/devices/${phone.id}/money`)).body
  expect(timeline.at(-1), 'the phone’s history shows the reason for the sale').toMatchObject({
    kind: 'sale',
    data: { reason: sale.override_reason },
  })
  expect((await owner.get('/devices/stock-status')).body.items).toMatchObject({ on_hand: 5, reserved: 3 })
  expect(
    await database.snapshot((tx) => tx.list(sql`select previous from id_check_skip where shop_id = ${id}`)),
  ).toEqual([{ previous: 'flagged' }])
})

test('change kept on the khata pays old udhaar, and the surplus of a remittance becomes an advance', async () => {
  const { id, owner } = await startShop()
  await expectOk(owner.patch('/shops/current', { tax_enabled: true, tax_inclusive: true }))
  const party_id = (await addParty(owner)).id
  const old = await sell(owner, {
    party_id,
    devices: [unitLine(await enterPhone(owner), 60_000)],
    paid: 10_000,
    installments: { months: 6 },
  })
  const { next_due } = (await owner.get(`/installments/${old.installment_plan_id}`)).body
  expect(next_due).toBe(dueDayAfter(old.date, 1, 10))
  const misc = [{ description: 'Cover', qty: 1, unit_price: 1180 }]
  const change = await sell(owner, {
    party_id,
    misc,
    discount: 118,
    tax_rate: 18,
    cash_tendered: 2000,
    khata_adjust: 500,
  })
  expect(change).toMatchObject({
    total: 1062,
    tax_amount: 162,
    khata_adjust: 500,
    party_balance_after: 49_500,
  })
  const payment = {
    method: 'remittance',
    currency: 'SAR',
    country: 'KSA',
    foreign_amount: 20,
    rate: 74,
    sender_name: 'Umar',
  } as const
  const advance = await sell(owner, { party_id, misc, payment })
  expect(advance.party_balance_after).toBe(49_200)

  expect((await owner.get(`/sales/${old.id}`)).body.balance_due).toBe(49_500)
  expect(await readLedger(id)).toMatchObject({
    cash: 13_042,
    sales: -62_180,
    discounts: 100,
    tax_payable: -162,
  })
  expect((await owner.get(`/delete-check/sale/${old.id}`)).body.blockers).toMatchObject([
    { code: 'later_payment' },
    { code: 'has_installments' },
  ])
  // A new note saves the payment as a new record. This record must block the deletion, too.
  const [advanced, kept] = (await owner.get('/payments')).body
  await expectOk(owner.put(`/payments/${kept.id}`, { amount: 500, notes: 'Of Eid', reason: 'A note' }))
  expect((await owner.get(`/delete-check/sale/${change.id}`)).body.blockers).toMatchObject([
    { code: 'later_payment', amount: 500 },
  ])
  expect((await owner.get(`/sales/${change.id}/receipt`)).body).toMatch(
    /Kept against old udhaar.*500.*Change.*438/s,
  )
  expect((await owner.post(`/sales/${advance.id}/void`, reason)).code).toBe('blocked')
  await expectOk(owner.post(`/payments/${advanced.id}/void`, reason))
  await expectOk(owner.post(`/sales/${advance.id}/void`, reason))
  await checkBooks(id)
})
