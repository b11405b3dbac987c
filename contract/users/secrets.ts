/* How long what opens a shop is, for screens and server alike. No schemas here: screens load this file. */

export const shortestPassword = 6
export const shortestPin = 4
export const longestPin = 6
