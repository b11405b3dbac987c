import { act, cleanup, fireEvent, screen, waitFor, within } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import { BarcodeSettings } from '../../../contract/settings/labels.ts'
import type { ShopSettings } from '../../../contract/settings/settings.ts'
import { queryCache } from '../../foundation/connection/queryCache.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { useSyncDocumentLanguage, withDocumentLanguage } from '../../foundation/documents/language.ts'
import { formatMoney, setCurrencySettings } from '../../foundation/format/index.ts'
import { aRecord } from '../../testing/blank.ts'
import { shopSettings } from '../../testing/records.ts'
import { openScreen, tap, typeText } from '../../testing/screen.tsx'
import { mockServer, refusal } from '../../testing/server.ts'
import { SettingsPage } from './SettingsPage.tsx'

afterEach(() => {
  setCurrencySettings()
  localStorage.removeItem('veltora.printers')
  vi.restoreAllMocks()
})

function Shell() {
  useSyncDocumentLanguage(true)
  return <SettingsPage />
}

/** Opens the settings with a mock server that stores what the page sends. */
async function openSettings(stored: Partial<ShopSettings> = {}, more: Parameters<typeof mockServer>[0] = {}) {
  const server = { shop: shopSettings(stored), sent: [] as object[] }
  mockServer({
    'GET /me': () => useSession.getState().me!,
    'GET /shops/current': () => server.shop,
    'PATCH /shops/current': ({ body }) => {
      server.sent.push(body)
      server.shop = { ...server.shop, ...body } as ShopSettings
    },
    ...more,
  })
  await openScreen(<Shell />)
  return server
}

// Find the elements directly: queries by label or role take seconds on a page of this size.
const field = (label: string) =>
  (document.querySelector(`input[aria-label="${label}"]`) ??
    document.getElementById(screen.getByText(label).closest('label')!.htmlFor)) as HTMLInputElement
const button = (testid: string) => screen.getByTestId<HTMLButtonElement>(testid)
const findSaveBar = () => screen.queryByTestId('save-bar')

test.each([
  {
    card: 'owner',
    typed: { 'Owner / proprietor name': ' Asif ' },
    sent: { owner_name: 'Asif', owner_cnic: null },
  },
  { card: 'tax', typed: { NTN: ' 12-3 ', STRN: '  ' }, sent: { ntn: '12-3', strn: null, fbr_pos_id: null } },
  {
    card: 'audit',
    typed: { 'High value from (Rs.)': '', 'Top product from (% of units sold)': '35' },
    sent: { audit_prefs: { ...shopSettings().audit_prefs, high_value: 0, top_share: 35 } },
  },
  {
    card: 'items',
    typed: { Dozen: '0', Box: '6', Carton: '' },
    sent: {
      item_prefs: { ...shopSettings().item_prefs, units: { piece: 1, dozen: 12, box: 6, carton: 120 } },
    },
  },
  {
    card: 'devices',
    typed: { 'Grades of used units (comma separated)': 'A, B ,, Kit، a' },
    sent: { device_prefs: { require_lock_check: false, grades: ['a', 'b', 'kit'], cpid_label: '' } },
  },
])('saving the $card card sends only its own fields', async ({ card, typed, sent }) => {
  const server = await openSettings()
  for (const [label, text] of Object.entries(typed)) typeText(field(label), text)
  await tap(button(`save-${card}`))
  expect(server.sent).toEqual([sent])
  await within(button(`save-${card}`)).findByText('Saved')
})

test.each([
  { trades: 'laptops', cards: 1 },
  { trades: 'accessories', cards: 0 },
])('the settings of a shop that sells only $trades have no fields for phones', async ({ trades, cards }) => {
  await openSettings({}, { 'GET /barcodes/settings': aRecord(BarcodeSettings) })
  screen.getByText('Prefix + number (VQ000123)')
  act(() => useSession.setState(({ me }) => ({ me: { ...me!, plan: { modules: ['no_mobiles', trades] } } })))
  expect(screen.queryAllByTestId('save-devices')).toHaveLength(cards)
  for (const text of [/CP ID/, /^Tablets and/, /^Prefix \+ number/])
    expect(screen.queryByText(text)).toBeNull()
})

test('saving one settings card keeps unsaved input in the others, and changes made on another device', async () => {
  const server = await openSettings()
  typeText(field('City'), 'Multan')
  typeText(field('NTN'), '111')
  server.shop = { ...server.shop, strn: '222', receipt_footer: 'Thanks' }
  await tap(button('save-tax'))
  expect(server.shop).toMatchObject({ ntn: '111', strn: '222', receipt_footer: 'Thanks', city: null })
  await screen.findByDisplayValue('Thanks')
  expect(field('City').value).toBe('Multan')

  typeText(field('Invoice prefix'), '')
  server.shop = { ...server.shop, tax_rate: 17 }
  await tap(within(findSaveBar()!).getByRole('button'))
  expect(server.sent[1]).toMatchObject({ city: 'Multan', tax_rate: 17, invoice_prefix: 'INV' })
  await expect.poll(findSaveBar).toBeNull()
})

