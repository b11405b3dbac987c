import { localDate } from '../../foundation/format/index.ts'
import { currentTranslator } from '../../foundation/text/translator.ts'

/** The details read from an identity card. Dates have the form DD.MM.YYYY. */
export interface CnicReading {
  cnic?: string | undefined
  name?: string | undefined
  fatherName?: string | undefined
  gender?: 'M' | 'F' | undefined
  dob?: string | undefined
  issue?: string | undefined
  expiry?: string | undefined
  expired?: boolean | undefined
}

/**
 * Finds the details of a card in the recognised text of its front. This text contains many errors, so the number is recognised by
 * its format, names by their position, and dates by their order.
 */
export function parseCnicText(text: string, now = new Date()): CnicReading {
  const { cnic, rest: remainingText } = extractCnic(correctMisreadDigits(text))
  const lines = text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
  return {
    cnic,
    ...findNames(lines),
    gender: findGender(text),
    ...assignDates(findDates(remainingText), now),
  }
}

const correctMisreadDigits = (text: string) =>
  text.replace(/(\d)[Oo]|[Oo](?=\d)/g, (_, digit = '') => `${digit}0`).replace(/[Il|](?=\d{4})/g, '1')

const dashedCnicPattern = /(\d{5}) *[-–—~] *(\d{7}) *[-–—~] *(\d)/
const looseCnicPattern = /(?:^|\D)(\d{5}) *[-–—~]? *(\d{7}) *[-–—~]? *(\d)(?!\d)/

function extractCnic(text: string) {
  const match = dashedCnicPattern.exec(text) ?? looseCnicPattern.exec(text)
  if (!match) return { rest: text }
  // Remove the number from the text, so that its digits aren't read as a date.
  return { cnic: match.slice(1).join('-'), rest: text.replace(match[0], ' ') }
}

const fatherLabel = /(father|husband) *name/i

function findNames(lines: string[]) {
  // Remove the father's label and name first, because "Father Name" also contains the label "Name".
  const linesWithoutFather = lines.map((line) =>
    line.replace(/\b(father|husband) name\b.*?(?=\bname\b|$)/gi, ''),
  )
  const name = nameAfterLabel(linesWithoutFather, /\bname\b/i)
  const fatherName = nameAfterLabel(lines, fatherLabel)
  if (!name || (fatherName && fatherName !== name)) return { name, fatherName }
  return { name, fatherName: findNameBelow(lines, name) }
}

/** Returns the first name after a label, on the same line or one of the next two. */
function nameAfterLabel(lines: string[], label: RegExp): string | undefined {
  for (const [i, line] of lines.entries()) {
    const match = label.exec(line)
    if (!match) continue
    const candidates = [line.slice(match.index + match[0].length), ...lines.slice(i + 1, i + 3)]
    const name = candidates.map(nameRun).find(Boolean)
    if (name) return name
  }
}

/** Finds the father's name if the word "Father" on the card is unreadable: it is the next name below the card holder's. */
function findNameBelow(lines: string[], name: string): string | undefined {
  const nameIndex = lines.findIndex((line) => nameRun(line) === name)
  for (const line of lines.slice(nameIndex + 1, nameIndex + 4)) {
    // Stop at the line with the gender or the number of the card, because no name stands below it.
    if (/gender|identity|\d{5}/i.test(line)) return
    const candidate = nameRun(line)
    if (candidate && candidate !== name) return candidate
  }
}

/** Words that are printed on every card, and so can't be names. */
const nameStopWords = new Set(
  'name father husband gender country stay identity number date birth issue expiry pakistan islamic republic national card holder signature'.split(
    ' ',
  ),
)
const isNameWord = (word: string) =>
  /^([A-Z][a-z]{2,}|[A-Z]{3,})$/.test(word) && /[aeiou]/i.test(word) && !nameStopWords.has(word.toLowerCase())

/** Returns the longest sequence of at least two words that look like names. */
function nameRun(line: string): string | undefined {
  let longestWords: string[] = []
  let currentWords: string[] = []
  for (const word of line.split(/[^A-Za-z]+/)) {
    currentWords = isNameWord(word) ? [...currentWords, word] : []
    if (currentWords.length > longestWords.length) longestWords = currentWords
  }
  if (longestWords.length > 1)
    return longestWords.map((word) => word.charAt(0) + word.slice(1).toLowerCase()).join(' ')
}

function findGender(text: string) {
  const match = /\bgender[^a-z]*([mf])\b/i.exec(text) ?? /^ *([mf]) +(?:pakistan|country)/im.exec(text)
  return match?.[1]?.toUpperCase() as CnicReading['gender']
}

const findDates = (text: string) => [
  ...new Set(
    [...text.matchAll(/\b(\d\d)[./ -](\d\d)[./ -](\d{4})\b/g)].map((match) => match.slice(1).join('.')),
  ),
]

/**
 * Assigns the dates of a card. The earliest is the date of birth if it is at least 18 years ago. Of the others, the latest is the
 * expiry date, and the one before it the date of issue.
 */
function assignDates(dates: string[], now: Date) {
  const sortedDates = [...dates].sort((a, b) => toIsoDate(a).localeCompare(toIsoDate(b)))
  const today = localDate(0, now)
  const eighteenYearsAgo = `${Number(today.slice(0, 4)) - 18}${today.slice(4)}`
  const dob =
    sortedDates[0] && toIsoDate(sortedDates[0]) <= eighteenYearsAgo ? sortedDates.shift() : undefined

  let expiry = sortedDates.pop()
  let issue = sortedDates.pop()
  // If only one date remains and has already passed, it is the date of issue.
  if (expiry && !issue && toIsoDate(expiry) <= today) [issue, expiry] = [expiry, undefined]
  return { dob, issue, expiry, ...(expiry && { expired: isPast(expiry, now) }) }
}

const toIsoDate = (date: string) => date.split('.').reverse().join('-')

/** Whether a day is today or earlier. Returns false for a text that doesn't have the form DD.MM.YYYY. */
export const isPast = (date: string, now = new Date()) =>
  /^\d\d\.\d\d\.\d{4}$/.test(date) && toIsoDate(date) <= localDate(0, now)

/** Summarizes a card for the party's notes. */
export function cnicNoteLine({ fatherName, dob, expiry, expired }: CnicReading): string {
  const translate = currentTranslator()
  return [
    fatherName && `${translate('cnicScan.father')} ${fatherName}`,
    dob && `${translate('cnicScan.born')} ${dob}`,
    expiry &&
      `${translate('cnicScan.validTill')} ${expiry}${expired ? ` (${translate('cnicScan.expiredShort')})` : ''}`,
  ]
    .filter(Boolean)
    .join(' · ')
}
