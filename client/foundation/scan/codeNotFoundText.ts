import { type TextValue, withValues } from '../text/translator.ts'

/** The message for a code that the active shop doesn't have: it is unknown, or belongs to another branch. */
export const codeNotFoundText = (branch: string | undefined): TextValue =>
  branch ? withValues('barcode.ofBranch', { shop: branch }) : 'barcode.notFound'

/**
 * Whether the user can add a phone with this code. A code from another branch's receipt or repair slip contains a URL or a dot,
 * and can't be added. The phone of another branch can be added: somebody may have bought it there and now sells it here, or its
 * transfer was never recorded.
 */
export const canAddCode = (code: string, branch: string | undefined) => !branch || /^\w+$/.test(code)
