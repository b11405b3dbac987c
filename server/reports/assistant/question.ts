import { addDays, type Day } from '../../../contract/days.ts'
import type { LookUpName } from '../../../contract/reports/assistant.ts'
import { lastDays, monthUpTo, oneDay, type Period } from '../figures/periods.ts'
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
  const text = words.filter((word, at) => !isCommon(word) && !isDayCount(words, at)).join(' ')
  const about = { period: period ?? oneDay(today), text }

  // An IMEI is often read out in groups.
  const number =
    /\d{14,15}/.exec(words.join(''))?.[0] ??
    (has(cues.imei) ? words.find((word) => /\d{4}/.test(word)) : undefined)
  if (number) return { name: 'phone_by_imei', about: { ...about, text: number } }
  if (has(cues.best) && (has(cues.sold) || has('seller sellers')))
    return { name: 'best_sellers', about: { ...about, period: period ?? monthUpTo(today) } }
  const name = (['khata', 'rate', 'stock', 'today_overview', 'hisaab'] as const).find((name) =>
    has(cues[name]),
  )
  // "Ali ka hisaab" is his khata, "aaj ka hisaab" the day's.
  if (name === 'hisaab' && text && !period && has('hisaab hisab حساب')) return { name: 'khata', about }
  // "How much udhaar did we give today?"
  if (name === 'khata' && period && !text) return { name: 'hisaab', about }
  if (name) return { name, about }
  if (has(cues.sold)) return { name: 'hisaab', about }
  if (has(cues.howMany) && text) return { name: 'stock', about }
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
}

// Digits and letters as Urdu and Arabic keyboards write them.
const wordsOf = (question: string) =>
  question
    .toLowerCase()
    .replace(/[۰-۹٠-٩]/g, (digit) => String(digit.charCodeAt(0) % 16))
    .replaceAll('ي', 'ی')
    .replaceAll('ك', 'ک')
    .replace(/['’]s\b/g, '')
    .match(/[\p{L}\p{N}+]+/gu) ?? []

const cues = {
  imei: 'imei serial سیریل آئی',
  best: 'best most top zyada ziada ziyada zaida زیادہ',
  sold: 'sell sold selling sale sales bika biki bike bikri becha beche bechi sel بکا بکی بکے بکری فروخت سیل بیچا بیچے بیچی',
  khata:
    'owe owes owing debt debts khata khaata khate udhaar udhar balance baqaya baqi lena lene dena dene ادھار کھاتہ کھاتے کھاتا بقایا باقی بیلنس لینا لینے دینا دینے',
  rate: 'rate rates price prices qeemat qimat keemat daam bhao ریٹ قیمت دام بھاؤ',
  stock: 'stock inventory available left maal pare para mojood maujood اسٹاک سٹاک مال موجود پڑے پڑا',
  today_overview:
    'overview summary doing cash drawer bank galla galle khulasa haal خلاصہ حال کیش نقد گلہ گلے بینک',
  hisaab:
    'profit loss earn earned expense expenses spent spend bought purchase purchases hisaab hisab munafa nafa nuqsan kamai kamaya kharcha kharche khareed kharida منافع نفع نقصان کمائی کمایا خرچہ خرچے خرچ خریداری خریدا حساب',
  howMany: 'many kitne kitni کتنے کتنی',
}

const times = {
  today: 'today aaj aj آج',
  yesterday: 'yesterday kal کل',
  days: 'days day din dinon دن دنوں',
  week: 'week hafte hafta haftay ہفتے ہفتہ',
  month: 'month mahine mahina mahinay maheenay mah مہینے مہینہ ماہ',
  year: 'year saal sal سال',
  last: 'last previous past pichle pichlay pichhle guzishta پچھلے پچھلا گزشتہ',
}

const fillers = `how much what which who whom whose is are was were be do does did we i me us my our the a an of in on for to from with and or
  have has had there this that now total all show tell give gave given get please shop phone phones mobile mobiles item items people money
  kitna kya kia kaun kon kis kisko kaisa kaise ka ki ke ko ne se par pe mein main hai hain tha thi hua hui hue hum ham hamara hamein mera
  mujhe is iss yeh ye aur sab abhi tak diya diye batao bataen dikhao dukaan dukan paise logon
  کتنا کیا کون کس کیسا کا کی کے کو نے سے پر میں ہے ہیں تھا تھی ہوا ہوئی ہوئے ہم ہمارا ہمیں میرا مجھے اس یہ اور سب ابھی تک دیا دیے بتاؤ بتائیں
  دکھاؤ دکان موبائل فون آئٹم پیسے لوگوں ایم ای`

const isAmong = (list: string, word = '') => list.split(/\s+/).includes(word)

/** What is left without these words is the name that the question is about. */
const isCommon = (word: string) =>
  [fillers, ...Object.values(cues), ...Object.values(times)].some((list) => isAmong(list, word))

const isDayCount = (words: string[], at: number) =>
  /^\d{1,4}$/.test(words[at]!) && isAmong(times.days, words[at + 1])

function readPeriod(words: string[], has: (list: string) => boolean, today: Day): Period | undefined {
  const count = Number(words.find((_, at) => isDayCount(words, at)))
  if (count > 0) return lastDays(count, today)
  const isLast = has(times.last)
  if (has(times.week)) return lastDays(7, isLast ? addDays(today, -7) : today)
  if (has(times.month)) return monthUpTo(isLast ? addDays(monthUpTo(today).date_from, -1) : today)
  const year = Number(today.slice(0, 4)) - (isLast ? 1 : 0)
  if (has(times.year)) return { date_from: `${year}-01-01`, date_to: isLast ? `${year}-12-31` : today }
  // Before "kal", which in Urdu letters also means "total".
  if (has(times.today)) return oneDay(today)
  if (has(times.yesterday)) return oneDay(addDays(today, -1))
}
