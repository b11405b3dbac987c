import type { BulkPreviewRow } from '../../contract/bulk.ts'
import { addDays, type Day, middayOf } from '../../contract/days.ts'
import { earliestDay, maxRupees } from '../../contract/fields.ts'
import type { Paisa } from '../../contract/money.ts'
import { foldDigits } from '../../contract/search.ts'
import { isImei, luhnValid } from '../../contract/stock/values.ts'
import { parseAmount } from '../../contract/typed/amounts.ts'
import { parseDay } from '../../contract/typed/days.ts'
import { extractScannedImei } from '../../contract/typed/imeis.ts'
import { phoneForApi } from '../../contract/typed/phones.ts'
import type { BilingualText } from '../core/documents/paper.ts'
import type { Refusal } from '../core/http/refusal.ts'
import { bilingual, type Column, type ColumnChoices, normalizeCell } from './columns.ts'

/** Whether saving as CSV has turned Urdu letters into question marks. */
export const hasLostLetters = (text: string) => text.includes('???')

/**
 * One row of an uploaded sheet. Its methods return `null` for an empty or a wrong cell. For a wrong cell, they also save an
 * error.
 */
export class Row {
  readonly rowNumber: number
  readonly values: Record<string, string>
  private readonly columns: Column[]
  private readonly columnChoices: ColumnChoices
  private readonly errors: BilingualText[] = []
  private readonly notes: BilingualText[] = []
  /** How much the row's purchase bill adds to what the shop owes. */
  unpaid_paisa: Paisa = 0
  private readonly days = new Map<string, Day>()
  hasDayAbove = false
  private isSkipped = false
  private messageCountsAfterReading = { errors: 0, notes: 0 }

  constructor(
    rowNumber: number,
    values: Record<string, string>,
    columns: Column[],
    columnChoices: ColumnChoices,
  ) {
    this.rowNumber = rowNumber
    this.values = values
    this.columns = columns
    this.columnChoices = columnChoices
  }

  get status(): BulkPreviewRow['status'] {
    return this.isSkipped ? 'skip' : this.errors.length ? 'error' : this.notes.length ? 'warn' : 'ok'
  }

  get isValid() {
    return !this.isSkipped && !this.errors.length
  }

  get messages() {
    return [...this.errors, ...this.notes]
  }

  /**
   * The values as they were understood. Days are written with the name of the month, because some people read 03/04/2026 as a day
   * in March.
   */
  formatValues(lang: keyof BilingualText): Record<string, string> {
    const days = [...this.days].map(([key, day]) => [key, dayFormats[lang].format(middayOf(day))])
    return { ...this.values, ...Object.fromEntries(days) }
  }

  /**
   * Marks the end of reading. `clearStepResults` removes errors that were added later, so that saving the row can be tried again.
   */
  endReading() {
    this.messageCountsAfterReading = { errors: this.errors.length, notes: this.notes.length }
  }

  clearStepResults() {
    this.unpaid_paisa = 0
    this.errors.length = this.messageCountsAfterReading.errors
    this.notes.length = this.messageCountsAfterReading.notes
  }

  skip(en: string, ur: string) {
    this.isSkipped = true
    this.note(en, ur)
  }

  note(en: string, ur: string) {
    this.notes.push(bilingual(en, ur))
  }

  fail(key: string, en: string, ur: string): null {
    const { label } = this.columns.find((column) => column.key === key)!
    this.errors.push(bilingual(`${label.en}: ${en}`, `${label.ur}: ${ur}`))
    return null
  }

  failWith({ body }: Refusal) {
    this.errors.push(bilingual(body.message_en, body.message_ur))
  }

  failAsEmpty(key: string) {
    return this.fail(key, 'fill this in.', 'یہ لکھنا ضروری ہے۔')
  }

