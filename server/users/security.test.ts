/*
 * Checks through requests to the test app how sign-ins are allowed, refused, listed and ended.
 * Tests begin with `startWithHamza`, which returns the owner's client and helpers that act as the
 * salesman. The table `signInMethods` runs the same rules against each way of signing in.
 * Preparation comes before a test tightens the rules, because it may itself need a sign-in.
 */
import { randomUUID } from 'node:crypto'
import { describe, expect, test } from 'vitest'
import { addDays, shopDay } from '../../contract/days.ts'
import type { LoginSession } from '../../contract/users/security.ts'
import { sql } from '../core/database/database.ts'
import { expectOk } from '../testing/goods.ts'
import { createPasskey } from '../testing/passkey.ts'
import { newPhoneNumber, sendRequest, signInProvider, startShop, testApp } from '../testing/shop.ts'
import { travelTo } from '../testing/worked-example.ts'
import { hashToken } from './secrets.ts'

const password = 'hall road 12'
/**
 * The till is the device of Hamza's first sign-in. The stranger is a second device, on which he
 * has not signed in during the setup.
 */
const till = 'the till at the counter'
const stranger = 'a phone that nobody knows'

/** Creates a shop with the salesman Hamza, who is signed in at the till. */
async function startWithHamza() {
  const shop = await startShop()
  const phone = newPhoneNumber()
  await expectOk(shop.owner.patch('/shops/current', { fingerprint_staff: true }))
  const { id } = await expectOk<{ id: string }>(
    shop.owner.post('/staff', { name: 'Hamza', phone, password, pin: '2468', role: 'salesman' }),
  )
  // Each successful call opens one more sign-in; the tokens below belong to the first, at the
  // till.
  const logIn = (device = till) => sendRequest('/auth/login', { phone, password }, { device })
  const { tokens } = (await logIn()).body
  const as = { token: tokens.access_token, shop: shop.id }
  return {
    ...shop,
    hamza: { id, phone, as, logIn },
    // Tells by the status of an ordinary request whether a token still works: 200 while its
    // sign-in is open, 401 once it has ended.
    work: async (token = tokens.access_token) =>
      (await sendRequest('/parties', undefined, { ...as, token, method: 'GET' })).status,
    // Sends the tokens of the first sign-in each time, not those of an earlier refresh. A second
    // call can still succeed, because an exchanged refresh token is kept for up to a day.
    refresh: () => sendRequest('/auth/refresh', tokens, { device: till }),
    // Takes the first device in the list, which is the one with the newest request. Tests that use
    // this have just one device in the business.
    decide: async (action: string) => {
      const [device] = (await shop.owner.get('/security')).body.devices
      await expectOk(shop.owner.post(`/security/devices/${device.id}/${action}`, {}))
    },
  }
}
type Shop = Awaited<ReturnType<typeof startWithHamza>>

/** Each method prepares a way to sign in, and returns a function that signs in from a device. */
const signInMethods: Record<
  string,
  (hamza: Shop['hamza']) => Promise<(device: string) => ReturnType<typeof sendRequest>>
> = {
  password: async ({ logIn }) => logIn,
  async pin({ phone, logIn }) {
    // A PIN works only on a device where its user has signed in by password before.
    await logIn(stranger)
    // Works at the till as well, where the setup has signed in by password.
    return (device) => sendRequest('/auth/pin-login', { phone, pin: '2468' }, { device })
  },
  async fingerprint({ as }) {
    // Registering a key needs Hamza's access token, so his sign-in at the till must still be open
    // at this point.
    const key = await expectOk<object>(sendRequest('/auth/fingerprint/device', { name: 'Till' }, as))
    return (device) => sendRequest('/auth/fingerprint/device-login', key, { device })
  },
  async passkey({ as }) {
    const passkey = createPasskey()
    const { options, token } = (await sendRequest('/auth/passkey/register-options', undefined, as)).body
    await expectOk(
      sendRequest(
        '/auth/passkey/register',
        { credential: passkey.register(options.challenge), token, name: 'Till' },
        as,
      ),
    )
    return async (device) => {
      // The passkey has to sign the challenge of this very attempt, so the options are requested
      // for each sign-in and not once in the preparation.
      const { options, token } = (await sendRequest('/auth/passkey/login-options')).body
      return sendRequest(
        '/auth/passkey/login',
        { credential: passkey.logIn(options.challenge), token },
        { device },
      )
    }
  },
  // There is nothing to prepare. A proof is deleted when it is used, so each sign-in gets a new
  // one.
  reset:
    async ({ phone }) =>
    async (device) =>
      resetWith(phone, await confirmPhone(phone), device),
}

