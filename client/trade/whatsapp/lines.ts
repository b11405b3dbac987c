import { foldDigits } from '../../../contract/search.ts'
import { type Word, wordsOf } from './words.ts'

/* A message as its lines, each with the field that its label names. */

export interface Line {
  line: string
  label: string
  /** Without one it is a sentence, a heading, or a label that nobody knows. */
  field: Field | undefined
  value: string
  /** What the value says. */
  words: Word[]
}

/** What people write before the colon, as `normaliseKey` leaves it. */
const keys = {
  kind: 'type kind entry qisam',
  mobile: 'mobile model set device handset mobilemodel phonemodel phonename mob موبائل ماڈل',
  imeis: 'imei imei1 imei2 imeino imeinumber imeis آئیایمایآئی',
  person:
    'customer gahak gahk grahak buyer kharidar khareedar name naam party person banda seller dealer supplier from bechnewala to customername sellername soldto boughtfrom paidto givento receivedfrom گاہک نام ڈیلر کسٹمر گاہککانام client cust costumer clientname dealername partyname suppliername personname سپلائر بیچنےوالا خریدار saleto purchasefrom',
  phone:
    'phone ph phoneno number no mobileno mobilenumber phonenumber cell contact fon whatsapp نمبر فون موبائلنمبر فوننمبر customernumber customerno customerphone phonenum',
  cnic: 'cnic idcard id shanakhti nic شناختی',
  price:
    'price rate qeemat qimat keemat sale bill total totalprice قیمت کلقیمت ٹوٹل finalprice totalsale saletotal totalbill billamount qemat قیمتفروخت',
  paid: 'paid paidnow diye advance jama cash adaigi payment paymentpaid paidamount وصول وصولی ادا ادائیگی دیے ایڈوانس نقد کیش پیمنٹ online easypaisa jazzcash bank banktransfer onlinepaid paidonline cashpaid paidcash cheque ada amountpaid اداشدہ paymentstatus raast adv رقمادا',
  udhaar:
    'udhaar udhar baqi baki remaining balance credit ادھار باقی بقایا baaki baqaya remainingamount remainingbalance balanceamount rehta baqiraqam pendingamount balancedue بقایارقم rehte bal باقیرقم',
  cost: 'cost costprice purchaseprice khareed kharid buyprice purchase purchaserate buyingprice قیمتخرید خرید',
  asking: 'asking askingprice saleprice sellprice bechna farokht demand',
  condition: 'condition halat haalat حالت',
  pta: 'pta ptastatus',
  battery: 'battery bh batteryhealth bat بیٹری',
  storage: 'storage memory rom gb space',
  ram: 'ram',
  amount:
    'amount raqam rakam rupay rupees rs totalamount ammount paise paisay amt raqm totalraqam wasoolraqam رقم',
  diya: 'diya gave given dia دیا',
  liya: 'liya liye took taken lia received paymentreceived amountreceived receivedamount cashreceived recieved wasool wusool rcvd mila mile وصولشدہ recd لیا لیے',
  method:
    'method via mode tareeqa tariqa zariya paymentmethod paymentmode modeofpayment paidby paidvia paymenttype cashonline طریقہ ذریعہ',
  due: 'wapsi returndate due duedate واپسی wapsidate wapsitareekh واپسیکیتاریخ',
  date: 'date tareekh تاریخ saledate purchasedate',
  by: 'by staff salesman bheja entryby سیلزمین',
  note: 'note notes remarks detail details nota نوٹ',
}
/** `sent`: the day that WhatsApp puts before a copied message. */
export type Field = keyof typeof keys | 'sent'

const fieldOfKey = new Map(
  Object.entries(keys).flatMap(([field, words]) =>
    words.split(' ').map((word) => [word, field as Field] as const),
  ),
)
const fieldOf = (label: string) => (label.length <= 30 ? fieldOfKey.get(normaliseKey(label)) : undefined)

/** Only letters and digits count: "Phone No." is "phoneno". */
export const normaliseKey = (text: string) => text.toLowerCase().replace(/[^a-z0-9\u0600-\u06ff]/g, '')

