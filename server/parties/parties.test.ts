import { beforeAll, expect, test } from 'vitest'
import { addDays, shopDay } from '../../contract/days.ts'
import { normalizeText, soundOf } from '../../contract/search.ts'
import { phoneSpellings } from '../../contract/typed/spellings.ts'
import { sql } from '../core/database/database.ts'
import { startShop, type TestShop, testApp } from '../testing/shop.ts'

let shop: TestShop
beforeAll(async () => {
  shop = await startShop()
  for (const party of [
    { name: 'Ali 100%', phone: '03001234567', cnic: '35202-1234567-1', kinds: ['customer'] },
    { name: 'Bilal_Traders', phone: '+966501234567', kinds: ['supplier', 'shop'] },
    { name: 'Sana', name_ur: 'ثناء', phone: null, kinds: ['customer'] },
    { name: 'M. Shahid Butt', phone: '0321-7654321', city: 'Gujranwala', kinds: ['customer'] },
    { name: 'علی', phone: null, kinds: ['customer'] },
  ]) {
    await shop.owner.post('/parties', party)
  }
})

test.each([
  { q: '3001234567', found: ['Ali 100%'] },
  { q: '+92 300 1234567', found: ['Ali 100%'] },
  { q: '+92 300 12', found: ['Ali 100%'] },
  // A number that was copied from a phone's contacts, with invisible direction marks.
  { q: '\u202a+92 300 1234567\u202c', found: ['Ali 100%'] },
  { q: '3520212345671', found: ['Ali 100%'] },
  { q: '%', found: ['Ali 100%'] },
  { q: '_', found: ['Bilal_Traders'] },
  { q: 'sana', found: ['Sana'] },
  { q: 'ثنا', found: ['Sana'] },
  { q: 'butt  shahid.', found: ['M. Shahid Butt'] },
  { q: 'shahid 0321', found: ['M. Shahid Butt'] },
  // `1` and `0300` are two search terms, not the beginning of one phone number.
  { q: 'ali 1 0300', found: ['Ali 100%'] },
  { q: 'butt gujranwala', found: ['M. Shahid Butt'] },
  { q: 'guj', found: ['M. Shahid Butt'] },
  { q: 'gu', found: [] },
  { q: '۰۳۲۱ ۷۶۵', found: ['M. Shahid Butt'] },
  { q: 'shahid 0300', found: [] },
  // An Arabic keyboard writes the name with another last letter. Names that only sound alike come last.
  { q: 'علي', found: ['علی', 'Ali 100%'] },
  { q: 'ali', found: ['Ali 100%', 'علی'] },
  { q: 'شاہد بٹ', found: ['M. Shahid Butt'] },
  { q: 'shaid 0321', found: ['M. Shahid Butt'] },
  { q: 'shaid malik', found: [] },
  // A search with an honorific, such as `sb` or `ji`, also finds names without it.
  { q: 'shahid butt sb', found: ['M. Shahid Butt'] },
  { q: 'ali bhai ji', found: ['Ali 100%', 'علی'] },
  { q: 'shaid', as_written: 'true', found: [] },
  { q: 'شاہد', as_written: 'true', found: ['M. Shahid Butt'] },
  { q: "' or 1=1 --", found: [] },
  { kind: 'shop', found: ['Bilal_Traders'] },
  { with_balance: 'true', found: [] },
  { q: 'a', first: 'supplier', found: ['Bilal_Traders', 'M. Shahid Butt', 'Sana', 'Ali 100%'] },
  { found: ['علی', 'M. Shahid Butt', 'Sana', 'Bilal_Traders', 'Ali 100%'] },
])('a search for parties finds exactly those in "found": %j', async ({ found, ...filter }) => {
  const query = new URLSearchParams(filter as Record<string, string>)
  const { body } = await shop.owner.get(`/parties?${query}`)
  expect(body.map((party: { name: string }) => party.name)).toEqual(found)
})

test('search text is normalized the same way in SQL and in TypeScript', async () => {
  const { database } = await testApp()
  const everyLetter = Array.from({ length: 0x700 }, (_, code) => String.fromCharCode(code))
    .concat([
      ...'\u00a0’\u200b\u200c\u200d\u200e\u200f\u2010\u2013\u2015\u202a\u202c\u202e\u2066\u2067\u2068\u2069',
    ])
    // Skip other Latin letters: databases differ in how they convert them to lower case.
    .filter((letter) => /[\t\n\r -~\u00a0\u0600-\u06ff’\u2000-\u2069]/.test(letter))
  const saved = await database.transaction((tx) =>
    tx.list<{ letter: string; folded: string }>(
      sql`select letter, folded(letter) as folded from unnest(${everyLetter}::text[]) letter`,
    ),
  )
  expect(saved.map((row) => row.folded.trim())).toEqual(saved.map((row) => normalizeText(row.letter)))
})

