import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import type { SavedSale } from '../../../contract/trade/sales.ts'
import { checkBooks } from '../../testing/books.ts'
import {
  aSale,
  expectOk,
  itemLine,
  readLedger,
  sell,
  startStockedShop,
  unitLine,
} from '../../testing/goods.ts'
import { startShop } from '../../testing/shop.ts'

/** Ali buys a phone and all ten cables for 48,000, and pays 40,000 now. */
async function startWithSale() {
  const shop = await startStockedShop()
  const { owner, ali, phone, cable } = shop
  const goods = { party_id: ali.id, devices: [unitLine(phone, 45_000)], misc: [itemLine(cable, 10, 300)] }
  const sale = await sell(owner, { ...goods, paid: 40_000 })
  const edit = { ...aSale({ ...goods, discount: 1_000 }), paid: 42_000, reason: 'A discount was forgotten' }
  return { shop, owner, phone, cable, ali, sale, edit, path: `/sales/${sale.id}/replace` }
}

test('editing a sale replaces its amounts in the ledger, and a second edit of the old bill is rejected', async () => {
  const { shop, owner, cable, sale, edit, path } = await startWithSale()
  const key = { 'Idempotency-Key': randomUUID() }
  const edited = await expectOk<SavedSale>(owner.post(path, edit, key))
  expect(edited).toMatchObject({
    no: 'INV-000002',
    total: 47_000,
    balance_due: 5_000,
    party_balance_after: 5_000,
  })
  expect((await owner.get(`/sales/${sale.id}`)).body).toMatchObject({
    status: 'void',
    void_reason: edit.reason,
  })

  expect((await owner.post(path, edit, key)).body.id).toBe(edited.id)
  const again = await owner.post(path, edit)
  expect([again.code, again.body.error.message_en]).toEqual([
    'already_replaced',
    expect.stringContaining(edited.no),
  ])
  expect((await owner.get(`/accessories/${cable.id}`)).body.qty).toBe(0)
  expect(await readLedger(shop.id)).toMatchObject({ sales: -48_000, discounts: 1_000, cogs: 41_500 })
  await checkBooks(shop.id)
})

test('an asking price set by a sale survives an edit, but is reset if the sale is deleted or its phone removed', async () => {
  const { owner, phone, cable } = await startStockedShop()
  const asking = async () => (await owner.get(`/devices/${phone.id}`)).body.asking_price
  const changes = async () =>
    (await owner.get('/reports/price-changes')).body.rows.map(
      ({ old_asking, new_asking }: Record<string, number>) => [old_asking, new_asking],
    )
  const revised = {
    devices: [{ ...unitLine(phone, 52_000), new_asking_price: 52_000, asking_reason: 'Dear now' }],
  }
  const dearer = { ...aSale({ devices: [unitLine(phone, 53_000)] }), reason: 'Typed wrong' }
  const other = { ...aSale({ misc: [itemLine(cable, 1, 300)] }), reason: 'Another thing' }

  const first = await sell(owner, revised)
  const edited = await expectOk<SavedSale>(owner.post(`/sales/${first.id}/replace`, dearer))
  expect([await asking(), await changes()]).toEqual([52_000, [[45_000, 52_000]]])
  await expectOk(owner.post(`/sales/${edited.id}/void`, { reason: 'Never sold' }))
  expect([await asking(), await changes()]).toEqual([45_000, []])

  const second = await sell(owner, revised)
  await expectOk(owner.post(`/sales/${second.id}/replace`, other))
  expect(await asking()).toBe(45_000)
})

test('a returned phone with a new asking price keeps that price when an edit puts the phone back on its bill', async () => {
  const { owner, phone, cable } = await startStockedShop()
  const dear = { ...unitLine(phone, 52_000), new_asking_price: 52_000 }
  const sale = await sell(owner, { devices: [dear], misc: [itemLine(cable, 1, 300)] })
  const line_ids = sale.lines.flatMap((line) => (line.device_id ? line.id : []))
  await expectOk(owner.post('/returns/sale', { invoice_id: sale.id, line_ids, settlement: 'refund' }))
  await expectOk(owner.patch(`/devices/${phone.id}`, { asking_price: 48_000 }))

  const goods = { devices: [unitLine(phone, 48_000)], misc: [itemLine(cable, 1, 300)] }
  await expectOk(owner.post(`/sales/${sale.id}/replace`, { ...aSale(goods), reason: 'He took it after all' }))
  expect((await owner.get(`/devices/${phone.id}`)).body.asking_price).toBe(48_000)
})

test('a rejected edit leaves the sale unchanged and uses no bill number', async () => {
  const { shop, owner, phone, cable, ali, sale, edit, path } = await startWithSale()
  const before = await readLedger(shop.id)
  const salesman = await shop.hire('salesman')
  expect((await salesman.post(path, edit)).status).toBe(403)
  expect((await (await startShop()).owner.post(path, edit)).status).toBe(404)
  for (const wrong of [
    { reason: ' a ' },
    { paid: 50_000 },
    { misc: [itemLine(cable, 11, 300)] },
    { party_id: null },
  ]) {
    const { status } = await owner.post(path, { ...edit, ...wrong })
    expect([400, 409, 422], JSON.stringify(wrong)).toContain(status)
  }
  expect(await readLedger(shop.id)).toEqual(before)
  expect((await owner.get(`/devices/${phone.id}`)).body.status).toBe('sold')

  await expectOk(owner.post('/payments', { party_id: ali.id, direction: 'in', amount: 1_000 }))
  expect((await owner.post(path, edit)).body.error.details.blockers).toMatchObject([
    { code: 'later_payment' },
  ])
  expect((await owner.get(`/sales/${sale.id}`)).body).toMatchObject({
    status: 'partially_paid',
    balance_due: 7_000,
  })
  expect((await sell(owner, { misc: [{ description: 'Glass', qty: 1, unit_price: 200 }] })).no).toBe(
    'INV-000002',
  )
  await checkBooks(shop.id)
})

test('an edit of a sale becomes stale after a return of its goods, but not after an unrelated payment or bill', async () => {
  const { shop, owner, phone, cable, ali, sale, edit, path } = await startWithSale()
  const seen = async () => (await expectOk<SavedSale>(owner.get(`/sales/${sale.id}`))).bill_token
  const bill_token = await seen()
  await expectOk(
    owner.post('/payments', { party_id: ali.id, direction: 'in', amount: 1_000, allocations: [] }),
  )
  await sell(owner, { party_id: ali.id, misc: [{ description: 'A case', qty: 1, unit_price: 200 }] })
  expect(await seen()).toBe(bill_token)

  const [line] = sale.lines.filter(({ device_id }) => device_id)
  const back = { invoice_id: sale.id, line_ids: [line!.id], settlement: 'refund' }
  await expectOk(owner.post('/returns/sale', { ...back, item_condition: 'ok' }))
  const before = await readLedger(shop.id)
  expect((await owner.post(path, { ...edit, bill_token })).code).toBe('preview_stale')
  expect(await readLedger(shop.id)).toEqual(before)
  expect((await owner.get(`/devices/${phone.id}`)).body.status).toBe('in_stock')

  const misc = [itemLine(cable, 10, 250)]
  await expectOk(
    owner.post(path, { ...edit, devices: [], misc, discount: 0, paid: 0, bill_token: await seen() }),
  )
  await checkBooks(shop.id)
})
