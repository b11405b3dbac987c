/** Markup that may stand in a page as it is. Only `html` makes it. */
export class Html {
  readonly text: string

  constructor(text: string) {
    this.text = text
  }
}

type Value = string | number | null | undefined | false | Html | Value[]

const signs: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

const write = (value: Value): string => {
  if (value instanceof Html) return value.text
  if (Array.isArray(value)) return value.map(write).join('')
  return value === null || value === undefined || value === false
    ? ''
    : String(value).replace(/[&<>"']/g, (sign) => signs[sign]!)
}

/** Writes a piece of a page. Every text in it is escaped: names and notes are typed by outsiders. */
export const html = (parts: TemplateStringsArray, ...values: Value[]): Html =>
  new Html(parts.map((part, at) => part + write(values[at])).join(''))

/** Numbers, phones and names of accounts read from left to right on an Urdu page too. */
export const ltr = (text: string | null | undefined) => text && html`<bdi dir="ltr">${text}</bdi>`
