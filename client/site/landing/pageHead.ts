/*
 * Swaps values in the head of the document while a page is shown: each replacement returns the
 * function that undoes it, and the effect's cleanup runs them all.
 */
import { useEffect } from 'react'

/**
 * Sets the title and description of the page for search engines and link previews. When the user leaves the page, the previous
 * ones are restored.
 */
export function usePageHead(title: string, description: string, url: string) {
  useEffect(() => {
    const previousTitle = document.title
    document.title = title
    const restoreFunctions = [
      replaceHeadAttribute('meta[name="description"]', 'content', description),
      replaceHeadAttribute('link[rel="canonical"]', 'href', url),
      replaceHeadAttribute('meta[property="og:url"]', 'content', url),
      replaceHeadAttribute('meta[property="og:title"]', 'content', title),
      replaceHeadAttribute('meta[property="og:description"]', 'content', description),
      replaceHeadAttribute('meta[name="twitter:title"]', 'content', title),
      replaceHeadAttribute('meta[name="twitter:description"]', 'content', description),
    ]
    // React also runs this before the effect repeats with new arguments, so the values saved next
    // are the original ones and not those of the previous arguments.
    return () => {
      document.title = previousTitle
      for (const restore of restoreFunctions) restore()
    }
  }, [title, description, url])
}

function replaceHeadAttribute(selector: string, attribute: string, value: string) {
  const element = document.head.querySelector(selector)
  // A missing element is skipped by `?.`, both here and on restoring; nothing is created.
  const previousValue = element?.getAttribute(attribute) ?? ''
  element?.setAttribute(attribute, value)
  return () => element?.setAttribute(attribute, previousValue)
}