/**
 * Sets the same password as before, so that signing in by password keeps working after a reset.
 */
const resetWith = (phone: string, otp_token: string, device: string) =>
  sendRequest('/auth/reset-password', { phone, otp_token, password }, { device })

/**
 * Simulates a user who has entered the code that was sent to this number. Returns the proof, with which he can set a new
 * password.
 */
async function confirmPhone(phone: string) {
  const proof = randomUUID()
  // A plain insert fails if this number still has a row for a reset, so an earlier proof must be
  // used up first. With no attempts left, the row can't be verified by a code, and `infinity`
  // keeps it valid however far a test moves the clock.
  await (await testApp()).database.transaction((tx) =>
    tx.run(sql`
      insert into one_time_code (phone, purpose, code_hash, attempts_left, expires_at, proof_hash)
      values (${phone}, 'reset', '', 0, 'infinity', ${hashToken(proof)})`),
  )
  return proof
}

const tenToTwo = { hours_on: true, hours_from: '10:00', hours_to: '02:00' }

// The keys of the table are more than titles: `method` is also compared with the method that the
// login activity reports, so they must match the recorded names.
describe.each(Object.entries(signInMethods))('signing in by %s', (method, getReady) => {
  test('needs the owner’s approval on a new device, and again after he has revoked it', async () => {
    const { owner, hamza, decide } = await startWithHamza()
    // This must precede the approval rule: preparing the PIN signs in by password on the
    // stranger's device, which the rule would hold back.
    const enter = await getReady(hamza)
    await expectOk(owner.put('/security/rules', { device_approval: true }))
    expect((await enter(stranger)).code).toBe('device_waiting')
    await decide('reject')
    expect((await enter(stranger)).code).toBe('device_refused')
    // A rejected device stays in the list, so the owner can still approve it without a new
    // request.
    await decide('approve')
    expect((await enter(stranger)).status).toBe(200)
    expect((await owner.get('/login-activity')).body).toContainEqual(
      expect.objectContaining({ method, user_id: hamza.id }),
    )
    await decide('revoke')
    // Revoking has deleted Hamza's fingerprint keys and passkeys, so the method is prepared again.
    // For those two, his access token from the till still works, because just the sign-ins on the
    // revoked device were ended.
    const enterAgain = await getReady(hamza)
    expect((await enterAgain(stranger)).code).toBe('device_waiting')
    // Revoking removed the old entry and the new attempt made another, so there is one device,
    // undecided.
    expect((await owner.get('/security')).body).toMatchObject({
      pending: 1,
      devices: [{ user_name: 'Hamza', decided_at: null }],
    })
  })

  test('is refused outside the sign-in hours, even if they cross midnight, and to a disabled user', async () => {
    const { owner, hamza } = await startWithHamza()
    const enter = await getReady(hamza)
    await expectOk(owner.put('/security/rules', tenToTwo))
    const today = shopDay(new Date())
    // An entry without a code expects success, since `code` is then undefined. The start of the
    // hours is 10:00 and the end is 02:00 on the next day, so 01:58 and 23:30 are inside, while
    // 02:00 itself is already outside.
    for (const [clock, code] of [
      ['01:58'],
      ['02:00', 'outside_hours'],
      ['09:58', 'outside_hours'],
      ['23:30'],
    ]) {
      await travelTo(today, clock)
      expect((await enter(till)).code, clock).toBe(code)
    }
    // The clock still stands at 23:30, within the hours, so the next refusal comes from disabling
    // alone.
    await expectOk(owner.patch(`/staff/${hamza.id}`, { is_active: false }))
    // Disabling deletes fingerprint keys and passkeys, so the server no longer recognises them.
    // The other methods still find the user by his phone number and can say that his account is
    // off.
    expect((await enter(till)).code).toBe(
      /finger|passkey/.test(method) ? 'fingerprint_unknown' : 'account_off',
    )
  })
})