test('the phonetic key of a name is the same in SQL and in TypeScript', async () => {
  const names = [
    ...[
      'Shahid',
      'Shaid',
      'شاہد',
      'M. Shoaib  Sheikh',
      'Abdullah شاہ',
      'Ch. Riaz & Sons',
      'Zulfiqar ذوالفقار علی',
    ],
    ...[' ', '2', 'ee', 'Ayesha Bibi', 'عائشہ بی بی', 'Phool Khan-Jee', 'Evaz Wahab', 'Yahya', 'hh aa ii'],
  ]
  const { database } = await testApp()
  const phoneticKeys = await database.transaction((tx) =>
    tx.list<{ sounds: string }>(sql`select sounds(name) from unnest(${names}::text[]) name`),
  )
  expect(phoneticKeys.map((row) => row.sounds.trim())).toEqual(names.map(soundOf))
})

test('a change of a party’s city keeps its other fields, and a duplicate phone number is rejected', async () => {
  const { owner } = shop
  const ali = (await owner.get('/parties/by-phone/03001234567')).body
  expect((await owner.patch(`/parties/${ali.id}`, { city: 'Lahore' })).body).toEqual({
    ...ali,
    city: 'Lahore',
  })
  const { body: named } = await owner.post('/parties', {
    name: 'Asif',
    name_ur: 'آصف',
    kinds: ['customer'],
  })
  const rename = async (change: object) => (await owner.patch(`/parties/${named.id}`, change)).body.name_ur
  expect(await rename({ name: 'Asif', city: 'Lahore' })).toBe('آصف')
  expect(await rename({ name: 'Atif' })).toBe(null)
  expect(await rename({ name: 'Kashif', name_ur: 'کاشف' })).toBe('کاشف')
  const taken = await owner.post('/parties', { name: 'Ali again', phone: '03001234567', kinds: ['customer'] })
  expect(taken.body.error).toMatchObject({
    code: 'party_phone_exists',
    message_en: expect.stringContaining('Ali 100%'),
  })
  expect((await owner.get('/parties/by-phone/03009999999')).status).toBe(404)
})

test.each(phoneSpellings)(
  'a phone number typed as %s is stored in the standard format, and finds its party',
  async (text, stored) => {
    const { owner } = shop
    const add = (phone: string) =>
      owner.post('/parties', { name: `Of ${stored}`, phone, kinds: ['customer'] })
    await add(text)
    const him = expect.objectContaining({ name: `Of ${stored}`, phone: stored })
    expect((await owner.get(`/parties?q=${encodeURIComponent(text)}`)).body).toEqual([him])
    expect((await owner.get(`/parties/by-phone/${encodeURIComponent(text)}`)).body).toEqual(him)
    expect((await add(stored)).code).toBe('party_phone_exists')
  },
)

test('deleting a party hides it if it has payments, removes it if not, and is rejected while its khata is open', async () => {
  const { owner } = shop
  const add = async (name: string, phone: string) =>
    (await owner.post('/parties', { name, phone, kinds: ['customer'] })).body.id
  const [usedPartyId, unusedPartyId] = [
    await add('Dealt with', '03111111111'),
    await add('Never seen', '03222222222'),
  ]
  const { id: payment } = (
    await owner.post('/payments', { party_id: usedPartyId, direction: 'out', amount: 500 })
  ).body
  expect((await owner.delete(`/parties/${usedPartyId}`)).code).toBe('party_balance_open')
  await owner.post('/payments', { party_id: usedPartyId, direction: 'in', amount: 500 })
  const salesman = await shop.hire('salesman')
  expect((await salesman.delete(`/parties/${usedPartyId}`)).code).toBe('forbidden')

  for (const id of [usedPartyId, unusedPartyId])
    expect((await owner.delete(`/parties/${id}`)).status).toBe(204)
  expect((await owner.get('/parties?q=e')).body.map((party: { name: string }) => party.name)).toEqual([
    'Bilal_Traders',
  ])
  expect((await owner.get(`/parties/${usedPartyId}`)).body.name).toBe('Dealt with')
  expect((await owner.get(`/parties/${unusedPartyId}`)).status).toBe(404)

  // Another party can have the phone number now. When the khata is open again, the deleted party is listed again.
  expect(
    (await owner.post('/parties', { name: 'Next', phone: '03111111111', kinds: ['customer'] })).status,
  ).toBe(200)
  await owner.post(`/payments/${payment}/void`, { reason: 'never paid' })
  expect((await owner.get('/parties?with_balance=true')).body).toMatchObject([
    { name: 'Dealt with', balance: -500 },
  ])
  expect((await owner.get('/exports/parties?format=csv')).body).toMatch(/Dealt with.*Next/s)
})