  readText(key: string, maxLength = 2000): string | null {
    const text = this.values[key]
    if (!text)
      return this.columns.some((column) => column.key === key && column.required)
        ? this.failAsEmpty(key)
        : null
    if (hasLostLetters(text))
      return this.fail(
        key,
        'saving it as CSV has turned letters into question marks. Save the sheet as Excel (.xlsx) or "CSV UTF-8".',
        'CSV میں محفوظ کرنے سے حروف سوالیہ نشان بن گئے۔ شیٹ کو ایکسل (xlsx) یا "CSV UTF-8" میں محفوظ کریں۔',
      )
    if (/^#([A-Z]+[!?]|N\/A)$/i.test(text))
      return this.fail(
        key,
        `the formula in this cell has failed (${text}). Type what should stand there.`,
        `اس خانے کا فارمولا غلط ہے (${text})۔ جو ہونا چاہیے وہ خود لکھیں۔`,
      )
    return text.length > maxLength
      ? this.fail(key, `at most ${maxLength} letters.`, `زیادہ سے زیادہ ${maxLength} حروف۔`)
      : text
  }

  readMoney(key: string, min = 0, minusMessage = defaultMinusMessage): number | null {
    const text = this.readText(key)
    if (text === null) return null
    if (/^\p{Cf}*([-−]\s*[\d٠-٩۰-۹]|\(.*\)$)/u.test(text))
      return this.fail(key, minusMessage.en, minusMessage.ur)
    const amount = parseAmount(text)
    if (amount === undefined || amount > maxRupees)
      return this.fail(key, 'write an amount such as 25000 or 149.50.', 'رقم ایسے لکھیں: 25000 یا 149.50')
    return amount < min ? this.fail(key, 'must be more than 0.', 'صفر سے زیادہ ہونی چاہیے۔') : amount
  }

  readCount(key: string, min: number, max: number): number | null {
    const text = this.readText(key)
    if (text === null) return null
    const count = parseAmount(text.replace(/%$/, ''), 0)
    if (count !== undefined && count >= min && count <= max) return count
    return this.fail(
      key,
      `write a whole number from ${min} to ${max}.`,
      `${min} سے ${max} تک پورا عدد لکھیں۔`,
    )
  }

  /** Reads a percentage. If the cell is formatted as a percentage, it contains 0.87 for 87%, and 1 for 100%. */
  readPercent(key: string): number | null {
    const share = Number(this.values[key])
    if (share > 0 && share <= 1) this.values[key] = String(Math.round(share * 100))
    return this.readCount(key, 1, 100)
  }

  readDay(key: string, today: Day): Day | null {
    const text = this.readText(key)
    // Don't guess an empty date: people often write a date once and mean it for the rows below, too.
    if (!text && this.hasDayAbove)
      return this.fail(
        key,
        'empty, though a row above has a date. Write the day of this row.',
        'خالی ہے، جبکہ اوپر کی قطار میں تاریخ ہے۔ اس قطار کی تاریخ لکھیں۔',
      )
    if (!text) return null
    // A date cell that has lost its format contains the number of days since the end of 1899.
    const day = /^\d{5}$/.test(text) ? addDays('1899-12-30', Number(text)) : parseDay(text)
    if (!day || day < earliestDay)
      return this.fail(
        key,
        'write a date such as 25-03-2025, the day first.',
        'تاریخ میں پہلے دن، پھر مہینہ، پھر سال لکھیں۔',
      )
    if (day > today) return this.fail(key, 'this day has not come yet.', 'یہ تاریخ ابھی نہیں آئی۔')
    this.days.set(key, day)
    return day
  }

  /** Returns the `value` of one of the column's options. With `allowOther`, any other text is accepted as it was typed. */
  readChoice(key: string, { allowOther = false } = {}): string | null {
    const text = this.readText(key)
    return text ? this.choose(key, text, allowOther) : null
  }

  /** Reads a cell that can contain several options, such as "Customer, Supplier". */
  readChoices(key: string): string[] {
    return (this.readText(key)?.split(/[,،]/) ?? []).flatMap((text) => this.choose(key, text.trim()) ?? [])
  }

  private choose(key: string, text: string, allowOther = false): string | null {
    const normalizedText = normalizeCell(text)
    const matches = (names: string[]) => names.map(normalizeCell).includes(normalizedText)
    const matchingChoice = this.columnChoices[key]?.find(({ value, name }) =>
      matches([value, name.en, name.ur]),
    )
    if (matchingChoice || allowOther) return matchingChoice?.value ?? text
    return this.fail(key, `"${text}" is not on the Lists sheet.`, `"${text}" فہرست (Lists شیٹ) میں نہیں۔`)
  }

  /** Returns the number in the form in which phone numbers are saved, even if a number cell has dropped its first 0 or plus. */
  readPhone(key: string): string | null {
    const text = this.readDigits(key)
    if (!text) return null
    const phone = phoneForApi(text)
    if (!/^\+?\d{5,15}$/.test(phone))
      return this.fail(key, 'write a number such as 03001234567.', 'نمبر ایسے لکھیں: 03001234567')
    if (!/^(03\d{9}|\+\d{7,})$/.test(phone))
      this.note(`${phone} does not look like a mobile number.`, `${phone} موبائل نمبر نہیں لگتا۔`)
    this.values[key] = phone
    return phone
  }

  readCnic(key: string): string | null {
    const cnic = this.readDigits(key)?.replace(/^(\d{5})(\d{7})(\d)$/, '$1-$2-$3')
    if (!cnic) return null
    if (!/^\d{5}-\d{7}-\d$/.test(cnic))
      this.note(
        `${cnic} is no whole CNIC: it has 13 digits.`,
        `${cnic} پورا شناختی کارڈ نمبر نہیں: 13 ہندسے ہوتے ہیں۔`,
      )
    this.values[key] = cnic
    return cnic
  }

  readImei(key: string): string | null {
    if (this.values[key]) this.values[key] = extractScannedImei(this.values[key])
    const text = this.readDigits(key)
    if (!text) return null
    // Some IMEIs begin with 01, and a number cell drops the 0.
    const imei = /^1\d{13}$/.test(text) && luhnValid(text) ? `0${text}` : text
    // An IMEI that was saved as 3.56938E+14 comes back as 356938000000000. No real IMEI ends with so many zeros.
    if (/^\d{8}0{7}$/.test(imei)) return this.failAsShortened(key, imei)
    if (!isImei(imei)) return this.fail(key, 'must be 15 digits.', 'پورے 15 ہندسے ہونے چاہییں۔')
    if (imei !== text)
      this.note(`The IMEI had lost its first 0: ${imei}.`, `IMEI کا پہلا صفر واپس لگایا گیا: ${imei}`)
    if (!luhnValid(imei))
      this.note(
        `The IMEI ${imei} may be mistyped: its last digit does not fit.`,
        `IMEI ${imei} شاید غلط لکھا ہے: آخری ہندسہ میل نہیں کھاتا۔`,
      )
    this.values[key] = imei
    return imei
  }

  /** Returns a long number without the dashes and brackets that people type into it. */
  readDigits(key: string): string | null {
    const text = this.compactText(key)
    if (!text) return null
    if (!/^\d([.,]\d+)?e\+\d+$/i.test(text)) return text.replace(/[-()/]/g, '') || text
    return this.failAsShortened(key, text)
  }

  private failAsShortened(key: string, text: string) {
    return this.fail(
      key,
      `Excel has cut this number short (${text}). Make the column Text and type it again.`,
      `ایکسل نے یہ نمبر کاٹ دیا ہے (${text})۔ کالم کو Text کر کے دوبارہ لکھیں۔`,
    )
  }

  /** Returns the text without spaces and direction marks, and with Latin digits instead of Urdu ones. */
  private compactText(key: string) {
    const text = this.readText(key)
    return text === null ? undefined : foldDigits(text.replace(/[\s\p{Cf}]/gu, ''))
  }
}

const defaultMinusMessage = bilingual('write it without a minus.', 'بغیر مائنس کے لکھیں۔')

const dayFormat = { day: 'numeric', month: 'long', year: 'numeric', timeZone: 'UTC' } as const
const dayFormats = {
  en: new Intl.DateTimeFormat('en-GB', dayFormat),
  ur: new Intl.DateTimeFormat('ur-PK-u-nu-latn', dayFormat),
}
