import { type TextValue, withValues } from '../text/translator.ts'

/** The message for a code that the active shop doesn't have: it is unknown, or belongs to another branch. */
export const codeNotFoundText = (branch: string | undefined): TextValue =>
  branch ? withValues('barcode.ofBranch', { shop: branch }) : 'barcode.notFound'

/**
 * Whether the user can add a phone with this code. A phone of another branch can be added, because its transfer may never have
 * been recorded. A code with a dot or dash comes from a receipt or repair slip, and not from a phone.
 */
export const canAddCode = (code: string, branch: string | undefined) => !branch || /^\w+$/.test(code)
