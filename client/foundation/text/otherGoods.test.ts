/*
 * Checks that the texts a shop reads name the goods it trades. Most tests first set the session's
 * modules with `trade`, then look up a key with `findShopText`, which reads the trade anew on each
 * call, so the order of these two steps matters. The expected words show which path a key took:
 * replaced by another key's text, left unchanged, or adapted word by word. The last tests skip
 * session and dictionary and pass texts straight to `adaptToGoods`.
 */
import { beforeEach, expect, test } from 'vitest'
import { adaptToGoods } from '../../../contract/words/other-goods.ts'
import { signIn } from '../../testing/server.ts'
import type { TextKey } from '../../texts/index.ts'
import { useSession } from '../connection/session.ts'
import { loadHelpTexts } from '../kit/helpNotes.ts'
import { findShopText, nonPhoneText } from './otherGoods.ts'

// `trade` spreads the signed-in `me`, so there must be a session before a test calls it.
beforeEach(() => signIn())

/**
 * The list of modules is built anew on each call and replaces the previous plan. After
 * `trade('laptops')`, a call of `trade('accessories')` leaves `no_mobiles` and `accessories`,
 * without laptops.
 */
const trade = (...modules: string[]) =>
  useSession.setState(({ me }) => ({ me: { ...me!, plan: { modules: ['no_mobiles', ...modules] } } }))

// Each row holds a key, the English text for a shop with laptops, and the one for accessories
// alone. `counter.search` shows the order of lookup: without devices `goods.searchItems` comes
// first, while a laptop shop falls through to `goods.search`. Rows with the same text twice, such
// as `party.phone`, guard words that must not change.
test.each<[TextKey, laptops: string, accessories: string]>([
  ['hub.r.byType.d', 'Laptops: count, cost and retail value.', 'Items: count, cost and retail value.'],
  ['counter.rTitleNew', 'Take a laptop for repair', 'Take an item for repair'],
  [
    'hub.r.returns.d',
    'Laptops and items that came back, and those sent back to dealers.',
    'Items that came back, and those sent back to dealers.',
  ],
  ['inv.search', 'Bill no, name, phone or serial number', 'Bill no, name, phone or serial number'],
  ['party.phone', 'Mobile number', 'Mobile number'],
  ['ret.reason.not_as_told', 'Not as told', 'Not as told'],
  [
    'plist.customerHint',
    'Laptops for sale with what customers ask about — model, storage, RAM, colour, condition, battery — and the price. No serial number, no cost.',
    'Items for sale with what customers ask about — model, storage, RAM, colour, condition, battery — and the price. No serial number, no cost.',
  ],
  [
    'delchk.c.not_in_shop',
    '{{phone}} is not in the shop any more.',
    '{{phone}} is not in the shop any more.',
  ],
  [
    'ai.hint',
    'Ask about your own shop: sales, udhaar, a laptop by serial number, stock, best sellers, rates. It only reads your records.',
    'Ask about your own shop: sales, udhaar, stock, best sellers, rates. It only reads your records.',
  ],
  ['barcode.backfillResult', '{{d}} laptops and {{i}} items got a barcode.', '{{i}} items got a barcode.'],
  ['devx.problem.phone_needs_imei', 'a mobile needs an IMEI', 'a mobile needs an IMEI'],
  ['counter.search', "Item, serial number or person's name", "Item, code or person's name"],
  ['counter.tapPhone', 'Tap the laptop you are selling', 'Add the items you are selling'],
  [
    'count.steps',
    'Scan every laptop and item on the shelf (or type the code). Then press "Check against stock": what is missing and what should not be there.',
    'Scan every item on the shelf (or type the code). Then press "Check against stock": how many of each you scanned, beside what the records have.',
  ],
  ['purchase.chooseTitle', 'Where is the stock coming from?', 'Where is the stock coming from?'],
  [
    'old.withGoodsD',
    'Laptops, accessories: choose what, how many and the rate. The total is worked out for you.',
    'Accessories: choose what, how many and the rate. The total is worked out for you.',
  ],
  [
    'audit.prod.moneyOfAllGoods',
    'Units and the list are laptops; net sales and profit hold all goods.',
    'Units and the list are items; net sales and profit hold all goods.',
  ],
  ['printers.kindHint.receipt', "Small bills and a laptop's slip", "Small bills and an item's slip"],
])('%s speaks of what the shop trades', (key, laptops, accessories) => {
  trade('laptops')
  expect(findShopText(key)?.en).toBe(laptops)
  // The same key is read again after the switch. Adapted texts are cached separately for laptops
  // and items, so the laptop wording from above must not turn up here.
  trade('accessories')
  expect(findShopText(key)?.en).toBe(accessories)
})

test('in all three languages, and of a single item in a shop of phones', () => {
  trade('laptops')
  // The placeholder stays, because the lookup fills in no values. English takes the plural here,
  // while Roman Urdu and Urdu keep one form.
  expect(findShopText('stock.countBy.all')).toEqual({
    en: '{{n}} laptops',
    roman: '{{n}} laptop',
    ur: '{{n}} لیپ ٹاپ',
  })
  // `nonPhoneText` always adapts to items and ignores the trade set above, so a laptop shop gets
  // "item" here, too.
  expect(nonPhoneText('ret.reason.fault')).toEqual({
    en: 'Fault in the item',
    roman: 'Item mein kharabi',
    ur: 'آئٹم میں خرابی',
  })
})

