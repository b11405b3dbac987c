import { useEffect } from 'react'

/**
 * Sets the title and description of the page for search engines and link previews. When the user leaves the page, the previous
 * ones are restored.
 */
export function usePageHead(title: string, description: string, address: string) {
  useEffect(() => {
    const titleBefore = document.title
    document.title = title
    const written = [
      write('meta[name="description"]', 'content', description),
      write('link[rel="canonical"]', 'href', address),
      write('meta[property="og:url"]', 'content', address),
      write('meta[property="og:title"]', 'content', title),
      write('meta[property="og:description"]', 'content', description),
      write('meta[name="twitter:title"]', 'content', title),
      write('meta[name="twitter:description"]', 'content', description),
    ]
    return () => {
      document.title = titleBefore
      for (const putBack of written) putBack()
    }
  }, [title, description, address])
}

function write(selector: string, attribute: string, value: string) {
  const entry = document.head.querySelector(selector)
  const before = entry?.getAttribute(attribute) ?? ''
  entry?.setAttribute(attribute, value)
  return () => entry?.setAttribute(attribute, before)
}
