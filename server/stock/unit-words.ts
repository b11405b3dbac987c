import type { Device } from '../../contract/stock/devices.ts'
import { type BoxItemKind, isWrittenOff } from '../../contract/stock/values.ts'
import type { BilingualText, Paper, Text } from '../core/documents/paper.ts'

/* The words for a unit's details on papers. */

type WordsFor<Name extends keyof Device> = Record<Extract<Device[Name], string>, BilingualText>

export const categoryWords: WordsFor<'category'> = {
  phone: { en: 'Phone', ur: 'موبائل' },
  tablet: { en: 'Tablet', ur: 'ٹیبلٹ' },
  watch: { en: 'Watch', ur: 'گھڑی' },
  laptop: { en: 'Laptop', ur: 'لیپ ٹاپ' },
}

export const conditionWords: WordsFor<'condition'> = {
  box_pack: { en: 'Box pack', ur: 'باکس پیک' },
  open_box: { en: 'Open box', ur: 'کھلا باکس' },
  used: { en: 'Used', ur: 'استعمال شدہ' },
  patched: { en: 'Patched', ur: 'پیچ شدہ' },
}

export const statusWords: WordsFor<'status'> = {
  in_stock: { en: 'In stock', ur: 'اسٹاک میں' },
  on_loan: { en: 'On loan (amanat)', ur: 'امانت پر' },
  with_customer_for_approval: { en: 'With customer', ur: 'گاہک کے پاس' },
  sold: { en: 'Sold', ur: 'فروخت شدہ' },
  in_repair: { en: 'In repair', ur: 'مرمت میں' },
  faulty: { en: 'Faulty', ur: 'خراب' },
  returned_to_supplier: { en: 'Returned to supplier', ur: 'سپلائر کو واپس' },
  transferred: { en: 'Sent to a branch', ur: 'برانچ کو بھیجا' },
  used_for_parts: { en: 'Used for parts', ur: 'پرزوں کے لیے استعمال' },
}

export const writtenOffWords: BilingualText = { en: 'Missing, written off', ur: 'گم، اسٹاک سے نکالا' }

export const unitStatusWords = (unit: Pick<Device, 'status' | 'lock_type'>): BilingualText =>
  isWrittenOff(unit) ? writtenOffWords : statusWords[unit.status]

export const idCheckWords: WordsFor<'verification_status'> = {
  not_required: { en: 'No check needed', ur: 'چیک کی ضرورت نہیں' },
  pending: { en: 'ID check pending', ur: 'شناختی کارڈ چیک باقی' },
  clear: { en: 'ID checked', ur: 'چیک ہو گیا' },
  flagged: { en: 'Stolen? Do not sell', ur: 'چوری کا شک، نہ بیچیں' },
}

export const lockWords: WordsFor<'lock_type'> = {
  icloud: { en: 'iCloud locked', ur: 'آئی کلاؤڈ لاک' },
  google: { en: 'Google (FRP) locked', ur: 'گوگل (FRP) لاک' },
  other: { en: 'Locked', ur: 'لاک' },
}

export const simLockWords: WordsFor<'sim_lock'> = {
  unlocked: { en: 'Unlocked', ur: 'سم لاک نہیں' },
  locked: { en: 'SIM locked', ur: 'سم لاک ہے' },
}

export const ptaWords: WordsFor<'pta_status'> = {
  pta_approved: { en: 'PTA approved', ur: 'پی ٹی اے منظور' },
  non_pta: { en: 'Non-PTA', ur: 'نان پی ٹی اے' },
  jv: { en: 'JV', ur: 'جے وی' },
  unknown: { en: 'Unknown', ur: 'معلوم نہیں' },
  cpid: { en: 'CP ID', ur: 'CP ID' },
}

/** The shop can have its own word for CPID. */
export const ptaText = ({ settings }: Paper, status: Device['pta_status']): Text =>
  (status === 'cpid' && settings.device_prefs.cpid_label) || ptaWords[status]

/** Printed in place of the check's result, if the owner allowed a sale without an ID check. */
export const idCheckSkippedWords: BilingualText = { en: 'ID check skipped', ur: 'شناخت چیک چھوڑا' }

