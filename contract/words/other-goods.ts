/*
 * Every text, on a screen or on paper, speaks of phones and IMEIs, which most shops trade. For other goods the same sentence
 * names those instead: "Laptops sold", "No item in stock". So a new text speaks of phones too, and is right everywhere.
 * Only the system's own texts may come here, and before values are filled in: a customer called Phone Bazaar stays that.
 */

/** What a shop trades that trades no phones. */
export type OtherGoods = 'laptops' | 'items'

/** By the lines that its plan names (`modules`). Nothing for a shop of phones, whatever else it sells. */
export const otherGoods = (modules: string[] | null): OtherGoods | undefined =>
  !modules?.includes('no_mobiles') ? undefined : modules.includes('laptops') ? 'laptops' : 'items'

interface Noun {
  latin: [one: string, many: string]
  urdu: [one: string, many: string]
}
const nouns: Record<OtherGoods, Noun> = {
  laptops: { latin: ['laptop', 'laptops'], urdu: ['لیپ ٹاپ', 'لیپ ٹاپس'] },
  items: { latin: ['item', 'items'], urdu: ['آئٹم', 'آئٹمز'] },
}

/** "Not as told (PTA / condition)", "colour, PTA, battery": the PTA registers nothing but mobiles. */
const ofPta = / \([^()]*\bPTA\b[^()]*\)|[,،] PTA\b(?: status| اسٹیٹس)?/g

/** "Karachi Mobiles" is a shop in an example, whatever it sells. Urdu writes only such names in the English plural. */
const isShop = (word: string, before: string) => word === 'Mobiles' && /\p{Lu}\p{L}* $/u.test(before)

const capital = (text: string) => text.charAt(0).toUpperCase() + text.slice(1)

function inLatin(text: string, { latin: [one, many] }: Noun): string {
  const renamed = text
    // Laptops and the like are told by the same noun.
    .replace(
      /\b(phone|mobile)(s?)(?:, tablets?, (?:(?:smart )?watch(?:es)?|ghari(?:yan)?))?(?:,| and| aur) laptops?\b/gi,
      '$1$2',
    )
    // After a name, before "number" or "kar" and in two more places a phone is what one calls. In braces stands a value.
    .replace(
      /(\{|\bname,? (?:or )?|\bsupplier |\bgive the customer's )?\b(phone|mobile)(s?)\b(?! (?:number|no\b|kar(?:e|ein|na)?\b))/gi,
      (whole, called, word: string, plural, at: number, all: string) => {
        if (called || isShop(whole, all.slice(0, at))) return whole
        const noun = plural ? many : one
        return word[0] === word[0]!.toLowerCase() ? noun : capital(noun)
      },
    )
    .replace(
      /(?:15-digit |15 hindson ka )?\bIMEI(s?)\b(?: (?:\/|or|ya) serial\b)?(?: number)?/g,
      'serial number$1',
    )
    .replace(ofPta, '')
    .replace(/\b(a)n? (?=laptop|serial)/gi, '$1 ')
    .replace(/\b(a)n? (?=item)/gi, '$1n ')
    .replace(/([.?!] )(serial)/g, (_, end, word) => end + capital(word))
    // "Phones and items" are all items, and so are accessories.
    .replace(RegExp(`\\b(${one})s?(?: and| aur| or| ya| /) ${one}(s?)\\b`, 'gi'), '$1$2')
    .replace(/\bitems?, (?=accessories\b)/gi, '')
  return text[0] === text[0]?.toUpperCase() ? capital(renamed) : renamed
}

const inUrdu = (text: string, { urdu: [one, many] }: Noun): string =>
  text
    .replace(/(?:موبائل|فون)(?:، ٹیبلٹ، (?:(?:اسمارٹ )?واچ|گھڑی(?:اں)?))?(?:،| اور) لیپ ٹاپ/g, 'موبائل')
    .replace(
      /(^|\P{L})(موبائل(?!ز)|فون)(وں|ز)?(?!\p{L}| نمبر| کر(?:ے|یں|نا)?(?!\p{L}))/gu,
      (_, before, _word, plural) => before + (plural ? many : one),
    )
    .replace(ofPta, '')
    .replace(/(?:15 ہندسوں کا )?IMEI(?: (?:\/|یا) سیریل)?(?: نمبر)?/g, 'سیریل نمبر')
    .replace(RegExp(`${one}(?: اور| یا| /) (?=${one})`, 'g'), '')
    .replace(/آئٹمز?، (?=ایکسیسریز)/g, '')

interface Texts {
  en: string
  roman?: string
  ur: string
}

/** A text of the system as a shop of these goods reads it. */
export function adaptToGoods<T extends Texts>(texts: T, goods: OtherGoods | undefined): T {
  if (!goods) return texts
  const noun = nouns[goods]
  return {
    ...texts,
    en: inLatin(texts.en, noun),
    ...(texts.roman !== undefined && { roman: inLatin(texts.roman, noun) }),
    ur: inUrdu(texts.ur, noun),
  }
}

/** The name of a count of phones. A shop of accessories has one only where it had phones, and then they were phones. */
export const adaptDeviceCount = <T extends Texts>(texts: T, goods: OtherGoods | undefined): T =>
  goods === 'items' ? texts : adaptToGoods(texts, goods)
