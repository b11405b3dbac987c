import type { Day } from '../../../contract/days.ts'
import type { LookUpName } from '../../../contract/reports/assistant.ts'
import { isImei } from '../../../contract/stock/values.ts'
import { parseMonth } from '../../../contract/typed/days.ts'
import { monthUpTo, oneDay, type Period } from '../figures/periods.ts'
import { readAskedDays } from './asked-days.ts'
import type { About } from './look-ups.ts'
import { isWordOf, type Named, type Names } from './names.ts'
import { answersCue, type Cue, cueOf, isTopic, normalizeQuestion } from './words.ts'

export interface ParsedQuestion {
  name: LookUpName
  about: About
  /** The other shop of the business that the question names. */
  branch?: Named | undefined
  /** Words that the answer ignores, such as an expense category. The answer mentions them. */
  unread: string[]
}

/** Chooses the look-up for a question by its words. "And yesterday?" continues the previous question. */
export function parseQuestion(
  question: string,
  today: Day,
  names: Names,
  before?: ParsedQuestion,
): ParseResult {
  const text = normalizeQuestion(question)
  const asWritten = read(text, today, names, before)
  if (asWritten === 'unclear_days' || asWritten?.unread.length === 0) return asWritten
  const asCorrected = read(text.split(' ').map(names.correctSpelling).join(' '), today, names, before)
  if (typeof asCorrected !== 'object' || (asWritten && asWritten.unread.length <= asCorrected.unread.length))
    return asWritten
  return asCorrected
}

type ParseResult = ParsedQuestion | 'unclear_days' | undefined

function read(text: string, today: Day, names: Names, before?: ParsedQuestion): ParseResult {
  const { period, isUnclear, rest } = readAskedDays(protectNames(joinNames(text, names), names), today)
  const words = rest.split(/[ ~]/).filter((word) => word && cueOf(word) !== 'nothing')
  const asked = new Set(words.map(cueOf))

  // An IMEI is often written in groups of digits.
  const digits = words.filter((word) => /^\d{3,}$/.test(word)).join('')
  const number =
    words.find(isImei) ??
    /\d{14,15}/.exec(text.replaceAll(' ', ''))?.[0] ??
    (asked.has('imei')
      ? words.find((word) => /\p{L}/u.test(word) && /\d{4}/.test(word)) || digits
      : undefined)
  if (number) return { name: 'phone_by_imei', about: { period: oneDay(today), text: number }, unread: [] }
  const asksForIt = [...asked].some(isTopic)
  if (isUnclear) return asksForIt ? 'unclear_days' : undefined
  if (before && !words.length) return period && repeatForDays(before, period)

  // "Who sold the most?" asks for the sales of each user.
  if (asked.has('sold') && asked.has('who')) asked.add('staff')
  // In "charger aur cable" (charger and cable), only the first one is looked up. The other one stays `unread`.
  const parts = rest.split(/ (?:and|aur|or|ya|اور|یا) /).map((part) => part.split(/[ ~]/))
  const first = parts.find((part) => part.some((word) => word && !cueOf(word))) ?? []
  const named = readNames(words, first, names, asked)
  const continues = before && !asksForIt && /(^| )(and|aur|اور) /.test(text)
  const name = continues ? before.name : chooseLookUp(asked, named, period)
  if (!name) return

  const used = selectNames(name, named)
  const isRead = (word: string) => {
    const cue = cueOf(word)
    return cue ? isAnswered(cue, name, asked, used) : used.words.includes(word)
  }
  const unread = words.filter((word) => !isRead(word))
  // If the question names no topic, the look-up is only a guess. Reject it if it ignores more words of the question than it uses.
  const isBoldGuess = continues || name === 'khata' || used.staff.length > 0
  if (!asksForIt && unread.length + Number(isBoldGuess) > used.words.length) return
  const isOfTrade = name === 'hisaab' || name === 'best_sellers'
  // Without a day, "کل سیل" can mean yesterday's sales or total sales.
  if (isOfTrade && !period && !continues && / کل /.test(` ${rest} `)) return 'unclear_days'
  // Ask for the days if a number wasn't understood: it may belong to a date, as in "between 10 and 15 December".
  if (name === 'hisaab' && unread.some((word) => /^\d/.test(word))) return 'unclear_days'

  const usual = name === 'best_sellers' && asked.has('best') ? monthUpTo(today) : oneDay(today)
  return {
    name,
    about: {
      period: period ?? (continues ? before.about.period : usual),
      text: used.text.join(' '),
      ofUnits: asked.has('phones') || used.text.some(isKind),
      ...(used.staff.length && { staff: used.staff }),
      ...(used.accounts.length && { accounts: used.accounts }),
    },
    branch: used.branch,
    unread,
  }
}

