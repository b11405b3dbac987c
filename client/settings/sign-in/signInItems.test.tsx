/*
 * Tests the sign-in settings through the rendered screens, from the PIN and password sheets to the
 * fingerprint card and the credential history. A stubbed native plugin plays the phone, and a mock
 * server answers from an object that each test may change. The server's fingerprint keys live in a
 * shared variable, so enrolling, removing and changing the password affect what the next fetch
 * returns. All of this is rebuilt before each test.
 */
import { screen, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CredentialEvent, FingerprintKey } from '../../../contract/users/users.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { fingerprintOn } from '../../foundation/signin/fingerprint.ts'
import { readLastLogin } from '../../foundation/signin/lastLogin.ts'
import { aRecord } from '../../testing/blank.ts'
import { openScreen, tap, typeText } from '../../testing/screen.tsx'
import { type MockAnswers, type MockRequest, mockServer, refusal } from '../../testing/server.ts'
import { MorePage } from '../more/MorePage.tsx'
import { CredentialHistoryPage } from './CredentialHistoryPage.tsx'
import { shortDeviceName } from './CredentialList.tsx'
import { FingerprintCard } from './FingerprintCard.tsx'

/**
 * Controls the simulated phone: whether it has a sensor, and whether the user confirms the prompt.
 * The stub reads it at each call, so a test can change it at any time before the call.
 */
const phone = { hasSensor: true, accepts: true }
let keys: FingerprintKey[]
let answers: MockAnswers
let requests: MockRequest[]

beforeEach(() => {
  // Resets the shared object in place, because a test may have changed it.
  Object.assign(phone, { hasSensor: true, accepts: true })
  const NativeBiometric = {
    isAvailable: async () => ({ isAvailable: phone.hasSensor }),
    verifyIdentity: async () => phone.accepts || Promise.reject(new Error('User cancelled')),
    setCredentials: async () => {},
    deleteCredentials: async () => {},
  }
  // Makes the app believe that it runs as a native app, so that it uses the plugin above.
  vi.stubGlobal('Capacitor', { isNativePlatform: () => true, Plugins: { NativeBiometric } })
  keys = []
  // The functions read the variable at the time of the request, so a refetch sees the keys as they
  // are then. Changing the password also removes a key, which plays the server's part in ending
  // fingerprint login.
  answers = {
    'GET /auth/fingerprint': () => ({ allowed: true, keys }),
    'POST /auth/fingerprint/device': ({ body }) => {
      // The id must equal the key_id in the answer below. Otherwise the card wouldn't find this
      // phone's key in the list and would report it as removed.
      keys = [aRecord(FingerprintKey, { id: 'key', name: body.name })]
      return { key_id: 'key', secret: 's' }
    },
    'DELETE /auth/fingerprint/keys/:id': () => void keys.pop(),
    'PUT /me/password': () => void keys.pop(),
  }
  // The tests replace entries of the same object after this call, and the mock uses the new ones.
  requests = mockServer(answers)
})
afterEach(() => vi.unstubAllGlobals())

const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name })
const press = (name: string) => tap(button(name))
const field = (name: string) => screen.getByLabelText<HTMLInputElement>(name)
/**
 * Takes the last PUT, since a test may send several, such as a refused attempt before the accepted
 * one.
 */
const readLastPut = () => requests.findLast(({ method }) => method === 'PUT')?.body

test('a PIN has four to six digits, and a wrong password neither signs the user out nor clears his input', async () => {
  // Only this password is accepted, so one test can go through both the refusal and the success.
  answers['PUT /me/pin'] = ({ body }) =>
    body.password === 'right' ? undefined : refusal(401, 'bad_credentials')
  await openScreen(<MorePage />)
  await press('Set quick PIN')
  typeText(field('Your password'), 'wrong')
  typeText(field('Enter your PIN'), '12a4۵')
  // The letter and the non-Latin digit are dropped, which leaves three digits, one too few to
  // save.
  expect([field('Enter your PIN').value, button('Save').disabled]).toEqual(['124', true])
  typeText(field('Enter your PIN'), '1234567')
  await press('Save')
  // Closes and reopens the sheet on purpose, to show that the error and the input survive it.
  await press('Close')
  await press('Set quick PIN')
  expect(screen.getByRole('alert').textContent).toBe('English bad_credentials')
  // The 401 left the session's token in place, and a refused PIN stored no last login.
  expect([useSession.getState().accessToken, readLastLogin()]).toEqual(['access 1', null])

  // Only the password is typed again. The PIN in the request below is still the one from the first
  // attempt, cut from seven digits to six.
  typeText(field('Your password'), 'right')
  await press('Save')
  expect(readLastPut()).toEqual({ password: 'right', pin: '123456' })
  expect(readLastLogin()).toMatchObject({ name: 'Bilal', hasPin: true })
  // After a success, unlike after the refusal, the reopened sheet must be empty.
  await press('Set quick PIN')
  expect([field('Your password').value, field('Enter your PIN').value]).toEqual(['', ''])
})

