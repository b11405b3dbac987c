/* The length limits of passwords and PINs, for screens and server. Screens load this file, so it must not import schemas. */

export const minPasswordLength = 6
export const minPinLength = 4
export const maxPinLength = 6
