/** Nastaliq sets joined letters one above the other: all eight of this word would climb out of their line. */
export const partLongWord = (text: string) => text.replaceAll('ایکسچینج', 'ایکس\u200cچینج')