/** Translates built-in values. Words that the shop has added itself are printed as typed. */
const createWordTranslator =
  (words: Record<string, BilingualText>) =>
  <Word extends string | null>(word: Word): BilingualText | Word =>
    word && Object.hasOwn(words, word) ? words[word]! : word

/** Translates the result of an ID check or a PTA check. */
export const checkResultText = createWordTranslator({
  ...idCheckWords,
  ...ptaWords,
  blocked: { en: 'Blocked', ur: 'بلاک' },
})

export const gradeText = createWordTranslator({
  a: { en: 'Used A', ur: 'استعمال شدہ A' },
  b: { en: 'Used B', ur: 'استعمال شدہ B' },
  refurbished: { en: 'Refurbished', ur: 'ری فربشڈ' },
  copy: { en: 'Copy / China', ur: 'کاپی / چائنا' },
})

export const simTypeText = createWordTranslator({
  physical_esim: { en: 'Physical + eSIM', ur: 'فزیکل + ای سم' },
  dual_esim: { en: 'Dual eSIM', ur: 'ڈبل ای سم' },
  dual_physical: { en: 'Dual physical SIM', ur: 'ڈبل فزیکل سم' },
  physical: { en: 'Physical SIM only', ur: 'صرف فزیکل سم' },
})

export const faultText = createWordTranslator({
  camera: { en: 'Camera', ur: 'کیمرہ' },
  lcd: { en: 'LCD', ur: 'LCD' },
  display: { en: 'Display', ur: 'ڈسپلے' },
  dots: { en: 'Dots on display', ur: 'ڈسپلے پر ڈاٹس' },
  lines: { en: 'Lines on display', ur: 'ڈسپلے پر لائنیں' },
  touch: { en: 'Touch', ur: 'ٹچ' },
  board: { en: 'Board', ur: 'بورڈ' },
  ram: { en: 'RAM', ur: 'RAM' },
  storage: { en: 'Storage', ur: 'اسٹوریج' },
  battery: { en: 'Battery', ur: 'بیٹری' },
  charging: { en: 'Charging', ur: 'چارجنگ' },
  speaker: { en: 'Speaker', ur: 'اسپیکر' },
  mic: { en: 'Mic', ur: 'مائیک' },
  earpiece: { en: 'Earpiece', ur: 'ایئر پیس' },
  network: { en: 'Network / signal', ur: 'نیٹ ورک / سگنل' },
  wifi: { en: 'Wi-Fi', ur: 'Wi-Fi' },
  fingerprint: { en: 'Fingerprint', ur: 'فنگر پرنٹ' },
  face_id: { en: 'Face ID', ur: 'فیس آئی ڈی' },
  buttons: { en: 'Buttons', ur: 'بٹن' },
  back_glass: { en: 'Back glass', ur: 'بیک گلاس' },
  body: { en: 'Body / frame', ur: 'باڈی / فریم' },
  water: { en: 'Water damage', ur: 'پانی لگا' },
  software: { en: 'Software', ur: 'سافٹ ویئر' },
  dead: { en: 'Dead', ur: 'ڈیڈ' },
})

export const boxItemWords: Record<BoxItemKind, BilingualText> = {
  box: { en: 'Box', ur: 'ڈبہ' },
  charger: { en: 'Charger', ur: 'چارجر' },
  cable: { en: 'Cable', ur: 'تار' },
  earphones: { en: 'Earphones', ur: 'ہینڈ فری' },
  airpods: { en: 'AirPods', ur: 'ایئر پوڈز' },
  other: { en: 'Other', ur: 'دیگر' },
  stylus: { en: 'Pen / stylus', ur: 'پین / اسٹائلس' },
  keyboard: { en: 'Keyboard cover', ur: 'کی بورڈ کور' },
  strap: { en: 'Extra strap', ur: 'اضافی پٹا' },
}

export const modelText = (unit: Pick<Device, 'brand_name' | 'model_name'>) =>
  `${unit.brand_name} ${unit.model_name}`

/** A watch shows its size instead of its memory. */
export const memoryText = (unit: Pick<Device, 'category' | 'size_mm' | 'storage_name'>) =>
  unit.category !== 'watch' ? unit.storage_name : unit.size_mm ? `${unit.size_mm}mm` : null
