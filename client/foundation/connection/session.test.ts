import { afterEach, expect, test, vi } from 'vitest'
import { Me, ShopBrief } from '../../../contract/users/users.ts'
import { aRecord } from '../../testing/blank.ts'

const storageKey = 'veltora.auth'
const tokens = (of: string) => ({ access_token: `access ${of}`, refresh_token: `refresh ${of}` })
const me = aRecord(Me)

afterEach(() => {
  vi.doUnmock('./indexedDb.ts')
  vi.resetModules()
})

test.each([
  { since: 'new tokens came', do: 'renew', stands: 'access 2' },
  { since: 'the user has signed out', do: 'leave', stands: null },
  { since: 'nothing happened', do: 'nothing', stands: 'access 1' },
] as const)('a power cut brings the state back in which $since', async ({ do: change, stands }) => {
  let disk: unknown[] = []
  vi.doMock('./indexedDb.ts', async (original) => ({
    ...(await original<object>()),
    writeToIndexedDb: (_: string, [[, value]]: [[string, unknown]]) => {
      disk = [structuredClone(value)]
    },
    readFromIndexedDb: async () => disk,
  }))
  const start = async () => {
    vi.resetModules()
    const { sessionRestored, useSession } = await import('./session.ts')
    await sessionRestored
    return useSession.getState()
  }
  const session = await start()
  session.setSession(tokens('1'), me)
  const oldRecord = localStorage.getItem(storageKey)!
  if (change === 'renew') session.setTokens(tokens('2'))
  if (change === 'leave') session.logout()
  localStorage.setItem(storageKey, oldRecord)
  expect((await start()).accessToken).toBe(stands)
  expect(JSON.parse(localStorage.getItem(storageKey)!).accessToken).toBe(stands)
})

test('who signs out and in again in one tab finds the other one in the branch where it was', async () => {
  const { syncWithOtherTabs, useSession } = await import('./session.ts')
  const userOfTwoShops = aRecord(Me, {
    shops: ['hall-road', 'township'].map((id) => aRecord(ShopBrief, { id })),
  })
  useSession.getState().setSession(tokens('1'), userOfTwoShops)
  useSession.getState().setActiveShop('township')
  const storedSession = JSON.parse(localStorage.getItem(storageKey)!)
  const changeInOtherTab = (changes: object) => {
    localStorage.setItem(storageKey, JSON.stringify({ ...storedSession, ...changes }))
    syncWithOtherTabs()
  }
  changeInOtherTab({ accessToken: null, refreshToken: null, me: null, activeShopId: null })
  changeInOtherTab({ activeShopId: 'hall-road' })
  expect(useSession.getState().activeShopId).toBe('township')
})