test("notes on the age of stock speak of laptops, and a salesman's own phone stays one", async () => {
  // The help notes are loaded before the first lookup, since `findShopText` gives undefined for a
  // key that the dictionary lacks.
  await loadHelpTexts('en')
  trade('laptops')
  // `phoneNotesPattern` keeps most notes under `help.settings.` unchanged but lets those starting
  // with `age` through, so this one is adapted and the fingerprint note below isn't.
  expect(findShopText('help.settings.ageFresh.body')?.en).toMatch(/^The audit calls a laptop fresh/)
  expect(findShopText('help.settings.fingerprint.body')?.en).toContain('on his own phone')
  // Messages are searched for IMEIs alone.
  expect(findShopText('help.wa.enter.body')?.en).toContain('phone is matched by IMEI')
  expect(findShopText('help.wa.page.example')?.en).toContain('opens with phone')
  trade('accessories')
  // For items, `findAdaptedText` returns notes under `help.settings.` as they are, so the same key
  // that said "laptop" above says "phone" here.
  expect(findShopText('help.settings.ageFresh.body')?.en).toMatch(/^The audit calls a phone fresh/)
  // What is owed on a phone was sold when the shop had phones; of its accessories these pages tell nothing.
  expect(findShopText('help.party.unitsReceivable.title')?.en).toBe('They owe (phones)')
  // This key is swapped for `goods.auditNote` when the shop has no devices, so the wording comes
  // from another entry and not from replacing words.
  expect(findShopText('help.audit.body')?.en).not.toContain('in stock')
  // As the field's own label says: a cover fits a phone, whatever the shop sells.
  expect(findShopText('help.items.compatible.title')?.en).toBe('Fits (phone / model)')
  // The night report counts no covers, and no model of them runs out.
  expect(findShopText('help.notif.dailyReport.body')?.en).not.toContain('sold')
  // It buys from dealers alone, whose goods need no ID check.
  expect(findShopText('help.purchase.source.body')?.en).toMatch(/^Choose who sold you the stock/)
  // Examples are swapped along with their notes: this one is read from
  // `help.purchase.packUnit.example`, and the next from `help.report.next7.example`.
  expect(findShopText('help.purchase.review.example')?.en).toContain('24 pieces')
  expect(findShopText('help.report.tab.estimate.example')?.en).toContain('Sunday')
  // It has no list of models, and buys from dealers alone.
  expect(findShopText('help.more.group.stock.body')?.en).toMatch(/^Things you count/)
  expect(findShopText('help.more.tile.addStock.body')?.en).toContain('from a dealer')
})

test('a list of devices is one noun in every language, whatever it calls a watch', () => {
  const list = {
    en: 'phones, tablets, watches and laptops',
    roman: 'mobile, tablet, ghariyan aur laptop',
    ur: 'موبائل، ٹیبلٹ، گھڑیاں اور لیپ ٹاپ',
  }
  // Four kinds of goods shrink to one noun. Replacing just the first word would leave "laptops,
  // tablets, watches and laptops".
  expect(adaptToGoods(list, 'laptops')).toEqual({ en: 'laptops', roman: 'laptop', ur: 'لیپ ٹاپ' })
})

test('who is to be rung is rung, and a serial number is named once', () => {
  const late = {
    en: 'The phone is late, ring him',
    roman: 'Phone late hai, usay phone kar lein',
    ur: 'فون لیٹ ہے، اسے فون کریں',
  }
  // The first "phone" is the goods and changes; the second belongs to the verb for calling and
  // stays.
  expect(adaptToGoods(late, 'laptops')).toEqual({
    en: 'The laptop is late, ring him',
    roman: 'Laptop late hai, usay phone kar lein',
    ur: 'لیپ ٹاپ لیٹ ہے، اسے فون کریں',
  })
  const number = { en: 'its IMEI or serial', roman: 'IMEI ya serial ke sath', ur: 'IMEI یا سیریل کے ساتھ' }
  // "IMEI or serial" becomes one "serial number". The Roman Urdu text began with a capital, so its
  // replacement does too, while "its" keeps the English one in lower case.
  expect(adaptToGoods(number, 'laptops')).toEqual({
    en: 'its serial number',
    roman: 'Serial number ke sath',
    ur: 'سیریل نمبر کے ساتھ',
  })
})

test('the shop of an example keeps its name', () => {
  const example = { en: 'Karachi Mobiles sent 4 mobiles', ur: 'کراچی موبائلز سے 4 موبائل' }
  // The capitalised name stays while the counted noun after the 4 changes. The example has no
  // Roman Urdu, and the result needs none.
  expect(adaptToGoods(example, 'items')).toEqual({
    en: 'Karachi Mobiles sent 4 items',
    ur: 'کراچی موبائلز سے 4 آئٹم',
  })
})
