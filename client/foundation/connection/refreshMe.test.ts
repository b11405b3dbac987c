import { expect, test, vi } from 'vitest'
import { Me } from '../../../contract/users/users.ts'
import { aRecord } from '../../testing/blank.ts'
import { mockServer, signIn } from '../../testing/server.ts'
import { queryCache } from './queryCache.ts'
import { autoRefreshMe } from './refreshMe.ts'
import { useSession } from './session.ts'

test('a promoted user gets the manager’s role the next time he opens the app', async () => {
  signIn({ role: 'salesman' })
  const { me } = useSession.getState()
  const answer = (role: Me['user']['role']) => aRecord(Me, { ...me!, user: { ...me!.user, role } })
  const answers = { 'GET /me': answer('salesman') }
  mockServer(answers)
  autoRefreshMe()
  await vi.waitFor(() => expect(useSession.getState().me).not.toBe(me))
  queryCache.setQueryData(['shop', '/api/v1/devices'], [{ id: 'a15' }])
  answers['GET /me'] = answer('manager')
  document.dispatchEvent(new Event('visibilitychange'))
  await vi.waitFor(() => expect(useSession.getState().me?.user.role).toBe('manager'))
  // The cached answers are deleted, because they contain only what his old role could see.
  expect(queryCache.getQueryData(['shop', '/api/v1/devices'])).toBeUndefined()
})
