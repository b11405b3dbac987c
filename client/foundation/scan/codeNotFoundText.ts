import { type TextValue, withValues } from '../text/translator.ts'

/** The message for a code that the active shop doesn't have: it is unknown, or belongs to another branch. */
export const codeNotFoundText = (branch: string | undefined): TextValue =>
  branch ? withValues('barcode.ofBranch', { shop: branch }) : 'barcode.notFound'

/**
 * Whether the user can add a phone with this code. A code from another branch's receipt or repair slip contains a URL or a dot,
 * and can't be added. Another branch's phone can: somebody bought it there and sells it here, or it was never transferred in the
 * books.
 */
export const canAddCode = (code: string, branch: string | undefined) => !branch || /^\w+$/.test(code)
