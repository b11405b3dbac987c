import { expect, test } from 'vitest'
import type { UnitMoney } from '../../../contract/stock/unit-page.ts'
import {
  addParty,
  buy,
  enterPhone,
  expectOk,
  newImei,
  phoneLine,
  sell,
  unitLine,
} from '../../testing/goods.ts'
import { startShop, type TestUser } from '../../testing/shop.ts'

const moneyOf = (user: TestUser, { id }: { id: string }) =>
  expectOk<UnitMoney>(user.get(`/devices/${id}/money`))
const unitOf = async (user: TestUser, imei1: string) => (await user.get(`/devices/imei/${imei1}`)).body.device

test("the debt of a bill is divided among its phones, and a payment for one phone lowers only that phone's debt", async () => {
  const { owner } = await startShop()
  const [dear, cheap] = [
    await enterPhone(owner),
    await enterPhone(owner, { cost_price: 10_000, asking_price: null }),
  ]
  const ali = await addParty(owner)
  const bill = await sell(owner, {
    party_id: ali.id,
    devices: [unitLine(dear, 66_000), unitLine(cheap, 22_000)],
    discount: 8_000,
    paid: 20_000,
  })
  const receive = (amount: number, device_id?: string) =>
    expectOk(
      owner.post('/payments', {
        party_id: ali.id,
        direction: 'in',
        amount,
        allocations: [{ document_type: 'invoice', document_id: bill.id, device_id, amount }],
      }),
    )
  await receive(5_000, cheap.id)
  await receive(4_000)

  const { summary, sale, timeline } = await moneyOf(owner, cheap)
  expect(summary).toMatchObject({
    source: 'opening_stock',
    cost: 10_000,
    sold_for: 20_000,
    margin: 10_000,
    receivable: 9_000,
    payable: null,
  })
  expect(sale).toMatchObject({
    shared_bill: true,
    doc_total: 80_000,
    line_total: 20_000,
    upfront: 5_000,
    paid: 11_000,
    payments: [{ amount: 5_000 }, { amount: 1_000 }],
  })
  expect(timeline.map((entry) => [entry.event ?? entry.kind, entry.amount, entry.receivable_after])).toEqual([
    ['barcode_assigned', undefined, undefined],
    ['purchased', 10_000, undefined],
    ['sale', 20_000, 15_000],
    ['payment_in', 5_000, 10_000],
    ['payment_in', 1_000, 9_000],
  ])
  expect((await moneyOf(owner, dear)).sale).toMatchObject({
    upfront: 15_000,
    remaining: 42_000,
    payments: [{ amount: 3_000 }],
  })
})

test('the money page of a phone that was bought again shows its latest purchase, and no voided sale', async () => {
  const { owner } = await startShop()
  const imei1 = newImei()
  await buy(owner, { devices: [await phoneLine(40_000, { imei1 })], paid: 40_000 })
  const unit = await unitOf(owner, imei1)
  await sell(owner, { devices: [unitLine(unit, 45_000)] })
  await buy(owner, { devices: [await phoneLine(30_000, { imei1 })], paid: 10_000 })
  const { id } = await sell(owner, { devices: [unitLine(unit, 36_000)] })
  await expectOk(owner.post(`/sales/${id}/void`, { reason: 'Mistake' }))

  const { summary, purchase, sale, timeline } = await moneyOf(owner, unit)
  expect([summary.payable, summary.sold_for, summary.margin, purchase?.line_total, sale]).toEqual([
    20_000,
    null,
    null,
    30_000,
    null,
  ])
  expect(timeline.flatMap(({ kind, amount }) => (kind === 'event' ? [] : [[kind, amount]]))).toEqual([
    ['purchase', 40_000],
    ['sale', 45_000],
    ['purchase', 30_000],
  ])
})

test('no page, export or edit of a unit shows a salesman its cost', async () => {
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const dealer = await addParty(owner, 'Hamza')
  const imei1 = newImei()
  await buy(owner, { party_id: dealer.id, devices: [await phoneLine(37_771, { imei1 })], paid: 11_113 })
  const bought = await unitOf(owner, imei1)
  await expectOk(owner.post('/payments', { party_id: dealer.id, direction: 'out', amount: 12_345 }))
  await expectOk(
    owner.post('/purchases/cost', { device_id: bought.id, cost: 37_779, mode: 'khata', reason: 'Typo' }),
  )
  await sell(owner, { devices: [unitLine(bought, 50_000)] })
  const apart = await enterPhone(owner, { cost_price: 37_771, condition: 'used', lock_type: 'google' })
  await expectOk(owner.post(`/devices/${apart.id}/use-for-parts`, { parts: [] }))

  // Amounts that reveal the cost: the two prices, what was paid immediately and later, what was left after each payment, and the
  // margin.
  const secretAmounts = /\b(37,?77[19]|11,?113|12,?345|26,?666|14,?321|12,?221)\b(?!-)/
  for (const { id } of [bought, apart]) {
    const roads = ['', '/history', '/money', '/sheet?fields=imei,cost,seller'].map(
      (road) => `/devices/${id}${road}`,
    )
    for (const road of [
      ...roads,
      ...['csv', 'pdf'].map((format) => `/exports/devices/${id}/history?format=${format}`),
    ]) {
      expect(JSON.stringify(await expectOk(owner.get(road))), road).toMatch(secretAmounts)
      expect(JSON.stringify(await expectOk(salesman.get(road))), road).not.toMatch(secretAmounts)
    }
    expect(
      JSON.stringify(await expectOk(salesman.patch(`/devices/${id}`, { location: 'Rack' }))),
    ).not.toMatch(secretAmounts)
  }
  expect((await moneyOf(salesman, bought)).sale).toMatchObject({ line_total: 50_000, paid: 50_000 })
  expect((await salesman.get(`/devices/${bought.id}/sheet?fields=seller`)).body).not.toContain('Hamza')
  expect((await salesman.get('/devices/sheet-options')).body.fields).not.toContain('cost')
})

test('the printed sheet of a unit has only the chosen fields, and escapes HTML in notes', async () => {
  const { owner } = await startShop()
  const phone = await enterPhone(owner, { notes: '<img src=x>', faults: ['water'] })
  const sheet = async (query: string) =>
    (await expectOk<string>(owner.get(`/devices/${phone.id}/sheet?${query}`))).split('<body')[1]

  const usual = await sheet('format=a4&lang=ur')
  for (const line of ['Bilal Mobiles', phone.imei1, '45,000', 'پانی لگا', 'class="bars"'])
    expect(usual).toContain(line)
  expect(usual).not.toMatch(/40,000|src=x/)
  const bare = await sheet('fields=notes,unknown')
  expect(bare).toContain('&lt;img src=x&gt;')
  for (const line of ['Bilal Mobiles', phone.imei1, '45,000', 'class="bars"'])
    expect(bare).not.toContain(line)
})