/** In "42500*2" it marks no bold word, and without it the price would have two digits more. */
const betweenNumbers = /(\p{Nd}) *[*_~`]+ *(?=\p{Nd})/gu

/** The lines of a text that say something: a label without a value doesn't. */
export function linesOf(text: string): Line[] {
  let sentOn = ''
  return (
    text
      .replace(betweenNumbers, '$1 x ')
      .replace(/پی\s*ٹی\s*اے/g, 'PTA')
      // Some keyboards write the Arabic letters.
      .replace(/ي/g, 'ی')
      .replace(/ك/g, 'ک')
      .split('\n')
      .map((line) => line.replace(/[\r*_~`\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, '').trim())
      .flatMap((line): Line[] => {
        const [{ length } = '', first, last] = sender.exec(foldDigits(line)) ?? []
        const day = first ?? last ?? sentOn
        const sent: Line = {
          line: line.slice(0, length).trim(),
          label: '',
          field: 'sent',
          value: day,
          words: [],
        }
        const rest = partsOf(line.slice(length).replace(/^(\d\d?[.)]|[-–•])\s+(?=\p{L})/u, '')).map(lineOf)
        const isNewDay = day !== sentOn
        sentOn = day
        return isNewDay ? [sent, ...rest] : rest
      })
      .filter(({ line, field, value }) => line && (value || !field))
  )
}

/** What WhatsApp puts before each of several messages that are copied at once. */
const [sentDay, sentTime] = [
  String.raw`(\d+[/.-]\d+(?:[/.-]\d+)?)`,
  String.raw`\d+:\d\d(?::\d\d)?(?:\s*[ap]\.?m\.?)?`,
]
const sender = new RegExp(
  String.raw`^\[?(?:${sentDay}[,،]?\s+${sentTime}|${sentTime}[,،]\s*${sentDay})(?:\]| -)\s*[^:]+:\s*`,
  'i',
)

/** Whether it is a chat of several people: one answers the other. */
export const isOfSeveral = (text: string) =>
  new Set(
    text.split('\n').flatMap((line) => sender.exec(foldDigits(line))?.[0].replace(/^.*?(\]| -)/, '') ?? []),
  ).size > 1

/** "Customer: Ali, Price: 85,000" and "Mobile: iPhone 13 @ 85,000" are two lines. */
function partsOf(line: string): string[] {
  const first = line.search(separator)
  const field = fieldOf(line.slice(0, Math.max(0, first)))
  if (field === 'note') return [line]
  if (field === 'mobile' && line.includes('@'))
    return line.replace('@', '\nPrice: ').split('\n').flatMap(partsOf)
  for (const { index } of line.slice(first + 1).matchAll(/[:=]/g)) {
    const before = line.slice(0, first + 1 + index)
    const words = before.match(/[^\s,;|:=]+/g) ?? []
    const label = [3, 2, 1].map((count) => words.slice(-count)).find((last) => fieldOf(last.join(' ')))
    const at = label ? before.lastIndexOf(label[0]!) : 0
    if (at > 0) return [before.slice(0, at).replace(/[\s,،;|]+$/, ''), ...partsOf(line.slice(at))]
  }
  return [line]
}

const separator = /[:=–-]/

function lineOf(line: string): Line {
  const at = line.search(separator)
  const label = line.slice(0, Math.max(0, at)).trimEnd()
  const field = fieldOf(label)
  // "Name:- Ali" is written, too, and "Name:-" is left empty.
  const value = line
    .slice(at + 1)
    .replace(/^[:–-]\s*$/, '')
    .trim()
    .replace(/^[:–-]\s*(?=[\p{L}\p{N}])/u, '')
  const words = wordsOf(value)
  // "Sale: iPhone 13" is a heading, and no price.
  const isHeading = /^(sale|purchase)$/i.test(label) && !words.some(({ amount }) => (amount ?? 0) >= 500)
  if (field && !isHeading) return { line, label, field, value, words }
  // "Paid 20,000 cash", "Price Rs 85,000": before a sum the colon is often left out.
  const start = Math.max(0, foldDigits(line).search(/(\brs\.?\s*)?\d/i))
  const [before, behind] = [line.slice(0, start), line.slice(start)]
  const said = wordsOf(behind)
  if (
    !isHeading &&
    ofNumbers.has(fieldOf(before)) &&
    said[0]?.means !== 'past' &&
    said.some(({ means }) => ['sum', 'few', 'none', 'phone'].includes(means))
  )
    return { line, label: before, field: fieldOf(before), value: behind, words: said }
  return { line, label, field: undefined, value: line, words: wordsOf(line) }
}
const ofNumbers = new Set<Field | undefined>([
  'price',
  'cost',
  'asking',
  'amount',
  'paid',
  'diya',
  'liya',
  'udhaar',
  'phone',
])
