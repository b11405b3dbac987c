import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { shopTimeOfDay } from '../../contract/days.ts'
import { sql } from '../core/database/database.ts'
import { newPhoneNumber, sendRequest, startShop, type TestShop, testApp } from '../testing/shop.ts'
import { isWithinHours } from './may-sign-in.ts'
import { hashCredential, hashToken } from './secrets.ts'

const password = 'mera-password'

/** Signs up a new shop from a device of its own. */
async function signUp() {
  const phone = newPhoneNumber()
  const device = randomUUID()
  const wanted = {
    shop_name: 'Hall Road Mobiles',
    owner_name: 'Bilal',
    city: null,
    phone,
    password,
    locale: 'en',
  }
  const { status, body } = await sendRequest('/auth/signup', wanted, { device, address: device })
  expect(status).toBe(200)
  return { phone, device, wanted, tokens: body.tokens, me: body.me }
}

const logIn = (phone: string, secret = password, from: { device?: string; address?: string } = {}) =>
  sendRequest('/auth/login', { phone, password: secret }, from)

async function hireWithPassword(shop: TestShop) {
  const staff = await shop.hire('salesman')
  const hash = await hashCredential(password)
  const { database } = await testApp()
  const { phone } = await database.transaction((tx) =>
    tx.one<{ phone: string }>(
      sql`update app_user set password_hash = ${hash} where id = ${staff.id} returning phone`,
    ),
  )
  return { ...staff, phone }
}

async function setRules(shop: TestShop, rules: object) {
  const { database } = await testApp()
  await database.transaction((tx) =>
    tx.run(sql`
      update business set (device_approval, hours_on, hours_from, hours_to) = (
        select device_approval, hours_on, hours_from, hours_to
        from jsonb_populate_record(business, ${JSON.stringify(rules)}::jsonb)
      )
      where id = (select business_id from shop where id = ${shop.id})`),
  )
}

test('an owner signs up, and can sign in again with his password or his PIN', async () => {
  const { phone, wanted, tokens, me } = await signUp()
  expect(me).toMatchObject({
    user: { phone, role: 'owner', has_pin: false },
    shops: [{ name: 'Hall Road Mobiles', city: null }],
  })
  expect((await sendRequest('/auth/signup', wanted, { address: phone })).code).toBe('phone_taken')

  const signed = { token: tokens.access_token, shop: me.active_shop_id }
  expect((await sendRequest('/ledger/accounts', undefined, { ...signed, method: 'GET' })).body).not.toEqual(
    [],
  )
  const pin = { password, pin: '4821' }
  expect(
    (await sendRequest('/me/pin', { ...pin, password: 'wrong' }, { ...signed, method: 'PUT' })).code,
  ).toBe('bad_credentials')
  expect((await sendRequest('/me/pin', pin, { ...signed, method: 'PUT' })).status).toBe(204)
  expect((await logIn(phone)).body.me.user.has_pin).toBe(true)
  expect((await sendRequest('/auth/pin-login', { phone, pin: '4821' })).status).toBe(200)
  expect((await sendRequest('/auth/pin-login', { phone, pin: '4822' })).code).toBe('bad_credentials')
  expect((await logIn(newPhoneNumber())).code).toBe('bad_credentials')
})

test('after ten wrong passwords, signing in is delayed, except on a device that the owner already uses', async () => {
  const { phone, device } = await signUp()
  const guesses = await Promise.all(
    Array.from({ length: 13 }, () => logIn(phone, 'a guess', { device: randomUUID() })),
  )
  expect(guesses.filter(({ code }) => code === 'bad_credentials')).toHaveLength(10)
  expect(guesses.filter(({ code }) => code === 'slow_down')).toHaveLength(3)

  const held = await logIn(phone, password, { device: randomUUID() })
  expect(held).toMatchObject({
    status: 429,
    body: { error: { message_en: 'Too many tries. Wait 1 min, then try again.' } },
  })
  expect((await logIn(phone, password, { device })).status).toBe(200)
})

