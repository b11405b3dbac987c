import type { LookUpName } from '../../../contract/reports/assistant.ts'
import { joinNumbers } from '../../../contract/search.ts'
import { phoneForApi } from '../../../contract/typed/phones.ts'

/** The words that questions consist of, grouped by what they ask for, in English, Roman Urdu and Urdu. */
const cues = {
  imei: 'imei serial digit digits سیریل آئی',
  best: 'best most top biggest acha achi behtareen zyada ziada ziyada zaida bara bari زیادہ بڑا',
  sold: `sell sells sold selling seller sellers sale sales turnover revenue bika biki bike bikta bikti bikte bikri bikne bechne becha beche bechi baicha baiche sel
    بکا بکی بکے بکتا بکتی بکتے بکری فروخت سیل سیلز بیچا بیچے بیچی`,
  owe: `owe owes owed owing pay payable payables receivable receivables debt debts khata khate baqaya outstanding balance lena lene leni dena dene deni clear qarz qarza qarzdar zimme
    کھاتہ کھاتے کھاتا بقایا بیلنس قرض قرضہ لینا لینے لینی دینا دینے دینی`,
  udhaar: 'udhar udhari credit ادھار',
  left: 'left baqi baki bacha bachi bache باقی بچا بچی بچے',
  rate: 'rate rates price prices qeemat keemat dam bhao ریٹ قیمت دام بھاؤ',
  stock:
    'stock inventory available low finished khatam para pare pari pada pade padi mojood maujood اسٹاک سٹاک ختم موجود پڑے پڑا پڑی',
  summary: 'overview summary report doing stands business karobar khulasa haal خلاصہ حال کاروبار',
  cash: 'cash drawer bank galla galle wallet wallets cheque cheques کیش نقد گلہ گلے غلہ غلے بینک والٹ چیک',
  books: `profit profits income loss earn earned expense expenses spent spend buy buying bought purchase purchases munafa nafa faida fayda nuqsan kamai kamaya kharcha kharche
    khareed khareeda khareedi khareede khareedari منافع نفع فائدہ نقصان کمائی کمایا خرچہ خرچے خرچ خریداری خریدا خریدی خریدے`,
  hisaab: 'hisab حساب',
  worth: 'worth value maliyat مالیت',
  goods: 'maal مال',
  staff: 'salesman salesmen staff larke ladke سیلزمین',
  day: 'day din دن',
  bills: 'bill bills بل',
  howMuch: 'much kitna kitni کتنا کتنی',
  howMany: 'many qty quantity kitne کتنے',
  which: 'which konsa kaunsa konsi kaunsi konse kaunse کونسا کونسی کونسے',
  who: 'who kaun kon kisne کون کسنے',
  whom: 'whom kisko kisse کسکو کسسے',
  given: 'gave given diya diye دیا دیے',
  phones: 'phone phones mobile mobiles set sets model models موبائل فون سیٹ ماڈل',
  items: 'item items accessory accessories cheez cheezen آئٹم چیز چیزیں',
  money: 'money paise paisa raqam پیسے پیسہ رقم',
  people: `people dealer dealers dealeron supplier suppliers customer customers party parties log logon logo gahak gahakon market
    لوگوں لوگ ڈیلر ڈیلرز ڈیلروں سپلائر سپلائرز سپلائروں گاہک گاہکوں`,
  branch: 'branch branches برانچ',
  not: 'not no nahi nahin except without نہیں',
  /** Topics that the shop's records contain, but that no look-up answers. */
  untold: `repair repairs repairing marammat return returns wapis wapsi installment installments qist qisten warranty salary tankhwah aya aye ayi
    مرمت واپس واپسی قسط قسطیں وارنٹی تنخواہ`,
  /** Words that don't change the answer. */
  nothing: `hello hi salam assalam alaikum o w ok thanks thank shukriya how what whats whose is are was were be do does did we i me us my our
    the a an of in at on for to from with and or by have has had there this that now about running going altogether any total all show tell give get take
    anything something check see search look please pls plz you make made shop shops list so far still yet hand net
    chal chala chalta chalti chalte hone
    kul koi kuch bhai bhaijan boss sahab sahib sir yar ji jee zara mujhko bata batado batao btao bataen batana dikha dikhao dikhana kar karo karna kr kro de di reh
    gaya gayi gaye gya rakha rakhe bana bane banaye doge chahiye wala wale wali kya kia kiya kis kaisa kaisi kaise ka ki ke ko ne se par pe mein main mai
    hai hain he hen hein tha thi hua hui hue hoi hoe hum ham humne hamne hamara hamare humare pas pass hamein mera mujhe iss ye yeh aur ya sab sabse sara sari banta banti abhi tak
    dukan ho raha rahi rahe sa si kitab
    کیا کس کیسا کا کی کے کو نے سے پر میں ہے ہیں تھا تھی تھے ہوا ہوئی ہوئے ہم ہمارا ہمارے ہمیں پاس میرا مجھے اس یہ اور سب ابھی تک دی بتاؤ بتائیں بتا بھائی جی
    کل کوئی کچھ ٹوٹل دکھاؤ دکان ہو رہا رہی رہے رہ گیا گئی گئے سا سی چل والا والے والی ایم ای`,
}
export type Cue = keyof typeof cues

