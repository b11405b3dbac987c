/*
 * Checks that the server names what a shop trades in (phones, laptops or items) while typed names
 * stay unchanged. Each case prepares a shop, sets its modules and sells a cable, plus one unit if
 * the case has a `paper`. It then reads an English day export, an Urdu journey of the customer,
 * the Urdu nightly message, a refused repair and the sheet options, and compares their wording
 * with the case.
 */
import { expect, test } from 'vitest'
import { shopDay } from '../../contract/days.ts'
import type { NotificationMessage } from '../../contract/settings/messages.ts'
import { sql } from '../core/database/database.ts'
import { download } from '../testing/downloads.ts'
import { addParty, enterItem, enterPhone, expectOk, itemLine, sell, unitLine } from '../testing/goods.ts'
import { startShop, testApp } from '../testing/shop.ts'
import { travelTo } from '../testing/worked-example.ts'

/**
 * Replaces the whole list of modules on the shop's business, directly in the database.
 */
const setTrade = async (shop: string, modules: string[]) =>
  (await testApp()).database.transaction((tx) =>
    tx.run(
      sql`update business set modules = ${modules} where id = (select business_id from shop where id = ${shop})`,
    ),
  )

// A case without `paper` sells no unit, so it also has no `paperUr` or `night` to look for.
test.each([
  {
    goods: 'phones',
    modules: ['laptops', 'accessories'],
    paper: 'Phones sold,1',
    paperUr: 'جو موبائل انہیں بیچے,1',
    night: 'بکے فون: 1',
    refusal: ['Pick the customer and write the name of the phone.', 'گاہک چنیں اور موبائل کا نام لکھیں۔'],
  },
  {
    goods: 'laptops',
    modules: ['no_mobiles', 'laptops', 'accessories'],
    paper: 'Laptops sold,1',
    paperUr: 'جو لیپ ٹاپ انہیں بیچے,1',
    night: 'بکے لیپ ٹاپ: 1',
    refusal: ['Pick the customer and write the name of the laptop.', 'گاہک چنیں اور لیپ ٹاپ کا نام لکھیں۔'],
  },
  {
    goods: 'items',
    modules: ['no_mobiles', 'accessories'],
    refusal: ['Pick the customer and write the name of the item.', 'گاہک چنیں اور آئٹم کا نام لکھیں۔'],
  },
])('the server too speaks of $goods, and leaves names as they were typed', async (expected) => {
  // Set the time to midday: until 06:00, the sheet would be that of the day before.
  await travelTo(shopDay(new Date()))
  const shop = await startShop('Phone Bazaar')
  const { id, owner } = shop
  const { id: party_id } = await addParty(owner, 'Mobile Zone')
  const cable = await enterItem(owner, { name: 'Phone cable' })
  // Enter the unit before `setTrade`: the laptops case also uses `enterPhone`, and only the
  // modules differ afterwards.
  const devices = expected.paper ? [unitLine(await enterPhone(owner), 45_000)] : []
  await setTrade(id, expected.modules)
  await sell(owner, { party_id, devices, misc: [itemLine(cable, 1, 300)] })

  const day = String(await download(shop, '/exports/day?format=csv&lang=en'))
  const journey = String(await download(shop, `/exports/parties/${party_id}/journey?format=csv&lang=ur`))
  // Save the language first, because the request for the daily report doesn't name one.
  await expectOk(owner.put('/notifications/settings', { owner_whatsapp: '03001112223', language: 'ur' }))
  const night = (await expectOk<NotificationMessage>(owner.post('/notifications/daily-report', {}))).body
  // Without a `party_id` the repair is refused, and the refusal carries both languages.
  const refused = await owner.post('/repairs', { device_desc: 'Phone Bazaar', fault_text: 'dead' })
  const { fields } = await expectOk<{ fields: string[] }>(owner.get('/devices/sheet-options'))

  expect(day).toContain('Phone cable,Mobile Zone')
  expect(night).toContain('Phone Bazaar')
  expect(fields.includes('imei')).toBe(expected.goods === 'phones')
  expect(refused.body.error).toMatchObject({
    message_en: expected.refusal[0],
    message_ur: expected.refusal[1],
  })
  // With no unit sold, the papers must not mention phones at all. The pattern has the plural
  // `Phones`, because the typed names `Phone Bazaar` and `Phone cable` may appear.
  if (expected.paper) {
    expect(day).toContain(expected.paper)
    expect(journey).toContain(expected.paperUr)
    expect(night).toContain(expected.night)
  } else expect(day + journey + night).not.toMatch(/Phones|موبائل|فون/)
})
