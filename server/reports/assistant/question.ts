import type { Day } from '../../../contract/days.ts'
import type { LookUpName } from '../../../contract/reports/assistant.ts'
import { isImei } from '../../../contract/stock/values.ts'
import { parseMonth } from '../../../contract/typed/days.ts'
import { monthUpTo, oneDay, type Period } from '../figures/periods.ts'
import { readAskedDays } from './asked-days.ts'
import type { LookUpFilter } from './look-ups.ts'
import { isPartOfName, type NamedRecord, type Names } from './names.ts'
import { type Cue, canAnswerCue, findCue, isTopic, normalizeQuestion } from './words.ts'

export interface ParsedQuestion {
  lookUpName: LookUpName
  filter: LookUpFilter
  /** The other shop of the business that the question names. */
  branch?: NamedRecord | undefined
  /** Words that the answer ignores, such as an expense category. The answer mentions them. */
  ignoredWords: string[]
}

/** Chooses the look-up for a question by its words. "And yesterday?" continues the previous question. */
export function parseQuestion(
  question: string,
  today: Day,
  names: Names,
  previousQuestion?: ParsedQuestion,
): ParseResult {
  const text = normalizeQuestion(question)
  const asWritten = parseText(text, today, names, previousQuestion)
  if (asWritten === 'unclear_days' || asWritten?.ignoredWords.length === 0) return asWritten
  const asCorrected = parseText(
    text.split(' ').map(names.correctSpelling).join(' '),
    today,
    names,
    previousQuestion,
  )
  if (
    typeof asCorrected !== 'object' ||
    (asWritten && asWritten.ignoredWords.length <= asCorrected.ignoredWords.length)
  )
    return asWritten
  return asCorrected
}

type ParseResult = ParsedQuestion | 'unclear_days' | undefined

function parseText(text: string, today: Day, names: Names, previousQuestion?: ParsedQuestion): ParseResult {
  const { period, isUnclear, remainingText } = readAskedDays(
    protectNames(joinNames(text, names), names),
    today,
  )
  const words = remainingText.split(/[ ~]/).filter((word) => word && findCue(word) !== 'nothing')
  const askedCues = new Set(words.map(findCue))

  const imeiOrSerial = findImeiOrSerial(words, text, askedCues)
  if (imeiOrSerial)
    return {
      lookUpName: 'phone_by_imei',
      filter: { period: oneDay(today), text: imeiOrSerial },
      ignoredWords: [],
    }
  const hasTopic = [...askedCues].some(isTopic)
  if (isUnclear) return hasTopic ? 'unclear_days' : undefined
  if (previousQuestion && !words.length) return period && repeatForDays(previousQuestion, period)

  // "Who sold the most?" asks for the sales of each user.
  if (askedCues.has('sold') && askedCues.has('who')) askedCues.add('staff')
  // In "charger aur cable" (charger and cable), only the first one is looked up. The other one stays `ignoredWords`.
  const parts = remainingText.split(/ (?:and|aur|or|ya|اور|یا) /).map((part) => part.split(/[ ~]/))
  const firstPart = parts.find((part) => part.some((word) => word && !findCue(word))) ?? []
  const questionNames = readNames(words, firstPart, names, askedCues)
  const continuesPrevious = previousQuestion && !hasTopic && /(^| )(and|aur|اور) /.test(text)
  const lookUpName = continuesPrevious
    ? previousQuestion.lookUpName
    : chooseLookUp(askedCues, questionNames, period)
  if (!lookUpName) return

  const usedNames = selectNames(lookUpName, questionNames)
  const isUsedWord = (word: string) => {
    const cue = findCue(word)
    return cue ? isAnswered(cue, lookUpName, askedCues, usedNames) : usedNames.words.includes(word)
  }
  const ignoredWords = words.filter((word) => !isUsedWord(word))
  // If the question names no topic, the look-up is only a guess. Reject it if it ignores more words of the question than it uses.
  const isBoldGuess = continuesPrevious || lookUpName === 'khata' || usedNames.staff.length > 0
  if (!hasTopic && ignoredWords.length + Number(isBoldGuess) > usedNames.words.length) return
  const isAboutTrade = lookUpName === 'hisaab' || lookUpName === 'best_sellers'
  // Without a day, "کل سیل" can mean yesterday's sales or total sales.
  if (isAboutTrade && !period && !continuesPrevious && / کل /.test(` ${remainingText} `))
    return 'unclear_days'
  // Ask for the days if a number wasn't understood: it may belong to a date, as in "between 10 and 15 December".
  if (lookUpName === 'hisaab' && ignoredWords.some((word) => /^\d/.test(word))) return 'unclear_days'

  const defaultPeriod =
    lookUpName === 'best_sellers' && askedCues.has('best') ? monthUpTo(today) : oneDay(today)
  return {
    lookUpName,
    filter: {
      period: period ?? (continuesPrevious ? previousQuestion.filter.period : defaultPeriod),
      text: usedNames.text.join(' '),
      prefersUnits: askedCues.has('phones') || usedNames.text.some(isUnitCategory),
      ...(usedNames.staff.length && { staff: usedNames.staff }),
      ...(usedNames.accounts.length && { accounts: usedNames.accounts }),
    },
    branch: usedNames.branch,
    ignoredWords,
  }
}

