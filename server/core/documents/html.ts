import { splitLongWord } from '../../../contract/words/urdu.ts'

/** Safe markup, which is inserted into a page without escaping. Only `html` creates it. */
export class Html {
  /**
   * The markup in several texts. Joining the texts of a long table again and again would keep the server too busy for other
   * requests.
   */
  readonly pieces: string[]

  constructor(...pieces: string[]) {
    this.pieces = pieces
  }
}

type Value = string | number | null | undefined | false | Html | Value[]

const entities: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}

/** Escapes text for HTML and XML, also inside attributes. */
export const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (character) => entities[character]!)

/** Template tag for HTML. It escapes every text value, because a customer's name could contain a script. */
export function html(parts: TemplateStringsArray, ...values: Value[]): Html {
  const pieces: string[] = []
  let text = ''
  const append = (value: Value) => {
    if (Array.isArray(value)) for (const item of value) append(item)
    else if (value instanceof Html) {
      const [firstPiece = '', ...otherPieces] = value.pieces
      text += firstPiece
      if (!otherPieces.length) return
      pieces.push(text, ...otherPieces)
      text = ''
    } else if (value !== null && value !== undefined && value !== false)
      text += escapeHtml(splitLongWord(String(value)))
  }
  for (const [index, part] of parts.entries()) {
    text += part
    append(values[index])
  }
  return new Html(...pieces, text)
}

/** Marks numbers, phone numbers and account names to be read from left to right, also on an Urdu page. */
export const ltr = (text: string | null | undefined) => text && html`<bdi dir="ltr">${text}</bdi>`
