/*
 * Turns a signed amount in paisa into a spoken phrase in the document's language. The amount is
 * split into whole rupees and a rest below 100; `spell` breaks each down recursively by the
 * magnitudes, and the language's entry in `languages` supplies the words, the joining "and" and
 * the closing form.
 */
import type { DocumentLanguage } from '../../../contract/documents.ts'
import type { Paisa } from '../../../contract/money.ts'

/** Writes an amount in words as on a Pakistani cheque: in thousands, lakhs and crores. */
export function amountInWords(paisa: Paisa, lang: DocumentLanguage): string {
  const [rupees, remainingPaisa] = [Math.floor(Math.abs(paisa) / 100), Math.abs(paisa) % 100]
  const words = languages[lang]
  // For 123456, the first magnitude that fits is 100000: "one lakh", then the rest 23456 gives
  // "twenty-three thousand" and 456 "four hundred fifty-six". The multiple is spelled recursively
  // too, so 100 crore becomes "one hundred crore".
  const spell = (number: number): string => {
    const magnitudeIndex = magnitudes.findIndex((magnitude) => number >= magnitude)
    const magnitude = magnitudes[magnitudeIndex]
    if (!magnitude) return words.spellBelowHundred(number)
    const multiple = `${spell(Math.floor(number / magnitude))} ${words.magnitudeNames[magnitudeIndex]}`
    return number % magnitude ? `${multiple} ${spell(number % magnitude)}` : multiple
  }
  // Zero gives "Zero rupees only", but 50 paisa gives just "Fifty paisa only", because a part that
  // is false or 0 is filtered out.
  const parts = [
    (rupees || !remainingPaisa) && `${spell(rupees)} ${words.rupees[rupees === 1 ? 0 : 1]}`,
    remainingPaisa && `${spell(remainingPaisa)} ${words.paisa[remainingPaisa === 1 ? 0 : 1]}`,
  ]
  return words.sentence(`${paisa < 0 ? `${words.minus} ` : ''}${parts.filter(Boolean).join(words.and)}`)
}

/**
 * Keep these in descending order, since `spell` takes the first that fits. Each index must match
 * `magnitudeNames` in both languages.
 */
const magnitudes = [10_000_000, 100_000, 1000, 100]

const ones =
  `zero one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen
  seventeen eighteen nineteen`.split(/\s+/)
const tens = 'twenty thirty forty fifty sixty seventy eighty ninety'.split(' ')

// Urdu has a separate word for every number below 100.
const urduNumbers = `صفر ایک دو تین چار پانچ چھ سات آٹھ نو
  دس گیارہ بارہ تیرہ چودہ پندرہ سولہ سترہ اٹھارہ انیس
  بیس اکیس بائیس تئیس چوبیس پچیس چھبیس ستائیس اٹھائیس انتیس
  تیس اکتیس بتیس تینتیس چونتیس پینتیس چھتیس سینتیس اڑتیس انتالیس
  چالیس اکتالیس بیالیس تینتالیس چوالیس پینتالیس چھیالیس سینتالیس اڑتالیس انچاس
  پچاس اکیاون باون ترپن چون پچپن چھپن ستاون اٹھاون انسٹھ
  ساٹھ اکسٹھ باسٹھ تریسٹھ چونسٹھ پینسٹھ چھیاسٹھ سڑسٹھ اڑسٹھ انہتر
  ستر اکہتر بہتر تہتر چوہتر پچھتر چھہتر ستتر اٹھہتر اناسی
  اسی اکیاسی بیاسی تراسی چوراسی پچاسی چھیاسی ستاسی اٹھاسی نواسی
  نوے اکیانوے بانوے ترانوے چورانوے پچانوے چھیانوے ستانوے اٹھانوے ننانوے`.split(/\s+/)

const languages = {
  en: {
    // `ones` ends at nineteen and `tens` starts at twenty, hence the `- 2`: 45 takes `tens[2]` and
    // becomes "forty-five".
    spellBelowHundred: (number: number) =>
      ones[number] ?? `${tens[Math.floor(number / 10) - 2]}${number % 10 ? `-${ones[number % 10]}` : ''}`,
    magnitudeNames: ['crore', 'lakh', 'thousand', 'hundred'],
    rupees: ['rupee', 'rupees'],
    paisa: ['paisa', 'paisa'],
    and: ' and ',
    minus: 'minus',
    sentence: (amount: string) => `${amount.charAt(0).toUpperCase()}${amount.slice(1)} only`,
  },
  ur: {
    spellBelowHundred: (number: number) => urduNumbers[number]!,
    magnitudeNames: ['کروڑ', 'لاکھ', 'ہزار', 'سو'],
    rupees: ['روپیہ', 'روپے'],
    paisa: ['پیسہ', 'پیسے'],
    and: ' اور ',
    minus: 'منفی',
    sentence: (amount: string) => `${amount} صرف`,
  },
}
