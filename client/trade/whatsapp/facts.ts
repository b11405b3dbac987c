import { foldDigits } from '../../../contract/search.ts'
import { parseAmount } from '../../../contract/typed/amounts.ts'
import { parseDay } from '../../../contract/typed/days.ts'
import { findImeis } from '../../../contract/typed/imeis.ts'
import { localDate } from '../../foundation/format/index.ts'
import { newPartyFromSearch } from '../../parties/PartyForm.tsx'
import { detectCondition, detectPtaStatus, readRamStorage, saysSeveral, saysState } from './device.ts'
import { isHeading, kindOf } from './kinds.ts'
import type { Field, Line } from './lines.ts'
import { type EntryKind, type EntryMethod, type EntryValues, isTrade } from './message.ts'
import {
  clausesOf,
  findMobileNumber,
  findNumberOfPerson,
  isOfMoney,
  type Meaning,
  saysMoreNumbers,
  type Word,
  wordsOf,
} from './words.ts'

/* What each line tells: one table for money, one for everything else. */

/** What a line tells. */
export type Facts = { [Name in Exclude<keyof EntryValues, 'imeis'>]?: EntryValues[Name] | undefined } & {
  kind?: EntryKind | null
  storage?: string | undefined
  ram?: number | undefined
  /** Of a bill: whether any money has come, and whether something is left. */
  came?: boolean | undefined
  left?: boolean | undefined
}

// ---- Money

interface Said {
  sum: number | undefined
  method: EntryMethod | undefined
  due: string | undefined
  says: (...meanings: Meaning[]) => boolean
}

const total = (name: 'price' | 'cost' | 'asking') => ({
  takes: 'sum way clear',
  tells: ({ sum, method, says }: Said): Facts | undefined =>
    sum ? { [name]: sum, method, left: says('clear') ? false : undefined } : undefined,
})
const lent = (lendDir: 'in' | 'out') => ({
  takes: 'sum way moved back day none',
  tells: ({ sum, method, due }: Said): Facts => (sum ? { amount: sum, lendDir, method, due } : {}),
})

/** What may stand behind each label of money, besides words that say nothing, and what it tells. */
const ofMoney = {
  price: total('price'),
  cost: total('cost'),
  asking: total('asking'),
  amount: {
    takes: 'sum way moved',
    tells: ({ sum, method }: Said): Facts | undefined => (sum ? { amount: sum, method } : undefined),
  },
  diya: lent('out'),
  liya: lent('in'),
  paid: {
    takes: 'sum way part moved done all clear none',
    tells({ sum, method, says }: Said): Facts | undefined {
      if (sum) return { paid: sum, came: true, method, left: says('all', 'clear') ? false : undefined }
      // Half of what?
      if (says('part')) return
      return says('none') ? { paid: 0 } : { method, left: false }
    },
  },
  udhaar: {
    takes: 'rest sum all clear none later day',
    tells: ({ sum, due, says }: Said): Facts =>
      says('none', 'clear') ? { left: false } : { udhaar: sum, left: true, due },
  },
  method: { takes: 'way moved done', tells: ({ method }: Said): Facts => ({ method }) },
  /** Without a label. */
  sentence: {
    takes: 'sum way part moved done all clear',
    tells({ sum, method, says }: Said): Facts | undefined {
      // "41,000" and "41,000 ok" may be what the phone went for.
      const isOfPaid = !says('done') && (method || says('moved', 'part'))
      if (sum ? !isOfPaid : says('part')) return
      const came = sum || method || says('moved', 'done') ? true : undefined
      return { paid: sum, came, method, left: says('all', 'clear') ? false : undefined }
    },
  },
}
type MoneyField = keyof typeof ofMoney
export const isMoneyField = (field: Field | undefined | null): field is Exclude<MoneyField, 'sentence'> =>
  !!field && field in ofMoney

const saysNothing = new Set<Meaning>([
  'filler',
  'pay',
  'by',
  'to',
  'from',
  'said',
  'sale',
  'purchase',
  'lending',
])
const hasMoved = new Set<Meaning>(['received', 'paid', 'gave', 'took'])

