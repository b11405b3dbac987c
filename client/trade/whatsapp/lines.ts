import { foldDigits } from '../../../contract/search.ts'
import { isValidPhone } from '../../foundation/format/index.ts'
import { detectEntryKind } from './kinds.ts'
import { type Field, fieldOfLabel } from './labels.ts'
import { has, hasOnly, isAboutMoney, isPhoneName, labelPrices, parseWords, type Word } from './words.ts'

/* Splits a message into lines, and finds the field of each label. */

export interface Line {
  text: string
  /**
   * The field that the line's label names, such as `person` in "Customer: Ali". `undefined`: the line is a sentence, such as
   * "20,000 cash diye" (gave 20,000 in cash).
   */
  field: Field | undefined
  value: string
  words: Word[]
}

/** Splits a text into lines, without the empty fields of a blank form. */
export const parseLines = (text: string): Line[] =>
  text
    .replace(/پی ?ٹی ?اے/g, 'PTA')
    // Replace the star in "42500*2" before the stars of bold text are removed, or it would become 425002.
    .replace(/(\p{Nd}) *\* *(?=\p{Nd})/gu, '$1 x ')
    .replace(/[\r*_~`\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, '')
    .split('\n')
    .flatMap((line) => {
      const [sender = '', day] = senderPattern.exec(foldDigits(line.trim())) ?? []
      const parts = splitFields(line.trim().slice(sender.length)).map((part) => parseLine(part.trim()))
      return day ? [{ text: sender.trim(), field: 'sent' as const, value: day, words: [] }, ...parts] : parts
    })
    .filter(({ value }) => value)

/**
 * Matches the date and the sender that WhatsApp adds to copied messages: "[28/12, 3:45 pm] Bilal: ", "28/12/2026, 15:45 - Bilal:
 * ".
 */
const senderPattern = /^(?=\[?[^\p{L}]*\d:\d\d)\[?[^\]-]*?(\d+\/\d+(?:\/\d+)?)[^\]-]*(?:\]| -)[^:]+:\s*/u

const separatorPattern = /[:=–-]/
const moneyFields: Field[] = ['price', 'total', 'cost', 'asking', 'salePrice', 'amount']

/**
 * Splits a line with several fields: "Customer: Ali Price: 85,000", "iPhone 13 @ 85,000", "Paid: 20,000, baqi kal". Commas in a
 * name or a model don't split it.
 */
function splitFields(line: string): string[] {
  const firstField = fieldOfLabel(line.split(separatorPattern)[0]!)
  if (firstField === 'note') return [line]
  const parts = labelPrices(line)
    .replace(/(?:[^\s\d:=,،]+ ){0,2}[^\s\d:=,،]+(?= ?[:=])/g, (words, index: number) => {
      const endings = words.split(' ').map((_, index, allWords) => allWords.slice(index).join(' '))
      const label = endings.find(isLabel)
      if (!label) return words
      const textBefore = words.slice(0, -label.length)
      // "Father name: Kashif" has a single label, which isn't known. It doesn't contain the label "Name" of the customer.
      const isUnknownLabel = index === 0 && has(parseWords(textBefore), 'unknown')
      return isUnknownLabel ? words : `${textBefore}\n${label}`
    })
    .split('\n')
    .filter((part) => part.trim())
  return parts.length > 1 || !firstField || moneyFields.includes(firstField)
    ? parts.flatMap((part) => part.split(/[,،;](?!\p{Nd})/u))
    : parts
}

function isLabel(text: string): boolean {
  const words = parseWords(text)
  return !!fieldOfLabel(text) || (isAboutMoney(words) && !has(words, 'unknown'))
}

function parseLine(text: string): Line {
  const [field, value = text] = parseLabel(text) ?? []
  const words = parseWords(value)
  // A label such as "Sale" needs an amount after it. "Sale: iPhone 13" is a sentence.
  const isAmount = has(words, 'sum') || hasOnly(words, 'few', 'method')
  if (field && (isAmount || !moneyFields.includes(field))) return { text, field, value, words }
  // "Paid:" is an empty field of a form, but "Paid: -" means that nothing was paid.
  const isEmpty = /^\D+[:=–-]$/.test(text) && !/[:=] +[–-]$/.test(text) && !detectEntryKind(parseWords(text))
  return { text, field: undefined, value: isEmpty ? '' : text, words: parseWords(text) }
}

/** Returns the field of the label at the start of a line, and the value after it. */
function parseLabel(text: string): [Field, value: string] | undefined {
  const [, label = '', textAfterLabel = ''] = /^([^:=–-]+)[:=–-](.*)$/.exec(text) ?? []
  const value = textAfterLabel.replace(/^[\s:=–-]+/, '')
  const field = fieldOfLabel(label)
  // "Mobile" can also be the label of a phone number.
  if (field) return [field === 'mobile' && isValidPhone(value) ? 'phone' : field, value]
  if (/^(no[nt]?[ -]*)?pta\b/i.test(text)) return ['pta', text]
  if (isPhoneName(text)) return ['mobile', text]
  // "Price 85,000": the colon may be missing before a number.
  const [, textBeforeNumber = '', number = ''] = /^(?!rs)(\D+?)\s*((?:rs\.? *)?\p{Nd}.*)$/iu.exec(text) ?? []
  const labelledField = fieldOfLabel(textBeforeNumber)
  return labelledField && (labelledField === 'phone' || moneyFields.includes(labelledField))
    ? [labelledField, number]
    : undefined
}
