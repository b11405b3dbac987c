/** What the English texts count. The other two languages say one and many alike. */
const counted =
  'people|entries|phones|tablets|smartwatches|laptops|days|bills|items|pieces|units|returns|sales|purchases|payments|lines|months|rows|brands|models|plans|messages|reminders|logins|features|cycles'

const one = (noun: string) =>
  noun === 'people'
    ? 'person'
    : noun.endsWith('ies')
      ? `${noun.slice(0, -3)}y`
      : noun.replace(/(ch)es$|s$/, '$1')

const first = new RegExp(`\\b(?:${counted})\\b`)
const afterHole = new RegExp(`\\{\\{(\\w+)\\}\\} (${counted})\\b`, 'g')

/** "people late" stands behind a number: behind a 1 it is "person late". */
export const singular = (text: string) => text.replace(first, one)

/** The same inside a text with holes for its numbers: "{{n}} days ago". */
export const applySingular = (text: string, values: Record<string, string | number>) =>
  text.replace(afterHole, (whole, name: string, noun: string) =>
    String(values[name]) === '1' ? `{{${name}}} ${one(noun)}` : whole,
  )
