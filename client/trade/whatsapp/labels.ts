import type { EntryKind } from './message.ts'

/*
 * The labels in WhatsApp messages, and the field that each label fills. For some labels, the field depends on the kind of entry.
 */

/** All labels except those of payments, in the form that `normaliseKey` returns. */
const labelsByField = {
  mobile: 'mobile model set device handset mobilemodel phonemodel phonename mob موبائل ماڈل',
  imeis: 'imei imei1 imei2 imeino imeinumber imeis آئیایمایآئی',
  person:
    'customer cust gahak gahk grahak name fullname naam party person banda dealer dealername supplier client گاہک کسٹمر نام ڈیلر',
  from: 'from seller bechnewala boughtfrom purchasefrom receivedfrom',
  to: 'to buyer boughtby purchasedby purchaseby kharidar khareedar soldto saleto paidto givento خریدار',
  phone:
    'phone phoneno phonenumber number no mobileno mobilenumber cell contact fon whatsapp ph contactno contactnumber sellerno نمبر فون موبائلنمبر',
  cnic: 'cnic idcard id shanakhti nic شناختی',
  price: 'price rate qeemat qimat keemat sale final finalprice mobileprice قیمت',
  total: 'total totalprice totalamount totalbill netamount bill ٹوٹل کلقیمت',
  cost: 'cost costprice purchaseprice purchaseamount khareed kharid buyprice purchase خرید قیمتخرید',
  salePrice: 'saleprice saleamount sellprice sellingprice قیمتفروخت',
  asking: 'asking askingprice bechna farokht demand',
  amount: 'amount raqam rakam rupay rupees rs paise رقم',
  condition: 'condition halat haalat حالت',
  pta: 'pta ptastatus',
  battery: 'battery bh batteryhealth bat بیٹری',
  storage: 'storage memory rom gb space',
  ram: 'ram',
  due: 'wapsi returndate due duedate واپسی',
  date: 'date tareekh saledate purchasedate billdate تاریخ',
  by: 'by staff salesman bheja entryby soldby سیلزمین',
  note: 'note notes remarks detail details nota نوٹ',
}
/**
 * The fields that can be read from a WhatsApp message. `sent` is the date that WhatsApp adds to each message when several are
 * copied.
 */
export type Field = keyof typeof labelsByField | 'sent'

const fieldByLabel = new Map(
  Object.entries(labelsByField).flatMap(([field, keys]) =>
    keys.split(' ').map((key) => [key, field as Field]),
  ),
)

const removableWords = /^(?:customer|کسٹمر|گاہک)(?:کا)?|(?:کا)?(?:name|نام)$/
/** Returns the field of a label. "Mobile name" means the same as "Mobile", and "Customer phone" the same as "Phone". */
export function fieldOfLabel(label: string) {
  const key = normaliseKey(label)
  return fieldByLabel.get(key) ?? fieldByLabel.get(key.replace(removableWords, ''))
}

/** Keeps only letters and digits: "Phone No." becomes "phoneno". */
export const normaliseKey = (text: string) => text.toLowerCase().replace(/[^a-z0-9\u0600-\u06ff]/g, '')

/** Only a purchase has a cost and an asking price. */
const nonPurchaseFields = { total: 'price', salePrice: null, cost: null, asking: null } as const
/** Labels whose field depends on the kind of entry. `null`: an entry of this kind has no such field. */
const fieldsByKind: Record<EntryKind | 'unknown', FieldsOfKind> = {
  sale: { ...nonPurchaseFields, from: 'by', to: 'person', salePrice: 'price', amount: 'price' },
  purchase: { from: 'person', to: 'by', total: 'cost', price: 'cost', amount: 'cost', salePrice: 'asking' },
  received: { ...nonPurchaseFields, from: 'person', to: 'by' },
  paid: { ...nonPurchaseFields, from: 'by', to: 'person' },
  lending: { ...nonPurchaseFields, from: 'person', to: 'person', mobile: null, imeis: null },
  unknown: { from: 'person', to: 'person', total: 'price', salePrice: 'asking' },
}

type KindDependentField = 'from' | 'to' | 'total' | 'salePrice'
export type EntryField = Exclude<Field, KindDependentField>
type FieldsOfKind = Partial<Record<Field, EntryField | null>> & Record<KindDependentField, EntryField | null>

export function fieldInEntry(kind: EntryKind | null, field: Field): EntryField | null {
  const mappedField = fieldsByKind[kind ?? 'unknown'][field]
  return mappedField === undefined ? (field as EntryField) : mappedField
}
