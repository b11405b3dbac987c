import { type TextValue, withValues } from '../text/translator.ts'

/** The message for a code that the active shop doesn't have: it is unknown, or belongs to another branch. */
export const codeNotFoundText = (branch: string | undefined): TextValue =>
  branch ? withValues('barcode.ofBranch', { shop: branch }) : 'barcode.notFound'

/**
 * Whether the user can add a phone with this code. He can't if it is the code of another branch's receipt or repair, which
 * contains a dot or a dash.
 */
export const canAddCode = (code: string, branch: string | undefined) => !branch || /^\w+$/.test(code)