test('a PIN works only on its user’s own devices; on others, the answer does not reveal whether it is right', async () => {
  const { phone, device, tokens } = await signUp()
  await sendRequest('/me/pin', { password, pin: '4711' }, { method: 'PUT', token: tokens.access_token })
  const [salesmansPhone, ownLaptop] = [randomUUID(), randomUUID()]
  const tryPin = async (pin: string, device: string, of = phone) =>
    (await sendRequest('/auth/pin-login', { phone: of, pin }, { device })).code
  expect(await tryPin('4711', device)).toBeUndefined()
  for (const [pin, of] of [['4711'], ['0000'], ['4711', newPhoneNumber()]] as const)
    expect(await tryPin(pin, salesmansPhone, of)).toBe('pin_elsewhere')
  await logIn(phone, password, { device: ownLaptop })
  expect(await tryPin('4711', ownLaptop)).toBeUndefined()

  // A device on which the user signed in by PIN alone, before this rule existed, stays valid.
  await (await testApp()).database.transaction((tx) =>
    tx.run(sql`
      insert into sign_in (user_id, method, device_hash)
      select id, 'pin', ${hashToken(salesmansPhone)} from app_user where phone = ${phone}`),
  )
  expect(await tryPin('4711', salesmansPhone)).toBeUndefined()
})

test('after ten wrong PINs, only the password works', async () => {
  const { phone, device, tokens } = await signUp()
  await sendRequest('/me/pin', { password, pin: '4711' }, { method: 'PUT', token: tokens.access_token })
  const tryPin = (pin: string) => sendRequest('/auth/pin-login', { phone, pin }, { device })
  await Promise.all(Array.from({ length: 10 }, () => tryPin('0000')))
  expect((await tryPin('4711')).code).toBe('slow_down')
  expect((await logIn(phone, password, { device })).status).toBe(200)
  expect((await tryPin('4711')).code).toBe('slow_down')
})

test('on a shared till, the owner’s correct PIN does not reset the limit for wrong attempts', async () => {
  const { phone, device, tokens } = await signUp()
  await sendRequest('/me/pin', { password, pin: '4711' }, { method: 'PUT', token: tokens.access_token })
  const tryPin = (pin: string) => sendRequest('/auth/pin-login', { phone, pin }, { device })
  await Promise.all(Array.from({ length: 9 }, () => tryPin('0000')))
  expect((await tryPin('4711')).status).toBe(200)
  expect([(await tryPin('0000')).code, (await tryPin('0000')).code]).toEqual(['bad_credentials', 'slow_down'])
})

test('a sign-in with the old password is invalid if the password is changed at the same moment', async () => {
  const { phone, tokens } = await signUp()
  let [current, next] = [password, 'naya-password']
  for (let round = 0; round < 4; round++) {
    const change = { current_password: current, new_password: next }
    const [changed, late] = await Promise.all([
      sendRequest('/me/password', change, { method: 'PUT', token: tokens.access_token }),
      logIn(phone, current, { device: randomUUID() }),
    ])
    expect(changed.status).toBe(204)
    const stays =
      late.status === 200 &&
      (await sendRequest('/me', undefined, { method: 'GET', token: late.body.tokens.access_token }))
    expect(stays ? stays.status : 401).toBe(401)
    ;[current, next] = [next, current]
  }
})

