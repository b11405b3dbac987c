/*
 * Compares what somebody types in a search with saved names. The server uses it, and so do devices without a connection.
 * Different keyboards write the same Urdu name with different characters, so both sides are normalized first.
 */
import { deviceCategories, deviceConditions, ptaStatuses } from './stock/values.ts'

/** Replaces the digits of Urdu and Arabic keyboards by 0 to 9. */
export const foldDigits = (text: string) =>
  // In both alphabets, the character codes of the digits end in 0x0 to 0x9.
  text.replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) % 16))

/** Letters that look the same to a reader. */
const letterVariants = { ا: 'أإآٱ', ی: 'يىئ', ک: 'ك', ہ: 'هةۃھۂۀ', و: 'ؤ', ن: 'ں', ے: 'ۓ' }
const letterByVariant = new Map(
  Object.entries(letterVariants).flatMap(([letter, others]) => [...others].map((other) => [other, letter])),
)
// Ignored characters: hamza, tatweel, vowel signs, direction marks, and the apostrophe of D'Souza.
const ignoredCharacters = /[ءـ\u064b-\u065f\u0670\u200b-\u200f\u202a-\u202e\u2066-\u2069'’]/g
/** Characters that a search ignores, such as spaces, hyphens and the commas in numbers. */
const separatorPattern = /[\s.,()+/،۔\u2010-\u2015-]+/g

/** Normalizes a text for comparison. The database function `folded` does the same. */
export const normalizeText = (text: string) =>
  foldDigits(text.toLowerCase())
    .replace(ignoredCharacters, '')
    .replace(separatorPattern, ' ')
    .replace(/[\u0622-\u06d3]/g, (letter) => letterByVariant.get(letter) ?? letter)
    .trim()

/**
 * Splits a search text into words. A match contains all of them, in any order.
 *
 * A phone number is one word, without its country code: +92 300 1234567 becomes 3001234567. A document number such as R-42 is one
 * word, too.
 */
export const splitSearch = (search: string) =>
  search
    .replace(/(^|\D)(?:\+|00)92[\s(-]*0?[\s)-]*(?=3)/, '$1')
    .split(/\s+/)
    .map(normalizeText)
    .filter(Boolean)
    .join('\n')
    // Join the groups of a number, such as "0300 1234567", but not the 2 and the phone number in "Ali 2 0301".
    .replace(/(\d\d)\s(?!03)(?=\d)/g, '$1')
    .split('\n')
    .filter(Boolean)
    // Remove the country code of Pakistan, and the 00 of other countries: numbers are saved without them.
    .map((word) => word.replace(/^(00)?920?(?=[1-9]\d{8,9}$)/, '').replace(/^00(?=[1-9]\d{8})/, ''))

/** Removes the words of respect behind a name: Imran bhai (brother), Aslam sb (short for sahib, mister), Rubina ji. */
export const removeRespectWords = (name: string) =>
  name.replace(/(\S)(\s+(bhai|sb|sahib|sahab|saab|sab|ji|بھائی|صاحب|جی)\.?)+\s*$/i, '$1')

/** The Latin letter for each Urdu letter. `S` stands for "sh", `C` for "ch". */
const latinByUrduLetter = new Map(
  [...'cqvابپتٹثجچحخدڈذرڑزژسشصضطظعغفقکگلمنوہیے'].map((letter, index) => [
    letter,
    'kkwabpttsjChkddzrrzzsSsztzagfkkglmnwhyy'[index]!,
  ]),
)

/**
 * Converts a name to how it sounds: Shahid, Shaid and شاہد give the same result. Vowels inside a word are ignored, because Urdu
 * hardly writes them. The database function `sounds` does the same.
 */
export const soundOf = (name: string) =>
  ` ${normalizeText(name)} `
    .replace(/sh/g, 'S')
    .replace(/ch/g, 'C')
    .replace(/ph/g, 'f')
    .replace(/ee/g, 'i')
    .replace(/([bdgjkt])h/g, '$1')
    .replace(/[cqv\u0622-\u06d3]/g, (letter) => latinByUrduLetter.get(letter) ?? letter)
    .replace(/ [eiou]/g, ' a')
    .replace(/[aeiouy]*[iy] /g, 'I ')
    .replace(/(a?h|a) /g, 'A ')
    .replace(/([^ ])[aeiouhwy]+/g, '$1')
    .replace(/(.)\1+/g, '$1')
    .trim()

/**
 * The sound by which a search word can match a name. Returns undefined for numbers, and for a single consonant, which would match
 * half of all names.
 */
export function soundOfSearchWord(word: string): string | undefined {
  const sound = soundOf(word)
  return sound.length > 1 && !/\d/.test(word) ? ` ${sound} ` : undefined
}

/** Like `soundOfSearchWord`, but only for words in Urdu letters: in a search for goods, "iphone" must not find a party called Affan. */
export const soundOfUrduWord = (word: string) =>
  /[\u0600-\u06ff]/.test(word) ? soundOfSearchWord(word) : undefined

/** Whether to search for a typed text in towns and streets, too. One or two letters would match almost every address. */
export const isLongEnoughForAddress = (search: string) => normalizeText(search).length > 2

interface PersonName {
  name: string
  name_ur: string | null
}

export const nameSoundsLike = ({ name, name_ur }: PersonName, search: string) =>
  [name, name_ur].some((ownName) => ownName && soundOf(ownName) === soundOf(search))

/** Whether every typed word is a whole word of the name: "Asif" matches Asif Ali, but not Asifa. */
export function nameContainsWords({ name, name_ur }: PersonName, search: string) {
  const nameWords = normalizeText(`${name} ${name_ur ?? ''}`).split(' ')
  return normalizeText(search)
    .split(' ')
    .every((word) => nameWords.includes(word))
}

/*
 * A search for goods looks at one text for each unit or item: the name, a tab and the other details, normalized by
 * `normalizeGoodsText`. In this text, each number follows a blank. Amounts of memory (GB, TB) and battery levels follow a line
 * break instead. Fixed values, such as the condition, begin with # and are in capitals, so that a search for "one" doesn't find
 * every "#PHONE".
 */

/**
 * Normalizes a name of goods: blanks and hyphens between letters are removed. The database function `goods_text` does the same.
 */
export const normalizeGoodsText = (name: string) =>
  ` ${normalizeText(name.replace(/(\d),(?=\d{3})/g, '$1').replace(/\+(?!\d)/g, 'plus'))}`
    // Mark a size such as "5 GB" before the blanks are removed. Otherwise "5G battery" would look like 5 GB.
    .replace(/(\d) ?([gt]b)/g, '$1\n$2')
    .replace(/ (?!\d)/g, '')
    .replace(/([^\d ])(?=\d)/g, '$1 ')
    .replace(/ (\d+)\n/g, '\n$1 ')

/** Synonyms for words such as "phone". A synonym of two words is written as one word. */
const synonyms = {
  iphone: 'آئیفون',
  phone: 'mobile موبائل فون',
  laptop: 'لیپٹاپ',
  tablet: 'ٹیبلٹ',
  watch: 'smartwatch ghari گھڑی واچ',
  charger: 'adapter adaptor چارجر',
  cable: 'datacable wire lead taar کیبل تار',
  cover: 'backcover case pouch کور',
  glass: 'protector sheesha گلاس شیشہ',
  earphones: 'handsfree handfree earbuds ہینڈفری',
  handsfree: 'handfree ہینڈفری',
  battery: 'بیٹری',
  'power bank': 'powerbank پاوربینک',
  memory: 'card memorycard sdcard میموریکارڈ',
  speaker: 'اسپیکر',
  'smart band': 'smartband سمارٹبینڈ',
  'car charger': 'carcharger کارچارجر',
  holder: 'mobileholder ہولڈر',
  part: 'purza پرزہ',
  display: 'panel lcd screen',
  panel: 'display lcd screen',
  'type c': 'ٹائپسی',
  pro: 'پرو',
  max: 'میکس',
  'charging board': 'chargingjack chargingport chargingstrip',
  black: 'kala kali',
  white: 'safed',
  blue: 'neela neeli',
  green: 'hara hari',
  red: 'lal',
  // The condition of a unit: new in its box, or used.
  pack: 'new naya naye nayi sealed نیا نئی',
  used: 'purana purane purani پرانا پرانی',
  faulty: 'kharab خراب',
}
const synonymList = Object.entries(synonyms).flatMap(([canonicalName, names]) =>
  normalizeText(names)
    .split(' ')
    .map((name) => ({ name, canonicalName })),
)

/** The fixed values that the searched text of a unit can contain: category, condition, PTA status, and `faulty`. */
const fixedValues = [...deviceCategories, ...deviceConditions, ...ptaStatuses, 'faulty'].flatMap((value) =>
  value.split('_'),
)

/** One word of a search for goods. A row matches if it contains one of `texts` or one of `codes`. */
export interface GoodsWord {
  typedText: string
  /** Texts that are searched in the row's `words`. */
  texts: string[]
  /** Texts that are searched in the row's IMEIs and barcodes. */
  codes: string[]
}

/** The Urdu names of the Latin letters: اے 56 means A 56. کے and جی are missing, because they are also ordinary words. */
const letterByUrduName = new Map(
  'اے بی سی ڈی ای ایف - ایچ آئی جے - ایل ایم این او پی کیو آر ایس ٹی یو وی ڈبلیو ایکس وائی زیڈ'
    .split(' ')
    .map((name, index) => [name, 'abcdefghijklmnopqrstuvwxyz'[index]!]),
)

/** Converts a typed text to lower case and joins each number with its unit or letter: 1,000, 25 watts, "hot 40 i", "a 26". */
const joinNumbers = (search: string) =>
  foldDigits(search.toLowerCase())
    .replace(/(\d),(?=\d{3})/g, '$1')
    .replace(/(\d)\s*watts?(?!\S)/g, '$1w')
    .replace(/[\u0622-\u06d3]+(?=\s*\d)/g, (name) => letterByUrduName.get(name) ?? name)
    .replace(/(\d)\s+(?=[a-z](?!\S))/g, '$1')
    .replace(/(^|\s)([a-z])\s+(?=\d+(?!\S))/g, '$1$2')

/** Splits a search for goods into words. A row matches if it contains all of them, in any order. */
export function parseGoodsSearch(search: string): GoodsWord[] {
  // An IMEI or phone number is one word, however it is grouped.
  const [number = '', ...others] = splitSearch(search)
  if (!others.length && /^\d{7,16}$/.test(number)) return [parseGoodsWord(number)]
  const words: string[] = []
  const parts = joinNumbers(search)
    .replace(/(?:(?:battery|بیٹری)\s*)?(\d+)\s*%/g, '$1%')
    .split(/[\s/,،]+|\+(?=\d)/)
  for (const part of parts.filter(normalizeText)) {
    const joinedWords = normalizeText(words.at(-1) + part)
    if (words.length && synonymList.some(({ name }) => name === joinedWords)) words.push(words.pop() + part)
    else words.push(part)
  }
  return words.slice(0, 8).map(parseGoodsWord)
}

function parseGoodsWord(typedText: string): GoodsWord {
  const text = normalizeGoodsText(typedText)
  return /\d/.test(text)
    ? parseWordWithNumber(typedText, text)
    : parseWordWithSynonyms(typedText, text.replace(/\s/g, ''))
}

function parseWordWithNumber(typedText: string, text: string): GoodsWord {
  const code = text.replace(/\s/g, '')
  const texts = [text]
  // A number of up to four digits can also be the storage size, such as 128.
  if (/ \d{1,4}$/.test(text)) texts.push(text.replace(/ (\d+)$/, '\n$1 '))
  // Match a battery level only with its percent sign: a bare 100 can mean a charger of 100 W.
  if (/^ \d+%$/.test(text)) texts.push(text.replace(' ', '\n'))
  if (code.length > 3) return { typedText, texts, codes: [...new Set([code, typedText])] }
  // Three digits match only the end of an IMEI. Two digits match none, because almost every IMEI contains them.
  return { typedText, texts, codes: /^\d{3}$/.test(code) ? [`${code} `] : [] }
}

function parseWordWithSynonyms(typedText: string, word: string): GoodsWord {
  const singularWord = toSingular(word)
  // Short words must match a synonym as a whole, so that "pro" doesn't mean "protector".
  const matchesStart = (name: string, start: string) =>
    name === start || (start.length > 3 && name.startsWith(start))
  const names = [
    singularWord,
    ...synonymList
      .filter(({ name }) => matchesStart(name, singularWord))
      .map(({ canonicalName }) => canonicalName),
  ]
  const matchingValues = fixedValues.filter((value) => names.some((name) => matchesStart(value, name)))
  const texts = [
    ...names.map(normalizeGoodsText),
    ...matchingValues.map((value) => `#${value.toUpperCase()}`),
  ]
  return { typedText, texts: [...new Set(texts)], codes: [] }
}

/** Removes the plural ending: "chargers" and چارجرز become "charger" and چارجر. */
function toSingular(word: string) {
  return word
    .replace(/^([a-z]{2,}(?:ch|sh|ss|x))es$/, '$1')
    .replace(/^([a-z]{3,})ies$/, '$1')
    .replace(/^([a-z]{2,}[^aisu])s$/, '$1')
    .replace(/^(.{3,})ز$/, '$1')
}

/** The texts by which a row of goods is found. */
interface SearchableTexts {
  words: string
  /** IMEIs and barcodes in lower case, with a blank after each. */
  codes?: string
  /** The names of the seller, the borrower, or the customer for whom the goods are reserved. */
  people?: string
}

/**
 * Ranks a unit or item in a search. 2: its name contains all typed words. 1: some words are only in its other details, its codes,
 * or the name of its seller, borrower or customer. 0: a word is missing.
 */
export function rankMatch(
  wantedWords: GoodsWord[],
  { words: goodsText, codes = '', people = '' }: SearchableTexts,
): 0 | 1 | 2 {
  const nameText = goodsText.split('\t')[0]!
  if (wantedWords.every(({ texts }) => texts.some((wantedText) => nameText.includes(wantedText)))) return 2
  const isInRow = (word: GoodsWord) =>
    word.texts.some((wantedText) => goodsText.includes(wantedText)) ||
    word.codes.some((wantedText) => codes.includes(wantedText)) ||
    ` ${normalizeText(people)}`.includes(` ${normalizeText(word.typedText)}`)
  return wantedWords.every(isInRow) ? 1 : 0
}

export interface GoodsName {
  name: string
  name_ur?: string | null
}

/** Searches a list as the server does: best matches first. If nothing matches, it searches again by sound. */
export function searchGoods<Row>(
  rows: Row[],
  search: string,
  textsOf: (row: Row) => SearchableTexts,
  nameOf: (row: Row) => GoodsName,
): Row[] {
  const findMatches = (text: string) => {
    const words = parseGoodsSearch(text)
    return rows
      .map((row) => ({ row, rank: rankMatch(words, textsOf(row)) }))
      .filter(({ rank }) => rank > 0)
      .sort((a, b) => b.rank - a.rank)
      .map(({ row }) => row)
  }
  const matches = findMatches(search)
  const correctedSearch = matches.length ? undefined : correctSpelling(search, rows.map(nameOf))
  return correctedSearch ? findMatches(correctedSearch) : matches
}

/** Converts names of goods to how they sound: "charjer" equals "charger". Vowels at the end of long words are ignored, too. */
const soundsOfGoods = (words: string) =>
  soundOf(words)
    .replace(/([^ ]{3})[AI](?= |$)/g, '$1')
    .replace(/g/g, 'j')
    .replace(/C/g, 'k')
    .replace(/x/g, 'ks')
    .split(' ')

/** Returns a function that finds the words that sound like a given word, the most similar in length first. */
function createSoundalikeFinder(knownWords: string[]): (word: string) => string[] {
  // Convert all words in one call, which is faster: there are thousands.
  const sounds = soundsOfGoods(knownWords.join(' '))
  return (word) => {
    const [sound = ''] = soundsOfGoods(word)
    const lengthDifference = (other: string) => Math.abs(other.length - word.length)
    const soundalikes = sound.length > 1 ? knownWords.filter((_, index) => sounds[index] === sound) : []
    return soundalikes.sort((a, b) => lengthDifference(a) - lengthDifference(b))
  }
}

/**
 * Replaces misspelled words by the known names that sound like them: "samsng" becomes Samsung, and کالا becomes black. Returns
 * undefined if that changes nothing. Use it only after a search found nothing.
 */
export function correctSpelling(search: string, names: GoodsName[]): string | undefined {
  const nameByWord = new Map<string, string>()
  for (const { name } of synonymList) nameByWord.set(name, name)
  for (const { name, name_ur } of [...names, { name: Object.keys(synonyms).join(' ') }] as GoodsName[]) {
    for (const word of normalizeText(name).split(' '))
      if (word && !/\d/.test(word)) nameByWord.set(word, word)
    if (name_ur) nameByWord.set(normalizeText(name_ur).replaceAll(' ', ''), normalizeText(name))
  }
  const findSoundalikes = createSoundalikeFinder([...nameByWord.keys()])
  const findName = (word: string) => nameByWord.get(word) ?? nameByWord.get(findSoundalikes(word)[0] ?? '')
  const words = normalizeText(search).split(' ')
  const correctedWords: string[] = []
  while (words.length) {
    const [word = '', nextWord] = words.splice(0, 2)
    // A name can be written as two words, for example سام سنگ (Samsung).
    const joinedName = nextWord && !nameByWord.has(word) && findName(word + nextWord)
    if (nextWord && !joinedName) words.unshift(nextWord)
    correctedWords.push(joinedName || (findName(word) ?? word))
  }
  return correctedWords.join(' ') === normalizeText(search) ? undefined : correctedWords.join(' ')
}