test.each([
  { rule: 'within the sign-in hours', rules: tenToTwo, clock: '01:30', code: undefined },
  { rule: 'outside the sign-in hours', rules: tenToTwo, clock: '02:10', code: 'outside_hours' },
  {
    rule: 'while new devices need an approval',
    rules: { device_approval: true },
    clock: '12:00',
    code: undefined,
  },
])('refreshing the tokens $rule returns the error code $code', async ({ rules, clock, code }) => {
  const { owner, refresh, work } = await startWithHamza()
  await expectOk(owner.put('/security/rules', rules))
  await travelTo(shopDay(new Date()), clock)
  expect((await refresh()).code).toBe(code)
  // A refused refresh ends the whole sign-in, so the access token stops working too.
  expect(await work()).toBe(code ? 401 : 200)
})

/**
 * The list is sorted by last use, so this finds the user's most recently used sign-in.
 */
const signInOf = async ({ owner }: Shop, user: string): Promise<LoginSession> =>
  (await owner.get('/login-activity?days=1')).body.find((one: LoginSession) => one.user_id === user)

test.each<[string, (shop: Shop) => Promise<unknown>]>([
  [
    'disables the salesman',
    ({ owner, hamza }) => expectOk(owner.patch(`/staff/${hamza.id}`, { is_active: false })),
  ],
  [
    'disables and re-enables the salesman',
    async ({ owner, hamza }) => {
      // Enabling him again must not revive the sign-ins and keys that disabling ended.
      for (const is_active of [false, true]) await expectOk(owner.patch(`/staff/${hamza.id}`, { is_active }))
    },
  ],
  [
    'changes the salesman’s password',
    ({ owner, hamza }) => expectOk(owner.patch(`/staff/${hamza.id}`, { password: 'a new one' })),
  ],
  [
    'ends the salesman’s sign-in',
    async (shop) =>
      expectOk(shop.owner.post(`/login-activity/${(await signInOf(shop, shop.hamza.id)).id}/end`, {})),
  ],
  [
    'signs out all staff',
    async ({ owner }) => expect((await owner.post('/security/logout-staff', {})).body).toEqual({ ended: 1 }),
  ],
  [
    'revokes the salesman’s device',
    async ({ owner, hamza, decide, refresh }) => {
      await expectOk(owner.put('/security/rules', { device_approval: true }))
      // With the rule on, this attempt puts the till on the owner's list, where `decide` finds it.
      await hamza.logIn()
      await decide('approve')
      // Shows that an approved device can refresh, so that the 401 expected later comes from
      // revoking.
      await expectOk(refresh())
      await decide('revoke')
    },
  ],
])('if the owner %s, the salesman is signed out and can no longer sign in by fingerprint', async (_, act) => {
  const shop = await startWithHamza()
  const touch = await signInMethods.fingerprint!(shop.hamza)
  // Without this check, a token that had never worked would pass the test.
  expect(await shop.work()).toBe(200)
  await act(shop)
  expect([await shop.work(), (await shop.refresh()).status]).toEqual([401, 401])
  expect((await touch(till)).code).toBe('fingerprint_unknown')
  expect(await signInOf(shop, shop.hamza.id)).toMatchObject({ online: false, ended_at: expect.any(String) })
  // The owner's own sign-in must survive each of these actions.
  expect(await signInOf(shop, shop.owner.id)).toMatchObject({
    online: true,
    this_device: true,
    ended_at: null,
  })
})

test('signing out all staff works across branches, and yesterday’s sign-ins are not listed under today', async () => {
  const { owner, openBranch, hamza, work } = await startWithHamza()
  const branch = await openBranch()
  const today = shopDay(new Date())
  await travelTo(today, '21:00')
  // Hamza belongs to the first shop, yet the request from the branch ends his sign-in. The owner's
  // is not counted.
  expect((await branch.owner.post('/security/logout-staff', {})).body).toEqual({ ended: 1 })
  expect(await work()).toBe(401)
  await travelTo(addDays(today, 1), '09:00')
  const listed = async (days: number) =>
    (await owner.get(`/login-activity?days=${days}`)).body.map((one: LoginSession) => one.user_id)
  // The owner is listed because his sign-in is still open; Hamza's ended on the day before, so it
  // takes a longer period to show it.
  expect(await listed(1)).toEqual([owner.id])
  expect(await listed(7)).toContain(hamza.id)
})

