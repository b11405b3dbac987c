import { useLayoutEffect, useRef } from 'react'

/**
 * For a button that is only a sign, and on a page many times: it is heard with the words that it stands beside, "What is
 * this? Udhaar left". They are its `title`, since as a label they would be those of a field as well.
 */
export function useTitleFromNeighbour(does: string) {
  const ref = useRef<HTMLButtonElement>(null)
  // Before anybody can look: a button is never there without its name.
  useLayoutEffect(() => {
    const button = ref.current!
    let words = ''
    for (let box: Element = button; box.parentElement && !words; box = box.parentElement)
      words = wordsBeside(box)
    button.title = `${does} ${nameOf(words)}`.trim()
  })
  return ref
}

const hasLetters = (text: string) => /\p{L}/u.test(text)

/** In letters. */
const longestName = 60

/** Of a whole sentence beside it only how it begins. */
const nameOf = (words: string) =>
  words.length > longestName
    ? words
        .split(/[.,:;·(،؛۔]/)
        .find(hasLetters)!
        .trim()
    : words

/** What stands in it by itself, in no element of its own. */
const bareWords = (box: Element) =>
  [...box.childNodes].map((node) => (node instanceof Text ? node.data : '')).join('')

/** Before it, else after it. */
function wordsBeside(box: Element): string {
  const row = box.parentElement!
  if (hasLetters(bareWords(row))) return bareWords(row).trim()
  // In a table of facts the value stands between.
  const head = row.querySelector(':scope > [role=rowheader]')
  if (head) return head.textContent
  const all = [...row.children]
  // Behind the last of several choices it explains them all.
  const choices = all.filter((one) => one.matches('[aria-pressed]'))
  if (choices.length > 1) return choices.slice(0, 3).map(firstWords).join(', ')
  const place = all.indexOf(box)
  return [...all.slice(0, place).reverse(), ...all.slice(place + 1)].map(firstWords).find(Boolean) ?? ''
}

function firstWords(part: Element): string {
  if (part.matches('h1, h2, h3')) return part.textContent
  // What has a "?" of its own is something else, unless it is a whole part of the page with a heading.
  if (part.querySelector('[data-help]'))
    return [...part.querySelectorAll('h1, h2, h3')].at(-1)?.textContent ?? ''
  const button = 'button[aria-labelledby]'
  const named = (part.matches(button) ? part : part.querySelector(button))?.getAttribute('aria-labelledby')
  if (named) return named.split(' ').map(textOf).join(' ')
  if (!hasLetters(part.textContent)) return part.querySelector('input')?.getAttribute('aria-label') ?? ''
  let words = part
  while (!hasLetters(bareWords(words)))
    words = [...words.children].find((one) => hasLetters(one.textContent)) ?? words
  return words.textContent
}

const textOf = (id: string) => document.getElementById(id)?.textContent
