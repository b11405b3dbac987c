import { expect, test } from 'vitest'
import { startShop } from '../testing/shop.ts'

test('a code that the shop does not know is an answer, so that it can be added', async () => {
  const { hire } = await startShop()
  const salesman = await hire('salesman')
  const { status, body } = await salesman.get('/barcodes/lookup?code=VQ000123')
  expect({ status, ...body }).toMatchObject({ status: 200, kind: 'none', code: 'VQ000123', sellable: false })
})
