import { addDays, type Day, utcDay } from '../../../contract/days.ts'
import { parseDay, parseMonth } from '../../../contract/typed/days.ts'
import { lastDays, monthUpTo, oneDay, type Period, periodPresets } from '../figures/periods.ts'

interface AskedDays {
  period?: Period | undefined
  /**
   * True if the question mentions days, but not exactly one period that has begun: "31 February", "next Friday", "today and
   * yesterday".
   */
  isUnclear: boolean
  /** The question without the words for its days. */
  remainingText: string
}

/** Each word in English, in Roman Urdu with its usual spellings, and in Urdu. */
const timeUnits = {
  day: 'days?|din|dinon?|دن|دنوں',
  week: 'weeks?|weekly|haft[ea]y?|hafton|ہفتے|ہفتہ|ہفتوں',
  month: 'months?|monthly|mahin[ea]y?|mahee?n[ea]y?|mahinon|mah|مہینے|مہینہ|مہینوں|ماہ',
  year: 'years?|yearly|saal|sal|سال|سالوں',
}
type TimeUnit = keyof typeof timeUnits
const numberWords = [
  'one|an?|ek|aik|ایک',
  'two|do|دو',
  'three|teen|تین',
  'four|chaa?r|چار',
  'five|paa?nch|پانچ',
  'six|chhe|چھ',
  'seven|saat|سات',
  'eight|aath|آٹھ',
  'nine|nau|نو',
  'ten|das|دس',
  'eleven|gyaa?rah?|گیارہ',
  'twelve|baa?rah|بارہ',
  'thirteen|terah|تیرہ',
  'fourteen|chaudah|چودہ',
  'fifteen|pandrah|پندرہ',
  'sixteen|solah|سولہ',
  'seventeen|satrah|سترہ',
  'eighteen|atharah|اٹھارہ',
  'nineteen|unnees|انیس',
  'twenty|bees|بیس',
]
const weekdayWords = [
  'sun|sunday|itwaa?r|اتوار',
  'mon|monday|peer|somwaa?r|پیر|سوموار',
  'tues?|tuesday|mangal|منگل',
  'wed|wednesday|budh|بدھ',
  'thu|thurs|thursday|jum[ae]i?raa?t|جمعرات',
  'fri|friday|jumm?[aeh]+|جمعہ|جمعے',
  // "Hafte ko" means on Saturday, but "is hafte" means this week.
  'sat|saturday|sanichar|haft[ea] ko|haft[ea] ke din|ہفتے کو|ہفتہ کو|ہفتے کے دن',
]
const lastWords =
  'last|previous|past|pichh?l[aei]y?|guzishta|guzr[ae]y?|gay?e|aa?khri|پچھلے|پچھلا|پچھلی|گزشتہ|گزرے|گئے|آخری'
const agoWords = 'ago|back|before|pe?hl[ae]y?|pahl[ae]y?|پہلے'
const toWords = 'to|till|until|se|سے|–'
const numberPattern = `(\\d{1,3}|${numberWords.join('|')})`
const timeUnitPattern = `(${Object.values(timeUnits).join('|')})`

const indexOfWord = (patterns: string[], word: string) =>
  patterns.findIndex((pattern) => RegExp(`^(?:${pattern})$`, 'u').test(word))
const parseNumber = (word: string) => Number(word) || indexOfWord(numberWords, word) + 1
const parseTimeUnit = (word: string) =>
  Object.keys(timeUnits)[indexOfWord(Object.values(timeUnits), word)] as TimeUnit

/**
 * A pattern that matches whole words. `read` gets what the pattern's groups matched, and returns `undefined` if the words name no
 * days.
 */
const phrase = (words: string, read: (today: Day, ...groups: string[]) => Period | undefined) => ({
  words: RegExp(` (?:${words})(?= )`, 'gu'),
  read,
})

