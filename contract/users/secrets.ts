/* How long what opens a shop is, for screens and server alike. No schemas here: screens load this file. */

export const minPasswordLength = 6
export const minPinLength = 4
export const maxPinLength = 6
