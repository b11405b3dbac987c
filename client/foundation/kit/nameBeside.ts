import { useEffect, useRef } from 'react'

/**
 * For a button that is only a sign, and on a page many times: it is heard with the words that it stands beside, "What is
 * this? Udhaar left". They are its `title`, since as a label they would be those of a field as well.
 */
export function useNameBeside(does: string) {
  const ref = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    const button = ref.current!
    let words = ''
    for (let box: Element = button; box.parentElement && !words; box = box.parentElement)
      words = wordsBeside(box)
    button.title = `${does} ${words}`.trim()
  })
  return ref
}

const hasLetters = (text: string) => /\p{L}/u.test(text)

/** Before it, else after it. */
function wordsBeside(box: Element): string {
  const row = box.parentElement!
  const bare = [...row.childNodes].filter((node) => node instanceof Text).map(({ data }) => data)
  if (hasLetters(bare.join(''))) return bare.join('').trim()
  const all = [...row.children]
  // Behind the last of several choices it explains them all.
  const choices = all.filter((one) => one.matches('[aria-pressed]'))
  if (choices.length > 1) return choices.slice(0, 3).map(shortWords).join(', ')
  const place = all.indexOf(box)
  return [...all.slice(0, place).reverse(), ...all.slice(place + 1)].map(shortWords).find(Boolean) ?? ''
}

/** What has a "?" of its own is something else, unless it is a whole part of the page with a heading. */
function shortWords(part: Element): string {
  if (part.querySelector('[data-help]'))
    return [...part.querySelectorAll('h1, h2, h3')].at(-1)?.textContent ?? ''
  let words = part.querySelector('button, input') ?? part
  const named = words.getAttribute('aria-labelledby')?.split(' ')
  if (named) return named.map((id) => textOf(document.getElementById(id))).join(' ')
  while (words.textContent.length > 60) {
    const first = [...words.children].find((one) => hasLetters(one.textContent))
    if (!first) break
    words = first
  }
  return hasLetters(textOf(words)) ? textOf(words) : ''
}

const textOf = (one: Element | null) => one?.textContent || one?.getAttribute('aria-label') || ''
