/*
 * Checks the provider's control room through the HTTP routes, from requests for a new shop to
 * deleting, restoring and visiting one. Most tests open a customer or start a shop, act as the
 * provider, and then look from the other side: whether the owner's sign-in still works, what he
 * sees, and what the shop's activity log contains. The tests share a database, so they compare
 * figures with an earlier reading or search for their own customer instead of expecting fixed
 * totals.
 */
import { expect, test } from 'vitest'
import { api } from '../../contract/api.ts'
import { shopDay } from '../../contract/days.ts'
import { sql } from '../core/database/database.ts'
import { expectOk } from '../testing/goods.ts'
import { newPhoneNumber, sendRequest, signInProvider, startShop, testApp } from '../testing/shop.ts'
import { travelTo } from '../testing/worked-example.ts'
import { signIn } from '../users/sessions.ts'

/**
 * The untidy spaces in the shop's name are deliberate: the outer ones must be removed when it is
 * saved and the double one in the middle kept, so the saved name is 'Madina  Mobiles'. Each call
 * needs a new phone number, because a number that is already in use is refused.
 */
const newShopDetails = (changes = {}) => ({
  shop_name: ' Madina  Mobiles ',
  owner_name: 'Rashid',
  city: 'Multan',
  phone: newPhoneNumber(),
  password: 'first word',
  locale: 'ur',
  ...changes,
})
const logIn = (phone: string, password: string) => sendRequest('/auth/login', { phone, password })

/**
 * Opens a customer as the provider and signs in his owner with the first password. `asOwner` keeps
 * using the token of that sign-in, so a later 401 from it proves that the sign-in was ended. `at`
 * is the start of the addresses of this customer's routes.
 */
async function openCustomer(changes = {}) {
  const provider = await signInProvider()
  const details = newShopDetails(changes)
  const { body: shop } = await provider.post('/admin/shops', details)
  const { access_token: token } = (await logIn(details.phone, details.password)).body.tokens
  const asOwner = (path: string) => sendRequest(path, undefined, { method: 'GET', token, shop: shop.id })
  return { provider, shop, phone: details.phone, asOwner, at: `/admin/shops/${shop.id}` }
}

/**
 * Reads the log directly from the database, oldest entry first, so that tests can compare the
 * exact sequence of actions.
 */
const listLog = async (shop: string) =>
  (await testApp()).database.transaction(async (tx) => {
    const rows = await tx.list<{ action: string }>(
      sql`select action from activity where shop_id = ${shop} order by at`,
    )
    return rows.map(({ action }) => action)
  })

// This test must be the first: the others add a provider to the database.
test('a request for a new shop is refused if there is no provider, saved once if it is repeated, and rate-limited', async () => {
  // This owner already has a shop and a password, but there is no provider yet who could set a new
  // one for him.
  const { phone } = (await (await startShop()).owner.get('/me')).body.user
  expect((await sendRequest('/auth/forgot', { phone })).code).toBe('password_is_set_on_server')
  const form = { name: 'Rashid', shop_name: 'Madina Mobiles', phone: newPhoneNumber() }
  const send = () => sendRequest('/public/shop-requests', form, { address: '127.0.0.9' })
  expect((await send()).code).toBe('nobody_reads_requests')
  const provider = await signInProvider()
  // The elements are awaited one after another, so the second request repeats the first and is
  // still accepted, and the third is one too many.
  expect([(await send()).status, (await send()).status, (await send()).code]).toEqual([204, 204, 'slow_down'])

  const { body: open } = await provider.get('/admin/shop-requests?open_only=true')
  // `toMatchObject` also compares the length of an array, so a single element proves that the
  // repeated request wasn't saved twice.
  expect(open).toMatchObject([{ ...form, city: null }])
  // Marking a request as done a second time must succeed too, as happens when an answer is lost
  // and the provider tries again.
  for (const _ of [1, 2])
    expect((await provider.post(`/admin/shop-requests/${open[0].id}/done`)).status).toBe(204)
  expect((await provider.get('/admin/shop-requests?open_only=true')).body).toEqual([])
})