function findImeiOrSerial(words: string[], text: string, askedCues: AskedCues): string | undefined {
  const imei = words.find(isImei) ?? /\d{14,15}/.exec(text.replaceAll(' ', ''))?.[0]
  if (imei || !askedCues.has('imei')) return imei
  const serial = words.find((word) => /\p{L}/u.test(word) && /\d{4}/.test(word))
  // An IMEI is often written in groups of digits.
  return serial || words.filter((word) => /^\d{3,}$/.test(word)).join('')
}

/**
 * Repeats the previous question for another period, if it was about sales or profit. Stock and khatas are always shown as they
 * are now.
 */
function repeatForDays(previousQuestion: ParsedQuestion, period: Period): ParsedQuestion | undefined {
  const filter = { ...previousQuestion.filter, period }
  if (previousQuestion.lookUpName === 'best_sellers' || previousQuestion.lookUpName === 'hisaab')
    return { ...previousQuestion, filter }
  if (previousQuestion.lookUpName === 'today_overview')
    return { ...previousQuestion, lookUpName: 'hisaab', filter }
}

interface QuestionNames {
  /** The words of the question that can be names. */
  words: string[]
  goods: string[]
  people: string[]
  staff: NamedRecord[]
  accounts: NamedRecord[]
  branch: NamedRecord | undefined
}
type AskedCues = Set<Cue | undefined>

