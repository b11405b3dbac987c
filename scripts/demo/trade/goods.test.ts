/*
 * Feeds listPhones a stub whose get returns a fixed list, so the sorting is tested without a
 * server.
 */
import { expect, test } from 'vitest'
import type { Colleague } from '../staff.ts'
import { listPhones } from './goods.ts'

test('the demo shop sorts phones by arrival and IMEI, whatever order the server returns', async () => {
  const phones = ['3', '1', '2'].map((imei1) => ({ imei1, first_seen_at: '2026-12-25T07:12:00.000Z' }))
  const older = { imei1: '9', first_seen_at: '2026-12-22T07:12:00.000Z' }
  const order = async (listed: object[]) =>
    (await listPhones({ get: async () => listed } as unknown as Colleague)).map(({ imei1 }) => imei1)
  // The older phone comes first although its IMEI, 9, is the highest; IMEI only decides between
  // equal timestamps.
  expect(await order([...phones, older])).toEqual(['9', '1', '2', '3'])
  expect(await order([older, ...phones.toReversed()])).toEqual(['9', '1', '2', '3'])
})