test('every route of the control room is closed to all four roles, and to users who are not signed in', async () => {
  const shop = await startShop()
  const staff = [
    shop.owner,
    await shop.hire('manager'),
    await shop.hire('salesman'),
    await shop.hire('technician'),
  ]
  // The routes come from the contract, so a new route of the control room is tested without a
  // change here.
  const addresses = Object.keys(api).filter((name) => name.includes(' /admin/'))
  // Guards against a test that passes without testing anything: if the keys of `api` were written
  // differently, the filter could return an empty list.
  expect(addresses).toContain('POST /admin/shops/:id/enter')
  for (const address of addresses) {
    // The address is put in lower case first, because its method becomes the name of a function,
    // such as `post`. The id is a real shop, the staff's own, so a 403 can't be explained by an
    // unknown or foreign shop.
    const [method, path] = address.toLowerCase().replace(':id', shop.id).split(' ') as [
      'get' | 'post' | 'patch',
      string,
    ]
    // The first status is that of a request without a sign-in, followed by one for each role in
    // the order of `staff`.
    const statuses = [(await shop.owner[method](path, ...signedOutArguments(method))).status]
    for (const user of staff) statuses.push((await user[method](path)).status)
    expect(statuses, address).toEqual([401, 403, 403, 403, 403])
  }
})

const signedOut = { authorization: '' }
/**
 * `get` takes the headers right after the path, but `post` and `patch` take a body before them.
 * The cast only lets the result be spread into any of the three.
 */
const signedOutArguments = (method: string) =>
  (method === 'get' ? [signedOut] : [{}, signedOut]) as [typeof signedOut]

test('a password reset by the provider ends the old password and its sign-ins, and is logged for the owner', async () => {
  const { provider, shop, phone, asOwner, at } = await openCustomer()
  await sendRequest('/auth/forgot', { phone })
  const waiting = async () => (await provider.get('/admin/password-requests?open_only=true')).body
  const [request] = await waiting()
  expect(request).toMatchObject({ phone, shop_id: shop.id, role: 'owner' })

  // The user's id comes from the waiting request, as the provider would take it from his list.
  const set = await provider.post(`${at}/owner-password`, {
    password: 'second word',
    user_id: request.user_id,
  })
  await provider.post(`${at}/owner-pin`, { pin: '4711' })
  expect(set.body).toEqual({ phone })
  // The first 401 is for the token from before the reset, the second for a new sign-in with the
  // old password.
  expect([(await asOwner('/me')).status, (await logIn(phone, 'first word')).status]).toEqual([401, 401])
  expect((await logIn(phone, 'second word')).status).toBe(200)
  expect((await sendRequest('/auth/pin-login', { phone, pin: '4711' })).status).toBe(200)
  // Setting the password doesn't close the request. It waits until the provider marks it as done.
  expect(await waiting()).toEqual([request])
  await provider.post(`/admin/password-requests/${request.id}/done`)
  expect(await waiting()).toEqual([])
  // The newest change comes first. The oldest is the password that was set when the customer was
  // created.
  expect((await provider.get(`${at}/credential-history`)).body).toMatchObject([
    { kind: 'pin', by_kind: 'super_admin' },
    { kind: 'password', action: 'reset', by_kind: 'super_admin' },
    { kind: 'password', action: 'set', by_kind: 'super_admin' },
  ])
  expect(await listLog(shop.id)).toEqual(['create', 'provider_password', 'provider_pin'])
})

