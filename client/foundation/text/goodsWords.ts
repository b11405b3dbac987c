import type { TextKey } from '../../texts/index.ts'
import { tradeLines } from '../connection/session.ts'
import type { Texts } from './dictionary.ts'

type Said = TextKey | Texts
type Words = Partial<Record<TextKey, Said>>

/** What stands for texts that speak of phones where the goods are none. */
const neutral: Words = {
  'counter.addStockHint': 'goods.addStockHint',
  'counter.search': 'goods.search',
  'counter.tapPhone': 'goods.tapItem',
  'counter.phoneAndCost': 'goods.stepItems',
  'counter.whichPhone': { en: 'Which item?', roman: 'Kaun sa item?', ur: 'کون سا آئٹم؟' },
  'counter.addAnother': { en: '+ Another one', roman: '+ Ek aur', ur: '+ ایک اور' },
  'counter.seeList': { en: 'See all', roman: 'Sab dekhein', ur: 'سب دیکھیں' },
  'counter.noStock': { en: 'Nothing in stock', roman: 'Stock mein kuch nahi', ur: 'اسٹاک میں کچھ نہیں' },
  'counter.searchSold': {
    en: 'Find what was sold: serial number, buyer’s name or phone',
    roman: 'Bika maal dhoondein: serial number, gahak ka naam ya number',
    ur: 'بکا مال تلاش کریں: سیریل نمبر، گاہک کا نام یا نمبر',
  },
  'counter.backInStock': {
    en: 'Back in stock',
    roman: 'Wapas stock mein aa gaya',
    ur: 'واپس اسٹاک میں آ گیا',
  },
  'purchase.chooseTitle': 'goods.chooseTitle',
  'purchase.fromDealerHint': 'goods.fromDealerHint',
  'purchase.noDevices': 'goods.none',
  'purchase.walkIn': { en: 'From a customer', roman: 'Gahak se', ur: 'گاہک سے' },
  'purchase.fromCustomer': {
    en: 'Buy from a customer',
    roman: 'Gahak se khareedein',
    ur: 'گاہک سے خریدیں',
  },
  'purchase.fromCustomerHint': {
    en: 'Someone came to sell his own. Check it is not stolen.',
    roman: 'Koi apni cheez bechne aaya hai. Check karein ke chori ki na ho.',
    ur: 'کوئی اپنی چیز بیچنے آیا ہے۔ چیک کریں کہ چوری کی نہ ہو۔',
  },
  'purchase.selectSeller': { en: 'Who is selling it?', roman: 'Kaun bech raha hai?', ur: 'کون بیچ رہا ہے؟' },
  'ret.homeLabel': 'goods.returned',
  'ret.reason.fault': { en: 'Faulty', roman: 'Kharabi hai', ur: 'خرابی ہے' },
  'ret.reason.not_as_told': {
    en: 'Not as told',
    roman: 'Jaisa bataya waisa nahi',
    ur: 'جیسا بتایا ویسا نہیں',
  },
  'ret.reason.another_phone': { en: 'Wants another one', roman: 'Doosra chahiye', ur: 'دوسرا چاہیے' },
  'ret.sellAnother': {
    en: 'Sell something else to this customer',
    roman: 'Isi customer ko kuch aur bechein',
    ur: 'اسی گاہک کو کچھ اور بیچیں',
  },
  'stock.searchPlaceholder': 'goods.search',
  'stock.seenBefore': {
    en: 'This has been in your shop before',
    roman: 'Yeh pehle bhi aap ki dukaan mein aa chuka hai',
    ur: 'یہ پہلے بھی آپ کی دکان میں آ چکا ہے',
  },
  'stock.notSeen': {
    en: 'New, not seen before',
    roman: 'Naya, pehle kabhi nahi aaya',
    ur: 'نیا، پہلے کبھی نہیں آیا',
  },
}

const laptops = { en: 'laptops', roman: 'laptop', ur: 'لیپ ٹاپ' }

/** Without mobiles, all units are laptops. */
const ofLaptops: Words = {
  'audit.phones': laptops,
  'counter.phones': laptops,
  'ov.phones': laptops,
  'ret.t.phones': laptops,
  'home.inStock': { en: 'Laptops in stock', roman: 'Stock mein laptop', ur: 'اسٹاک میں لیپ ٹاپ' },
  'home.phonesSold': { en: 'Laptops sold: {{n}}', roman: 'Bike laptop: {{n}}', ur: 'بکے لیپ ٹاپ: {{n}}' },
  'ov.phonesSold': { en: 'Laptops sold', roman: 'Laptop bike', ur: 'لیپ ٹاپ بکے' },
  'ov.phonesBought': { en: 'Laptops bought', roman: 'Laptop khareede', ur: 'لیپ ٹاپ خریدے' },
  'audit.stock': { en: 'Laptops in stock', roman: 'Stock mein laptop', ur: 'اسٹاک میں لیپ ٹاپ' },
  'audit.journey.soldTo': {
    en: 'Laptops sold to them',
    roman: 'Jo laptop inhein beche',
    ur: 'جو لیپ ٹاپ انہیں بیچے',
  },
  'audit.journey.boughtFrom': {
    en: 'Laptops bought from them',
    roman: 'Jo laptop in se khareede',
    ur: 'جو لیپ ٹاپ ان سے خریدے',
  },
  'stock.countBy.all': { en: '{{n}} laptops', roman: '{{n}} laptop', ur: '{{n}} لیپ ٹاپ' },
  'unit.phones': { en: 'Laptops', roman: 'Laptops', ur: 'لیپ ٹاپ' },
  'unit.noPhones': {
    en: 'No laptops bought or sold yet',
    roman: 'Abhi koi laptop khareeda ya becha nahi',
    ur: 'ابھی کوئی لیپ ٹاپ خریدا یا بیچا نہیں',
  },
}

/** A text for goods that are no phones, whatever else the shop sells: a cable, a laptop known by its serial number. */
export const neutralWords = (key: TextKey): Said => neutral[key] ?? key

/** A text as this shop reads it. */
export function wordsOfShop(key: TextKey): Said {
  const { mobiles, devices } = tradeLines()
  return mobiles ? key : (devices && ofLaptops[key]) || neutralWords(key)
}
