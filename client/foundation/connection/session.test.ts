import { expect, test } from 'vitest'
import { Me, ShopBrief } from '../../../contract/users/users.ts'
import { aRecord } from '../../testing/blank.ts'
import { syncWithOtherTabs, useSession } from './session.ts'

const storageKey = 'veltora.auth'
const tokens = (of: string) => ({ access_token: `access ${of}`, refresh_token: `refresh ${of}` })

test('who signs out and in again in one tab finds the other one in the branch where it was', () => {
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
