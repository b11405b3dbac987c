/** Takes out the invisible marks that `fill` puts into values: in a link, a file name or a search they are in the way. */
export const stripInvisibleMarks = (text: string) =>
  text.replace(/[\u2060\u2067-\u2069]/g, '').replaceAll('\u00a0', ' ')

/** An IMEI that is copied out of an Urdu sentence must be found where it is pasted. */
export function handleCopy(event: ClipboardEvent) {
  const selected = String(document.getSelection())
  const plain = stripInvisibleMarks(selected)
  if (plain === selected || !event.clipboardData) return
  event.clipboardData.setData('text/plain', plain)
  event.preventDefault()
}