/** Nothing: it is not wholly understood. `least`: 20 may be 20,000. */
function readMoney(field: MoneyField, words: Word[], least = 500): Facts | undefined {
  const isCheque = words.some(({ method }) => method === 'cheque')
  const said = words.flatMap((word): Word[] => {
    // The day of a cheque is its own: it has been given all the same.
    if (saysNothing.has(word.means) || (isCheque && word.day)) return []
    return hasMoved.has(word.means) ? [{ means: 'moved' }] : [word]
  })
  const at = said.findIndex(({ means }) => means === 'rest' || means === 'udhaar')
  // "20,000 cash, baqi kal" is "Paid: 20,000 cash" and "Baqi: kal".
  if (at >= 0 && ['paid', 'method', 'sentence'].includes(field)) {
    const [before, behind] = [said.slice(0, at), said.slice(at + 1).filter(({ means }) => means !== 'udhaar')]
    // "30,000 baqi"
    if (!behind.length && before.at(-1)?.amount) behind.push(before.pop()!)
    if (field !== 'sentence' && !before.length && behind.length) return
    const paid = before.length ? readMoney(field, before, least) : {}
    const rest = readMoney('udhaar', behind, least)
    return paid && rest && { ...paid, ...rest }
  }
  const { takes, tells } = ofMoney[field]
  const sums = said.flatMap(({ amount }) => amount ?? [])
  const methods = new Set(said.flatMap(({ method }) => method ?? []))
  const isNone = said.length > 0 && said.every(({ means }) => means === 'not' || means === 'none')
  const isTaken = ({ means, amount = 0 }: Word) =>
    takes.split(' ').includes(means === 'few' && amount >= least ? 'sum' : means) ||
    // "20,000 Habib" is 20,000 all the same, and named.
    (means === 'word' && field !== 'sentence' && said.some((one) => one.means === 'sum'))
  if (!(isNone || said.every(isTaken)) || sums.length > 1 || methods.size > 1) return
  return tells({
    sum: sums[0],
    method: [...methods][0],
    due: said.find(({ day }) => day)?.day,
    says: (...meanings) =>
      said.some(({ means }) => meanings.includes(means)) || (isNone && meanings.includes('none')),
  })
}

// ---- Everything else

/** What the lines tell that are about no money. */
const ofText: Record<Exclude<Field, MoneyField>, (value: string, words: Word[]) => Facts | undefined> = {
  kind: (_, words) => found('kind', kindOf(words)),
  mobile: (value) => ({
    mobile: value,
    ...readRamStorage(value),
    condition: detectCondition(value),
    pta: ptaOf(value),
  }),
  imeis: (value) => (findImeis(value).length ? {} : undefined),
  person(value) {
    const { name, phone, notWhole, cnic } = newPartyFromSearch(value)
    // Of two people nobody can tell who is meant.
    const isOne = !saysMoreNumbers([name, phone, notWhole].join(' '))
    return isOne ? { person: name, phone: phone ?? notWhole, cnic } : undefined
  },
  phone: (value) => found('phone', findNumberOfPerson(value)),
  cnic: (value) => found('cnic', saysMoreNumbers(value) ? '' : foldDigits(value).replace(/[^\d-]/g, '')),
  condition(value) {
    const condition = detectCondition(value)
    return condition && { condition, pta: ptaOf(value) }
  },
  pta(value, words) {
    const status = detectPtaStatus(`pta ${value}`)
    const isYes = /approv/i.test(value) || words.some(({ means }) => ['all', 'done', 'paid'].includes(means))
    return found('pta', detectPtaStatus(value) ?? (status === 'non_pta' || isYes ? status : undefined))
  },
  battery: (value) => found('battery', parseAmount(value.replace('%', ''), 0)),
  ram: (value) => found('ram', parseAmount(value.replace(/gb$/i, ''), 0)),
  storage: (value) => ({
    storage: readRamStorage(value).storage ?? (/^\d+$/.test(value) ? `${value}GB` : value),
  }),
  due(value, words) {
    const [day, today] = [parseDay(value, { from: localDate() }), localDate()]
    // "5/1/26" in December was meant for the next year. As the desk writes a day, it was chosen.
    if (day && (day >= today || day === value)) return { due: day, left: true }
    // "Due: 35,000" is what is left.
    return words.some(({ means }) => means === 'sum') && !words.some(({ means }) => means === 'word')
      ? readMoney('udhaar', words)
      : undefined
  },
  date(value) {
    // That of the message, unless it is still to come.
    const [day, today] = [parseDay(value), localDate()]
    if (day && day > today) return { due: day, left: true }
    return parseDay(value, { until: today }) === today ? {} : undefined
  },
  sent(value) {
    // Some phones write the month first.
    const days = [value, value.replace(/^(\d+)(\D)(\d+)/, '$3$2$1')]
    return days.some((day) => parseDay(day, { until: localDate() }) === localDate()) ? {} : undefined
  },
  by: (value, words) => (isOfMoney(words) ? readMoney('method', words) : undefined) ?? { by: value },
  note: (value) => ({
    note: value,
    method: clausesOf(value)
      .map((said) => readMoney('sentence', said)?.method)
      .find(Boolean),
  }),
}
const found = (name: keyof Facts, value: unknown): Facts | undefined =>
  value === undefined || value === null || value === '' ? undefined : { [name]: value }