/** Different spellings become the same: "kitnay" and "kitne", "maal" and "mal". */
const normalizeSpelling = (word: string) =>
  word.length < 4
    ? word
    : word
        .replace(/aa/g, 'a')
        .replace(/ee/g, 'i')
        .replace(/[ae]?y$/, 'e')

const cueByWord = new Map(
  Object.entries(cues).flatMap(([cue, words]) =>
    words.split(/\s+/).map((word) => [normalizeSpelling(word), cue as Cue]),
  ),
)

/** The words with which misspelt words are compared by sound. */
export const knownWords = `${Object.values(cues).join(' ')}
  today yesterday week month year pichle hafte mahine january february march april june july august september october november december
  sunday monday tuesday wednesday thursday friday saturday`
  .split(/\s+/)
  .filter((word) => word.length > 3)

/** Returns the group to which a word of a question belongs, such as `sold` or `stock`. `undefined`: the word may be a name. */
export const findCue = (word: string) => cueByWord.get(normalizeSpelling(word))

/** Words of these groups name the topic of a question. The other groups only add details. */
const topicCues: Cue[] = [
  'best',
  'sold',
  'owe',
  'udhaar',
  'left',
  'rate',
  'stock',
  'summary',
  'cash',
  'books',
  'hisaab',
]
export const isTopic = (cue: Cue | undefined) => !!cue && topicCues.includes(cue)

const answerableCues: Record<LookUpName, Cue[]> = {
  hisaab: ['sold', 'udhaar', 'books', 'hisaab', 'summary', 'goods', 'stock', 'day', 'bills', 'people'],
  khata: ['owe', 'udhaar', 'left', 'hisaab', 'best', 'who', 'whom', 'people'],
  stock: ['stock', 'left', 'worth', 'rate', 'goods', 'items'],
  rate: ['rate', 'stock', 'worth', 'phones', 'items'],
  best_sellers: ['best', 'sold', 'goods', 'phones', 'items'],
  today_overview: ['summary', 'cash', 'owe', 'hisaab', 'stock'],
  phone_by_imei: [],
}

/**
 * Whether the look-up `lookUpName` can answer a question with a word of the group `cue`. Every look-up can answer "which", "how
 * much" and "how many".
 */
export const canAnswerCue = (lookUpName: LookUpName, cue: Cue) =>
  ['which', 'howMuch', 'howMany', 'money'].includes(cue) || answerableCues[lookUpName].includes(cue)

/** Different spellings of a word, and the one that replaces them. */
const spellingReplacements: [RegExp, string][] = [
  [/آئی ?فون|\b[ia]i? ?(?:ph|f)one?\b/g, 'iphone'],
  [/sales m[ae]n|سیلز مین/g, 'salesman'],
  [/smart ?phone/g, 'phone'],
  // Here, "find" is a verb, not the model Oppo Find.
  [/^(?:find|view) | (?:find|view)(?= ka?r)/g, ' '],
  [/promax|پرو ?میکس/g, 'pro max'],
  [/لیپ ?ٹاپس?/g, 'laptop'],
  [/ٹیبلٹس?/g, 'tablet'],
  [/بیٹریاں/g, 'battery'],
  // Write JazzCash as one word. Otherwise the "cash" in it would ask for the cash in the drawer.
  [/jazz cash/g, 'jazzcash'],
  [/easy pais[ae]/g, 'easypaisa'],
]

/** Short forms of ke, hai and mein (of, is, in). Before a number, such a letter belongs to a model's name. */
const shortFormPattern = /(?<=\s)[khm](?=\s+\D|\s*$)/gi

/** Returns the words of a question with single spaces between them. Punctuation stays only in dates and numbers. */
export const normalizeQuestion = (question: string) =>
  spellingReplacements
    .reduce(
      (text, [pattern, replacement]) => text.replace(pattern, replacement),
      // Normalize numbers, phone numbers, and letters that Arabic keyboards write differently from Urdu ones.
      joinNumbers(question.replace(shortFormPattern, '').replace(/ (?:n|vs|versus) /gi, ' and '))
        .replace(/\p{Cf}/gu, '')
        .replace(/(?<![\d+])(?:\+?92[ -]?|0)3\d\d[ -]?\d{3}[ -]?\d{4}(?!\d)/g, phoneForApi)
        .replaceAll('ي', 'ی')
        .replaceAll('ك', 'ک'),
    )
    .replace(/['’]s\b/g, '')
    // Join "kis ne" (who) and "kaun sa" (which) into one word.
    .replace(
      /\b(kis) (ne|ko|se)\b|(کس) (نے|کو|سے)(?!\p{L})|\b(kaun|kon) (s[aie])\b|(کون) (س[اےی])(?!\p{L})/gu,
      '$1$2$3$4$5$6$7$8',
    )
    .replace(/ [-–—] /g, ' – ')
    .replace(/(?<!\d)[./-]|[./-](?!\d)|[^\p{L}\p{M}\p{N}+./–-]+/gu, ' ')
    // Separate the words in "iPhone13" and "13pro".
    .replace(/(\p{L}{3})(\d)/gu, '$1 $2')
    .replace(/(\d)(?!mah)(\p{L}{3})/gu, '$1 $2')
    .replace(/ +/g, ' ')
    .trim()
