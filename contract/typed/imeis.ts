import { foldDigits } from '../search.ts'
import { luhnValid } from '../stock/values.ts'

/**
 * The IMEIs in a text, also those written in groups. Labels count theirs ("IMEI1: …"), some boxes print one or two digits more, and
 * others the version of the software behind a stroke ("…/01").
 */
export const findImeis = (text: string): string[] =>
  (
    foldDigits(text)
      .replace(/imei\s*(?:no\.?|number)?\s*[12]?(?!\d)/gi, ',')
      .replace(/(\d)[\s-]+(?=\d)/g, '$1')
      .match(/\d{15,17}/g) ?? []
  )
    .map((digits) => digits.slice(0, 15))
    .filter(luhnValid)

/** A code as its box has it, without what stands around an IMEI there. Any other code stays as it is. */
export const bareCode = (code: string) =>
  /^imei|\/\d\d$/i.test(code.trim()) ? (findImeis(code)[0] ?? code) : code