/** Longer phrases come before the shorter ones that they contain. */
const phrases = [
  phrase('day before yesterday|parso+n?|پرسوں', (today) => oneDay(addDays(today, -2))),
  phrase(`${numberPattern} ${timeUnitPattern} (?:${agoWords})`, (today, numberWord, unitWord) =>
    calendarPeriod(today, parseNumber(numberWord!), parseTimeUnit(unitWord!)),
  ),
  phrase(`(?:(?:${lastWords}) )?${numberPattern} ${timeUnitPattern}`, (today, numberWord, unitWord) =>
    periodUpToToday(today, parseNumber(numberWord!), parseTimeUnit(unitWord!)),
  ),
  // "Sun" alone isn't Sunday: in Urdu it means "listen".
  phrase(
    `(?:(${lastWords}) )?(?!sun )(${weekdayWords.join('|')})s?(?: ko| ke din| کو| کے دن)?`,
    (today, lastWord, weekday) => {
      const daysBack = (new Date(today).getUTCDay() - indexOfWord(weekdayWords, weekday!) + 7) % 7
      return oneDay(addDays(today, -(daysBack || (lastWord ? 7 : 0))))
    },
  ),
  phrase(`${timeUnitPattern} (20\\d\\d)`, (today, unitWord, year) =>
    parseTimeUnit(unitWord!) === 'year' ? wholeYear(year!, today) : undefined,
  ),
  phrase(`(?:(${lastWords}) )?${timeUnitPattern}`, (today, lastWord, unitWord) =>
    parseTimeUnit(unitWord!) === 'day'
      ? undefined
      : calendarPeriod(today, Number(!!lastWord), parseTimeUnit(unitWord!)),
  ),
  phrase(`(?:(?:${lastWords}) )?(?!may i )(\\p{L}{3,9})(?: (20\\d\\d))?`, namedMonth),
  phrase('(20\\d\\d)', (today, year) => (year! <= today.slice(0, 4) ? wholeYear(year!, today) : undefined)),
  phrase('(?:todays?|daily|aaj|aj|آج)(?: ka din| کا دن)?', oneDay),
  phrase('yesterdays?|ka?l', periodPresets.yesterday),
]

/** A calendar period, for example "2 months ago". `number` 0: the current week, month or year up to today. */
function calendarPeriod(today: Day, number: number, unit: TimeUnit): Period {
  if (unit === 'day') return oneDay(addDays(today, -number))
  if (unit === 'week')
    return endByToday(lastDays(7, addDays(periodPresets.last_week(today).date_to, 7 * (1 - number))), today)
  return unit === 'month'
    ? wholeMonth(monthsBefore(today, number), today)
    : wholeYear(String(Number(today.slice(0, 4)) - number), today)
}

/** A period that ends today, for example "the last 3 weeks". */
function periodUpToToday(today: Day, number: number, unit: TimeUnit): Period {
  if (unit === 'day' || unit === 'week') return lastDays(unit === 'day' ? number : 7 * number, today)
  const day = monthsBefore(today, unit === 'month' ? number : 12 * number)
  return { date_from: addDays(day, 1), date_to: today }
}

/** The named month of the given year. Without a year, the latest such month that has begun. */
function namedMonth(today: Day, name: string, year: string | undefined): Period | undefined {
  const month = parseMonth(name)
  // "Stock mai" means "in stock", not May.
  if (!month || name === 'mai') return
  const firstDayIn = (year: number | string) => `${year}-${String(month).padStart(2, '0')}-01`
  const thisYear = Number(today.slice(0, 4))
  const firstDay = firstDayIn(year ?? (firstDayIn(thisYear) <= today ? thisYear : thisYear - 1))
  return firstDay <= today ? wholeMonth(firstDay, today) : undefined
}

/** Returns the same date some months earlier, or the last day of that month if it is too short. */
function monthsBefore(day: Day, months: number): Day {
  const [year, month, date] = day.split('-').map(Number)
  const lastOfMonth = new Date(Date.UTC(year!, month! - months, 0))
  return utcDay(new Date(lastOfMonth.setUTCDate(Math.min(date!, lastOfMonth.getUTCDate()))))
}

