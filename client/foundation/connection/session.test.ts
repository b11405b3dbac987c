import { expect, onTestFinished, test, vi } from 'vitest'
import { Me, ShopBrief } from '../../../contract/users/users.ts'
import { aRecord } from '../../testing/blank.ts'
import { signIn } from '../../testing/server.ts'
import { syncWithOtherTabs, tradeLines, useSession } from './session.ts'

const storageKey = 'veltora.auth'
const tokens = (of: string) => ({ access_token: `access ${of}`, refresh_token: `refresh ${of}` })
const userOfTwoShops = aRecord(Me, {
  shops: ['hall-road', 'township'].map((id) => aRecord(ShopBrief, { id })),
})

test('a tab stays in its branch if the user signs out and in again in another tab', () => {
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

test('a power cut doesn’t lose the branch chosen last, and a reload keeps the branch of each tab', async () => {
  const disk = new Map<string, unknown>()
  vi.doMock('./indexedDb.ts', async (original) => ({
    ...(await original<object>()),
    writeToIndexedDb: (listKey: string, [[, value]]: [[string, unknown]]) => disk.set(listKey, value),
    readFromIndexedDb: async (listKey: string) => (disk.has(listKey) ? [disk.get(listKey)] : []),
  }))
  onTestFinished(() => vi.doUnmock('./indexedDb.ts'))
  const start = async () => {
    vi.resetModules()
    const { restoreChosenShop, useSession: session } = await import('./session.ts')
    await restoreChosenShop()
    return session.getState
  }
  const session = await start()
  session().setSession(tokens('1'), userOfTwoShops)
  session().setActiveShop('hall-road')
  const [lastFlush, tabShop] = [localStorage.getItem(storageKey)!, sessionStorage.getItem('veltora.shop')!]
  await new Promise((resolve) => setTimeout(resolve, 2))
  session().setActiveShop('township')

  sessionStorage.setItem('veltora.shop', tabShop)
  expect((await start())().activeShopId).toBe('hall-road')
  localStorage.setItem(storageKey, lastFlush)
  expect((await start())().activeShopId).toBe('township')
})

test.each([
  { who: 'an owner without a list', modules: null, sees: ['mobiles', 'laptops', 'accessories', 'devices'] },
  { who: 'the owner of a phone shop', modules: [], sees: ['mobiles', 'devices'] },
  { who: 'the owner of an accessory shop', modules: ['no_mobiles', 'accessories'], sees: ['accessories'] },
  {
    who: 'the provider’s staff in an accessory shop',
    modules: ['no_mobiles', 'accessories'],
    isProvider: true,
    sees: ['laptops', 'accessories', 'devices'],
  },
])('$who sees the pages for $sees', ({ modules, isProvider = false, sees }) => {
  signIn({ is_superuser: isProvider })
  useSession.setState(({ me }) => ({ me: { ...me!, plan: { modules } } }))
  const shownLines = Object.entries(tradeLines()).filter(([, isShown]) => isShown)
  expect(shownLines.map(([line]) => line)).toEqual(sees)
})
