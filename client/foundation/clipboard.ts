/** Copies a text. Returns false if the browser refuses. */
export async function copyText(text: string): Promise<boolean> {
  // Browsers offer `navigator.clipboard` only on HTTPS pages, but a till in the shop's own network may use HTTP.
  if (!navigator.clipboard) return copyWithCommand(text)
  return navigator.clipboard.writeText(text).then(
    () => true,
    () => copyWithCommand(text),
  )
}

function copyWithCommand(text: string) {
  const fillClipboard = (event: ClipboardEvent) => {
    event.clipboardData?.setData('text/plain', text)
    event.preventDefault()
  }
  const controller = new AbortController()
  window.addEventListener('copy', fillClipboard, { signal: controller.signal })
  const isCopied = document.execCommand?.('copy') ?? false
  controller.abort()
  return isCopied
}
