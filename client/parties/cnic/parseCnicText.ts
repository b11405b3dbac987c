import { localDate } from '../../foundation/format/index.ts'
import { currentTranslator } from '../../foundation/text/translator.ts'

/** What was read on an identity card. Dates are written DD.MM.YYYY. */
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
 * Finds a card's data in the text that was recognised on its front. That text is full of slips, and labels and values
 * come in any order: so the number is known by its form, the names by their place, and the dates by their order.
 */
export function parseCnicText(text: string, now = new Date()): CnicReading {
  const { cnic, rest } = takeNumber(fixDigits(text))
  const lines = text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
  return { cnic, ...findNames(lines), gender: findGender(text), ...sortDates(findDates(rest), now) }
}

const fixDigits = (text: string) =>
  text.replace(/(\d)[Oo]|[Oo](?=\d)/g, (_, digit = '') => `${digit}0`).replace(/[Il|](?=\d{4})/g, '1')

const dashed = /(\d{5}) *[-–—~] *(\d{7}) *[-–—~] *(\d)/
const loose = /(?:^|\D)(\d{5}) *[-–—~]? *(\d{7}) *[-–—~]? *(\d)(?!\d)/

function takeNumber(text: string) {
  const found = dashed.exec(text) ?? loose.exec(text)
  if (!found) return { rest: text }
  // Taken out, so that its digits are not read as a date.
  return { cnic: found.slice(1).join('-'), rest: text.replace(found[0], ' ') }
}

const fatherLabel = /(father|husband) *name/i

function findNames(lines: string[]) {
  // "Father Name" holds the holder's label too, and what follows it on its line is the father's.
  const ownLines = lines.map((line) => line.replace(/\b(father|husband) name\b.*?(?=\bname\b|$)/gi, ''))
  const name = nameAfterLabel(ownLines, /\bname\b/i)
  const fatherName = nameAfterLabel(lines, fatherLabel)
  if (!name || (fatherName && fatherName !== name)) return { name, fatherName }
  return { name, fatherName: nameBelow(lines, name) }
}

/** The first name that stands after a label, or on one of the two lines below it. */
export function nameAfterLabel(lines: string[], label: RegExp): string | undefined {
  for (const [i, line] of lines.entries()) {
    const found = label.exec(line)
    if (!found) continue
    const places = [line.slice(found.index + found[0].length), ...lines.slice(i + 1, i + 3)]
    const name = places.map(nameRun).find(Boolean)
    if (name) return name
  }
}

/** Where the father's label could not be read, his name is the next one below the holder's. */
function nameBelow(lines: string[], name: string): string | undefined {
  const place = lines.findIndex((line) => nameRun(line) === name)
  for (const line of lines.slice(place + 1, place + 4)) {
    if (/gender|identity|\d{5}/i.test(line)) return
    const below = nameRun(line)
    if (below && below !== name) return below
  }
}

/** Words of the card itself, which are nobody's name. */
const nameStopWords = new Set(
  'name father husband gender country stay identity number date birth issue expiry pakistan islamic republic national card holder signature'.split(
    ' ',
  ),
)
const isNameWord = (word: string) =>
  /^([A-Z][a-z]{2,}|[A-Z]{3,})$/.test(word) && /[aeiou]/i.test(word) && !nameStopWords.has(word.toLowerCase())

/** The longest run of at least two words that look like a name. */
export function nameRun(line: string): string | undefined {
  let longest: string[] = []
  let run: string[] = []
  for (const word of line.split(/[^A-Za-z]+/)) {
    run = isNameWord(word) ? [...run, word] : []
    if (run.length > longest.length) longest = run
  }
  if (longest.length > 1) return longest.map((word) => word.charAt(0) + word.slice(1).toLowerCase()).join(' ')
}

function findGender(text: string) {
  const found = /\bgender[^a-z]*([mf])\b/i.exec(text) ?? /^ *([mf]) +(?:pakistan|country)/im.exec(text)
  return found?.[1]?.toUpperCase() as CnicReading['gender']
}

const findDates = (text: string) => [
  ...new Set(
    [...text.matchAll(/\b(\d\d)[./ -](\d\d)[./ -](\d{4})\b/g)].map((found) => found.slice(1).join('.')),
  ),
]

/** The earliest is the birth of a grown-up; of the others the latest is the expiry and the one before it the issue. */
function sortDates(dates: string[], now: Date) {
  const sorted = [...dates].sort((a, b) => dayOf(a).localeCompare(dayOf(b)))
  const today = localDate(0, now)
  const grownUpSince = `${Number(today.slice(0, 4)) - 18}${today.slice(4)}`
  const dob = sorted[0] && dayOf(sorted[0]) <= grownUpSince ? sorted.shift() : undefined

  let expiry = sorted.pop()
  let issue = sorted.pop()
  if (expiry && !issue && dayOf(expiry) <= today) [issue, expiry] = [expiry, undefined]
  return { dob, issue, expiry, ...(expiry && { expired: isPast(expiry, now) }) }
}

const dayOf = (date: string) => date.split('.').reverse().join('-')

/** Whether the day, written DD.MM.YYYY, began before now. A day in any other form did not. */
export const isPast = (date: string, now = new Date()) =>
  /^\d\d\.\d\d\.\d{4}$/.test(date) && dayOf(date) <= localDate(0, now)

/** What is kept of a reading in the person's notes. */
export function cnicNoteLine({ fatherName, dob, expiry, expired }: CnicReading): string {
  const text = currentTranslator()
  return [
    fatherName && `${text('cnicScan.father')} ${fatherName}`,
    dob && `${text('cnicScan.born')} ${dob}`,
    expiry &&
      `${text('cnicScan.validTill')} ${expiry}${expired ? ` (${text('cnicScan.expiredShort')})` : ''}`,
  ]
    .filter(Boolean)
    .join(' · ')
}