test('a changed password ends every other sign-in of its user, and his fingerprint keys', async () => {
  const { phone, tokens } = await signUp()
  const other = (await logIn(phone)).body.tokens
  const key = await sendRequest(
    '/auth/fingerprint/device',
    { name: 'Intruder' },
    { token: other.access_token },
  )
  const byTouch = () => sendRequest('/auth/fingerprint/device-login', key.body)
  expect((await byTouch()).status).toBe(200)
  const changed = { current_password: password, new_password: 'naya-password' }
  expect(
    (await sendRequest('/me/password', changed, { method: 'PUT', token: tokens.access_token })).status,
  ).toBe(204)

  const readMe = (token: string) => sendRequest('/me', undefined, { method: 'GET', token })
  expect((await readMe(tokens.access_token)).status).toBe(200)
  expect((await readMe(other.access_token)).code).toBe('signed_out')
  expect((await sendRequest('/auth/refresh', other)).code).toBe('signed_out')
  expect((await logIn(phone)).code).toBe('bad_credentials')
  expect((await byTouch()).code).toBe('fingerprint_unknown')
  expect((await logIn(phone, 'naya-password')).status).toBe(200)
})

test('a PIN that an intruder has set no longer works on his device after the password was changed', async () => {
  const { phone, device, tokens } = await signUp()
  const [intruder, laptop] = [randomUUID(), randomUUID()]
  const { access_token: token } = (await logIn(phone, password, { device: intruder })).body.tokens
  await sendRequest('/me/pin', { password, pin: '6666' }, { method: 'PUT', token })
  const changed = { current_password: password, new_password: 'naya-password' }
  await sendRequest('/me/password', changed, { method: 'PUT', token: tokens.access_token })

  const byPin = async (device: string) =>
    (await sendRequest('/auth/pin-login', { phone, pin: '6666' }, { device })).code
  expect([await byPin(intruder), await byPin(laptop)]).toEqual(['password_first', 'pin_elsewhere'])
  await logIn(phone, 'naya-password', { device: laptop })
  expect([await byPin(device), await byPin(laptop)]).toEqual([undefined, undefined])
})

test('a refresh token can be used again on its own device, until one of its successors is used', async () => {
  const { tokens, device } = await signUp()
  const renew = (held: object, from = device) => sendRequest('/auth/refresh', held, { device: from })
  const readMe = (token: string) => sendRequest('/me', undefined, { method: 'GET', token })
  expect((await renew(tokens, randomUUID())).code, 'on another device').toBe('signed_out')
  const pairs = await Promise.all([renew(tokens), renew(tokens)])
  expect(pairs.map(({ status }) => status)).toEqual([200, 200])
  const { body: third } = await renew(tokens)
  const [first, second] = pairs.map(({ body }) => body)
  expect((await readMe(first.access_token)).status).toBe(200)
  expect((await renew(tokens)).code, 'after a successor was used').toBe('signed_out')
  expect((await readMe(second.access_token)).status, 'the token of the other tab').toBe(200)

  const { body: next } = await renew(third)
  expect((await renew(next)).status).toBe(200)
  expect((await renew(third)).code, 'after its successor was used').toBe('signed_out')
})

test('a replaced refresh token expires after a day, and all tokens become invalid when the user signs out', async () => {
  const { tokens, device } = await signUp()
  const renew = (held: object) => sendRequest('/auth/refresh', held, { device })
  const [first, second] = [(await renew(tokens)).body, (await renew(tokens)).body]

  // A day later, only the new tokens are valid.
  const { database } = await testApp()
  await database.transaction((tx) =>
    tx.run(sql`
      update sign_in_token set expires_at = expires_at - interval '25 hours'
      where sign_in_id = (select sign_in_id from sign_in_token where hash = ${hashToken(tokens.refresh_token)})`),
  )
  expect((await renew(tokens)).code).toBe('signed_out')
  const { access_token: token } = tokens
  expect((await sendRequest('/me', undefined, { method: 'GET', token })).code).toBe('signed_out')
  const renewed = (await renew(first)).body

  expect((await sendRequest('/auth/logout', undefined, { token: renewed.access_token })).status).toBe(204)
  expect((await renew(second)).code).toBe('signed_out')
  expect((await sendRequest('/me', undefined, { method: 'GET', token: renewed.access_token })).code).toBe(
    'signed_out',
  )
})

