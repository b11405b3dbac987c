import { expect, test } from 'vitest'
import { Device } from '../../../../contract/stock/devices.ts'
import { type OutboxItem, useOutbox } from '../../../foundation/connection/outbox.ts'
import { activeShopKey } from '../../../foundation/connection/queries.ts'
import { queryCache } from '../../../foundation/connection/queryCache.ts'
import { aRecord } from '../../../testing/blank.ts'
import { findCachedUnit, listUnitIdsSoldOffline, unitsInStockPath } from './cachedStock.ts'

test.each([
  { sale: 'that waits to be sent', error: null, isGone: true },
  { sale: 'that the server has refused', error: 'Sold already', isGone: false },
])('the phone of an offline sale $sale counts as sold: $isGone', ({ error, isGone }) => {
  const waiting = { kind: 'sale', body: { devices: [{ device_id: 'a15' }] }, error } as OutboxItem
  expect(listUnitIdsSoldOffline([waiting]).has('a15')).toBe(isGone)

  const imei1 = '356938035643809'
  const units = [aRecord(Device, { id: 'a15', status: 'in_stock', imei1 })]
  queryCache.setQueryData([activeShopKey(), unitsInStockPath], units)
  useOutbox.setState({ queue: [waiting] })
  expect(findCachedUnit(imei1)?.status).toBe(isGone ? 'sold' : 'in_stock')
})

test('offline, too, a scan finds the phone with exactly this barcode, and not one whose barcode differs by a leading 0', () => {
  const barcodes = ['0190199534865', '190199534865']
  queryCache.setQueryData(
    [activeShopKey(), unitsInStockPath],
    barcodes.map((barcode) => aRecord(Device, { id: barcode, barcode })),
  )
  expect(barcodes.map((barcode) => findCachedUnit(barcode)?.id)).toEqual(barcodes)
})
