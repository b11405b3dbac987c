/**
 * Splits the Urdu word for "exchange" by an invisible character. The font stacks joined letters diagonally, so this long word
 * would rise above its line.
 */
export const splitLongWord = (text: string) => text.replaceAll('ایکسچینج', 'ایکس\u200cچینج')