test('invalid requests of the provider are rejected and change nothing', async () => {
  const { provider, phone, asOwner, at } = await openCustomer()
  const stranger = await startShop()
  const before = (await provider.get('/admin/shops')).body
  // Each key is the expected refusal, with the requests that must cause it. 'Madina Mobile' lacks
  // only the last letter, and the branch differs from the existing shop only in its capitals. The
  // provider's id belongs to no shop, and the two users belong to another business or to none of
  // the customer's shops.
  const tries = {
    staff_phone_taken: [['/admin/shops', newShopDetails({ phone })]],
    other_shop_name: [[`${at}/delete`, { confirm_name: 'Madina Mobile' }]],
    name_taken: [[`${at}/branches`, { name: 'madina  mobiles', city: 'Multan' }]],
    unknown_customer: [[`/admin/shops/${provider.id}/enter`, {}]],
    not_their_user: [
      [`${at}/owner-password`, { password: 'taken over', user_id: stranger.owner.id }],
      [`${at}/owner-pin`, { pin: '1234', user_id: provider.id }],
    ],
  } as const
  for (const [code, requests] of Object.entries(tries))
    for (const [path, body] of requests) expect((await provider.post(path, body)).code, path).toBe(code)
  // Comparing the whole list also reveals changes to customers that the requests didn't name.
  expect((await provider.get('/admin/shops')).body).toEqual(before)
  expect([(await asOwner('/me')).status, (await stranger.owner.get('/me')).status]).toEqual([200, 200])
})

test('a new branch belongs to the same customer, and an empty list of trade lines does not mean all trade lines', async () => {
  const { provider, shop, asOwner, at } = await openCustomer({ modules: [] })
  // An empty list must not be saved as null: `modules_custom` is true only if the column isn't
  // null.
  expect(shop).toMatchObject({ name: 'Madina  Mobiles', modules: [], modules_custom: true })
  const { body: grown } = await provider.post(`${at}/branches`, { name: 'Gulgasht branch', city: null })
  expect(grown).toMatchObject({ id: shop.id, branches: 2, users: 1 })
  // The search finds the customer by his second shop, but the row still describes his first one.
  expect((await provider.get('/admin/shops?q=gulgasht')).body).toEqual([grown])
  // `%2B` is an encoded plus. For the stored number 03001234567 this searches for '+92
  // 3001234567', which is shortened to 3001234567 and found within the stored number.
  expect((await provider.get(`/admin/shops?q=%2B92 ${shop.owner_phone.slice(1)}`)).body).toEqual([grown])
  expect((await asOwner('/me')).body).toMatchObject({
    shops: [{}, { name: 'Gulgasht branch' }],
    plan: { modules: [] },
  })
  expect((await provider.patch(`${at}/modules`, { modules: null })).body.modules_custom).toBe(false)
})

test('nobody can sign in to a deleted shop, and restoring it restores its figures but no old sign-ins', async () => {
  const { provider, shop, phone, asOwner, at } = await openCustomer()
  const inShop = { 'x-shop-id': shop.id }
  await provider.post(`${at}/enter`)
  // The opening balance gives the dashboard a figure that would be missed if deleting and
  // restoring lost data.
  await provider.post('/ledger/accounts', { kind: 'bank', name: 'Meezan', opening_balance: 5000 }, inShop)
  const figures = (await asOwner('/reports/dashboard')).body
  const counts = async () => (await provider.get('/admin/business/overview')).body.counts
  const before = await counts()

  await provider.post(`${at}/delete`, { confirm_name: '  madina MOBILES', reason: 'Stopped paying' })
  expect((await logIn(phone, 'first word')).code).toBe('business_closed')
  // The visit that began before the deletion no longer opens the shop, and a new one is refused.
  expect([
    (await provider.get('/parties', inShop)).status,
    (await provider.post(`${at}/enter`)).code,
  ]).toEqual([403, 'customer_in_bin'])
  expect((await provider.get(`/admin/shops?q=${phone}`)).body).toEqual([])
  expect((await provider.get(`/admin/shops?deleted=true&q=${phone}`)).body).toMatchObject([
    { deleted_reason: 'Stopped paying' },
  ])
  // The owner signed in a moment ago, so the customer was counted as online until he was deleted.
  expect(await counts()).toMatchObject({ cloud: before.cloud - 1, online_now: before.online_now - 1 })

  expect((await provider.post(`${at}/restore`, {})).body).toEqual(shop)
  expect((await asOwner('/me')).status).toBe(401)
  expect((await logIn(phone, 'first word')).status).toBe(200)
  // The provider doesn't enter again: after the restoration, his earlier visit opens the shop as
  // before.
  expect((await provider.get('/reports/dashboard', inShop)).body).toEqual(figures)
})

