import { addDays, type Day } from '../../../contract/days.ts'
import type { LookUpName } from '../../../contract/reports/assistant.ts'
import { foldDigits } from '../../../contract/search.ts'
import { lastDays, monthUpTo, oneDay, type Period, presets } from '../figures/periods.ts'
import type { About } from './look-ups.ts'

export interface Meant {
  name: LookUpName
  about: About
}

/**
 * Which look-up a question asks for and about what, told by its words in any of the three languages. "And yesterday?" goes on
 * with what was asked before it.
 */
export function understand(question: string, today: Day, before?: Meant): Meant | undefined {
  const words = wordsOf(question)
  const has = (list: string) => words.some((word) => isAmong(list, word))
  const period = readPeriod(words, has, today)
  const text = words
    .filter((word, at) => !isCommon(word) && !isDayCount(words, at) && !isDayOfMonth(words, at))
    .join(' ')
  const about = { period: period ?? oneDay(today), text, ofUnits: has(cues.units) }

  // An IMEI is often read out in groups.
  const number =
    /\d{14,15}/.exec(words.join(''))?.[0] ??
    (has(cues.imei) ? words.find((word) => /\d{4}/.test(word)) : undefined)
  if (number) return { name: 'phone_by_imei', about: { ...about, text: number } }
  if (has(cues.best) && (has(cues.sold) || has('seller sellers')))
    return { name: 'best_sellers', about: { period: period ?? monthUpTo(today), text: '' } }
  const name = (['khata', 'rate', 'stock', 'today_overview', 'hisaab'] as const).find((name) =>
    has(cues[name]),
  )
  // "What is the price of the stock?"
  if (name === 'rate' && !text && has(cues.stock)) return { name: 'stock', about }
  // "Ali ka hisaab" is his khata, "aaj ka hisaab" the day's.
  if (name === 'hisaab' && text && !period && has('hisaab hisab حساب')) return { name: 'khata', about }
  // "How much udhaar did we give today?"
  if (name === 'khata' && period && !text) return { name: 'hisaab', about }
  if (name) return { name, about }
  // "How many iPhones did we sell?"
  if (has(cues.sold)) return { name: text && has(cues.howMany) ? 'best_sellers' : 'hisaab', about }
  // "How much maal is there?", but not "how much maal was sold?"
  if (has(cues.goods)) return { name: 'stock', about }
  if (has(cues.money)) return { name: text ? 'khata' : 'today_overview', about }
  if (has(cues.howMany) && text) return { name: 'stock', about }
  // "How is today going?"
  if (period && !text && !before) return { name: 'hisaab', about }
  // Other days are told of trade alone: what stands on a shelf or a khata is told as it is now.
  if (before && period && !text)
    return before.name === 'best_sellers' || before.name === 'hisaab'
      ? { ...before, about }
      : before.name === 'today_overview'
        ? { name: 'hisaab', about }
        : undefined
  if (before && text && has('and aur اور'))
    return before.name === 'khata' || before.name === 'stock' || before.name === 'rate'
      ? { ...before, about }
      : undefined
  // "iPhone 13 hai?"
  if (text && has(cues.have) && !has(cues.other)) return { name: 'stock', about }
}

/** Goods that are listed in Latin letters, and a power bank, which is no bank. Brands know their Urdu names. */
const goodsInLatin: [RegExp, string][] = [
  [/آئی ?فون/g, 'iphone'],
  [/لیپ ?ٹاپس?/g, 'laptop'],
  [/ٹیبلٹس?/g, 'tablet'],
  [/چارجرز?/g, 'charger'],
  [/کیبلز?/g, 'cable'],
  [/کور(?!\p{L})/gu, 'cover'],
  [/بیٹر(?:ی|یاں)(?!\p{L})/gu, 'battery'],
  [/power ?banks?|پاور ?بینک/g, 'power'],
]

