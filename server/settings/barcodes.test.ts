import { expect, test } from 'vitest'
import { enterItem, enterPhone, expectOk } from '../testing/goods.ts'
import { startShop } from '../testing/shop.ts'

const choices = { type: 'code128', prefix: 'HR', value_mode: 'sequence', start_number: 1 }

test.each([
  { rule: 'a prefix with the start number', change: { start_number: 500 }, next: 'HR000500' },
  { rule: 'the next number if the start is used', change: {}, next: 'HR000002' },
  { rule: 'only digits for EAN-13', change: { type: 'ean13', prefix: 'A89' }, next: '8900000000029' },
  { rule: 'not a barcode that was typed by hand', change: { start_number: 77 }, next: 'HR000078' },
])('the barcode settings show the barcode that the next phone will get: $rule', async ({ change, next }) => {
  const { owner } = await startShop()
  await enterItem(owner)
  await enterPhone(owner, { barcode: 'HR000077' })
  await expectOk(owner.patch('/barcodes/settings', { ...choices, ...change }))
  expect((await owner.get('/barcodes/settings')).body.next_value).toBe(next)
  expect((await enterPhone(owner)).barcode).toBe(next)
  expect((await owner.get('/barcodes/lookup?code=VQ000001')).body.kind).toBe('item')
})

test('if barcodes are set to IMEI, a phone gets its own IMEI and an item the next number', async () => {
  const { owner } = await startShop()
  await expectOk(owner.patch('/barcodes/settings', { ...choices, value_mode: 'imei' }))
  const phone = await enterPhone(owner)
  expect([phone.barcode, (await enterItem(owner)).barcode]).toEqual([phone.imei1, 'HR000001'])
})

test('a test label shows a barcode without using up a number', async () => {
  const { owner } = await startShop()
  const { barcode } = await enterPhone(owner)
  expect((await owner.get('/barcodes/test-label?type=qr')).body).toContain(barcode)
  expect((await owner.get('/barcodes/test-label?type=ean13')).body).toContain('2000000000022')
  expect((await owner.get('/barcodes/settings')).body).toMatchObject({ type: 'code128', seq: 1 })
})

const pattern = { digits: [...'PQWERTYUIO'], lakh: 'L', thousand: 'T', hundred: '', style: 'short' }

test('the preview of price codes matches the printed sticker, and reports ambiguous letters', async () => {
  const { owner } = await startShop()
  const preview = (change = {}) =>
    owner.post('/labels/price-code/preview', { pattern: { ...pattern, ...change }, amounts: [45_000, 950] })
  expect((await preview()).body).toEqual({
    codes: [
      { amount: 45_000, code: 'RTT' },
      { amount: 950, code: 'OTP' },
    ],
    overlap: ['T'],
  })
  expect((await preview({ digits: [...'PPWERTYUIO'] })).status).toBe(422)
  expect((await preview({ lakh: 'T' })).status).toBe(422)

  await expectOk(owner.patch('/shops/current', { price_code: pattern }))
  const { id } = await enterPhone(owner)
  expect((await owner.get(`/labels/devices?ids=${id}&fields=pcode`)).body).toContain('>RTT<')
})

test.each([
  { query: 'kind=sticker&size=38x25', page: 'size: 38mm 25mm' },
  { query: 'kind=receipt', page: 'width: 80mm' },
  { query: 'kind=a4&lang=ur', page: 'size: A4' },
])('the printer test page for $query has the matching paper size', async ({ query, page }) => {
  const { owner } = await startShop()
  expect((await owner.get(`/labels/printer-test?${query}`)).body).toContain(page)
})
