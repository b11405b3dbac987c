/*
 * Sends unusual requests through the whole server and checks what comes back: texts with
 * unwritable characters, broken URLs, ids in upper case, extremely nested bodies and pages of
 * another release. The tests start a shop of their own and use its owner's sign-in, so they share
 * no records. They look at statuses, error codes and saved content, not at the functions behind
 * them.
 */
import { expect, test } from 'vitest'
import { expectOk } from '../../testing/goods.ts'
import { startShop, testApp } from '../../testing/shop.ts'

test('control characters and halves of emojis are removed from all texts in a request', async () => {
  const { owner } = await startShop()
  // Half an emoji remains if a program cuts a text off in the middle of an emoji.
  const card = { owner_name: 'Bi\u0000lal \ud83d', bank_details: { bank: 'Meezan\u0007\uFFFF' } }
  expect((await owner.patch('/shops/current', card)).status).toBe(204)
  // `cleanTexts` leaves a blank at the end of the name, where the half emoji stood. The expected
  // 'Bilal' has none, so trimming has to come after the cleaning.
  expect((await owner.get('/shops/current')).body).toMatchObject({
    owner_name: 'Bilal',
    bank_details: { bank: 'Meezan' },
  })
  // `%00` is decoded to a NUL character, which PostgreSQL refuses in a text. Values from the path
  // must be cleaned, too, so that this ends as an unknown phone number.
  expect((await owner.get('/parties/by-phone/%00')).status).toBe(404)
  // The server stores the cart of a held sale without a schema, so the names of its fields are cleaned, too.
  const cart = { lines: [], 'no\u0000te\ud83d': 'Blue cover' }
  const held = await owner.post('/sales/held', { total: 0, items: 1, cart })
  expect(held.body.cart).toEqual({ lines: [], note: 'Blue cover' })
})

// A lone `%` can't be decoded. The date has the right form, but PostgreSQL has no year 0.
test.each([
  ['an invalid URL', '/files/%', 'unreadable'],
  ['a date in the year 0', '/exports/expenses?date_from=0000-01-01', 'validation'],
])('%s is refused with an error message in English and Urdu', async (_, path, code) => {
  const { owner } = await startShop()
  const { body } = await owner.get(path)
  expect(body.error).toMatchObject({
    code,
    message_en: expect.any(String),
    message_ur: expect.any(String),
  })
})

test('an id in upper case is treated as the same id', async () => {
  const { owner } = await startShop()
  const [{ id: drawer }] = (await owner.get('/ledger/accounts')).body
  const transfer = { from_account_id: drawer, to_account_id: drawer.toUpperCase(), amount: 5 }
  // Both ids name one account. If they were compared as sent, the different case would hide that,
  // and the transfer would pass as one between two accounts.
  expect((await owner.post('/ledger/transfers', transfer)).code).toBe('same_account')

  const party = (await owner.post('/parties', { name: 'Ali', kinds: ['customer'] })).body.id
  const paid = (
    await owner.post('/payments', { party_id: party.toUpperCase(), direction: 'in', amount: 700 })
  ).body
  await owner.post('/payments', { party_id: party, direction: 'in', amount: 50 })
  // Times such as 9:05 are cut out, so that the comparison doesn't fail if a minute passes between
  // the two requests.
  const receipt = async (id: string) =>
    (await owner.get(`/payments/${id}/receipt`)).body.replace(/\d\d?:\d\d/g, '')
  expect(await receipt(paid.id.toUpperCase())).toBe(await receipt(paid.id))
})

test.each([{}, { 'idempotency-key': 'a key' }])(
  'a request body with 100,000 nested brackets is refused (%o)',
  async (key) => {
    const { owner } = await startShop()
    // `cleanTexts` gives up at the 21st bracket, where the depth exceeds 20. Without that limit,
    // its recursion would overflow the stack, and `handleError` would report a `fault`.
    const body = `{"notes":${'['.repeat(100_000)}${']'.repeat(100_000)}}`
    const headers = { 'content-type': 'application/json', ...key } as Record<string, string>
    // The second route has no body in its contract, so only the idempotency check reads the body.
    for (const path of ['/payments', `/payments/settle/${crypto.randomUUID()}`])
      expect([400, 404]).toContain((await owner.post(path, body, headers)).status)
  },
)

test.each([
  { page: 'release 1.3.0 (no release header)', release: {} },
  { page: 'another release', release: { 'x-release': '1.9.0' } },
])(
  'a page of $page has to reload, but its offline writes and retries are still accepted',
  async ({ release }) => {
    const { id, owner } = await startShop()
    const { app } = await testApp()
    // Returns the error code if there is one, otherwise the status, so one comparison covers both
    // outcomes.
    const send = async (method: 'GET' | 'POST', path: string, payload?: object, headers = {}) => {
      const page = { authorization: `Bearer ${owner.token}`, 'x-shop-id': id, 'x-device-key': 'a till' }
      const url = `/api/v1${path}`
      const answer = await app.inject({ method, url, payload, headers: { ...page, ...release, ...headers } })
      return answer.json().error?.code ?? answer.statusCode
    }
    const [category] = (await owner.get('/expenses/categories')).body
    const tea = { category_id: category.id, amount: 50 }
    expect(await send('GET', '/expenses')).toBe('older_screen')
    expect(await send('POST', '/expenses', tea)).toBe('older_screen')
    // The outdated page stays signed in.
    expect(await send('GET', '/me')).toBe(200)

    // `x-made-at` marks a write that waited offline. The same expense without these headers was
    // refused just before.
    const waited = { 'x-made-at': new Date().toISOString(), 'idempotency-key': 'waited' }
    expect(await send('POST', '/expenses', tea, waited)).toBe(200)
    // The server of the old release has saved this expense, but its answer was lost.
    await expectOk(owner.post('/expenses', tea, { 'idempotency-key': 'lost' }))
    // The same key and content as in the request before: the retry must get an answer instead of
    // `older_screen`.
    expect(await send('POST', '/expenses', tea, { 'idempotency-key': 'lost' })).toBe(200)
    // One expense is 'waited', the other 'lost'. The refused write saved nothing, and the retry
    // added no third.
    expect((await owner.get('/expenses')).body).toHaveLength(2)
  },
)
