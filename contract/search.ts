/*
 * How what is typed is compared with what is saved: on the server, and on a device without a connection. A name counts as it
 * is read, not as one keyboard wrote it.
 */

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
    .replace(/\+92[\s(-]*0?(?=3)/, '')
    .split(/\s+/)
    .map(folded)
    .filter(Boolean)
    .join('\n')
    // "Ali 2 0301" is a man and the beginning of his number.
    .replace(/(\d\d)\s(?!03)(?=\d)/g, '$1')
    .split('\n')
    .filter(Boolean)
    .map((word) => word.replace(/^(00)?92(?=3\d{9}$)/, ''))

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
export function soundToFind(word: string): string | undefined {
  const sound = soundOf(word)
  return sound.length > 1 && !/\d/.test(word) ? ` ${sound} ` : undefined
}

/** The same among goods, where "iphone" is no Affan: only a name in Urdu letters is also found by its sound. */
export const soundAmongGoods = (word: string) =>
  /[\u0600-\u06ff]/.test(word) ? soundToFind(word) : undefined

/** One or two letters begin a name. In the name of a town or a street everybody has them. */
export const mayNamePlace = (typed: string) => folded(typed).length > 2

interface Named {
  name: string
  name_ur: string | null
}

/** It may be his name, though he was written otherwise. */
export const soundsLike = ({ name, name_ur }: Named, typed: string) =>
  [name, name_ur].some((his) => his && soundOf(his) === soundOf(typed))

/** Each word of it is one of his: "Asif" may be Asif Ali, but is no Asifa. */
export function mayBeCalled({ name, name_ur }: Named, typed: string) {
  const his = folded(`${name} ${name_ur ?? ''}`).split(' ')
  return folded(typed)
    .split(' ')
    .every((word) => his.includes(word))
}