test('a deleted party is restored for good if its khata gets a balance again', async () => {
  const { owner } = await startShop('Hall Road Mobiles')
  const him = { name: 'Kashif', phone: '03111111112', kinds: ['customer'] }
  const { id } = (await owner.post('/parties', him)).body
  const pay = async (direction: string) =>
    (await owner.post('/payments', { party_id: id, direction, amount: 500 })).body
  const given = await pay('out')
  await pay('in')
  expect((await owner.delete(`/parties/${id}`)).status).toBe(204)
  await owner.post(`/payments/${given.id}/void`, { reason: 'never paid' })
  const expectHimListed = async () => {
    expect((await owner.post('/parties', { ...him, name: 'Again' })).code).toBe('party_phone_exists')
    expect((await owner.get('/parties')).body).toMatchObject([{ name: 'Kashif' }])
    expect((await owner.get(`/parties/by-phone/${him.phone}`)).body.id).toBe(id)
    expect((await owner.get('/exports/parties?format=csv')).body).toContain('Kashif')
  }
  await expectHimListed()
  await pay('out')
  expect((await owner.get(`/parties/${id}`)).body.balance).toBe(0)
  await expectHimListed()
})

test('a deleted party is restored if the amount of an old payment changes, but not if only its note changes', async () => {
  const { owner } = await startShop('Hall Road Mobiles')
  const { id } = (await owner.post('/parties', { name: 'Kashif', kinds: ['customer'] })).body
  const pay = async (direction: string) =>
    (await owner.post('/payments', { party_id: id, direction, amount: 500 })).body
  await pay('out')
  let payment = await pay('in')
  expect((await owner.delete(`/parties/${id}`)).status).toBe(204)
  const reason = 'a slip'
  for (const [change, listed] of [
    [{ amount: 500, notes: 'By his son' }, []],
    [{ amount: 400 }, [{ name: 'Kashif', balance: 100 }]],
  ] as const) {
    payment = (await owner.put(`/payments/${payment.id}`, { ...change, reason })).body
    expect((await owner.get('/parties')).body).toMatchObject(listed)
  }
})

test('reminders are filtered by the days since the last khata entry, and a repeated request creates no second one', async () => {
  const { owner } = await startShop('Hall Road Mobiles')
  const owes = async (name: string, phone: string | null, days: number) => {
    const { id } = (await owner.post('/parties', { name, phone, kinds: ['customer'] })).body
    const as_of = addDays(shopDay(new Date()), -days)
    await owner.post(`/ledger/parties/${id}/opening-balance`, { party_owes: true, amount: 2_500, as_of })
    return id
  }
  await owes('Recent', '03005550001', 2)
  const old = await owes('Old', '03005550002', 20)
  const silent = await owes('No phone', null, 40)
  const names = async (minDays: number) =>
    (await owner.get(`/notifications/reminders?min_days=${minDays}`)).body.map(
      (row: { name: string }) => row.name,
    )
  expect(await names(0)).toEqual(['No phone', 'Old', 'Recent'])
  expect(await names(15)).toEqual(['No phone', 'Old'])

  const { body } = await owner.post('/notifications/reminders', { party_ids: null, min_days: 15 })
  expect(body).toMatchObject([
    { status: 'queued', recipient: '03005550002', link: expect.stringContaining('wa.me/923005550002?text=') },
  ])
  const again = await owner.post('/notifications/reminders', { party_ids: [old], min_days: 0 })
  expect(again.body[0].id).toBe(body[0].id)
  expect((await owner.post('/notifications/reminders', { party_ids: [silent], min_days: 0 })).code).toBe(
    'no_phone',
  )
  await owner.post(`/notifications/${body[0].id}/mark-sent`)
  expect((await owner.get('/notifications/reminders')).body[1].last_reminded_at).toBeTruthy()
})

test.each([
  ['the phone number', { phone: '03331234567', city: 'Okara' }, '03331234567'],
  ['without a phone number, the address and city', { city: 'Lahore', address: 'Gali 7' }, 'Gali 7, Lahore'],
  ['without phone number and address, the CNIC', { cnic: '35202-7654321-1' }, '35202-7654321-1'],
  ['nothing if none of these is known', {}, null],
])('the list of payments shows beside a party’s name, to identify the party: %s', async (_, his, known) => {
  const { id } = (await shop.owner.post('/parties', { name: 'Namesake', kinds: ['customer'], ...his })).body
  await shop.owner.post('/payments', { party_id: id, direction: 'in', amount: 500 })
  expect((await shop.owner.get('/payments')).body[0]).toMatchObject({
    party_id: id,
    party_phone_or_city: known,
  })
})

test('a party saved with an honorific, such as "Imran Bhai", comes first in a search for that honorific', async () => {
  const { owner } = await startShop()
  for (const name of ['Imran Bhai', 'Imran'])
    await owner.post('/parties', { name, phone: null, kinds: ['customer'] })
  const find = async (q: string) =>
    (await owner.get(`/parties?q=${q}`)).body.map((party: { name: string }) => party.name)
  expect([await find('imran bhai'), await find('imran sb')]).toEqual([
    ['Imran Bhai', 'Imran'],
    ['Imran', 'Imran Bhai'],
  ])
})