/** Nothing: the line is not read. */
export function factsOf(
  { line, field: own, label, value, words }: Line,
  field: Field | undefined,
  kind: EntryKind | null,
): Facts | undefined {
  const least = isTrade(kind) ? 500 : 100
  // "Cash: 5,000"
  const isOfWay = own === 'paid' && wordsOf(label).some(({ method }) => method)
  // A place of the blank form that was struck out.
  if (field && !['pta', 'sent'].includes(field) && !words.length)
    return field === 'paid' && !isOfWay ? { paid: 0 } : {}
  if (field === 'udhaar') return readMoney(field, wordsOf(`baqi ${value}`), least)
  if (isMoneyField(field)) return readMoney(field, isOfWay ? wordsOf(`${label} ${value}`) : words, least)
  if (field) return ofText[field](value, words)
  if (words.length === 1 && words[0]!.means === 'phone') return { phone: findMobileNumber(foldDigits(line)) }
  if (findImeis(line).length && !words.length) return {}
  if (words.every(({ means }) => means === 'ofPhone') && ptaOf(line)) return { pta: ptaOf(line) }
  // "Paid" above money received. A sale is paid, too.
  const isOther = ({ means }: Word) =>
    means !== kind && (isTrade(kind) ? ofTrade : ofMoneyOnly).includes(means)
  if (words.some(isOther)) return
  return isHeading(words) || isOfMoney(words) ? readMoney('sentence', words, least) : undefined
}

const ofTrade: Meaning[] = ['sale', 'purchase', 'lending']
const ofMoneyOnly: Meaning[] = [...ofTrade, 'received', 'paid']

/** Whether a line about another matter also speaks of money, or of several phones or people. */
export function saysMore(
  { value, words }: Line,
  field: Field | undefined | null,
  kind: EntryKind | null,
): boolean {
  if (isMoneyField(field)) return words.some(({ means }) => means === 'word')
  if (!field || ['pta', 'due', 'date', 'sent', 'cnic'].includes(field)) return false
  if (field === 'phone') return saysMoreNumbers(value) || /\p{L}/u.test(value)
  if (field === 'person' && (isNumberOfEither(value) || words.some(({ means }) => means === 'udhaar')))
    return true
  if (field === 'mobile') {
    if (saysSeveral(value) || (/pta|\bjv\b/i.test(value) && !ptaOf(value))) return true
    if (kind === 'purchase' && saysState(value) && !detectCondition(value)) return true
  }
  // Many a shop is called like a bank or a wallet.
  const clauses = clausesOf(value).slice(field === 'person' ? 1 : 0)
  return words.some(({ means }) => means === 'slip') || clauses.some(isUnclear)
}
const isUnclear = (words: Word[]) => {
  const facts = isOfMoney(words) ? readMoney('sentence', words) : {}
  return !facts || facts.paid !== undefined || facts.left === true
}

/** "Ali (dost Kashif 0321 7654321)", "Ali & Kashif 0321 7654321" */
function isNumberOfEither(value: string): boolean {
  const { name = '', phone, notWhole } = newPartyFromSearch(value)
  return (
    !!(phone ?? notWhole) &&
    /\p{L}.*([(&+,،/]|\b(c\/o|via|aur|and|dost of|k[ae]? dost|ref|friend)\b|اور|بذریعہ).*\p{L}/iu.test(name)
  )
}

/** Beside a phone "non" and "approved" are said of its PTA. */
export const ptaOf = (said: string) =>
  detectPtaStatus(
    /pta|\bjv\b|cp/i.test(said) ? said : said.replace(/\b(non(?=\s*(\d|[,;)]|approv|$))|approv)/i, 'pta $1'),
  )
