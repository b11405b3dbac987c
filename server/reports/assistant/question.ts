import type { Day } from '../../../contract/days.ts'
import type { LookUpName } from '../../../contract/reports/assistant.ts'
import { isImei } from '../../../contract/stock/values.ts'
import { parseMonth } from '../../../contract/typed/days.ts'
import { monthUpTo, oneDay, type Period } from '../figures/periods.ts'
import { readAskedDays } from './asked-days.ts'
import type { About } from './look-ups.ts'
import { isWordOf, type Named, type Names } from './names.ts'
import { type Cue, cueOf, isTopic, normalizeQuestion, tells } from './words.ts'

export interface Meant {
  name: LookUpName
  about: About
  /** Another shop of the business, where the question names one. */
  branch?: Named | undefined
  /** Words that the answer doesn't go by, such as a kind of expense. Whoever answers says so. */
  unread: string[]
}

/**
 * Which look-up a question asks for and about what, told by its words. "And yesterday?" goes on with what was asked before it.
 * No word is passed over: what tells no days, is no name, and is nothing that the look-up answers, is `unread`; and where there
 * is little else, nothing is understood. Where something is left, the question is read once more by its sound.
 */
export function parseQuestion(question: string, today: Day, names: Names, before?: Meant): Understood {
  const text = normalizeQuestion(question)
  const asWritten = read(text, today, names, before)
  if (asWritten === 'unclear_days' || asWritten?.unread.length === 0) return asWritten
  const asHeard = read(text.split(' ').map(names.hear).join(' '), today, names, before)
  if (typeof asHeard !== 'object' || (asWritten && asWritten.unread.length <= asHeard.unread.length))
    return asWritten
  return asHeard
}

type Understood = Meant | 'unclear_days' | undefined

function read(text: string, today: Day, names: Names, before?: Meant): Understood {
  const { period, isUnclear, rest } = readAskedDays(tieNames(joinNames(text, names), names), today)
  const words = rest.split(/[ ~]/).filter((word) => word && cueOf(word) !== 'nothing')
  const asked = new Set(words.map(cueOf))

  // An IMEI is often read out in groups.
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
  if (before && !words.length) return period && onOtherDays(before, period)

  // "Who sold the most?"
  if (asked.has('sold') && asked.has('who')) asked.add('staff')
  // "Charger aur cable": one thing or person at a time, the other is left over.
  const parts = rest.split(/ (?:and|aur|or|ya|اور|یا) /).map((part) => part.split(/[ ~]/))
  const first = parts.find((part) => part.some((word) => word && !cueOf(word))) ?? []
  const named = readNames(words, first, names, asked)
  const goesOn = before && !asksForIt && /(^| )(and|aur|اور) /.test(text)
  const name = goesOn ? before.name : choose(asked, named, period)
  if (!name) return

  const its = narrow(name, named)
  const isRead = (word: string) => {
    const cue = cueOf(word)
    return cue ? isAnswered(cue, name, asked, its) : its.words.includes(word)
  }
  const unread = words.filter((word) => !isRead(word))
  // A guess needs as much that speaks for it as against it, and one about people more.
  const isBold = goesOn || name === 'khata' || its.staff.length > 0
  if (!asksForIt && unread.length + Number(isBold) > its.words.length) return
  const isOfTrade = name === 'hisaab' || name === 'best_sellers'
  // Without a day beside it, "کل سیل" is yesterday's or all.
  if (isOfTrade && !period && !goesOn && / کل /.test(` ${rest} `)) return 'unclear_days'
  // A number that is left over may be a day, too: "between 10 and 15 December".
  if (name === 'hisaab' && unread.some((word) => /^\d/.test(word))) return 'unclear_days'

  const usual = name === 'best_sellers' && asked.has('best') ? monthUpTo(today) : oneDay(today)
  return {
    name,
    about: {
      period: period ?? (goesOn ? before.about.period : usual),
      text: its.text.join(' '),
      ofUnits: asked.has('phones') || its.text.some(isKind),
      ...(its.staff.length && { staff: its.staff }),
      ...(its.accounts.length && { accounts: its.accounts }),
    },
    branch: its.branch,
    unread,
  }
}

/** Other days are told of trade alone: what stands on a shelf or a khata is told as it is now. */
function onOtherDays(before: Meant, period: Period): Meant | undefined {
  const about = { ...before.about, period }
  if (before.name === 'best_sellers' || before.name === 'hisaab') return { ...before, about }
  if (before.name === 'today_overview') return { ...before, name: 'hisaab', about }
}

interface NamedIn {
  /** The words that may be names. */
  words: string[]
  goods: string[]
  people: string[]
  staff: Named[]
  accounts: Named[]
  branch: Named | undefined
}
type Asked = Set<Cue | undefined>

