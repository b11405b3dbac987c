/*
 * Checks how typed questions in English, Roman Urdu and Urdu are turned into a look-up, its days
 * and its names. Questions go through `parseQuestion` with a fixed day and a small made-up shop,
 * and `summarize` flattens the result into one line that the tables can state as text. The first
 * table groups different wordings that must give the same line. The second parses two questions in
 * a row and hands the first result to the second call, because a follow-up such as "And
 * yesterday?" has no meaning alone.
 */
import { expect, test } from 'vitest'
import texts from '../../../client/texts/ai.json' with { type: 'json' }
import type { Names } from './names.ts'
import { type ParsedQuestion, parseQuestion } from './question.ts'

/** 10 March 2026 is a Tuesday. */
const today = '2026-03-10'
/**
 * Drops one final "s" when at least two characters precede it, so "iphones" finds "iphone". The
 * lists must therefore hold singular forms: a listed "glass" would not be found, because the asked
 * word is shortened to "glas" first.
 */
const isOf = (words: string) => (word: string) => words.split(' ').includes(word.replace(/(..)s$/, '$1'))
/**
 * The lists overlap on purpose-relevant words. "gold" is both goods and a colour, so "gold rate
 * today" names no model and leaves "gold" ignored. "usman" is both a salesman and a person, so
 * "usman hussain" must not select the salesman. The branch shares "Lahori Mobiles" with the shop,
 * so only "township" can tell them apart.
 */
const names: Names = {
  shop: { id: 'hall road', name: 'Lahori Mobiles' },
  branches: [{ id: 'township', name: 'Lahori Mobiles Township' }],
  staff: [
    { id: 'hamza', name: 'Hamza Ali' },
    { id: 'usman', name: 'Usman Ghani' },
  ],
  accounts: [{ id: 'meezan', name: 'Meezan Bank' }],
  isGoods: isOf('iphone galaxy a15 samsung 13 charger gold used'),
  isColour: isOf('gold'),
  isPerson: isOf('ali raza usman hussain muhammad 03001234567'),
  // Words without a correction must come back unchanged, since the parser joins the results into a
  // new text. That second reading happens only if the first one failed or ignored words, and it
  // wins only if it ignores fewer.
  correctSpelling: (word) => ({ yesterdy: 'yesterday', samsng: 'samsung', munaffa: 'munafa' })[word] ?? word,
}

/** Describes in one line what was understood: the look-up, its days, the names that it uses, and the words that are left over. */
function summarize(parsed: ReturnType<typeof parseQuestion>) {
  // `unclear_days` and `undefined` pass through as they are, so a table row can expect them
  // directly.
  if (typeof parsed !== 'object') return parsed
  const { lookUpName, filter, branch, ignoredWords } = parsed
  const { date_from, date_to } = filter.period
  // Only the year of `today` is cut, at both ends of a range: 2026-02-01 to 2026-02-28 becomes
  // "02-01/02-28", while "2025-12-25" keeps its year. A wrong year therefore shows up in the
  // comparison.
  const days = (date_from === date_to ? date_from : `${date_from}/${date_to}`).replaceAll('2026-', '')
  const staff = [filter.staff, filter.accounts].flatMap((named) => named?.map(({ id }) => id) ?? []).join('+')
  const ignored = ignoredWords.length && `not: ${ignoredWords.join(' ')}`
  return [lookUpName, days, filter.text, staff, branch?.id, ignored].filter(Boolean).join(' ')
}

