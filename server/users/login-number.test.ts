/*
 * Calls the functions that change an owner's sign-in number directly in database transactions and
 * then looks at the effects. The first test sees them from outside, through sign-ins and the
 * security list. The second compares two shops, and reads settings and messages back within the
 * transaction that changed them.
 */
import { expect, test } from 'vitest'
import { sql } from '../core/database/database.ts'
import { listMessages, queueMessage } from '../core/messages.ts'
import { readNotificationSettings, readShopSettings } from '../core/shop-settings.ts'
import { newPhoneNumber, sendRequest, startShop, testApp } from '../testing/shop.ts'
import { changeOwnerSignInNumber, listShopsWithNumber, replaceNumberInShopSettings } from './login-number.ts'

test('changing an owner’s sign-in number signs him out, disables the old number and appears in his security list', async () => {
  const { database } = await testApp()
  const [from, to, password] = [newPhoneNumber(), newPhoneNumber(), 'hall road 12']
  const wanted = {
    shop_name: 'Hall Road',
    owner_name: 'Bilal',
    city: null,
    phone: from,
    password,
    locale: 'en',
  }
  const { tokens, me } = (await sendRequest('/auth/signup', wanted, { address: from })).body
  // Gives either the changed owner or the code of the refusal, so that both outcomes can be
  // compared in the same way.
  const change = (of: string, into: string) =>
    database.transaction((tx) => changeOwnerSignInNumber(tx, of, into)).catch(({ body }) => body.code)

  const salesman = (await (await (await startShop()).hire('salesman')).get('/me')).body.user
  expect(await change(salesman.phone, to)).toBe('no_such_owner')
  // The new number may not belong to any user, staff included. This is checked before the first
  // write, so `from` still works in the next call.
  expect(await change(from, salesman.phone)).toBe('staff_phone_taken')
  expect(await change(from, to)).toMatchObject({ name: 'Bilal' })

  const asked = await sendRequest('/me', undefined, { method: 'GET', token: tokens.access_token })
  expect(asked.code).toBe('signed_out')
  // The password stays the same, so the number alone decides between this failure and the success
  // below.
  expect((await sendRequest('/auth/login', { phone: from, password })).code).toBe('bad_credentials')
  const { access_token: token } = (await sendRequest('/auth/login', { phone: to, password })).body.tokens
  const list = { method: 'GET', token, shop: me.active_shop_id } as const
  expect((await sendRequest('/shop-audit/security?kind=security', undefined, list)).body.rows).toMatchObject([
    { label: `Bilal · ${from} → ${to}`, log_entry: { action: 'new_number' } },
  ])
})

test("an owner's new number replaces the old one in the settings and messages of his own shops only", async () => {
  const { database } = await testApp()
  const [mine, other] = [await startShop(), await startShop()]
  const { phone: from } = (await mine.owner.get('/me')).body.user
  const to = newPhoneNumber()
  const path = '/notifications/settings'
  const wishes = (await mine.owner.get(path)).body
  // Both shops get the same number, so a replacement that reached beyond the owner's business
  // would show in the other one.
  for (const { owner } of [mine, other]) await owner.put(path, { ...wishes, owner_whatsapp: from })
  const settings = await database.transaction((tx) => readShopSettings(tx, mine.id))
  expect(settings.phone).toBe(from)
  // Only unsent messages with `owner_only` get the new number, so this one has to carry that mark.
  const report = { topic: 'night_report', recipient: from, body: 'Sales: 12', owner_only: true }
  await database.transaction((tx) => queueMessage(tx, mine.id, { ...report, about: mine.id }))

  await database.transaction(async (tx) => {
    // Two shops hold the number, but only the one whose owner signs in with it is listed. This
    // must come before the change, after which no owner has the number `from`.
    expect(await listShopsWithNumber(tx, from)).toHaveLength(1)
    const { business } = await changeOwnerSignInNumber(tx, from, to)
    await replaceNumberInShopSettings(tx, business, from, to)
    expect(await readNotificationSettings(tx, mine.id)).toEqual({ ...wishes, owner_whatsapp: to })
    // Compares the whole object, because the replacement rebuilds the settings and must keep every
    // other value.
    expect(await readShopSettings(tx, mine.id)).toEqual({ ...settings, phone: to })
    expect(await listMessages(tx, sql`shop_id = ${mine.id}`)).toMatchObject([{ recipient: to }])
    expect((await readNotificationSettings(tx, other.id)).owner_whatsapp).toBe(from)
  })
})
