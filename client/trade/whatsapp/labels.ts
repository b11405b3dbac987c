/* The labels in WhatsApp messages, and the field that each label fills. */

/** The labels as `normaliseKey` returns them: in lower case, with only letters and digits. */
const labelsByField = {
  kind: 'type kind entry qisam',
  mobile: 'mobile model set device handset mobilemodel phonemodel موبائل ماڈل',
  imeis: 'imei imei1 imei2 imeino imeinumber imeis',
  person:
    'customer gahak gahk grahak buyer kharidar khareedar name naam party person banda seller dealer supplier from bechnewala to گاہک نام ڈیلر',
  phone: 'phone phoneno number no mobileno mobilenumber cell contact fon whatsapp نمبر فون',
  cnic: 'cnic idcard id shanakhti nic شناختی',
  price: 'price rate qeemat qimat keemat sale bill total قیمت',
  paid: 'paid paidnow diye advance jama cash adaigi payment وصول ادا',
  udhaar: 'udhaar udhar baqi baki remaining balance credit ادھار باقی',
  cost: 'cost costprice purchaseprice khareed kharid buyprice purchase خرید',
  asking: 'asking askingprice saleprice sellprice bechna farokht',
  condition: 'condition halat haalat حالت',
  pta: 'pta ptastatus',
  battery: 'battery bh batteryhealth bat بیٹری',
  storage: 'storage memory rom gb space',
  ram: 'ram',
  amount: 'amount raqam rakam rupay rupees rs رقم',
  /** Only for len-den: the amount that the shop has lent. */
  diya: 'diya gave given dia دیا',
  /** Only for len-den: the amount that the shop has borrowed. */
  liya: 'liya liye took taken lia لیا',
  method: 'method via mode tareeqa tariqa zariya paymentmethod طریقہ',
  due: 'wapsi returndate due duedate واپسی',
  /** The return date, or the day on which the message was written. */
  date: 'date tareekh',
  by: 'by staff salesman bheja entryby سیلزمین',
  note: 'note notes remarks detail details nota نوٹ',
}
export type MessageField = keyof typeof labelsByField

const fieldByLabel = new Map(
  Object.entries(labelsByField).flatMap(([field, labels]) =>
    labels.split(' ').map((label) => [label, field as MessageField]),
  ),
)

/** Keeps only letters and digits: "Phone No." becomes "phoneno". */
const normaliseKey = (text: string) => text.toLowerCase().replace(/[^a-z0-9\u0600-\u06ff]/g, '')
export const findField = (label: string) => fieldByLabel.get(normaliseKey(label))
