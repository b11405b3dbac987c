/** Translations of the English texts that the system itself has saved in records. */
export type StoredTexts = [english: RegExp, roman: string, ur: string][]

/** Translates a stored text. Text that somebody typed is returned unchanged. */
export function translateStored(translations: StoredTexts, text: string) {
  const translation = translations.find(([pattern]) => pattern.test(text))
  if (!translation) return { en: text, roman: text, ur: text }
  const [pattern, roman, ur] = translation
  return { en: text, roman: text.replace(pattern, roman), ur: text.replace(pattern, ur) }
}

const unitNotes: StoredTexts = [
  [/^Amanat deleted$/, 'Amanat delete hui', 'امانت ڈیلیٹ ہوئی'],
  [/^Entry deleted$/, 'Entry delete hui', 'اندراج ڈیلیٹ ہوا'],
  [/^Turned up$/, 'Mil gaya', 'مل گیا'],
  [/^(\S+) deleted$/, '$1 delete hua', '$1 ڈیلیٹ ہوا'],
  [/^(\S+) opened again$/, '$1 dobara khuli', '$1 دوبارہ کھلی'],
  [/^(\S+) edited, replaced by (\S+)$/, '$1 edit hua, is ki jagah $2', '$1 میں ترمیم ہوئی، اس کی جگہ $2'],
]

/** Translates the note in a unit's history about a reversed document. */
export const translateUnitNote = (text: string) => translateStored(unitNotes, text)