test('saving a new barcode prefix keeps the barcode type that another device has chosen', async () => {
  const sent: object[] = []
  let barcodes = aRecord(BarcodeSettings)
  await openSettings(
    {},
    {
      'GET /barcodes/settings': () => barcodes,
      'PATCH /barcodes/settings': ({ body }) => void sent.push(body),
    },
  )
  barcodes = { ...barcodes, type: 'qr' }
  typeText(field('Shop prefix'), 'HR')
  await tap(button('save-barcodes'))
  expect(sent).toMatchObject([{ type: 'qr', prefix: 'HR' }])
})

test('the save bar disappears if the change is reverted, and shows the error if saving is rejected', async () => {
  await openSettings({}, { 'PATCH /shops/current': refusal(403, 'forbidden') })
  typeText(field('City'), 'Multan')
  typeText(field('City'), '')
  expect(findSaveBar()).toBeNull()
  typeText(field('City'), 'Multan')
  await tap(within(findSaveBar()!).getByRole('button'))
  await within(findSaveBar()!).findByRole('alert')
  expect(field('City').value).toBe('Multan')
})

test('a cleared age band stays empty, and its settings card can’t be saved', async () => {
  await openSettings()
  typeText(field('Fresh up to (days)'), '')
  expect([field('Fresh up to (days)').value, button('save-audit').disabled]).toEqual(['', true])
})

test.each([
  { typed: 'moneytalks', example: 'YTMMM', maySave: true },
  { typed: 'MONEYTALKM', example: 'YTMMM', maySave: false },
  { typed: 'MONEY TALK', example: 'KHBBB', maySave: false },
  { typed: '', example: 'KHBBB', maySave: true },
])('the code word "$typed" gives the example price code $example', async ({ typed, example, maySave }) => {
  await openSettings({ label_code_word: 'ABCDEFGHIJ' })
  typeText(field('Code word (10 letters)'), typed)
  expect(screen.getByTestId('codeword-example').textContent).toBe(`Example: 45000 = ${example}`)
  expect(button('codeword-save').disabled).toBe(!maySave)
})

test('a price code pattern can be saved only if the server’s preview accepts it', async () => {
  const server = await openSettings(
    {},
    {
      'POST /labels/price-code/preview': ({ body }) =>
        new Set(body.pattern.digits).size < 10
          ? refusal(422, 'validation_error')
          : { codes: [{ amount: 950, code: 'OTH' }], overlap: [] },
    },
  )
  await tap(field('Use my own pattern'))
  expect(button('save-price-code').disabled).toBe(true)
  await screen.findByText('OTH')
  typeText(field('Sign for 1'), 'Qw')
  await screen.findByText(/Every digit needs its own sign/)
  expect(button('save-price-code').disabled).toBe(true)
  typeText(field('Sign for 1'), 'z')
  await screen.findByText('OTH')
  await tap(button('save-price-code'))
  expect(server.shop.price_code?.digits.join('')).toBe('PZWERTYUIO')
})

test('a new currency applies to all amounts, and a new shop language to printed documents', async () => {
  const server = await openSettings({ default_locale: 'en' })
  fireEvent.click(screen.getByText('PKR'))
  fireEvent.click(screen.getByText('After (500 PKR)'))
  await tap(button('save-currency'))
  expect(formatMoney(5)).toBe('5 PKR')

  server.shop = { ...server.shop, default_locale: 'ur' }
  await act(() => queryCache.invalidateQueries())
  await expect.poll(() => withDocumentLanguage('/api/v1/sales/7/receipt')).toContain('lang=ur')
  expect(withDocumentLanguage('/api/v1/exports/day')).toContain('lang=en')
})

test('a failed test print shows its error, and the question whether the page printed right stays', async () => {
  vi.spyOn(window, 'open').mockReturnValue(null)
  await openSettings({}, { 'GET /labels/printer-test': refusal(403, 'forbidden') })
  const printer = within(screen.getByTestId('printer-a4'))
  await tap(printer.getByRole('button', { name: /^Test print/ }))
  await printer.findByRole('alert')
  expect(printer.getByText(/Did the test page print right/)).toBeTruthy()
})

test('a tested printer keeps its test date after a change of connection, but not after the answer "No"', async () => {
  const tested = { ok: '2025-03-07T09:00:00Z', asked: true }
  localStorage.setItem('veltora.printers', JSON.stringify({ sticker: tested, a4: tested }))
  await openSettings()
  const [sticker, a4] = [screen.getByTestId('printer-sticker'), screen.getByTestId('printer-a4')]
  await tap(within(sticker).getByText('Bluetooth'))
  await tap(within(a4).getByRole('button', { name: /^No / }))
  expect(sticker.textContent).toMatch(/tested 07-03-2025.*A USB cable is the sure way/)
  expect(a4.textContent).toMatch(/Not tested yet.*Try this/)
  expect(JSON.parse(localStorage.getItem('veltora.printers')!).a4).toEqual({ asked: false, failed: true })
})

test('if the page is left during a save, the settings card later shows the server’s value, not the old input', async () => {
  const server = await openSettings({ owner_name: 'Asif' })
  typeText(field('Owner / proprietor name'), 'Haji Asif')
  fireEvent.click(button('save-owner'))
  cleanup()
  await waitFor(() => expect([server.sent.length, queryCache.isMutating()]).toEqual([1, 0]))

  // Another device has changed the owner's name in the meantime.
  server.shop.owner_name = 'Bilal'
  await openScreen(<Shell />)
  expect(field('Owner / proprietor name').value).toBe('Bilal')
})
