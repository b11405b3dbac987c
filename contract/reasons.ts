/* The minimum length of reasons. Don't import schemas here: screens load this file, but not the schema library. */

/**
 * The minimum length of the reason for deleting or replacing a record, and for a sale that only the owner may approve, in
 * characters.
 */
export const minReasonLength = 3
/** The minimum length of the reason for correcting a typing error, in characters. */
export const minFixReasonLength = 2
/** The minimum length of the reason for accepting a phone whose ID check is pending or flagged. */
export const minOverrideReasonLength = 5
