import type { DeviceCondition, PtaStatus } from '../../../contract/stock/values.ts'

/*
 * The format of the messages that staff post in the shop's WhatsApp group. Its labels are the same in all languages. Blank forms
 * of it are pinned in groups, so `parseEntryMessage` must always recognise every label.
 */

export const entryKinds = ['sale', 'purchase', 'received', 'paid', 'lending'] as const
export type EntryKind = (typeof entryKinds)[number]

export const entryMethods = ['cash', 'online', 'cheque'] as const
export type EntryMethod = (typeof entryMethods)[number]

export interface EntryValues {
  /** The model as it was written. */
  mobile?: string
  imeis?: string[]
  person?: string
  phone?: string
  cnic?: string
  price?: number
  paid?: number
  method?: EntryMethod
  udhaar?: number
  cost?: number
  asking?: number
  condition?: DeviceCondition
  pta?: Exclude<PtaStatus, 'unknown'>
  battery?: number
  amount?: number
  /** For len-den: the shop has lent (`out`) or borrowed (`in`). */
  lendDir?: 'out' | 'in'
  due?: string
  by?: string
  note?: string
}

export const isSaleOrPurchase = (kind: EntryKind | null | undefined) => kind === 'sale' || kind === 'purchase'

/** The amount that was agreed for the phone: the cost in a purchase, otherwise the price. */
export const getAgreedAmount = (kind: EntryKind | null, { cost, price }: EntryValues) =>
  kind === 'purchase' ? cost : price

/** The unpaid rest. `undefined`: there is none, or an amount is missing. */
export const calculateUnpaid = (agreedAmount?: number, paid?: number) =>
  agreedAmount !== undefined && paid !== undefined && paid < agreedAmount ? agreedAmount - paid : undefined

export const conditionWords = { box_pack: 'Box pack', open_box: 'Open box', used: 'Used', patched: 'Patched' }
export const ptaWords = { pta_approved: 'PTA', non_pta: 'Non-PTA', jv: 'JV', cpid: 'CP ID' }

const headings = {
  sale: 'SALE',
  purchase: 'PURCHASE',
  received: 'PAYMENT RECEIVED',
  paid: 'PAYMENT PAID',
  lending: 'LEN DEN',
}

type FieldsByLabel = Record<string, keyof EntryValues>
const paymentFields: FieldsByLabel = { Name: 'person', Phone: 'phone', Amount: 'amount', Method: 'method' }

/**
 * The labels of each kind in their order, with their fields. Every message ends with its author and a note. In a len-den, "Diya"
 * (gave) is what the shop has lent, "Liya" (took) what it has borrowed, and "Wapsi" (return) the day on which it is paid back.
 */
// biome-ignore format: one line for each kind is easier to read
const layouts: Record<EntryKind, FieldsByLabel> = {
  sale: { Mobile: 'mobile', IMEI: 'imeis', Customer: 'person', Phone: 'phone', Price: 'price', Paid: 'paid', Udhaar: 'udhaar' },
  purchase: {
    Mobile: 'mobile', IMEI: 'imeis', Condition: 'condition', PTA: 'pta', Battery: 'battery', From: 'person', Phone: 'phone',
    CNIC: 'cnic', Cost: 'cost', Asking: 'asking', Paid: 'paid', Udhaar: 'udhaar',
  },
  received: paymentFields,
  paid: paymentFields,
  lending: { Name: 'person', Phone: 'phone', Diya: 'amount', Liya: 'amount', Method: 'method', Wapsi: 'due' },
}

/** Writes an entry as a message. `isBlank`: writes the empty form instead. */
export function buildEntryMessage(kind: EntryKind, values: EntryValues, isBlank = false): string {
  // "Diya" (gave) is the label for lent money, "Liya" (took) for borrowed money. A message needs only one of the two.
  const unusedLabel = values.lendDir === 'in' ? 'Diya' : 'Liya'
  const fields: FieldsByLabel = { ...layouts[kind], By: 'by', Note: 'note' }
  const lines = Object.entries(fields).flatMap(([label, field]) => {
    if (isBlank) return `${label}: `
    const value = label !== unusedLabel && formatField(field, values)
    return value ? `${label}: ${value}` : []
  })
  return [`*${headings[kind]}*`, ...lines].join('\n')
}

function formatField(field: keyof EntryValues, values: EntryValues): string | undefined {
  const { [field]: value, condition, pta, method } = values
  if (field === 'condition') return condition && conditionWords[condition]
  if (field === 'pta') return pta && ptaWords[pta]
  if (Array.isArray(value)) return value.join(', ')
  if (typeof value !== 'number') return value?.trim()
  if (field === 'battery') return `${value}%`
  const amount = Math.round(value).toLocaleString('en-US')
  return field === 'paid' && method ? `${amount} ${method}` : amount
}
