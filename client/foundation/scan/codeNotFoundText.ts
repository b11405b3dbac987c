import { type TextValue, withValues } from '../text/translator.ts'

/** What a code is told to be that nothing of this shop goes by: nothing known, or another branch's phone, receipt or repair slip. */
export const codeNotFoundText = (branch: string | undefined): TextValue =>
  branch ? withValues('barcode.ofBranch', { shop: branch }) : 'barcode.notFound'

/**
 * No other branch's paper can be added: its code is an address, or has a mark behind a dot. A phone can. Whoever bought it there
 * may sell it here, or it is here and only the other list says otherwise.
 */
export const canAddCode = (code: string, branch: string | undefined) => !branch || /^\w+$/.test(code)
