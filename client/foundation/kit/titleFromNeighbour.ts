import { useLayoutEffect, useRef } from 'react'

/**
 * Adds the text beside a "?" button to the button's name for screen readers, such as "What is this? Udhaar left". Otherwise all
 * these buttons would have the same name. Don't use `aria-label`, which would also become part of the field's name.
 */
export function useTitleFromNeighbour(does: string) {
  const ref = useRef<HTMLButtonElement>(null)
  // Use a layout effect, so that the button has its name from the beginning.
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

/** The maximum length of the text that is added to a button's name, in characters. */
const longestName = 60

/** Returns the text for the button's name. If the text is too long, returns only its first part. */
const nameOf = (words: string) =>
  words.length > longestName
    ? words
        .split(/[.,:;·(،؛۔]/)
        .find(hasLetters)!
        .trim()
    : words

/** The text of an element without that of its children. */
const bareWords = (box: Element) =>
  [...box.childNodes].map((node) => (node instanceof Text ? node.data : '')).join('')

/** Returns the text before the element, or else after it. */
function wordsBeside(box: Element): string {
  const row = box.parentElement!
  if (hasLetters(bareWords(row))) return bareWords(row).trim()
  // In a table, use the heading of the row.
  const head = row.querySelector(':scope > [role=rowheader]')
  if (head) return head.textContent
  const all = [...row.children]
  // A "?" button after several choices explains all of them, so its title names the first three.
  const choices = all.filter((one) => one.matches('[aria-pressed]'))
  if (choices.length > 1) return choices.slice(0, 3).map(firstWords).join(', ')
  const place = all.indexOf(box)
  return [...all.slice(0, place).reverse(), ...all.slice(place + 1)].map(firstWords).find(Boolean) ?? ''
}

function firstWords(part: Element): string {
  if (part.matches('h1, h2, h3')) return part.textContent
  // If the neighbour has its own "?" button, use only its heading.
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
