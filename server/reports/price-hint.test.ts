import { expect, test } from 'vitest'
import { buy, enterPhone, expectOk, findModel, phoneLine, sell, unitLine } from '../testing/goods.ts'
import { startShop } from '../testing/shop.ts'

test('the price hint uses the sales of the most similar phones, and shows a salesman no costs', async () => {
  const shop = await startShop()
  const { owner } = shop
  const [small, large] = (await owner.get('/catalogue/storages')).body.map(({ id }: { id: string }) => id)
  const { model_id } = await findModel()
  const hint = async (more = '', asker = owner) =>
    (await asker.get(`/devices/price-hint?model_id=${model_id}${more}`)).body
  const sellOne = async (price: number, details: object, discount = 0) => {
    const unit = await enterPhone(owner, { cost_price: 31_337, asking_price: null, ...details })
    return { unit, bill: await sell(owner, { devices: [unitLine(unit, price)], discount }) }
  }

  const onShelf = await enterPhone(owner, { asking_price: 47_000 })
  await enterPhone(owner, { asking_price: 52_000 })
  expect(await hint()).toMatchObject({
    basis: 'stock',
    samples: 0,
    last: null,
    suggested: 0,
    in_stock_same: 2,
    stock_asking_low: 47_000,
    stock_asking_high: 52_000,
  })
  expect(await hint(`&exclude_device_id=${onShelf.id}`)).toMatchObject({
    in_stock_same: 1,
    stock_asking_low: 52_000,
  })

  await sellOne(44_000, { storage_id: small })
  await sellOne(46_000, { storage_id: small }, 750)
  await sellOne(60_000, { storage_id: large })
  await sellOne(35_000, { storage_id: small, condition: 'used' })
  await enterPhone(owner, { storage_id: small, condition: 'used' })
  const { bill } = await sellOne(99_000, { storage_id: small })
  await expectOk(owner.post(`/sales/${bill.id}/void`, { reason: 'typed wrong' }))
  const { bill: regretted } = await sellOne(98_000, { storage_id: small })
  const line_ids = regretted.lines.map(({ id }) => id)
  await expectOk(owner.post('/returns/sale', { invoice_id: regretted.id, line_ids, settlement: 'refund' }))

  const alike = `&storage_id=${small}&condition=box_pack`
  expect(await hint(alike)).toMatchObject({
    basis: 'exact',
    samples: 2,
    last: { price: 45_250, days_to_sell: 0 },
    low: 44_000,
    high: 45_250,
    suggested: 44_600,
    cost_median: 31_337,
    // One phone is in stock because its sale was voided, and the other because it was returned.
    in_stock_same: 2,
  })
  expect(await hint(`&storage_id=${large}&condition=used`)).toMatchObject({
    basis: 'condition',
    suggested: 35_000,
  })
  expect(await hint('&condition=patched')).toMatchObject({
    basis: 'model',
    samples: 4,
    high: 60_000,
    in_stock_same: 5,
  })

  const told = await hint(alike, await shop.hire('salesman'))
  expect(told.suggested).toBe(44_600)
  expect(JSON.stringify(told)).not.toContain('31337')
})

test('the cost in a price hint is the price paid to the seller, without freight', async () => {
  const { owner } = await startShop()
  const { lines } = await buy(owner, {
    devices: [await phoneLine(40_000)],
    discount: 500,
    extra_costs: 1_200,
  })
  await sell(owner, { devices: [{ device_id: lines[0]!.device_id!, price: 45_000 }] })
  const { model_id } = await findModel()
  expect((await owner.get(`/devices/price-hint?model_id=${model_id}`)).body.cost_median).toBe(39_500)
})