const endByToday = ({ date_from, date_to }: Period, today: Day): Period => ({
  date_from,
  date_to: date_to < today ? date_to : today,
})
const wholeYear = (year: string, today: Day) =>
  endByToday({ date_from: `${year}-01-01`, date_to: `${year}-12-31` }, today)
const wholeMonth = (day: Day, today: Day) => {
  const { date_from } = monthUpTo(day)
  return endByToday({ date_from, date_to: addDays(monthUpTo(addDays(date_from, 31)).date_from, -1) }, today)
}

/** The word کل can mean "yesterday" or "in total". It means "yesterday" if the question says that something happened. */
const kalAsYesterday =
  / کل(?= (?:کا|کی|کے) )| کل(?=.* (?:ہوئی|ہوا|ہوئے|بکا|بکی|بکے|بیچا|بیچی|بیچے|خریدا|خریدی|خریدے|دیا|دیے|کمایا|تھا|تھی|تھے) )|(?<= نے(?: .*)?) کل(?!.* (?:دین|لین))/

/** Words such as "next" and "until". If one of them is left over, the question names days in a way that isn't understood. */
const otherDayWords =
  / (?:last|previous|pichh?l[aei]y?|aa?khri|پچھلے|پچھلی|آخری|first|pe?hl[aei]y?|پہلے|پہلا|پہلی|next|tomorrow|agl[aei]y?|اگلے|اگلا|اگلی|will|hog[aie]|ہوگا|ہوگی|tak|تک|till|until|since) /u

/** "In which month did we sell most?" asks for days, but doesn't name any. */
const whichDaysPattern = RegExp(` (?:which|kis|kaun ?se|konse|کس|کون سے) ${timeUnitPattern} `, 'u')

/** Finds the days that a question names, and removes their words. The words must be separated by single spaces. */
export function readAskedDays(question: string, today: Day): AskedDays {
  const periods: Period[] = []
  const addPeriod = (period: Period) => ` §${periods.push(period) - 1}`
  const joinPeriods = (match: string, firstIndex: string, lastIndex: string) => {
    const [{ date_from }, { date_to }] = [periods[Number(firstIndex)]!, periods[Number(lastIndex)]!]
    return date_from <= date_to ? addPeriod({ date_from, date_to }) : match
  }
  let text = replaceDates(` ${question} `, today, addPeriod)
  for (const { words, read } of phrases)
    text = text.replace(words, (match, ...groups) => {
      const period = read(today, ...groups)
      return period ? addPeriod(period) : match
    })
  text = text
    .replace(
      / (?:before|after) §\d+(?= )| §\d+ (?:ke|se|کے|سے) (?:baa?d|pe?hl[ae]y?|بعد|پہلے)(?= )/g,
      ` ${unclearMark}`,
    )
    // "More than in November" is a comparison, not a period.
    .replace(/ §\d+ (?:se|سے|than) (?:zyada|ziada|kam|زیادہ|کم)(?= )/g, ` ${unclearMark}`)
    .replace(RegExp(` (?:from |between )?§(\\d+) (?:${toWords}) §(\\d+)(?: tak| تک)?(?= )`, 'g'), joinPeriods)
    .replace(/ between §(\d+) (?:and|aur|اور) §(\d+)(?= )/g, joinPeriods)
    .replace(
      / since §(\d+)(?= )| §(\d+) (?:(?:till|until|to) (?:now|date)|(?:se|سے)(?: (?:ab|abhi|اب) (?:tak|تک))?)(?= )/g,
      (_, sinceIndex, fromIndex) =>
        addPeriod({ date_from: periods[Number(sinceIndex ?? fromIndex)]!.date_from, date_to: today }),
    )
  if (!periods.length) text = text.replace(kalAsYesterday, () => addPeriod(periodPresets.yesterday(today)))
  const remainingText = text.replace(/ §\d+(?= )/g, '')
  const [period, ...otherPeriods] = [...text.matchAll(/§(\d+)/g)].map(([, index]) => periods[Number(index)]!)
  const isDifferentPeriod = ({ date_from, date_to }: Period) =>
    date_from !== period!.date_from || date_to !== period!.date_to
  return {
    period,
    isUnclear:
      otherPeriods.some(isDifferentPeriod) ||
      (!!period && period.date_from > today) ||
      otherDayWords.test(remainingText) ||
      remainingText.includes(unclearMark) ||
      whichDaysPattern.test(` ${question} `),
    remainingText: remainingText.trim(),
  }
}

