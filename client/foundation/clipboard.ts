/** Says whether the system took it. */
export async function copyText(text: string): Promise<boolean> {
  // Browsers keep the clipboard for pages that come over HTTPS; a till in the shop's own network may not.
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
