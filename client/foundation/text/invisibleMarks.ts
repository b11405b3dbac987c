/** Removes the invisible direction marks that `fillIn` adds to values. They would break links, file names and searches. */
export const stripInvisibleMarks = (text: string) =>
  text.replace(/[\u2060\u2067-\u2069]/g, '').replaceAll('\u00a0', ' ')

/** Removes invisible direction marks from copied text. With them, a search for a copied IMEI would find nothing. */
export function handleCopy(event: ClipboardEvent) {
  const selectedText = String(document.getSelection())
  const plainText = stripInvisibleMarks(selectedText)
  if (plainText === selectedText || !event.clipboardData) return
  event.clipboardData.setData('text/plain', plainText)
  event.preventDefault()
}
