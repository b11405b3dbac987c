/*
 * How what is typed is compared with what is saved: on the server, and on a device without a connection. A name counts as it
 * is read, not as one keyboard wrote it.
 */
import { deviceCategories, deviceConditions, ptaStatuses } from './stock/values.ts'

/** Urdu and Arabic keyboards type digits of their own: they count as 0 to 9. */
export const foldDigits = (text: string) =>
  // Their codes end in 0x0 to 0x9, in both alphabets.
  text.replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) % 16))

/** Letters that a reader takes for one. */
const sameLetters = { ا: 'أإآٱ', ی: 'يىئ', ک: 'ك', ہ: 'هةۃھۂۀ', و: 'ؤ', ن: 'ں', ے: 'ۓ' }
const readAs = new Map(
  Object.entries(sameLetters).flatMap(([letter, others]) => [...others].map((other) => [other, letter])),
)
// A hamza of its own, a drawn-out letter, vowel signs, marks of direction, and the apostrophe of D'Souza.
const silent = /[ءـ\u064b-\u065f\u0670\u200b-\u200f\u202a-\u202e\u2066-\u2069'’]/g
/** What people put between words and into numbers as they like. */
const between = /[\s.,()+/،۔\u2010-\u2015-]+/g

/** A text as it is compared. The database has the same rule for what it keeps folded: its function `folded`. */
export const folded = (text: string) =>
  foldDigits(text.toLowerCase())
    .replace(silent, '')
    .replace(between, ' ')
    .replace(/[\u0622-\u06d3]/g, (letter) => readAs.get(letter) ?? letter)
    .trim()

/**
 * The words of a search for people: each has to be found, in any order. A number is one word, however it is grouped, and
 * +92 300 1234567 is the 0300 1234567 of the khata, from its first digits on. What a hyphen joins stays together: R-42 is no r
 * and a 42 somewhere.
 */
export const searchWords = (typed: string) =>
  typed
    .replace(/(^|\D)(?:\+|00)92[\s(-]*0?[\s)-]*(?=3)/, '$1')
    .split(/\s+/)
    .map(folded)
    .filter(Boolean)
    .join('\n')
    // "Ali 2 0301" is a man and the beginning of his number.
    .replace(/(\d\d)\s(?!03)(?=\d)/g, '$1')
    .split('\n')
    .filter(Boolean)
    // With its country's code a number of Pakistan is saved without it, any other without the 00.
    .map((word) => word.replace(/^(00)?920?(?=[1-9]\d{8,9}$)/, '').replace(/^00(?=[1-9]\d{8})/, ''))

/** Each letter by the Latin one that sounds so. Capitals are sounds that Latin writes with two letters. */
const latin = new Map(
  [...'cqvابپتٹثجچحخدڈذرڑزژسشصضطظعغفقکگلمنوہیے'].map((letter, i) => [
    letter,
    'kkwabpttsjChkddzrrzzsSsztzagfkkglmnwhyy'[i]!,
  ]),
)

/**
 * How a name sounds, word by word: Shahid, Shaid and شاہد are one, and so are Muhammad, Mohammad and محمد. A vowel counts only
 * where a word begins or ends, since Urdu writes few others. The database has the same rule, its function `sounds`.
 */
export const soundOf = (name: string) =>
  ` ${folded(name)} `
    .replace(/sh/g, 'S')
    .replace(/ch/g, 'C')
    .replace(/ph/g, 'f')
    .replace(/ee/g, 'i')
    .replace(/([bdgjkt])h/g, '$1')
    .replace(/[cqv\u0622-\u06d3]/g, (letter) => latin.get(letter) ?? letter)
    .replace(/ [eiou]/g, ' a')
    .replace(/[aeiouy]*[iy] /g, 'I ')
    .replace(/(a?h|a) /g, 'A ')
    .replace(/([^ ])[aeiouhwy]+/g, '$1')
    .replace(/(.)\1+/g, '$1')
    .trim()

/** By which sound a word of a search also finds a name. A number has none, and one consonant is half the khata's. */
export function searchSound(word: string): string | undefined {
  const sound = soundOf(word)
  return sound.length > 1 && !/\d/.test(word) ? ` ${sound} ` : undefined
}

/** The same among goods, where "iphone" is no Affan: only a name in Urdu letters is also found by its sound. */
export const goodsSearchSound = (word: string) =>
  /[\u0600-\u06ff]/.test(word) ? searchSound(word) : undefined

/** One or two letters begin a name. In the name of a town or a street everybody has them. */
export const canNamePlace = (typed: string) => folded(typed).length > 2

interface Named {
  name: string
  name_ur: string | null
}

/** It may be his name, though he was written otherwise. */
export const soundsLike = ({ name, name_ur }: Named, typed: string) =>
  [name, name_ur].some((his) => his && soundOf(his) === soundOf(typed))

/** Each word of it is one of his: "Asif" may be Asif Ali, but is no Asifa. */
export function matchesName({ name, name_ur }: Named, typed: string) {
  const his = folded(`${name} ${name_ur ?? ''}`).split(' ')
  return folded(typed)
    .split(' ')
    .every((word) => his.includes(word))
}

/*
 * Goods are found by what their rows show: by their own names and, after a tab, by what else is said of them, as `goodsText`
 * writes both. Three marks keep a word from finding too much: each number begins with a blank, one of GB or TB with a new line,
 * since it counts whole, and what is said of a unit in a word of the system's own with a #, in capitals: "one" is no phone.
 */

/** A name of goods as it is compared: no blank or hyphen parts it. The database has the same rule, its function `goods_text`. */
export const goodsText = (name: string) =>
  ` ${folded(name.replace(/(\d),(?=\d{3})/g, '$1').replace(/\+(?!\d)/g, 'plus'))}`
    // While there are blanks: "5G battery" is no 5 GB.
    .replace(/(\d) ?([gt]b)/g, '$1\n$2')
    .replace(/ (?!\d)/g, '')
    .replace(/([^\d ])(?=\d)/g, '$1 ')
    .replace(/ (\d+)\n/g, '\n$1 ')

/** What else the trade calls things, each name in one word. */
const otherNames = {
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
  // Of a unit's condition: packed, or used.
  pack: 'new naya naye nayi sealed نیا نئی',
  used: 'purana purane purani پرانا پرانی',
  faulty: 'kharab خراب',
}
const thingsByName = Object.entries(otherNames).flatMap(([thing, names]) =>
  folded(names)
    .split(' ')
    .map((name) => ({ name, thing, one: singular(name) })),
)

/** What the trade means by another name of goods: an adapter is a charger, and so is چارجر. */
export function findSynonyms(name: string) {
  const asked = singular(folded(name))
  return thingsByName.filter(({ one }) => one === asked).map(({ thing }) => thing)
}

/** A unit's kind, condition and approval, as its text has them, and that something is wrong with it. */
const marks = [...deviceCategories, ...deviceConditions, ...ptaStatuses, 'faulty'].flatMap((value) =>
  value.split('_'),
)

/** A word of a search for goods. */
export interface GoodsWord {
  typed: string
  /** One of these stands in their text … */
  texts: string[]
  /** … or one of these among their numbers and barcodes. */
  codes: string[]
}

/** Letters by their names, as Urdu writes them before a number: اے 56. Not کے and جی, which are words, too. */
const letters = new Map(
  'اے بی سی ڈی ای ایف - ایچ آئی جے - ایل ایم این او پی کیو آر ایس ٹی یو وی ڈبلیو ایکس وائی زیڈ'
    .split(' ')
    .map((name, i) => [name, 'abcdefghijklmnopqrstuvwxyz'[i]!]),
)

/** Typed text in small letters, with each number in one word: 1,000, 25 watts, and "hot 40 i", "a 26" with their letter. */
export const joinNumbers = (typed: string) =>
  foldDigits(typed.toLowerCase())
    .replace(/(\d),(?=\d{3})/g, '$1')
    .replace(/(\d)\s*watts?(?!\S)/g, '$1w')
    .replace(/[\u0622-\u06d3]+(?=\s*\d)/g, (name) => letters.get(name) ?? name)
    .replace(/(\d)\s+(?=[a-z](?!\S))/g, '$1')
    .replace(/(^|\s)([a-z])\s+(?=\d+(?!\S))/g, '$1$2')

/** Each has to be found, in any order. */
export function goodsWords(typed: string): GoodsWord[] {
  // An IMEI or a mobile number is one word, however it is grouped.
  const [number = '', ...others] = searchWords(typed)
  if (!others.length && /^\d{7,16}$/.test(number)) return [goodsWord(number)]
  const words: string[] = []
  const parts = joinNumbers(typed)
    .replace(/(?:(?:battery|بیٹری)\s*)?(\d+)\s*%/g, '$1%')
    .split(/[\s/,،]+|\+(?=\d)/)
  for (const part of parts.filter(folded)) {
    const pair = folded(words.at(-1) + part)
    if (words.length && thingsByName.some(({ name }) => name === pair)) words.push(words.pop() + part)
    else words.push(part)
  }
  return words.slice(0, 8).map(goodsWord)
}

function goodsWord(typed: string): GoodsWord {
  const text = goodsText(typed)
  const code = text.replace(/\s/g, '')
  if (/\d/.test(code)) {
    const texts = [text]
    // A storage, which has at most four digits.
    if (/ \d{1,4}$/.test(text)) texts.push(text.replace(/ (\d+)$/, '\n$1 '))
    // A unit's battery: a bare 100 is no charger of 100 W, and must not put a phone on the bill.
    if (/^ \d+%$/.test(text)) texts.push(text.replace(' ', '\n'))
    if (code.length > 3) return { typed, texts, codes: [...new Set([code, typed])] }
    // Any two digits stand within some IMEI. Three count at its end.
    return { typed, texts, codes: /^\d{3}$/.test(code) ? [`${code} `] : [] }
  }
  const one = singular(code)
  // "pro" is no protector yet.
  const begins = (name: string, typed: string) =>
    name === typed || (typed.length > 3 && name.startsWith(typed))
  const names = [one, ...thingsByName.filter(({ name }) => begins(name, one)).map(({ thing }) => thing)]
  const marked = marks.filter((mark) => names.some((name) => begins(mark, name)))
  const texts = [...names.map(goodsText), ...marked.map((mark) => `#${mark.toUpperCase()}`)]
  return { typed, texts: [...new Set(texts)], codes: [] }
}

/** "Chargers" and چارجرز are each a charger. */
export function singular(word: string) {
  return word
    .replace(/^([a-z]{2,}(?:ch|sh|ss|x))es$/, '$1')
    .replace(/^([a-z]{3,})ies$/, '$1')
    .replace(/^([a-z]{2,}[^aisu])s$/, '$1')
    .replace(/^(.{3,})ز$/, '$1')
}

/** How goods are found. */
interface Findable {
  words: string
  /** Their numbers and barcodes in small letters, with a blank after each. */
  codes?: string
  /** The names of whom they are from, with, or kept for. */
  people?: string
}

/** 2: their own name holds every word, and they come first. 0: something is missing. */
export function rankMatch(typed: GoodsWord[], { words, codes = '', people = '' }: Findable): 0 | 1 | 2 {
  const own = words.split('\t')[0]!
  if (typed.every(({ texts }) => texts.some((one) => own.includes(one)))) return 2
  const isHeld = (word: GoodsWord) =>
    word.texts.some((one) => words.includes(one)) ||
    word.codes.some((one) => codes.includes(one)) ||
    ` ${folded(people)}`.includes(` ${folded(word.typed)}`)
  return typed.every(isHeld) ? 1 : 0
}

/** Of a list in another order: what is called so itself still comes first. */
export function sortNameMatchesFirst<Row extends Findable>(rows: Row[], typed: string): Row[] {
  const words = goodsWords(typed)
  const isNamed = (row: Row) => rankMatch(words, row) === 2
  return [...rows.filter(isNamed), ...rows.filter((row) => !isNamed(row))]
}

/** Of names in another order, those that end with what was typed come first: "iphone 13" is no 13 Pro. */
export function sortFullMatchesFirst<Row extends Name>(rows: Row[], typed: string): Row[] {
  const last = goodsWords(typed).at(-1)
  const isWhole = ({ name }: Row) => !!last?.texts.some((text) => goodsText(name).endsWith(text))
  return [...rows.filter(isWhole), ...rows.filter((row) => !isWhole(row))]
}

export interface Name {
  name: string
  name_ur?: string | null
}

/** Searches a list as the server does: the nearest first, and where there is nothing, once more by sound. */
export function searchGoods<Row>(
  rows: Row[],
  typed: string,
  shown: (row: Row) => Findable,
  nameOf: (row: Row) => Name,
): Row[] {
  const search = (text: string) => {
    const words = goodsWords(text)
    return rows
      .map((row) => ({ row, near: rankMatch(words, shown(row)) }))
      .filter(({ near }) => near > 0)
      .sort((one, other) => other.near - one.near)
      .map(({ row }) => row)
  }
  const found = search(typed)
  const named = found.length ? undefined : correctSpelling(typed, rows.map(nameOf))
  return named ? search(named) : found
}

/** Word by word. Among goods the last vowel of a long word counts for little, and a j is a g, as in "charjer". */
const soundsOfGoods = (words: string) =>
  soundOf(words)
    .replace(/([^ ]{3})[AI](?= |$)/g, '$1')
    .replace(/g/g, 'j')
    .replace(/C/g, 'k')
    .replace(/x/g, 'ks')
    .split(' ')

/** Finds the words that sound like another, the nearest in length first. */
export function soundsAlike(written: string[]): (word: string) => string[] {
  // All at once: there are thousands.
  const sounds = soundsOfGoods(written.join(' '))
  return (word) => {
    const [sound = ''] = soundsOfGoods(word)
    const farness = (other: string) => Math.abs(other.length - word.length)
    const alike = sound.length > 1 ? written.filter((_, i) => sounds[i] === sound) : []
    return alike.sort((one, other) => farness(one) - farness(other))
  }
}

/**
 * What was typed, with names in place of the words that only sound so: "samsng" is Samsung, and کالا black. For when nothing was
 * found; undefined when there are no such names either.
 */
export function correctSpelling(typed: string, names: Name[]): string | undefined {
  const known = new Map<string, string>()
  for (const { name } of thingsByName) known.set(name, name)
  for (const { name, name_ur } of [...names, { name: Object.keys(otherNames).join(' ') }] as Name[]) {
    for (const word of folded(name).split(' ')) if (word && !/\d/.test(word)) known.set(word, word)
    if (name_ur) known.set(folded(name_ur).replaceAll(' ', ''), folded(name))
  }
  const alike = soundsAlike([...known.keys()])
  const findName = (word: string) => known.get(word) ?? known.get(alike(word)[0] ?? '')
  const words = folded(typed).split(' ')
  const named: string[] = []
  while (words.length) {
    const [word = '', next] = words.splice(0, 2)
    // A name may be written in two words, as سام سنگ is.
    const both = next && !known.has(word) && findName(word + next)
    if (next && !both) words.unshift(next)
    named.push(both || (findName(word) ?? word))
  }
  return named.join(' ') === folded(typed) ? undefined : named.join(' ')
}
