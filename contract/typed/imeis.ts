import { foldDigits } from '../search.ts'
import { luhnValid } from '../stock/values.ts'

/** The groups in which phones, boxes and people write IMEIs: 35 693803 564380 9, 356938-03-564380-9, 3569 3803 5643 809. */
const groupedDigitsPattern = ['2661', '6261', '861', '4443', '33333']
  .map((sizes) => [...sizes].map((size) => String.raw`\d{${size}}`).join(String.raw`[\s-]+`))
  .join('|')
// After the word "IMEI", the digits can be grouped in any way.
const labelPattern = String.raw`imei\s*(?:no\.?|number)?\s*(?:[12](?!\d))?[\s:.=-]*`
const imeiPattern = new RegExp(
  String.raw`${labelPattern}(\d(?:[\s-]*\d){14})(?!\d)|(?:^|\D)(\d{15,17}|${groupedDigitsPattern})(?!\d)`,
  'gi',
)

/** Finds the IMEIs in a text. Other numbers are ignored, such as the 12 of a Redmi 12. */
export const findImeis = (text: string): string[] =>
  [...foldDigits(text).matchAll(imeiPattern)]
    .map(([, labelled, unlabelled]) => (labelled ?? unlabelled)!.replace(/\D/g, '').slice(0, 15))
    .filter(luhnValid)

/** Removes the label and the software version from a scanned IMEI. Other codes are returned unchanged. */
export const extractScannedImei = (code: string) =>
  /^imei|\/\d\d$/i.test(code.trim()) ? (findImeis(code)[0] ?? code) : code

/**
 * Lists the forms in which scanners send a printed code. An EAN-13 that begins with 0 is also a UPC-A, and most scanners send it
 * without the 0.
 */
export const listScannedForms = (code: string): string[] => {
  if (/^\d{12}$/.test(code)) return [code, `0${code}`]
  return /^0\d{12}$/.test(code) ? [code, code.slice(1)] : [code]
}
