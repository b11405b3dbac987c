import { type TextValue, withValues } from '../text/translator.ts'

/** The message for a code that the active shop doesn't have: it is unknown, or belongs to another branch. */
export const codeNotFoundText = (branch: string | undefined): TextValue =>
  branch ? withValues('barcode.ofBranch', { shop: branch }) : 'barcode.notFound'

/**
 * Whether the user can add a phone with this code. If the code belongs to another branch, it must look like the code of a phone:
 * those of receipts and repairs contain a dot or a dash.
 */
export const canAddCode = (code: string, branch: string | undefined) => !branch || /^\w+$/.test(code)