test.each([
  { hours: '10:00 to 22:00', at: '09:59', open: false },
  { hours: '10:00 to 22:00', at: '10:00', open: true },
  { hours: '10:00 to 22:00', at: '22:00', open: false },
  { hours: '10:00 to 02:00', at: '23:30', open: true },
  { hours: '10:00 to 02:00', at: '01:59', open: true },
  { hours: '10:00 to 02:00', at: '02:00', open: false },
  { hours: '09:00 to 09:00', at: '03:00', open: true },
])('with sign-in hours from $hours, signing in at $at is allowed: $open', ({ hours, at, open }) => {
  const [from = '', to = ''] = hours.split(' to ')
  expect(isWithinHours(at, from, to)).toBe(open)
})

test('outside the sign-in hours, the owner can sign in and refresh his tokens, but his staff can’t', async () => {
  const shop = await startShop()
  const salesman = await hireWithPassword(shop)
  const { tokens } = (await logIn(salesman.phone)).body

  const minutes = (later: number) => shopTimeOfDay(new Date(Date.now() + later * 60_000))
  const closedNow = { hours_on: true, hours_from: minutes(60), hours_to: minutes(-60) }
  await setRules(shop, closedNow)
  expect(await logIn(salesman.phone)).toMatchObject({ status: 403, code: 'outside_hours' })
  expect((await sendRequest('/auth/refresh', tokens)).code).toBe('outside_hours')
  expect((await salesman.get('/me')).status).toBe(200)

  const owner = await signUp()
  await setRules(owner.me.shops[0], closedNow)
  const { body } = await logIn(owner.phone)
  expect((await sendRequest('/auth/refresh', body.tokens)).status).toBe(200)

  await setRules(shop, { hours_on: true, hours_from: minutes(-60), hours_to: minutes(60) })
  expect((await logIn(salesman.phone)).status).toBe(200)
  expect((await sendRequest('/auth/refresh', tokens)).code).toBe('signed_out')
})

test('if the owner approves devices, a correct password on a new device waits for his decision', async () => {
  const shop = await startShop()
  const { phone } = await hireWithPassword(shop)
  await setRules(shop, { device_approval: true })
  const device = randomUUID()
  const { database } = await testApp()
  const decide = (status: string) =>
    database.transaction((tx) =>
      tx.run(sql`
        update known_device set status = ${status}
        where business_id = (select business_id from shop where id = ${shop.id}) and status <> ${status}`),
    )

  expect((await logIn(phone, 'wrong', { device })).code).toBe('bad_credentials')
  expect(await decide('approved')).toBe(0)
  expect((await logIn(phone, password, { device })).code).toBe('device_waiting')
  expect((await logIn(phone, password, { device })).code).toBe('device_waiting')
  expect(await decide('approved')).toBe(1)
  expect((await logIn(phone, password, { device })).status).toBe(200)
  expect(await decide('rejected')).toBe(1)
  expect((await logIn(phone, password, { device })).code).toBe('device_refused')
})

test("a staff member's forgotten password is reported to his owner only", async () => {
  const shop = await startShop()
  const { phone, ...salesman } = await hireWithPassword(shop)
  expect((await sendRequest('/auth/forgot', { phone })).body).toEqual({ to: 'owner' })
  expect((await sendRequest('/auth/forgot', { phone })).body).toEqual({ to: 'owner' })
  expect((await sendRequest('/auth/forgot', { phone: newPhoneNumber() })).body).toEqual({ to: 'none' })

  const { body: list } = await shop.owner.get('/notifications')
  expect(list).toMatchObject([
    { status: 'queued', body: expect.stringContaining(phone), link: expect.stringContaining('wa.me/923') },
  ])
  expect((await salesman.get('/notifications')).body).toEqual([])
  expect((await salesman.post(`/notifications/${list[0].id}/mark-sent`)).status).toBe(404)
  expect((await shop.owner.post(`/notifications/${list[0].id}/mark-sent`)).status).toBe(204)
  expect((await shop.owner.get('/notifications')).body).toMatchObject([{ status: 'sent', link: null }])
})