test('an owner can’t disable himself or the provider, nor change users and devices of another business', async () => {
  const [shop, other, provider] = [await startWithHamza(), await startWithHamza(), await signInProvider()]
  const { owner, hamza } = shop
  // Makes the provider a member of this shop, so that `not_found` below doesn't merely mean that
  // he has no tie to it.
  await (await testApp()).database.transaction((tx) =>
    tx.run(sql`insert into shop_member (shop_id, user_id) values (${shop.id}, ${provider.id})`),
  )
  await expectOk(other.owner.put('/security/rules', { device_approval: true }))
  // Leaves a waiting device in the other business, whose id the first owner then tries to approve.
  await other.hamza.logIn(stranger)
  const [device] = (await other.owner.get('/security')).body.devices
  const manager = await shop.hire('manager')
  const off = { is_active: false }

  // The requests are sent one after another while this array is built, before the first answer is
  // compared.
  for (const [answer, code] of [
    [await owner.patch(`/staff/${owner.id}`, off), 'owner_unchangeable'],
    [await owner.patch(`/staff/${provider.id}`, off), 'not_found'],
    [await owner.patch(`/staff/${other.hamza.id}`, { password: 'taken over' }), 'not_found'],
    [await owner.patch(`/staff/${hamza.id}`, { ...off, role: 'manager' }), 'one_staff_change'],
    [await owner.post(`/login-activity/${(await signInOf(shop, owner.id)).id}/end`, {}), 'own_sign_in'],
    [await owner.post(`/login-activity/${(await signInOf(other, other.hamza.id)).id}/end`, {}), 'not_found'],
    [await owner.post(`/security/devices/${device.id}/approve`, {}), 'not_found'],
    [await manager.patch(`/staff/${hamza.id}`, off), 'forbidden'],
    [await manager.put('/security/rules', { hours_on: false }), 'forbidden'],
  ] as const)
    expect(answer.code).toBe(code)
  expect((await owner.patch(`/staff/${hamza.id}`, { role: 'owner' })).status).toBe(422)
  expect((await owner.put('/security/rules', { hours_to: '24:30' })).status).toBe(422)

  for (const path of ['/staff', '/staff-activity', '/login-activity']) {
    // Rows about activity have their own `id` and name the user in `user_id`; rows of staff have
    // just the user's `id`.
    const listed = (await owner.get(path)).body.map(
      (row: { id: string; user_id?: string }) => row.user_id ?? row.id,
    )
    // The provider must be absent here although he is a member of the shop. Both sides are sorted
    // because the order doesn't matter.
    expect(listed.sort(), path).toEqual([owner.id, hamza.id, manager.id].sort())
    expect((await manager.get(path)).code).toBe('forbidden')
  }
})

test('a new PIN ends the sign-ins by the old PIN, and a new password invalidates a confirmed reset code', async () => {
  const { hamza, work } = await startWithHamza()
  const thief = (await (await signInMethods.pin!(hamza))(stranger)).body.tokens.access_token
  expect(await work(thief)).toBe(200)
  await expectOk(sendRequest('/me/pin', { password, pin: '1357' }, { ...hamza.as, method: 'PUT' }))
  // Just the sign-in by PIN ends. The one at the till was made by password and goes on.
  expect([await work(thief), await work()]).toEqual([401, 200])

  const proof = await confirmPhone(hamza.phone)
  const renew = { current_password: password, new_password: 'a new one' }
  await expectOk(sendRequest('/me/password', renew, { ...hamza.as, method: 'PUT' }))
  // This proof was neither used nor able to expire, so the refusal shows that changing the
  // password invalidated it.
  expect((await resetWith(hamza.phone, proof, stranger)).code).toBe('code_over')
})
