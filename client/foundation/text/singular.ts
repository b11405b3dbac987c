/**
 * The plural nouns of English texts, for which "1 days" would be wrong. Urdu and Roman Urdu use the same form for one and many.
 */
const countedNouns =
  'people|entries|phones|tablets|smartwatches|laptops|days|bills|items|pieces|units|returns|sales|purchases|payments|lines|months|rows|brands|models|plans|messages|reminders|logins|features|cycles'

const singularNoun = (noun: string) =>
  noun === 'people'
    ? 'person'
    : noun.endsWith('ies')
      ? `${noun.slice(0, -3)}y`
      : noun.replace(/(ch)es$|s$/, '$1')

const nounPattern = new RegExp(`\\b(?:${countedNouns})\\b`, 'i')
const nounAfterPlaceholder = new RegExp(`\\{\\{(\\w+)\\}\\} (${countedNouns})\\b(?!,)`, 'g')

/** Returns the singular of a text that follows a number: "people late" becomes "person late". */
export const singular = (text: string) => text.replace(nounPattern, singularNoun)

/** Uses the singular after a placeholder whose value is 1: "{{n}} days ago" becomes "{{n}} day ago". */
export const applySingular = (text: string, values: Record<string, string | number>) =>
  text.replace(nounAfterPlaceholder, (match, name: string, noun: string) =>
    String(values[name]) === '1' ? `{{${name}}} ${singularNoun(noun)}` : match,
  )
