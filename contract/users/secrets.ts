/* The length limits of passwords and PINs. Don't import schemas here: screens load this file, but not the schema library. */

export const minPasswordLength = 6
export const minPinLength = 4
export const maxPinLength = 6
