/** Removes the invisible direction marks that `fill` adds to values. They would break links, file names and searches. */
export const stripInvisibleMarks = (text: string) =>
  text.replace(/[\u2060\u2067-\u2069]/g, '').replaceAll('\u00a0', ' ')

/**
 * Removes invisible direction marks from text that the user copies. Otherwise an IMEI copied from an Urdu sentence would not be
 * found where it is pasted.
 */
export function handleCopy(event: ClipboardEvent) {
  const selected = String(document.getSelection())
  const plain = stripInvisibleMarks(selected)
  if (plain === selected || !event.clipboardData) return
  event.clipboardData.setData('text/plain', plain)
  event.preventDefault()
}