test('a new password must be repeated, and ends fingerprint login until the user turns it on again', async () => {
  await openScreen(<MorePage />)
  await press('Turn on for this phone')
  await press('Change password')
  typeText(field('Current password'), 'old')
  typeText(field('New password'), 'short')
  typeText(field('New password again'), 'short')
  // Both fields hold the same five characters, so only the length can be what blocks saving.
  expect([screen.queryByText('At least 6 letters or digits') !== null, button('Save').disabled]).toEqual([
    true,
    true,
  ])
  // Now the length is enough, but the repetition still says "short", so only the mismatch blocks
  // saving.
  typeText(field('New password'), 'longer')
  expect([screen.queryByText(/not the same/) !== null, button('Save').disabled]).toEqual([true, true])
  typeText(field('New password again'), 'longer')
  await press('Save')
  expect(readLastPut()).toEqual({ current_password: 'old', new_password: 'longer' })
  await press('Done')

  // The mock dropped the key when the password was saved. The refetched list therefore lacks the
  // key that this phone still holds, and the card shows its notice.
  await screen.findByText(/fingerprint login on this phone has ended/)
  await press('Turn on for this phone')
  await screen.findByText(/^On for this phone/)
  await press('Change password')
  expect(field('Current password').value).toBe('')
})

// The switch and the remove button of this phone's own key take different paths in the card, but
// must end in the same state on both sides.
test.each(['Turn off on this phone', 'Remove: Android phone'])(
  '"%s" ends fingerprint login on the phone and on the server',
  async (name) => {
    await openScreen(<FingerprintCard />)
    await press('Turn on for this phone')
    await press(name)
    // Waits for the switch to offer turning on again, since the removal and the refresh run
    // asynchronously.
    await screen.findByRole('button', { name: 'Turn on for this phone' })
    expect([fingerprintOn(), keys, screen.queryByRole('alert')]).toEqual([false, [], null])
  },
)

test('a cancelled fingerprint prompt shows at which step the setup failed', async () => {
  phone.accepts = false
  await openScreen(<FingerprintCard />)
  await press('Turn on for this phone')
  expect((await screen.findByRole('alert')).textContent).toBe('Fingerprint was not confirmed. Try again.')
  // The text before the colon names the step that failed, and the rest is the message of the
  // plugin's error.
  expect(screen.getByText('prompt: User cancelled')).toBeTruthy()
})

test.each([
  { allowed: false, hasSensor: true, says: /is off for you/ },
  { allowed: true, hasSensor: false, says: /has no fingerprint or screen lock/ },
  { allowed: true, hasSensor: false, isSecure: false, says: /begins with https/ },
])(
  'if fingerprint login is unavailable ($says), existing keys can still be removed',
  async ({ allowed, hasSensor, isSecure = true, says }) => {
    // Must be set before the card is rendered, because the card asks for the sensor only once,
    // after mounting.
    phone.hasSensor = hasSensor
    vi.stubGlobal('isSecureContext', isSecure)
    answers['GET /auth/fingerprint'] = { allowed, keys: [aRecord(FingerprintKey, { name: 'Old phone' })] }
    await openScreen(<FingerprintCard />)
    await screen.findByText(says)
    // The switch is gone, yet the key from the list keeps an enabled remove button.
    expect([screen.queryByText('Turn on for this phone'), button('Remove: Old phone').disabled]).toEqual([
      null,
      false,
    ])
  },
)

// The first two agents contain several marks, so they check the order of the tables: Edge before
// Chrome and Safari, iPad before Mac OS. The third matches no system and the last matches nothing,
// which gives an empty name.
test.each([
  ['Mozilla/5.0 (Windows NT 10.0) Chrome/120.0 Safari/537.36 Edg/120.0', 'Windows · Edge'],
  ['Mozilla/5.0 (iPad; CPU OS 17_0 like Mac OS X) Safari/604.1', 'iPhone · Safari'],
  ['Mozilla/5.0 (X11; Linux) Firefox/120.0', 'Firefox'],
  ['curl/8.0', ''],
])('the fingerprint key of the user agent %s is named "%s"', (agent, name) =>
  expect(shortDeviceName(agent)).toBe(name),
)

test('the credential history can be reloaded after an error, and shows who reset a password', async () => {
  answers['GET /credentials/history'] = refusal(500, 'fault')
  await openScreen(<CredentialHistoryPage />)
  const reset = aRecord(CredentialEvent, {
    user_name: 'Asif',
    role: 'salesman',
    action: 'reset',
    by_kind: 'owner',
  })
  // The first row gets its own id, as the ids serve as React keys, and a name for the owner. The
  // second has no such name, so its line must end without parentheses.
  answers['GET /credentials/history'] = [{ ...reset, id: 'named', by_name: 'Bilal' }, reset]
  await press('Try again')
  // The second paragraph of a row holds the kind, the action and who did it.
  const lines = () => screen.getAllByRole('listitem').map((row) => row.querySelectorAll('p')[1]!.textContent)
  await waitFor(() =>
    expect(lines()).toEqual(['Password — reset · by the owner (Bilal)', 'Password — reset · by the owner']),
  )
})