// Each row needs the same result for all its wordings; `undefined` means that the question was not
// understood. In "iphone 13 november ki sale", the parser first ties the 13 to "iphone", so the
// days are the whole of November 2025 and the goods are "iphone 13". `prefersUnits` is not part of
// the compared line.
test.each<[questions: string[], meant: string | undefined]>([
  [texts.q1, 'hisaab 03-10'],
  [texts.q2, 'khata 03-10'],
  [texts.q3, 'best_sellers 03-01/03-10'],
  [texts.q4, 'stock 03-10'],
  // Weeks begin on Monday, as in the audit.
  [texts.q5, 'hisaab 03-09/03-10'],

  [['aj kitni sell hui bhai', 'today sale?', 'آج کی کل بکری بتاؤ', 'How is today going?'], 'hisaab 03-10'],
  [
    [
      'sales on 25/12',
      '25-12-2025 ki sale',
      '2025-12-25 sales',
      'Thu, 25 Dec 2025 sales',
      '۲۵ دسمبر کو کتنی سیل ہوئی',
    ],
    'hisaab 2025-12-25',
  ],
  [
    ['3 days ago sale', 'sold 3 days back', '3 din pehle kitni sale thi', 'تین دن پہلے کتنی فروخت ہوئی'],
    'hisaab 03-07',
  ],
  [['parson ki bikri', 'day before yesterday sales'], 'hisaab 03-08'],
  [['Kal kitna udhaar diya?', 'what did we sell yesterday', 'کل کا منافع کتنا تھا'], 'hisaab 03-09'],
  [['jumme ko kitni sale hui', 'جمعہ کی سیل', 'how much did we sell last friday'], 'hisaab 03-06'],
  [['5 tareekh ki sale', 'sales on the 5th', 'paanch march ki sale', 'پانچ مارچ کی سیل'], 'hisaab 03-05'],
  [['oct sales', 'october 2025 ki bikri', 'اکتوبر کی سیل'], 'hisaab 2025-10-01/2025-10-31'],
  [
    ['profit last month', 'pichle mahine ka munafa', 'gaye mahine ki sale', 'پچھلے مہینے کا منافع'],
    'hisaab 02-01/02-28',
  ],
  [['sales of last week', 'پچھلے ہفتے کی فروخت'], 'hisaab 03-02/03-08'],
  [
    [
      'sale 1 feb se 15 feb tak',
      'sales from 1st to 15th february',
      '1 سے 15 فروری تک کی سیل',
      '1-15 feb sales',
      'sales 01-02-2026 – 15-02-2026',
    ],
    'hisaab 02-01/02-15',
  ],
  [
    ['sales since 1 march', '1 tareekh se aaj tak ki sale', '1 se 10 tareekh tak ki sale'],
    'hisaab 03-01/03-10',
  ],
  [['last 2 weeks sales', 'pichle 14 din ki sale', 'پچھلے ۱۴ دن کی فروخت'], 'hisaab 02-25/03-10'],
  [['pehli march ki sale', 'march ki 1 tareekh ki sale'], 'hisaab 03-01'],
  [['sale 2025', '2025 ki bikri'], 'hisaab 2025-01-01/2025-12-31'],
  [['sale 1-2 to 15-2', 'sale 01.02 se 15.02'], 'hisaab 02-01/02-15'],
  [['yesterdy munaffa', 'yesterdy profit'], 'hisaab 03-09'],
  [['what was the profit two months ago', '2 mahine pehle ka munafa'], 'hisaab 01-01/01-31'],

  [
    ['how much did Hamza sell today', 'hamza ne aaj kitni sale ki', 'حمزہ نے آج کتنی سیل کی'],
    'hisaab 03-10 hamza',
  ],
  [
    [
      'who sold the most this month',
      'is mahine sab se zyada sale kis ne ki',
      'which salesman sold the most this month',
    ],
    'hisaab 03-01/03-10 hamza+usman',
  ],
  [['how many iphones did Hamza sell yesterday'], 'best_sellers 03-09 iphone hamza'],
  [['township branch ki sale', 'sale at Township today', 'ٹاؤن شپ کی آج کی سیل'], 'hisaab 03-10 township'],
  [['how many iPhones did we sell yesterday', 'کل کتنے آئی فون بکے؟'], 'best_sellers 03-09 iphone'],
  [['which phones did we sell yesterday', 'کل کون سے موبائل بکے'], 'best_sellers 03-09'],
  [['iphone 13 november ki sale'], 'best_sellers 2025-11-01/2025-11-30 iphone 13'],
  [
    [
      'koi iphone 13 hai?',
      'iphone 13 k kitne set h',
      'find iphone 13',
      'bhai iphone13 pada hai',
      'Do we have an iPhone 13?',
      'کیا آئی فون 13 ہے؟',
    ],
    'stock 03-10 iphone 13',
  ],
  [
    ['how many laptops in stock?', 'stock mein kitne laptop hain', 'کتنے لیپ ٹاپ پڑے ہیں؟'],
    'stock 03-10 laptop',
  ],
  [['price of iPhone 13', 'iphone 13 ka rate kya hai', 'iPhone 13 کی قیمت'], 'rate 03-10 iphone 13'],
  [
    ['How much does Ali Raza owe?', 'Ali Raza ka hisaab', "Ali Raza's khata", 'Ali Raza ka kitna baqi hai'],
    'khata 03-10 ali raza',
  ],
  [
    [
      'kul kitne lene hain',
      'کل ادھار',
      'How much do I owe dealers?',
      'dealeron ko kitna dena hai',
      'گاہکوں سے کتنا لینا ہے',
    ],
    'khata 03-10',
  ],
  [['0300-1234567 balance', '+92 300 1234567', '۰۳۰۰ ۱۲۳۴۵۶۷ کا کھاتہ'], 'khata 03-10 03001234567'],
  [['kitne phone baqi hain', 'total phones', 'کل کتنے کا مال پڑا ہے'], 'stock 03-10'],
  [['township mein kitne phone hain'], 'stock 03-10 township'],
  [['kitne used phone hain'], 'stock 03-10 used'],
  [['koi samsng hai?'], 'stock 03-10 samsung'],
  [['hamza aur usman ki aaj ki sale'], 'hisaab 03-10 hamza+usman'],
  [['iphone aur charger kitne hain', 'iphone n charger left'], 'stock 03-10 iphone not: charger'],
  [['meezan bank balance', 'meezan mein kitne paise hain'], 'today_overview 03-10 meezan'],
  [['galle mein kitne paise hain', 'How are we doing?'], 'today_overview 03-10'],
  [['where is 35693803 564380 9', 'IMEI 356938035643809'], 'phone_by_imei 03-10 356938035643809'],

  [['how much did we spend on rent today'], 'hisaab 03-10 not: rent'],
  [['Ali Raza ne kitne paise diye'], 'khata 03-10 ali raza not: diye'],
  [['hamza ka munafa aaj'], 'hisaab 03-10 not: hamza'],
  [['usman hussain ko aaj kya becha'], 'hisaab 03-10 not: usman hussain'],
  [['Jan Muhammad ka khata'], 'khata 03-10 muhammad not: jan'],
  [['cash sale aaj ki'], 'hisaab 03-10 not: cash'],
  [['phone ki sale aaj'], 'hisaab 03-10 not: phone'],
  [['kisko sab se zyada becha'], 'best_sellers 03-01/03-10 not: kisko'],
  [['gold rate today'], 'rate 03-10 not: gold'],

  [
    [
      'sales on 31 feb',
      'sale 12/31/2025',
      'sales next friday',
      'sale tomorrow',
      'sales before 5 march',
      '5 march ke baad ki sale',
      'compare today and yesterday sales',
      'aaj tak ki sale',
      'kis mahine sab se zyada sale hui',
      '2-3 din pehle ki sale',
      'march ke pehle hafte ki sale',
      'sale 45',
      'sale 10 and 15 feb',
      'کل سیل',
    ],
    'unclear_days',
  ],
  [
    [
      'Will it rain?',
      'who came late today',
      'how many repairs are pending',
      'aaj kitne paise diye',
      'phone number of Ali Raza',
      'delete bill 12',
      'R-000222 ka kya hua',
      'hello',
      'mausam kaisa hai',
      '؟',
    ],
    undefined,
  ],
])('%j: %s', (questions, meant) => {
  // The parser keeps goods as they were typed, so "iphones" and "iphone" would otherwise need
  // separate rows. Only the first such "s" is removed, which is enough for one product per
  // question.
  const plural = /(?<=iphone|laptop)s/
  expect(
    questions.map((question) => summarize(parseQuestion(question, today, names))?.replace(plural, '')),
  ).toEqual(questions.map(() => meant))
})

// A follow-up with only new days repeats sales questions, and turns the overview into a hisaab.
// Stock has no past days to show, so it gives `undefined`. "And Hamza?" keeps both the look-up and
// yesterday's date: its one used name just balances the one point counted against a guess.
test.each([
  ['How are we doing?', 'And yesterday?', 'hisaab 03-09'],
  ['best sellers', 'aur pichle mahine?', 'best_sellers 02-01/02-28'],
  ['how many iphones did we sell today', 'And yesterday?', 'best_sellers 03-09 iphones'],
  ['sales yesterday', 'And Hamza?', 'hisaab 03-09 hamza'],
  ['who owes the most', 'And Ali Raza?', 'khata 03-10 ali raza'],
  ['price of iPhone 13', 'اور Galaxy A15؟', 'rate 03-10 galaxy a15'],
  ['how many phones are in stock', 'And yesterday?', undefined],
  ['sales today', 'Will it rain?', undefined],
])('after %j, %j goes on with it', (first, next, meant) => {
  // The cast hides the other results of the inner call from the type checker, so each first
  // question in this table must be one that is understood by itself.
  expect(
    summarize(parseQuestion(next, today, names, parseQuestion(first, today, names) as ParsedQuestion)),
  ).toBe(meant)
})