const wordsOf = (question: string) =>
  goodsInLatin
    .reduce(
      (text, [urdu, latin]) => text.replace(urdu, latin),
      // Digits and letters as Urdu and Arabic keyboards write them.
      foldDigits(question.toLowerCase()).replaceAll('ي', 'ی').replaceAll('ك', 'ک'),
    )
    .replace(/['’]s\b/g, '')
    .replace(/\b(\d{1,2})(?:st|nd|rd|th)\b/g, '$1')
    .match(/[\p{L}\p{N}+]+/gu) ?? []

const cues = {
  imei: 'imei serial سیریل آئی',
  best: 'best most top zyada ziada ziyada zaida زیادہ',
  sold: 'sell sells sold selling sale sales bika biki bike bikay bikta bikti bikte bikri becha beche bechi sel بکا بکی بکے بکتا بکتی بکتے بکری فروخت سیل بیچا بیچے بیچی',
  khata:
    'owe owes owing pay debt debts khata khaata khate udhaar udhar balance baqaya baqi lena lene dena dene ادھار کھاتہ کھاتے کھاتا بقایا باقی بیلنس لینا لینے دینا دینے',
  rate: 'rate rates price prices qeemat qimat keemat daam bhao ریٹ قیمت دام بھاؤ',
  stock:
    'stock inventory available left low finished khatam pare para mojood maujood اسٹاک سٹاک ختم موجود پڑے پڑا',
  goods: 'maal مال',
  today_overview:
    'overview summary doing stands cash drawer bank galla galle jazzcash easypaisa wallet wallets khulasa haal خلاصہ حال کیش نقد گلہ گلے بینک والٹ',
  hisaab:
    'profit loss earn earned expense expenses spent spend bought purchase purchases hisaab hisab munafa nafa nuqsan kamai kamaya kharcha kharche khareed khareeda khareedi khareede kharida منافع نفع نقصان کمائی کمایا خرچہ خرچے خرچ خریداری خریدا خریدی خریدے حساب',
  howMany: 'many kitne kitni کتنے کتنی',
  units: 'phone phones mobile mobiles laptop laptops tablet tablets watch watches موبائل فون',
  money: 'money paise paisa پیسے پیسہ',
  have: 'have hai hain ہے ہیں',
  /** Whoever asks so doesn't ask whether something is there. */
  other:
    'who what when where why which how kaun kon konsa kis kab kyun kahan kaise kaisa کون کس کب کیوں کہاں کیسے کیسا',
}

const times = {
  today: 'today aaj aj آج',
  yesterday: 'yesterday kal کل',
  dayBefore: 'parson پرسوں',
  days: 'days day din dinon دن دنوں',
  week: 'week hafte hafta haftay ہفتے ہفتہ',
  month: 'month mahine mahina mahinay maheenay mah مہینے مہینہ ماہ',
  year: 'year saal sal سال',
  last: 'last previous past pichle pichlay pichhle guzishta پچھلے پچھلا گزشتہ',
}

const months = [
  'january جنوری',
  'february feb فروری',
  'march مارچ',
  'april اپریل',
  'may مئی',
  'june جون',
  'july جولائی',
  'august اگست',
  'september ستمبر',
  'october اکتوبر',
  'november نومبر',
  'december دسمبر',
]

const fillers = `how much what which who whom whose is are was were be do does did we i me us my our the a an of in on for to from with and or
  have has had there this that now worth value about running going altogether any total all show tell give gave given get please shop phone phones mobile mobiles item items people
  dealer dealers supplier suppliers customer customers party parties
  kitna kya kia kaun kon kis kisko kaisa kaise ka ki ke ko ne se par pe mein main hai hain tha thi hua hui hue hum ham hamara hamein mera
  mujhe is iss yeh ye aur sab abhi tak diya diye batao bataen dikhao dukaan dukan cheez cheezen ho raha rahi rahe konsa sa si logon log dealeron gahak gahakon
  کتنا کیا کون کس کیسا کا کی کے کو نے سے پر میں ہے ہیں تھا تھی ہوا ہوئی ہوئے ہم ہمارا ہمیں میرا مجھے اس یہ اور سب ابھی تک دیا دیے بتاؤ بتائیں
  دکھاؤ دکان موبائل فون آئٹم چیز چیزیں ہو رہا رہی رہے سا سی لوگوں لوگ ڈیلر ڈیلرز ڈیلروں سپلائر سپلائرز سپلائروں گاہک گاہکوں ایم ای`

const isAmong = (list: string, word = '') => list.split(/\s+/).includes(word)

/** What is left without these words is the name that the question is about. */
const isCommon = (word: string) =>
  [fillers, ...Object.values({ ...cues, units: '' }), ...Object.values(times), ...months].some((list) =>
    isAmong(list, word),
  )

const isDayCount = (words: string[], at: number) =>
  /^\d{1,4}$/.test(words[at]!) && isAmong(times.days, words[at + 1])

/** The 15 of "15 December" and of "December 15". */
const isDayOfMonth = (words: string[], at: number) =>
  /^([1-9]|[12]\d|3[01])$/.test(words[at]!) &&
  months.some((names) => isAmong(names, words[at + 1]) || isAmong(names, words[at - 1]))

function readPeriod(words: string[], has: (list: string) => boolean, today: Day): Period | undefined {
  const count = Number(words.find((_, at) => isDayCount(words, at)))
  if (count > 0) return lastDays(count, today)
  const isLast = has(times.last)
  if (has(times.week)) return presets[isLast ? 'last_week' : 'this_week'](today)
  if (has(times.month)) return monthUpTo(isLast ? addDays(monthUpTo(today).date_from, -1) : today)
  const year = Number(today.slice(0, 4)) - (isLast ? 1 : 0)
  if (has(times.year)) return { date_from: `${year}-01-01`, date_to: isLast ? `${year}-12-31` : today }
  // Before "kal", which in Urdu letters also means "total".
  if (has(times.today)) return oneDay(today)
  if (has(times.yesterday)) return oneDay(addDays(today, -1))
  if (has(times.dayBefore)) return oneDay(addDays(today, -2))
  return readMonth(words, has, today)
}

/** The last November that has begun, or a day of it. */
function readMonth(words: string[], has: (list: string) => boolean, today: Day): Period | undefined {
  const month = months.findIndex(has)
  if (month < 0) return
  const year = Number(today.slice(0, 4))
  const dayOf = (day: number) => {
    const inYear = (of: number) => addDays(`${of}-${String(month + 1).padStart(2, '0')}-01`, day - 1)
    return inYear(year) <= today ? inYear(year) : inYear(year - 1)
  }
  const day = Number(words.find((_, at) => isDayOfMonth(words, at)))
  if (day) return oneDay(dayOf(day))
  const first = dayOf(1)
  const last = addDays(monthUpTo(addDays(first, 31)).date_from, -1)
  return { date_from: first, date_to: last < today ? last : today }
}
