/* The minimum length of reasons. Don't import schemas here, so that screens don't have to load the schema library. */

/** The minimum length of most reasons, in characters: for deleting a record, for example. */
export const minReasonLength = 3
/** The minimum length of the reason for correcting a typing error, in characters. */
export const minCorrectionReasonLength = 2
/** The minimum length of the reason for accepting a phone whose ID check is pending or flagged. */
export const minOverrideReasonLength = 5
