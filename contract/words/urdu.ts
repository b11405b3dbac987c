/**
 * Adds a zero-width non-joiner to the word for "exchange". The font stacks joined letters diagonally, and this long word would
 * otherwise rise above its line.
 */
export const partLongWord = (text: string) => text.replaceAll('ایکسچینج', 'ایکس\u200cچینج')