function chooseLookUp(
  askedCues: AskedCues,
  { words, goods, people, staff, accounts, branch }: QuestionNames,
  period: Period | undefined,
): LookUpName | undefined {
  const has = (...cues: Cue[]) => cues.some((cue) => askedCues.has(cue))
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
  const isAboutGoods = goods.length > 0 || (has('which') && has('phones', 'items'))
  if (has('sold')) return isAboutGoods && !has('staff') ? 'best_sellers' : 'hisaab'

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
function selectNames(lookUpName: LookUpName, { words, goods, people, ...otherNames }: QuestionNames) {
  const isAboutTrade = lookUpName === 'hisaab' || lookUpName === 'best_sellers'
  const text =
    lookUpName === 'khata' ? people : lookUpName === 'hisaab' || lookUpName === 'today_overview' ? [] : goods
  const staff = isAboutTrade ? otherNames.staff : []
  // "Karachi Mobiles" can be both a customer and a branch. A question about khatas means the customer.
  const branch = lookUpName === 'khata' && people.length ? undefined : otherNames.branch
  const accounts = lookUpName === 'today_overview' && !branch ? otherNames.accounts : []
  const isSelectedName = (word: string) =>
    [...staff, ...accounts, ...(branch ? [branch] : [])].some((record) => isPartOfName(record, word))
  return {
    text,
    staff,
    accounts,
    branch,
    words: words.filter((word) => text.includes(word) || isSelectedName(word)),
  }
}

/** Whether the look-up can answer what `cue` asks for. A cue stands for a word of the question, such as "who" or "branch". */
function isAnswered(
  cue: Cue,
  lookUpName: LookUpName,
  askedCues: AskedCues,
  usedNames: ReturnType<typeof selectNames>,
): boolean {
  if (cue === 'branch') return !!usedNames.branch
  // The assistant can answer "How much udhaar was given?", but not "How much has Ali paid?".
  if (cue === 'given') return askedCues.has('udhaar')
  if (lookUpName === 'hisaab') {
    if (cue === 'staff' || cue === 'who' || cue === 'best') return usedNames.staff.length > 0
    // The hisaab says how many phones were sold, but not for how much. So it only answers "how many phones".
    if (cue === 'phones') return askedCues.has('howMany') && !askedCues.has('books')
  }
  if (lookUpName === 'stock' && cue === 'phones')
    return usedNames.text.length > 0 || !(askedCues.has('worth') || askedCues.has('rate'))
  return canAnswerCue(lookUpName, cue)
}

/** Whether a word is a category of units. These are searched by their category, not by a name. */
const isUnitCategory = (word: string) => /^(laptop|tablet|watch|watche)s?$/.test(word)

function readNames(words: string[], firstPart: string[], names: Names, askedCues: AskedCues): QuestionNames {
  const nameWords = words.filter((word) => !findCue(word))
  const isGoods = (word: string) => isUnitCategory(word) || names.isGoods(word)
  // Read "13" as a model and "gold" as a colour only if another word of the question shows that it is about goods.
  const isGoodsName = (word: string) => isGoods(word) && !/^(\d+|\p{L})$/u.test(word)
  const mentionsModel = nameWords.some((word) => isGoodsName(word) && !names.isColour(word))
  const people = nameWords.filter((word) => firstPart.includes(word) && names.isPerson(word))
  // "Usman Hussain" is a customer, even if there is a salesman called Usman.
  const staffFirstNames = { id: '', name: names.staff.map(({ name }) => name.split(' ')[0]).join(' ') }
  const isNamedSeller = (record: NamedRecord) =>
    nameWords.some((word) => isPartOfName(record, word)) &&
    people.every((word) => isPartOfName(record, word) || isPartOfName(staffFirstNames, word) || isGoods(word))
  return {
    words: nameWords,
    goods: nameWords.filter(
      (word) =>
        firstPart.includes(word) &&
        (mentionsModel ? isGoods(word) || /^\d/.test(word) : askedCues.has('phones') && isGoodsName(word)),
    ),
    people,
    // Purchases, expenses, profit and udhaar are answered only for the whole shop.
    staff:
      askedCues.has('books') || askedCues.has('udhaar')
        ? []
        : askedCues.has('staff')
          ? names.staff
          : names.staff.filter(isNamedSeller),
    accounts: names.accounts.filter(
      (record) =>
        nameWords.some((word) => isPartOfName(record, word)) &&
        people.every((word) => isPartOfName(record, word)),
    ),
    branch: names.branches.find((record) =>
      nameWords.some((word) => isPartOfName(record, word) && !isPartOfName(names.shop, word)),
    ),
  }
}

/** Joins a name that was written as two words, such as "Town ship", if the shop has a product or branch with the joined name. */
const joinNames = (text: string, { isGoods, branches }: Names) =>
  text.replace(/(?<!\S)(\p{L}+) (?=(\p{L}+)(?!\S))/gu, (match, firstWord, nextWord) =>
    !findCue(firstWord) &&
    (isGoods(firstWord + nextWord) || branches.some((branch) => isPartOfName(branch, firstWord + nextWord)))
      ? firstWord
      : match,
  )

/**
 * Keeps names from being read as something else: the 13 in "iPhone 13 November" isn't a day, "Jan Muhammad" isn't January, and
 * "Shalimar Mobiles" is a shop.
 */
const protectNames = (text: string, { isGoods, isPerson }: Names) =>
  text
    .replace(/(?<!\S)(\p{L}+) (?:mobiles?|phones?|accessories)(?!\S)/gu, (match, firstWord) =>
      isPerson(firstWord) && !isGoods(firstWord) ? firstWord : match,
    )
    .replace(/(?<!\S)(\p{L}+) (\d\d?) (?=(\p{L}+)(?! ko| کو))/gu, (match, firstWord, number, nextWord) =>
      parseMonth(nextWord) && !findCue(firstWord) && isGoods(firstWord) ? `${firstWord}~${number} ` : match,
    )
    .replace(/(?<!\S)(jan|juma|jumma|peer|mangal) (\p{L}+)/gu, (match, firstWord, nextWord) =>
      findCue(nextWord) ? match : `${firstWord}~${nextWord}`,
    )