function choose(
  asked: Asked,
  { words, goods, people, staff, accounts, branch }: NamedIn,
  period: Period | undefined,
): LookUpName | undefined {
  const has = (...cues: Cue[]) => cues.some((cue) => asked.has(cue))
  if (has('best') && has('sold', 'phones', 'items') && !has('owe', 'udhaar', 'stock', 'rate', 'books'))
    return has('staff') ? 'hisaab' : 'best_sellers'
  // "What is the price of the stock?"
  if (has('rate')) return goods.length || !has('stock') ? 'rate' : 'stock'
  if ((has('cash') || accounts.length) && !has('sold', 'udhaar')) return 'today_overview'
  // "How many phones are left?", but "how much is left of Ali's?"
  if (has('left') && (goods.length || has('phones', 'items', 'stock', 'goods'))) return 'stock'
  if (has('left')) return period && !people.length ? 'hisaab' : 'khata'
  if (has('owe')) return 'khata'
  // "How much udhaar did we give today?"
  if (has('udhaar')) return period && !people.length ? 'hisaab' : 'khata'
  if (has('stock') && !has('sold')) return 'stock'
  if (has('books')) return 'hisaab'
  // "Ali ka hisaab" is his khata, "aaj ka hisaab" the day's.
  if (has('hisaab')) return people.length && !period ? 'khata' : 'hisaab'
  if (has('summary')) return period || staff.length ? 'hisaab' : 'today_overview'
  // "Which phones were sold?"
  const isOfGoods = goods.length > 0 || (has('which') && has('phones', 'items'))
  if (has('sold')) return isOfGoods && !has('staff') ? 'best_sellers' : 'hisaab'

  // Nothing was asked for in so many words: "Gulf Used Phones", "iPhone 13 hai?", "how is today going?"
  if (people.length > goods.length && people.length === words.length) return 'khata'
  if (goods.length) return 'stock'
  if (!period && has('goods', 'phones', 'items')) return 'stock'
  if (people.length && has('howMuch', 'howMany', 'money')) return 'khata'
  if (!period && has('money')) return 'today_overview'
  if (period || staff.length || branch) return 'hisaab'
}

/** By which of the names a look-up can go. */
function narrow(name: LookUpName, { words, goods, people, ...named }: NamedIn) {
  const isOfTrade = name === 'hisaab' || name === 'best_sellers'
  const text = name === 'khata' ? people : name === 'hisaab' || name === 'today_overview' ? [] : goods
  const staff = isOfTrade ? named.staff : []
  // Karachi Mobiles may be a customer and a branch.
  const branch = name === 'khata' && people.length ? undefined : named.branch
  const accounts = name === 'today_overview' && !branch ? named.accounts : []
  const isOne = (word: string) =>
    [...staff, ...accounts, ...(branch ? [branch] : [])].some((one) => isWordOf(one, word))
  return { text, staff, accounts, branch, words: words.filter((word) => text.includes(word) || isOne(word)) }
}

/** Whether the answer tells what a word asks for. */
function isAnswered(cue: Cue, name: LookUpName, asked: Asked, its: ReturnType<typeof narrow>): boolean {
  if (cue === 'branch') return !!its.branch
  // It tells what somebody owes, not what he paid.
  if (cue === 'given') return asked.has('udhaar')
  if (name === 'hisaab') {
    if (cue === 'staff' || cue === 'who' || cue === 'best') return its.staff.length > 0
    // It tells how many phones were sold, not what they alone brought.
    if (cue === 'phones') return asked.has('howMany') && !asked.has('books')
  }
  if (name === 'stock' && cue === 'phones')
    return its.text.length > 0 || !(asked.has('worth') || asked.has('rate'))
  return tells(name, cue)
}

/** Laptops and the like are found by their kind. */
const isKind = (word: string) => /^(laptop|tablet|watch|watche)s?$/.test(word)

function readNames(words: string[], first: string[], names: Names, asked: Asked): NamedIn {
  const left = words.filter((word) => !cueOf(word))
  const isGoods = (word: string) => isKind(word) || names.isGoods(word)
  // A number is a model's, and gold a colour, only beside the name of some goods.
  const isName = (word: string) => isGoods(word) && !/^(\d+|\p{L})$/u.test(word)
  const isModel = left.some((word) => isName(word) && !names.isColour(word))
  const people = left.filter((word) => first.includes(word) && names.isPerson(word))
  // Usman Hussain is a customer, though one of the salesmen is called Usman.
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
    // What was bought, spent, earned and given on udhaar is told of the whole shop.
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

/** A name may be written in two words: ٹاؤن شپ is Township, and a power bank no bank. */
const joinNames = (text: string, { isGoods, branches }: Names) =>
  text.replace(/(?<!\S)(\p{L}+) (?=(\p{L}+)(?!\S))/gu, (all, first, next) =>
    !cueOf(first) && (isGoods(first + next) || branches.some((one) => isWordOf(one, first + next)))
      ? first
      : all,
  )

/** The 13 of "iPhone 13 November" is no day, "Jan Muhammad" no month, and "Shalimar Mobiles" a shop. */
const tieNames = (text: string, { isGoods, isPerson }: Names) =>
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
