/* The fewest letters that say why, for screens and server alike. No schemas here: screens load this file. */

/** Of what is deleted or replaced, and of a sale that the owner alone may make. */
export const minReasonLength = 3
/** Of a slip that is put right in its place. */
export const minFixReasonLength = 2
/** Of the owner's word that a phone is not stolen. */
export const minOverrideReasonLength = 5
