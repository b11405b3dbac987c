import type { TextKey } from '../../texts/index.ts'
import { tradeLines } from '../connection/session.ts'
import { dictionary, type Texts } from './dictionary.ts'

/*
 * The texts speak of phones and IMEIs, which most shops trade. For other goods the same sentence names those instead:
 * "Laptops sold", "No item in stock". So a new text speaks of phones too, and is right everywhere.
 */

interface Noun {
  latin: [one: string, many: string]
  urdu: [one: string, many: string]
}
const laptop: Noun = { latin: ['laptop', 'laptops'], urdu: ['لیپ ٹاپ', 'لیپ ٹاپس'] }
const item: Noun = { latin: ['item', 'items'], urdu: ['آئٹم', 'آئٹمز'] }

/** In these a phone is somebody's number, the user's own device, what a cover fits, or a mobile beside other kinds. */
const ofNoGoods =
  /^(acc|admin|app|appLink|auth|biz|control|cred|devcat|docShare|fbr|fguide|field|fp|inst|landing|lib|locked|logins|look|more|notif|offline|otp|party|pguide|pin|pkg|printers|prov|ptachk|sec|settings|site|staff)\.|^(barcode\.typeNote|stock\.(kind|countBy)\.phone|wa\.pastePh)$/

/** So are these notes, and examples that name a phone. */
const notesOfPhones =
  /^help\.((admin|biz|cred|fbr|imei|locked|logins|look|notif|provider|pta|ptachk|sec|settings|tid)\.|barcode\.type|device\.lockItem|more\.fingerprint|stock\.verify\.egadget)/
const phoneModel =
  /iPhone|Redmi|Galaxy|Samsung|Tecno|Infinix|Oppo|Vivo|Spark|\bA\d\d\b|آئی ?فون|ریڈ ?می|سام ?سنگ|گلیکسی|انفنکس|ٹیکنو|اوپو|ویوو/i

/** A shop of accessories alone is shown these only where it had phones, and then they were phones. */
const ofFormerPhones =
  /^(audit|counter|ov|ret\.t)\.phones(Sold|Bought)?$|^audit\.(journey\.|udhaar\.phones$)|^unit\./

/** What the first step of a purchase and the search say without mobiles, and further texts without any devices. */
const withoutMobiles: Partial<Record<TextKey, TextKey>> = {
  'counter.search': 'goods.search',
  'purchase.chooseTitle': 'goods.chooseTitle',
  'purchase.fromDealerHint': 'goods.fromDealerHint',
  'counter.phoneAndCost': 'goods.stepItems',
}
const withoutDevices: Partial<Record<TextKey, TextKey>> = {
  'counter.addStockHint': 'goods.addStockHint',
  'counter.tapPhone': 'goods.tapItem',
  'home.inStock': 'goods.inStock',
  'purchase.noDevices': 'goods.none',
  'ret.homeLabel': 'goods.returned',
}

/** "Not as told (PTA / condition)": the PTA registers nothing but mobiles. */
const ofPta = / \([^()]*\bPTA\b[^()]*\)/

const capital = (text: string) => text.charAt(0).toUpperCase() + text.slice(1)

function inLatin(text: string, { latin: [one, many] }: Noun): string {
  const renamed = text
    // Laptops and the like are told by the same noun.
    .replace(
      /\b(phone|mobile)(s?)(?:, tablets?, (?:smart )?watch(?:es)?)?(?:,| and| aur) laptops?\b/gi,
      '$1$2',
    )
    // After a name, before "number" and in two more places a phone is what one calls. In braces stands a value.
    .replace(
      /(\{\{|\bname,? (?:or )?|\bsupplier |\bgive the customer's )?\b(phone|mobile)(s?)\b(?! (?:number|no\b))/gi,
      (whole, called, word: string, plural) => {
        if (called) return whole
        const noun = plural ? many : one
        return word[0] === word[0]!.toLowerCase() ? noun : capital(noun)
      },
    )
    .replace(/(?:15-digit |15 hindson ka )?\bIMEI(s?)\b(?: \/ serial\b)?(?: number)?/g, 'serial number$1')
    .replace(ofPta, '')
    .replace(/\b(a)n? (?=laptop|serial)/gi, '$1 ')
    .replace(/\b(a)n? (?=item)/gi, '$1n ')
    .replace(/([.?!] )(serial)/g, (_, end, word) => end + capital(word))
    // "Phones and items" are all items.
    .replace(RegExp(`\\b${one}s?(?: and| aur| or| ya| /) (?=${one}s?\\b)`, 'gi'), '')
  return text[0] === text[0]?.toUpperCase() ? capital(renamed) : renamed
}

const inUrdu = (text: string, { urdu: [one, many] }: Noun): string =>
  text
    .replace(/(?:موبائل|فون)(?:، ٹیبلٹ، (?:اسمارٹ )?واچ)?(?:،| اور) لیپ ٹاپ/g, 'موبائل')
    .replace(
      /(^|\P{L})(موبائل|فون)(وں|ز)?(?!\p{L}| نمبر)/gu,
      (_, before, _word, plural) => before + (plural ? many : one),
    )
    .replace(ofPta, '')
    .replace(/(?:15 ہندسوں کا )?IMEI(?: \/ سیریل)?(?: نمبر)?/g, 'سیریل نمبر')
    .replace(RegExp(`${one}(?: اور| یا| /) (?=${one})`, 'g'), '')

// Every screen reads its texts again each time it is drawn.
const renamed = new Map([laptop, item].map((noun) => [noun, new WeakMap<Texts, Texts>()]))

function named(key: string, noun: Noun): Texts | undefined {
  const texts = dictionary.get(key)
  if (!texts || ofNoGoods.test(key)) return texts
  if (
    key.startsWith('help.') &&
    (notesOfPhones.test(key) || phoneModel.test(`${texts.en} ${texts.roman} ${texts.ur}`))
  )
    return texts
  const known = renamed.get(noun)!
  if (!known.has(texts))
    known.set(texts, {
      en: inLatin(texts.en, noun),
      roman: inLatin(texts.roman, noun),
      ur: inUrdu(texts.ur, noun),
    })
  return known.get(texts)
}

/** A text for goods that are no phones, whatever else the shop sells: a cable, a laptop known by its serial number. */
export const neutralWords = (key: TextKey): Texts => named(key, item)!

/** A text as this shop reads it. */
export function textOfShop(key: string): Texts | undefined {
  const { mobiles, devices } = tradeLines()
  if (mobiles) return dictionary.get(key)
  const own = (!devices && withoutDevices[key as TextKey]) || withoutMobiles[key as TextKey]
  if (own || (!devices && ofFormerPhones.test(key))) return dictionary.get(own ?? key)
  return named(key, devices ? laptop : item)
}