/**
 * Repeats the previous question for another period, if it was about sales or profit. Stock and khatas are always shown as they
 * are now.
 */
function repeatForDays(before: ParsedQuestion, period: Period): ParsedQuestion | undefined {
  const about = { ...before.about, period }
  if (before.name === 'best_sellers' || before.name === 'hisaab') return { ...before, about }
  if (before.name === 'today_overview') return { ...before, name: 'hisaab', about }
}

interface NamedIn {
  /** The words of the question that can be names. */
  words: string[]
  goods: string[]
  people: string[]
  staff: Named[]
  accounts: Named[]
  branch: Named | undefined
}
type Asked = Set<Cue | undefined>

function chooseLookUp(
  asked: Asked,
  { words, goods, people, staff, accounts, branch }: NamedIn,
  period: Period | undefined,
): LookUpName | undefined {
  const has = (...cues: Cue[]) => cues.some((cue) => asked.has(cue))
  if (has('best') && has('sold', 'phones', 'items') && !has('owe', 'udhaar', 'stock', 'rate', 'books'))
    return has('staff') ? 'hisaab' : 'best_sellers'
  // "What is the price of the stock?" asks for the value of the whole stock.
  if (has('rate')) return goods.length || !has('stock') ? 'rate' : 'stock'
  if ((has('cash') || accounts.length) && !has('sold', 'udhaar')) return 'today_overview'
  // "How many phones are left?" asks for the stock, "How much is left of Ali's?" for his khata.
  if (has('left') && (goods.length || has('phones', 'items', 'stock', 'goods'))) return 'stock'
  if (has('left')) return period && !people.length ? 'hisaab' : 'khata'
  if (has('owe')) return 'khata'
  // "How much udhaar did we give today?" asks for the day's figures.
  if (has('udhaar')) return period && !people.length ? 'hisaab' : 'khata'
  if (has('stock') && !has('sold')) return 'stock'
  if (has('books')) return 'hisaab'
  // "Ali ka hisaab" asks for his khata, "aaj ka hisaab" (today's hisaab) for the day's figures.
  if (has('hisaab')) return people.length && !period ? 'khata' : 'hisaab'
  if (has('summary')) return period || staff.length ? 'hisaab' : 'today_overview'
  // "Which phones were sold?" asks for a list of goods, not for the total sales.
  const isOfGoods = goods.length > 0 || (has('which') && has('phones', 'items'))
  if (has('sold')) return isOfGoods && !has('staff') ? 'best_sellers' : 'hisaab'

  // No word such as "sold" or "udhaar" names the topic, so choose by what else the question mentions: people, goods or days.
  // Examples: "Gulf Used Phones", "iPhone 13 hai?" (is there one?), "How is today going?"
  if (people.length > goods.length && people.length === words.length) return 'khata'
  if (goods.length) return 'stock'
  if (!period && has('goods', 'phones', 'items')) return 'stock'
  if (people.length && has('howMuch', 'howMany', 'money')) return 'khata'
  if (!period && has('money')) return 'today_overview'
  if (period || staff.length || branch) return 'hisaab'
}

/** Selects the names that a look-up can use. */
function selectNames(name: LookUpName, { words, goods, people, ...named }: NamedIn) {
  const isOfTrade = name === 'hisaab' || name === 'best_sellers'
  const text = name === 'khata' ? people : name === 'hisaab' || name === 'today_overview' ? [] : goods
  const staff = isOfTrade ? named.staff : []
  // "Karachi Mobiles" can be both a customer and a branch. A question about khatas means the customer.
  const branch = name === 'khata' && people.length ? undefined : named.branch
  const accounts = name === 'today_overview' && !branch ? named.accounts : []
  const isOne = (word: string) =>
    [...staff, ...accounts, ...(branch ? [branch] : [])].some((one) => isWordOf(one, word))
  return { text, staff, accounts, branch, words: words.filter((word) => text.includes(word) || isOne(word)) }
}

