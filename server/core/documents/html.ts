import { partLongWord } from '../../../contract/words/urdu.ts'

/** Markup that may stand in a page as it is. Only `html` makes it. */
export class Html {
  /** More than one where a table is long: joined anew at every step, a thousand pages would keep the tills waiting. */
  readonly pieces: string[]

  constructor(...pieces: string[]) {
    this.pieces = pieces
  }
}

type Value = string | number | null | undefined | false | Html | Value[]

const signs: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

/** Text as it may stand in HTML and XML, also inside an attribute. */
export const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (sign) => signs[sign]!)

/** Writes a piece of a page. Every text in it is escaped: names and notes are typed by outsiders. */
export function html(parts: TemplateStringsArray, ...values: Value[]): Html {
  const pieces: string[] = []
  let text = ''
  const write = (value: Value) => {
    if (Array.isArray(value)) for (const one of value) write(one)
    else if (value instanceof Html) {
      const [first = '', ...others] = value.pieces
      text += first
      if (!others.length) return
      pieces.push(text, ...others)
      text = ''
    } else if (value !== null && value !== undefined && value !== false)
      text += escapeHtml(partLongWord(String(value)))
  }
  for (const [at, part] of parts.entries()) {
    text += part
    write(values[at])
  }
  return new Html(...pieces, text)
}

/** Numbers, phones and names of accounts read from left to right on an Urdu page too. */
export const ltr = (text: string | null | undefined) => text && html`<bdi dir="ltr">${text}</bdi>`
