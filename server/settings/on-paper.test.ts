import { expect, test } from 'vitest'
import type { SettingsChanges } from '../../contract/settings/changes.ts'
import { defaultSettings } from '../../contract/settings/settings.ts'
import { enterPhone, expectOk, sell } from '../testing/goods.ts'
import { startShop } from '../testing/shop.ts'

const allOn = Object.fromEntries(Object.keys(defaultSettings.print_prefs).map((option) => [option, true]))

const filledIn = {
  legal_name: 'Noor Telecom',
  tagline: 'Honest prices',
  address: 'Shop 14, Hall Road',
  phone: '03001112223',
  whatsapp: '03004445556',
  email: 'shop@noor.example',
  website: 'noor.example/shop',
  registration_no: 'LCCI-771',
  opening_hours: 'Fridays closed',
  owner_name: 'Asif Mehmood',
  ntn: '7654321-0',
  strn: '3277876111111',
  fbr_pos_id: 'POS-990011',
  receipt_footer: 'Come again',
  terms: 'No return after a week',
} satisfies SettingsChanges

test("a bill shows the shop's details from the settings, except for those that are switched off", async () => {
  const { owner } = await startShop()
  const change = (changes: SettingsChanges) => expectOk(owner.patch('/shops/current', changes))
  await change({
    ...filledIn,
    owner_cnic: '35202-1234567-1',
    business_type: 'partnership',
    established_year: 2012,
    social: { tiktok: '@noorphones' },
    bank_details: { iban: 'PK36SCBL' },
    invoice_prefix: 'nm',
    currency: { symbol: 'PKR', position: 'after', decimals: 2 },
    print_prefs: allOn,
  })
  const phone = await enterPhone(owner)
  const { id } = await sell(owner, { devices: [{ device_id: phone.id, price: 45_000 }], paid: 45_000 })
  const print = async () => (await owner.get(`/sales/${id}/receipt`)).body as string

  const bill = await print()
  const others = ['Partnership', 'Since 2012', '@noorphones', 'PK36SCBL', 'NM-000001', '45,000.00']
  expect([...Object.values(filledIn), ...others].filter((text) => !bill.includes(text))).toEqual([])
  expect(bill).not.toContain('35202')

  const switches = {
    tagline: filledIn.tagline,
    ntn: filledIn.ntn,
    owner: filledIn.owner_name,
    bank: 'PK36SCBL',
    terms: filledIn.terms,
    social: '@noorphones',
  }
  for (const [option, text] of Object.entries(switches)) {
    await change({ print_prefs: { ...allOn, [option]: false } })
    const without = await print()
    expect(Object.values(switches).filter((shown) => !without.includes(shown))).toEqual([text])
  }
})