test("a provider's visit is logged in the shop, but does not count as use of the shop", async () => {
  const provider = await signInProvider()
  const { body: shop } = await provider.post('/admin/shops', newShopDetails())
  const inShop = { 'x-shop-id': shop.id }
  // Being the provider isn't enough to read a shop's data: he must enter it first.
  expect((await provider.get('/parties', inShop)).status).toBe(403)
  await provider.post(`/admin/shops/${shop.id}/enter`)
  expect((await provider.get('/me', inShop)).body).toMatchObject({ active_shop_id: shop.id })
  expect(await listLog(shop.id)).toEqual(['create', 'provider_visit'])

  await provider.patch(`/admin/shops/${shop.id}/deployment`, { deployment: 'local' })
  const local = async () => (await provider.get('/admin/business/shops?deployment=local')).body
  // The provider has already entered and sent a request, yet the shop still counts as never used.
  // The list must contain exactly this shop, so another customer with the deployment `local` in
  // the same database would break the test.
  expect(await local()).toMatchObject([{ shop_id: shop.id, online: false, last_used_at: null }])
  await logIn(shop.owner_phone, 'first word')
  expect(await local()).toMatchObject([{ online: true, last_used_at: expect.any(String) }])
})

test('a provider’s visit ends when he enters another shop or signs in again', async () => {
  const provider = await signInProvider()
  const [first, second] = [await startShop(), await startShop()]
  const reach = async () => [
    (await provider.get('/parties', { 'x-shop-id': first.id })).status,
    (await provider.get('/parties', { 'x-shop-id': second.id })).status,
  ]
  // The shops are entered one after the other, so only the visit to the second one is left.
  for (const { id } of [first, second]) await provider.post(`/admin/shops/${id}/enter`)
  expect(await reach()).toEqual([403, 200])

  const { database } = await testApp()
  const browser = { deviceKey: null, agent: null, ip: '127.0.0.1' }
  // This is a second sign-in of the same user, while `reach` keeps using the first. The answers
  // are 403 and not 401: the first sign-in still exists, but its visit is over.
  await database.transaction((tx) => signIn(tx, provider.id, 'password', { browser }))
  expect(await reach()).toEqual([403, 403])
})

test('a provider’s visit ends after twelve hours or when the owner signs out all staff, and its writes are logged', async () => {
  const [provider, shop] = [await signInProvider(), await startShop()]
  // A successful answer has no error code, so `undefined` means that the visit is still open.
  const work = async () => (await provider.get('/parties', { 'x-shop-id': shop.id })).code
  const today = shopDay(new Date())
  // Twelve hours from 09:00 end at 21:00, so the two checks lie five minutes before and after the
  // limit. All times are on the same day, which keeps the entries within `preset=today` below.
  await travelTo(today, '09:00')
  await provider.post(`/admin/shops/${shop.id}/enter`)
  await expectOk(provider.post('/parties', { name: 'Ali', kinds: ['customer'] }, { 'x-shop-id': shop.id }))
  await travelTo(today, '20:55')
  expect(await work()).toBeUndefined()
  await travelTo(today, '21:05')
  expect(await work()).toBe('visit_over')

  await provider.post(`/admin/shops/${shop.id}/enter`)
  expect(await work()).toBeUndefined()
  await expectOk(shop.owner.post('/security/logout-staff', {}))
  expect(await work()).toBe('visit_over')

  const { body: staff } = await shop.owner.get('/staff-activity?preset=today')
  // The three actions are the two visits and the new party. Reading the parties isn't counted.
  expect(staff.at(-1)).toMatchObject({ user_id: provider.id, is_provider: true, actions: 3 })
  const { body: log } = await shop.owner.get(`/staff-activity/${provider.id}/log?preset=today`)
  expect(log).toContainEqual(expect.objectContaining({ action: 'create', entity: 'party', ref: 'Ali' }))
})
