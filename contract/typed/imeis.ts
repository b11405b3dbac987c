import { foldDigits } from '../search.ts'
import { luhnValid } from '../stock/values.ts'

/** As phones and boxes print them in groups, and as people write them: 35 693803 564380 9, 356938-03-564380-9, 3569 3803 5643 809. */
const grouped = ['2661', '6261', '861', '4443', '33333']
  .map((sizes) => [...sizes].map((size) => String.raw`\d{${size}}`).join(String.raw`[\s-]+`))
  .join('|')
// Behind its label the groups may be any. Labels count theirs: "IMEI1: …".
const label = String.raw`imei\s*(?:no\.?|number)?\s*(?:[12](?!\d))?[\s:.=-]*`
const imei = new RegExp(
  String.raw`${label}(\d(?:[\s-]*\d){14})(?!\d)|(?:^|\D)(\d{15,17}|${grouped})(?!\d)`,
  'gi',
)

/**
 * The IMEIs in a text, also those written in groups. What stands beside one is no part of it: the 12 of a Redmi 12, a phone number, a
 * second IMEI. Some boxes print one or two digits more, and others the version of the software behind a stroke ("…/01").
 */
export const findImeis = (text: string): string[] =>
  [...foldDigits(text).matchAll(imei)]
    .map(([, labelled, bare]) => (labelled ?? bare)!.replace(/\D/g, '').slice(0, 15))
    .filter(luhnValid)

/** A code as its box has it, without what stands around an IMEI there. Any other code stays as it is. */
export const bareCode = (code: string) =>
  /^imei|\/\d\d$/i.test(code.trim()) ? (findImeis(code)[0] ?? code) : code
