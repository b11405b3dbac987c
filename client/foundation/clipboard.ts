/** Copies a text. Returns false if the browser refuses. */
export async function copyText(text: string): Promise<boolean> {
  // Browsers offer `navigator.clipboard` only on HTTPS pages, but a till in the shop's own network may use HTTP.
  if (!navigator.clipboard) return copyTheOldWay(text)
  return navigator.clipboard.writeText(text).then(
    () => true,
    () => copyTheOldWay(text),
  )
}

function copyTheOldWay(text: string) {
  const give = (event: ClipboardEvent) => {
    event.clipboardData?.setData('text/plain', text)
    event.preventDefault()
  }
  const done = new AbortController()
  window.addEventListener('copy', give, { signal: done.signal })
  const isCopied = document.execCommand?.('copy') ?? false
  done.abort()
  return isCopied
}
