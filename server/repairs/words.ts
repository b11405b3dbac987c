import type { FaultCode } from '../../contract/repairs/repairs.ts'
import type { ReceivedItem, RepairStatus } from '../../contract/repairs/values.ts'
import type { BilingualText } from '../core/documents/paper.ts'

/** The faults that phones come in with, most common first. Repairs store the codes, so never change one. */
export const faultCodes: FaultCode[] = [
  { code: 'screen', en: 'Screen', ur: 'اسکرین' },
  { code: 'touch', en: 'Touch', ur: 'ٹچ' },
  { code: 'battery', en: 'Battery', ur: 'بیٹری' },
  { code: 'charging', en: 'Not charging', ur: 'چارج نہیں ہوتا' },
  { code: 'dead', en: 'Dead', ur: 'آن نہیں ہوتا' },
  { code: 'water', en: 'Water damage', ur: 'پانی لگا ہے' },
  { code: 'speaker', en: 'Speaker', ur: 'اسپیکر' },
  { code: 'mic', en: 'Microphone', ur: 'مائیک' },
  { code: 'camera', en: 'Camera', ur: 'کیمرہ' },
  { code: 'network', en: 'No signal', ur: 'سگنل نہیں آتے' },
  { code: 'wifi', en: 'Wi-Fi', ur: 'وائی فائی' },
  { code: 'buttons', en: 'Buttons', ur: 'بٹن' },
  { code: 'back_glass', en: 'Back glass', ur: 'پچھلا شیشہ' },
  { code: 'sensor', en: 'Face ID or fingerprint', ur: 'فیس آئی ڈی یا فنگر پرنٹ' },
  { code: 'software', en: 'Software', ur: 'سافٹ ویئر' },
]

export const faultFromCode = (code: string): FaultCode =>
  faultCodes.find((fault) => fault.code === code) ?? { code, en: code, ur: code }

export const joinWords = (words: BilingualText[]): BilingualText => ({
  en: words.map(({ en }) => en).join(', '),
  ur: words.map(({ ur }) => ur).join('، '),
})

/** Joins the chosen faults and the typed one in one line. */
export const describeProblem = ({
  fault_codes,
  fault_text,
}: {
  fault_codes: string[]
  fault_text: string | null
}) => joinWords([...fault_codes, ...(fault_text ? [fault_text] : [])].map(faultFromCode))

export const receivedItemWords: Record<ReceivedItem, BilingualText> = {
  sim: { en: 'SIM', ur: 'سم' },
  memory_card: { en: 'Memory card', ur: 'میموری کارڈ' },
  cover: { en: 'Cover', ur: 'کور' },
  charger: { en: 'Charger', ur: 'چارجر' },
  box: { en: 'Box', ur: 'ڈبہ' },
  earphones: { en: 'Earphones', ur: 'ہینڈ فری' },
}

export const repairStatusWords: Record<RepairStatus, BilingualText> = {
  received: { en: 'Received', ur: 'موصول' },
  diagnosed: { en: 'Diagnosed', ur: 'جانچ ہو گئی' },
  in_progress: { en: 'In progress', ur: 'کام جاری' },
  waiting_parts: { en: 'Waiting parts', ur: 'پرزوں کا انتظار' },
  repaired: { en: 'Ready', ur: 'تیار' },
  unclaimed: { en: 'Unclaimed', ur: 'لینے نہیں آئے' },
  delivered: { en: 'Delivered', ur: 'حوالے' },
  returned_unrepaired: { en: 'Returned unrepaired', ur: 'بغیر مرمت واپس' },
  cancelled: { en: 'Deleted', ur: 'ڈیلیٹ شدہ' },
}

export const ownDeviceWords: BilingualText = { en: "Shop's own device", ur: 'دکان کا اپنا موبائل' }
