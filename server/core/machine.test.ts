import fs, { type StatsFs } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { afterEach, expect, test, vi } from 'vitest'
import { buildApp } from '../app.ts'
import { sendRequest, startShop, type TestShop, testApp } from '../testing/shop.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  syncBuiltinESMExports()
})

const oneDay = 86_400_000

/** Opens a shop on a new server. `before`: opens the same shop again, as after a restart. */
async function openTill(before?: { shop: TestShop }) {
  const { database, environment } = await testApp()
  const shop = before?.shop ?? (await startShop())
  const app = await buildApp(database, { ...environment, TRUST_CLOCK: false })
  const from = { app, shop: shop.id, token: shop.owner.token }
  return {
    app,
    shop,
    save: () => sendRequest('/parties', { name: 'Ali', kinds: ['customer'] }, from),
    read: () => sendRequest('/parties', undefined, { ...from, method: 'GET' }),
    photograph: () => sendRequest('/files', {}, from),
    trustClock: () => sendRequest('/shops/current/clock', {}, from),
  }
}

test('while the PC’s clock is behind the last entry, writes are refused, even after a restart', async () => {
  const errorSpy = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { app, save, read } = await openTill()
  expect((await save()).status).toBe(200)

  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 2 * oneDay })
  const restarted = await openTill()
  for (const till of [{ save, read }, restarted]) {
    const { code, status, body } = await till.save()
    expect([code, status]).toEqual(['clock_behind', 503])
    expect(body.error.message_ur, 'the date in the Urdu message is reversed').toMatch(
      /گھڑی \u2068[-\d]+ [:\d]+\u2069 بتا/,
    )
    expect((await till.save()).code).toBe('clock_behind')
    expect((await till.read()).status).toBe(200)
  }
  // Each of the two servers logs the wrong clock once, not with every refused write.
  expect(errorSpy.mock.calls.filter(([line]) => String(line).includes('clock says'))).toHaveLength(2)

  // The network has corrected the clock. A difference of a few minutes is accepted.
  vi.setSystemTime(Date.now() + 2 * oneDay - 10 * 60_000)
  expect((await save()).status).toBe(200)
  await Promise.all([app.close(), restarted.app.close()])
})

test('writes are accepted if the PC’s clock was ahead only while the server started', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 5 * 3_600_000 })
  const { app, save } = await openTill()
  vi.useRealTimers()
  expect((await save()).status).toBe(200)
  await app.close()
})

test('if the disk is almost full, writes and uploads are refused, but reading still works', async () => {
  const errorSpy = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { app, save, read, photograph } = await openTill()
  const diskSpy = vi.spyOn(fs, 'statfsSync').mockReturnValue({ bavail: 1000, bsize: 4096 } as StatsFs)
  syncBuiltinESMExports()
  expect((await save()).code).toBe('disk_full')
  expect((await photograph()).code).toBe('disk_full')
  expect((await read()).status).toBe(200)
  expect(errorSpy).toHaveBeenCalledTimes(1)

  diskSpy.mockRestore()
  syncBuiltinESMExports()
  expect((await save()).status).toBe(200)
  await app.close()
})

// Keep this test last: its entries are dated in the future, so the server would refuse the writes of later tests.
test('after an entry dated in the future, writes are refused until the owner confirms the clock', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 5 * oneDay })
  const till = await openTill()
  expect((await till.save()).status).toBe(200)
  vi.setSystemTime(Date.now() - 4 * oneDay)
  expect((await till.save()).code).toBe('clock_behind')
  expect((await till.trustClock()).code).toBeUndefined()
  const restarted = await openTill(till)
  for (const { save, photograph } of [till, restarted]) {
    expect((await save()).status).toBe(200)
    expect((await photograph()).code).not.toBe('clock_behind')
  }

  vi.setSystemTime(Date.now() - oneDay)
  expect((await restarted.save()).code, 'a write is accepted after the clock was set back again').toBe(
    'clock_behind',
  )
  await Promise.all([till.app.close(), restarted.app.close()])
})
