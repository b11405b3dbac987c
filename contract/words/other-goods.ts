/*
 * All texts of the system speak of phones, because most shops sell phones. For a shop that sells none, this file replaces those
 * words: "Laptops sold", "No item in stock".
 *
 * Use it before values are filled into a text. Otherwise a customer called Phone Bazaar gets another name.
 */

/** The goods of a shop that sells no phones. */
export type NonPhoneGoods = 'laptops' | 'items'

/** Returns what a shop without phones sells: laptops, or only items. Returns undefined for a shop that sells phones. */
export const nonPhoneGoods = (modules: string[] | null): NonPhoneGoods | undefined =>
  !modules?.includes('no_mobiles') ? undefined : modules.includes('laptops') ? 'laptops' : 'items'

interface Noun {
  latin: [one: string, many: string]
  urdu: [one: string, many: string]
}
const nouns: Record<NonPhoneGoods, Noun> = {
  laptops: { latin: ['laptop', 'laptops'], urdu: ['لیپ ٹاپ', 'لیپ ٹاپس'] },
  items: { latin: ['item', 'items'], urdu: ['آئٹم', 'آئٹمز'] },
}

/**
 * Matches mentions of PTA, as in "Not as told (PTA / condition)". They are removed for shops that sell no phones, because PTA
 * registers only phones.
 */
const ptaMentionPattern = / \([^()]*\bPTA\b[^()]*\)|[,،] PTA\b(?: status| اسٹیٹس)?/g

/** Whether "Mobiles" is part of a shop's name, such as "Karachi Mobiles". Such a name isn't replaced. */
const isShopName = (word: string, before: string) => word === 'Mobiles' && /\p{Lu}\p{L}* $/u.test(before)

const capitalize = (text: string) => text.charAt(0).toUpperCase() + text.slice(1)

function replaceInLatin(text: string, { latin: [one, many] }: Noun): string {
  const replaced = text
    // Shorten lists such as "phones, tablets, watches and laptops" to "phones", which is replaced below.
    .replace(
      /\b(phone|mobile)(s?)(?:, tablets?, (?:(?:smart )?watch(?:es)?|ghari(?:yan)?))?(?:,| and| aur) laptops?\b/gi,
      '$1$2',
    )
    // Don't replace "phone" where it means a phone number or a call.
    .replace(
      /(\{|\bname,? (?:or )?|\bsupplier |\bgive the customer's )?\b(phone|mobile)(s?)\b(?! (?:number|no\b|kar(?:e|ein|na)?\b))/gi,
      (match, ignoredPrefix, word: string, plural, offset: number, fullText: string) => {
        if (ignoredPrefix || isShopName(match, fullText.slice(0, offset))) return match
        const noun = plural ? many : one
        return word[0] === word[0]!.toLowerCase() ? noun : capitalize(noun)
      },
    )
    .replace(
      /(?:15-digit |15 hindson ka )?\bIMEI(s?)\b(?: (?:\/|or|ya) serial\b)?(?: number)?/g,
      'serial number$1',
    )
    .replace(ptaMentionPattern, '')
    .replace(/\b(a)n? (?=laptop|serial)/gi, '$1 ')
    .replace(/\b(a)n? (?=item)/gi, '$1n ')
    .replace(/([.?!] )(serial)/g, (_, end, word) => end + capitalize(word))
    // Avoid "items and items" and "items, accessories".
    .replace(RegExp(`\\b(${one})s?(?: and| aur| or| ya| /) ${one}(s?)\\b`, 'gi'), '$1$2')
    .replace(/\bitems?, (?=accessories\b)/gi, '')
  return text[0] === text[0]?.toUpperCase() ? capitalize(replaced) : replaced
}

const replaceInUrdu = (text: string, { urdu: [one, many] }: Noun): string =>
  text
    .replace(/(?:موبائل|فون)(?:، ٹیبلٹ، (?:(?:اسمارٹ )?واچ|گھڑی(?:اں)?))?(?:،| اور) لیپ ٹاپ/g, 'موبائل')
    .replace(
      /(^|\P{L})(موبائل(?!ز)|فون)(وں|ز)?(?!\p{L}| نمبر| کر(?:ے|یں|نا)?(?!\p{L}))/gu,
      (_, before, _word, plural) => before + (plural ? many : one),
    )
    .replace(ptaMentionPattern, '')
    .replace(/(?:15 ہندسوں کا )?IMEI(?: (?:\/|یا) سیریل)?(?: نمبر)?/g, 'سیریل نمبر')
    .replace(RegExp(`${one}(?: اور| یا| /) (?=${one})`, 'g'), '')
    .replace(/آئٹمز?، (?=ایکسیسریز)/g, '')

interface Texts {
  en: string
  roman?: string
  ur: string
}

export function adaptToGoods<T extends Texts>(texts: T, goods: NonPhoneGoods | undefined): T {
  if (!goods) return texts
  const noun = nouns[goods]
  return {
    ...texts,
    en: replaceInLatin(texts.en, noun),
    ...(texts.roman !== undefined && { roman: replaceInLatin(texts.roman, noun) }),
    ur: replaceInUrdu(texts.ur, noun),
  }
}

/**
 * Replaces "phones" by "laptops" in a text beside a number of units, if the shop sells laptops but no phones. In a shop that
 * sells only accessories, the text stays unchanged, because the number can include old phones.
 */
export const adaptDeviceCount = <T extends Texts>(texts: T, goods: NonPhoneGoods | undefined): T =>
  goods === 'items' ? texts : adaptToGoods(texts, goods)
