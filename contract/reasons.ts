/* The minimum length of reasons, for screens and server. Screens load this file, so it must not import schemas. */

/** For deleting or replacing a record, and for a sale that only the owner may approve. */
export const minReasonLength = 3
/** For correcting a typing error. */
export const minFixReasonLength = 2
/** For the owner's statement that a phone is not stolen. */
export const minOverrideReasonLength = 5