/** Whether the look-up can answer what `cue` asks for. A cue stands for a word of the question, such as "who" or "branch". */
function isAnswered(cue: Cue, name: LookUpName, asked: Asked, used: ReturnType<typeof selectNames>): boolean {
  if (cue === 'branch') return !!used.branch
  // The assistant can answer "How much udhaar was given?", but not "How much has Ali paid?".
  if (cue === 'given') return asked.has('udhaar')
  if (name === 'hisaab') {
    if (cue === 'staff' || cue === 'who' || cue === 'best') return used.staff.length > 0
    // The hisaab says how many phones were sold, but not for how much. So it only answers "how many phones".
    if (cue === 'phones') return asked.has('howMany') && !asked.has('books')
  }
  if (name === 'stock' && cue === 'phones')
    return used.text.length > 0 || !(asked.has('worth') || asked.has('rate'))
  return answersCue(name, cue)
}

/** Whether a word is a category of units. These are searched by their category, not by a name. */
const isKind = (word: string) => /^(laptop|tablet|watch|watche)s?$/.test(word)

function readNames(words: string[], first: string[], names: Names, asked: Asked): NamedIn {
  const left = words.filter((word) => !cueOf(word))
  const isGoods = (word: string) => isKind(word) || names.isGoods(word)
  // Read "13" as a model and "gold" as a colour only if another word of the question shows that it is about goods.
  const isName = (word: string) => isGoods(word) && !/^(\d+|\p{L})$/u.test(word)
  const isModel = left.some((word) => isName(word) && !names.isColour(word))
  const people = left.filter((word) => first.includes(word) && names.isPerson(word))
  // "Usman Hussain" is a customer, even if there is a salesman called Usman.
  const firstNames = { id: '', name: names.staff.map(({ name }) => name.split(' ')[0]).join(' ') }
  const sells = (one: Named) =>
    left.some((word) => isWordOf(one, word)) &&
    people.every((word) => isWordOf(one, word) || isWordOf(firstNames, word) || isGoods(word))
  return {
    words: left,
    goods: left.filter(
      (word) =>
        first.includes(word) &&
        (isModel ? isGoods(word) || /^\d/.test(word) : asked.has('phones') && isName(word)),
    ),
    people,
    // Purchases, expenses, profit and udhaar are answered only for the whole shop.
    staff:
      asked.has('books') || asked.has('udhaar')
        ? []
        : asked.has('staff')
          ? names.staff
          : names.staff.filter(sells),
    accounts: names.accounts.filter(
      (one) => left.some((word) => isWordOf(one, word)) && people.every((word) => isWordOf(one, word)),
    ),
    branch: names.branches.find((one) =>
      left.some((word) => isWordOf(one, word) && !isWordOf(names.shop, word)),
    ),
  }
}

/** Joins a name that was written as two words, such as "Town ship", if the shop has a product or branch with the joined name. */
const joinNames = (text: string, { isGoods, branches }: Names) =>
  text.replace(/(?<!\S)(\p{L}+) (?=(\p{L}+)(?!\S))/gu, (all, first, next) =>
    !cueOf(first) && (isGoods(first + next) || branches.some((one) => isWordOf(one, first + next)))
      ? first
      : all,
  )

/**
 * Keeps names from being read as something else: the 13 in "iPhone 13 November" isn't a day, "Jan Muhammad" isn't January, and
 * "Shalimar Mobiles" is a shop.
 */
const protectNames = (text: string, { isGoods, isPerson }: Names) =>
  text
    .replace(/(?<!\S)(\p{L}+) (?:mobiles?|phones?|accessories)(?!\S)/gu, (all, first) =>
      isPerson(first) && !isGoods(first) ? first : all,
    )
    .replace(/(?<!\S)(\p{L}+) (\d\d?) (?=(\p{L}+)(?! ko| کو))/gu, (all, first, number, next) =>
      parseMonth(next) && !cueOf(first) && isGoods(first) ? `${first}~${number} ` : all,
    )
    .replace(/(?<!\S)(jan|juma|jumma|peer|mangal) (\p{L}+)/gu, (all, first, next) =>
      cueOf(next) ? all : `${first}~${next}`,
    )
