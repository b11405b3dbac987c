/* The length limits of passwords and PINs. Don't import schemas here, so that screens don't have to load the schema library. */

export const minPasswordLength = 6
export const minPinLength = 4
export const maxPinLength = 6