const unclearMark = '§?'

/** Each word gets a letter for its kind: `d` is a number, `m` a month. Dates are then found as patterns such as `dm`. */
const dateKinds: [kind: string, word: RegExp][] = [
  [
    'f',
    /^(\d{4}-\d\d?-\d\d?|\d\d?([./-])\d\d?\2(\d\d){1,2}|\d\d?\/\d\d?|\d\d?(-0?|\.0)[1-9]|\d\d?[.-]1[0-2])$/,
  ],
  ['o', /^\d\d?(st|nd|rd|th)$/],
  ['d', /^\d\d?$/],
  ['y', /^20\d\d$/],
  ['t', /^(ko|کو|tareekh|tari[kq]h|تاریخ)$/],
  ['w', RegExp(`^(${weekdayWords.join('|')})$`, 'u')],
  ['u', RegExp(`^${timeUnitPattern}$`, 'u')],
]

function replaceDates(question: string, today: Day, addPeriod: (period: Period) => string): string {
  const words = question
    // "Nov ki 20 tareekh" is 20 November, and "pehli December" is 1 December.
    .replace(
      / (\p{L}+) (?:k[iae]|کی) (\d\d?)(?:st|nd|rd|th)?(?: (?:tareekh|tari[kq]h|تاریخ))?(?= )/gu,
      (match, month, day) => (parseMonth(month) ? ` ${day} ${month}` : match),
    )
    .replace(/ (?:pe?hli|پہلی|یکم) (\p{L}+)(?= )/gu, (match, month) =>
      parseMonth(month) ? ` 1 ${month}` : match,
    )
    // "Das December" is 10 December. Skip "do": it is 2 in Urdu, but also an English verb.
    .replace(
      RegExp(` (?!(?:an?|do) )(${numberWords.join('|')}) (\\p{L}+)(?= )`, 'gu'),
      (match, day, month) => (parseMonth(month) ? ` ${parseNumber(day)} ${month}` : match),
    )
    // "10 to 20 December": the month belongs to both numbers.
    .replace(
      RegExp(
        ` (\\d\\d?)(?:st|nd|rd|th)?(?: (?:${toWords}) |-)(\\d\\d?)(?:st|nd|rd|th)? (\\p{L}+)(?= )`,
        'gu',
      ),
      (match, firstDay, lastDay, month) =>
        parseMonth(month) || /^(tareekh|tari[kq]h|تاریخ)$/.test(month)
          ? ` ${firstDay} ${month} – ${lastDay} ${month}`
          : match,
    )
    .trim()
    .split(' ')
  const wordKinds = words
    .map((word) => dateKinds.find(([, pattern]) => pattern.test(word))?.[0] ?? (parseMonth(word) ? 'm' : '-'))
    .join('')
  let text = ''
  let end = 0
  for (const { 0: letters, index } of wordKinds.matchAll(/w?(?:f(?!u)|[do]my?|m[do]y?|[do]t|o)/g)) {
    const day = parseDay(words.slice(index, index + letters.length).join(' '), { until: today })
    text += ` ${words.slice(end, index).join(' ')}${day ? addPeriod(oneDay(day)) : ` ${unclearMark}`}`
    end = index + letters.length
  }
  return `${text} ${words.slice(end).join(' ')} `.replace(/ +/g, ' ')
}
