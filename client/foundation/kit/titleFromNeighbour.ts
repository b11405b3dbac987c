import { useLayoutEffect, useRef } from 'react'

/**
 * Adds the text beside a "?" button to the button's name for screen readers, such as "What is this? Udhaar left". Otherwise all
 * these buttons would have the same name. Don't use `aria-label`, which would also become part of the field's name.
 */
export function useTitleFromNeighbour(baseTitle: string) {
  const ref = useRef<HTMLButtonElement>(null)
  // Use a layout effect, so that the button has its name from the beginning.
  useLayoutEffect(() => {
    const button = ref.current!
    let neighbourText = ''
    for (
      let element: Element = button;
      element.parentElement && !neighbourText;
      element = element.parentElement
    )
      neighbourText = findNeighbourText(element)
    button.title = `${baseTitle} ${shortenName(neighbourText)}`.trim()
  })
  return ref
}

const hasLetters = (text: string) => /\p{L}/u.test(text)

/** The maximum length of the text that is added to a button's name, in characters. */
const maxNameLength = 60

/** Returns the text for the button's name. If the text is too long, returns only its first part. */
const shortenName = (text: string) =>
  text.length > maxNameLength
    ? text
        .split(/[.,:;·(،؛۔]/)
        .find(hasLetters)!
        .trim()
    : text

/** The text of an element without that of its children. */
const ownText = (element: Element) =>
  [...element.childNodes].map((node) => (node instanceof Text ? node.data : '')).join('')

/** Returns the text before the element, or else after it. */
function findNeighbourText(element: Element): string {
  const parent = element.parentElement!
  if (hasLetters(ownText(parent))) return ownText(parent).trim()
  // In a table, use the heading of the row.
  const rowHeading = parent.querySelector(':scope > [role=rowheader]')
  if (rowHeading) return rowHeading.textContent
  const siblings = [...parent.children]
  // A "?" button after several choices explains all of them, so its title names the first three.
  const choices = siblings.filter((sibling) => sibling.matches('[aria-pressed]'))
  if (choices.length > 1) return choices.slice(0, 3).map(findNameText).join(', ')
  const index = siblings.indexOf(element)
  return (
    [...siblings.slice(0, index).reverse(), ...siblings.slice(index + 1)].map(findNameText).find(Boolean) ??
    ''
  )
}

function findNameText(neighbour: Element): string {
  if (neighbour.matches('h1, h2, h3')) return neighbour.textContent
  // If the neighbour has its own "?" button, use only its heading.
  if (neighbour.querySelector('[data-help]'))
    return [...neighbour.querySelectorAll('h1, h2, h3')].at(-1)?.textContent ?? ''
  const buttonSelector = 'button[aria-labelledby]'
  const labelIds = (
    neighbour.matches(buttonSelector) ? neighbour : neighbour.querySelector(buttonSelector)
  )?.getAttribute('aria-labelledby')
  if (labelIds) return labelIds.split(' ').map(textById).join(' ')
  if (!hasLetters(neighbour.textContent))
    return neighbour.querySelector('input')?.getAttribute('aria-label') ?? ''
  let element = neighbour
  while (!hasLetters(ownText(element)))
    element = [...element.children].find((child) => hasLetters(child.textContent)) ?? element
  return element.textContent
}

const textById = (id: string) => document.getElementById(id)?.textContent
