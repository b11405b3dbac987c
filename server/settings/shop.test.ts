import { expect, test } from 'vitest'
import { defaultSettings } from '../../contract/settings/settings.ts'
import { createUploadForm, sendRequest, startShop } from '../testing/shop.ts'

const png = (content: string) =>
  Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), Buffer.from(content)])

test("saving some settings doesn't change the other settings", async () => {
  const { id, owner } = await startShop('Hall Road Mobiles')
  const read = async () => (await owner.get('/shops/current')).body
  // The default phone is the number with which the owner signed up.
  const phone = expect.stringMatching(/^03\d{9}$/)
  expect(await read()).toEqual({
    ...defaultSettings,
    phone,
    name: 'Hall Road Mobiles',
    city: 'Lahore',
    default_locale: 'en',
  })

  await owner.patch('/shops/current', {
    name_ur: 'ہال روڈ موبائلز',
    tagline: 'Since 1999',
    // The number of a landline is accepted, too.
    phone: '04235761234',
    print_prefs: { qr: false },
  })
  await sendRequest(
    '/shops/current',
    { name: 'Hall Road Mobiles', name_ur: null, city: null, tax_rate: 18, no_such_field: 1 },
    { method: 'PATCH', token: owner.token, shop: id },
  )
  await owner.patch('/shops/current', { tagline: '  ', audit_prefs: { high_value: 80_000 } })
  expect(await read()).toEqual({
    ...defaultSettings,
    name: 'Hall Road Mobiles',
    name_ur: 'ہال روڈ موبائلز',
    phone: '04235761234',
    city: null,
    default_locale: 'en',
    tax_rate: 18,
    print_prefs: { ...defaultSettings.print_prefs, qr: false },
    audit_prefs: { ...defaultSettings.audit_prefs, high_value: 80_000 },
  })

  // A renamed shop does not keep its old name on Urdu papers.
  await owner.patch('/shops/current', { name: 'Noor Mobiles' })
  expect((await owner.get('/me')).body.shops[0]).toMatchObject({
    name: 'Noor Mobiles',
    name_ur: null,
    city: null,
  })
})

test.each([
  ['name', { name: ' A ' }],
  ['tax_rate', { tax_rate: 101 }],
  ['phone', { phone: '0300-1234567' }],
  ['label_code_word', { label_code_word: 'ABCDEFGHIA' }],
  ['audit_prefs.age_bands', { audit_prefs: { age_bands: [15, 30, 30, 90] } }],
  ['item_prefs.units.box', { item_prefs: { units: { box: 0 } } }],
  ['currency.symbol', { currency: { symbol: '$', position: 'before', decimals: 0 } }],
  [
    'price_code',
    { price_code: { digits: [...'QWERTYUIOP'], lakh: 'L', thousand: 'L', hundred: 'H', style: 'short' } },
  ],
])('an invalid %s is rejected with the name of the field, and nothing is saved', async (field, change) => {
  const { owner } = await startShop()
  const answer = await owner.patch('/shops/current', { ...change, city: 'Multan' })
  expect(answer).toMatchObject({ status: 422, body: { error: { details: { field } } } })
  expect((await owner.get('/shops/current')).body.city).toBe('Lahore')
})

test("a salesman can't change the settings, or read the code word for costs and the owner's CNIC", async () => {
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  await owner.patch('/shops/current', {
    label_code_word: 'PAKISTNZOR',
    owner_cnic: '35202-1234567-1',
    invoice_prefix: 'HR',
  })
  const { body } = await salesman.get('/shops/current')
  expect(body).toMatchObject({ label_code_word: null, owner_cnic: null, invoice_prefix: 'HR' })
  expect((await (await hire('manager')).get('/shops/current')).body.label_code_word).toBe('PAKISTNZOR')
  expect((await salesman.patch('/shops/current', { name: 'Mine now' })).code).toBe('forbidden')
})

test("another shop can't open a shop's pictures, and files that are no images or too large are rejected", async () => {
  const { owner, hire } = await startShop()
  const { owner: stranger } = await startShop()
  const salesman = await hire('salesman')
  const { path } = (
    await salesman.post('/files?purpose=cnic', ...(await createUploadForm(png('card'), 'card.png')))
  ).body

  const found = await owner.get(`/files/${path}`)
  expect(found.status).toBe(200)
  expect(found.headers).toMatchObject({ 'content-type': 'image/png', 'x-content-type-options': 'nosniff' })
  expect((await stranger.get(`/files/${path}`)).status).toBe(404)
  expect((await owner.get(`/files/..%2F..%2Fserver.lock`)).status).toBe(404)

  const drawing = await createUploadForm(Buffer.from('<svg onload="alert(1)"/>'), 'card.png')
  expect((await salesman.post('/files', ...drawing)).code).toBe('no_picture')
  expect(
    (await salesman.post('/files', ...(await createUploadForm(new Uint8Array(16_000_000), 'big.png')))).code,
  ).toBe('too_large')
  expect((await salesman.post('/files', {})).code).toBe('no_file')
})

test('a new logo replaces the old one, and only the owner can delete the logo', async () => {
  const { owner, hire } = await startShop()
  const upload = async (content: string) =>
    owner.post('/shops/current/logo', ...(await createUploadForm(png(content), 'logo.png')))
  const logo = async () => (await owner.get('/shops/current')).body.logo_path

  expect((await upload('first')).status).toBe(204)
  const first = await logo()
  await upload('second')
  expect((await owner.get(`/files/${first}`)).status).toBe(404)
  expect((await owner.get(`/files/${await logo()}`)).status).toBe(200)
  expect((await owner.delete('/shops/current/logo')).status).toBe(204)
  expect((await owner.delete('/shops/current/logo')).status).toBe(204)
  expect(await logo()).toBeNull()
  expect((await (await hire('manager')).delete('/shops/current/logo')).code).toBe('forbidden')
})

test("a receipt shows the shop's tax numbers and footer, even if the footer was entered in another language", async () => {
  const { owner } = await startShop()
  await owner.patch('/shops/current', {
    ntn: '1234567-8',
    fbr_pos_id: '987654',
    receipt_footer_ur: 'شکریہ',
    terms: 'Seven days',
    print_prefs: { terms: false },
  })
  const party = (await owner.post('/parties', { name: 'Hamza', kinds: ['customer'] })).body.id
  const payment = (await owner.post('/payments', { party_id: party, direction: 'in', amount: 500 })).body.id
  const { body } = await owner.get(`/payments/${payment}/receipt?lang=en`)
  expect(body.replace(/<[^>]*>/g, '')).toContain('NTN 1234567-8 · FBR POS 987654')
  expect(body).toContain('شکریہ')
  expect(body).not.toContain('Seven days')
})
