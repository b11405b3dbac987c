import type { Paisa } from '../../../contract/money.ts'
import { runWithoutPause } from '../time-slices.ts'
import { amountInWords } from './amount-in-words.ts'
import { type Figure, figures, filterVisible, type Line, type Table } from './content.ts'
import { type Html, html, ltr } from './html.ts'
import type { Paper, Text } from './paper.ts'
import { cellText, measureTable, pageWidths, renderTable, renderValue } from './tables.ts'

/* Building blocks for bills, receipts and repair slips. All of them fit on a receipt roll (80 mm) and on A4 paper. */

export interface Person {
  name: Text
  /** Printed beside the name: phone number, CNIC, address. */
  details?: (string | null | undefined)[]
}

/** Renders the person to whom the paper is addressed, or whom it is about. */
export const renderPerson = ({ localize }: Paper, { name, details = [] }: Person) =>
  html`<div class="person"><b><bdi>${localize(name)}</bdi></b>${details.map((detail) => detail && html` <bdi>${detail}</bdi>`)}</div>`

export const heading = ({ localize }: Paper, text: Text) => html`<h3>${localize(text)}</h3>`

export const paragraph = ({ localize }: Paper, text: Text) =>
  html`<p class="text" dir="auto">${localize(text)}</p>`

/** A text that nobody may overlook: "Deleted", "Sold as faulty". */
export const stamp = ({ localize }: Paper, text: Text) => html`<p class="stamp">${localize(text)}</p>`

/** The sentence at the end of a page that sums it up, for example who owes whom. */
export const summarySentence = ({ localize }: Paper, text: Text) =>
  html`<p class="result">${localize(text)}</p>`

/** The main amount of the paper, in figures and in words. */
export const largeAmount = (paper: Paper, paisa: Paisa, { gone: isVoided = false } = {}) =>
  html`<div class="amount${isVoided && ' gone'}"><b>${ltr(paper.formatPaisa(paisa))}</b><p>${amountInWords(paisa, paper.lang)}</p></div>`

/** Names with their values, on A4 in two columns. */
export const labelledValues = (paper: Paper, figuresOrFalse: (Figure | false)[]) =>
  renderVisibleFigures(paper, 'facts', figuresOrFalse)

/** The sums of a bill or receipt. Mark the most important one as `strong`. */
export const totals = (paper: Paper, figuresOrFalse: (Figure | false)[]) =>
  renderVisibleFigures(paper, 'totals', figuresOrFalse)

const renderVisibleFigures = (paper: Paper, listClass: string, figuresOrFalse: (Figure | false)[]) =>
  html`${filterVisible(paper, [figures(figuresOrFalse)]).map((visiblePart) => renderFigures(paper, listClass, visiblePart.figures))}`

export function renderFigures(paper: Paper, listClass: string, visibleFigures: Figure[]): Html {
  // `part`: the figure is a part of the sum above it, and is indented.
  const renderFigure = ({ kind, name, value, strong, part }: Figure) => {
    const text = kind === 'money' ? paper.formatPaisa(value as Paisa) : cellText(paper, kind, value)
    return html`<div class="${strong ? 'strong' : part && 'part'}"><dt>${paper.localize(name)}</dt><dd>${renderValue(kind, text)}</dd></div>\n`
  }
  return html`<dl class="${listClass}">${visibleFigures.map(renderFigure)}</dl>`
}

/** In pixels. */
const billFontSize = 12

/** The lines of a bill. If the columns don't fit on a roll, the first one is printed above the others. */
export function billLineTable(paper: Paper, table: Table): Html {
  const [visibleTable] = filterVisible(paper, [table])
  if (!visibleTable) return html``
  const isReceiptRoll = paper.format === 'thermal'
  const measuredTable = runWithoutPause(measureTable(paper, visibleTable))
  const title = visibleTable.title && heading(paper, visibleTable.title)
  if (
    !isReceiptRoll ||
    measuredTable.idealWidth * billFontSize <= pageWidths.thermal ||
    visibleTable.columns[0]?.kind !== 'text'
  )
    return html`${title}${runWithoutPause(renderTable(paper, measuredTable, isReceiptRoll ? pageWidths.thermal : pageWidths.a4, billFontSize))}`
  const stackedTable: Table = {
    ...visibleTable,
    // The values of the first column are now in lines of their own. Mark the empty column as `code`, because `measureTable` leaves
    // out a `text` column without values.
    columns: visibleTable.columns.map((column, index) => (index ? column : { ...column, kind: 'code' })),
    lines: [...visibleTable.lines].flatMap((line): Line[] => {
      const [firstCell, ...otherCells] = line.cells
      if (line.label || !firstCell) return [line]
      return [
        { style: 'above', label: firstCell as Text, cells: line.cells.map(() => null) },
        { ...line, cells: [null, ...otherCells] },
      ]
    }),
  }
  const measuredStackedTable = runWithoutPause(measureTable(paper, stackedTable))
  return html`${title}${runWithoutPause(renderTable(paper, measuredStackedTable, pageWidths.thermal, billFontSize))}`
}

/** A placeholder for a stored picture, which `printPage` inserts later. */
export const storedPicture = (path: string | null | undefined, heightMm: number) =>
  path && html`<img data-stored="${path}" style="max-height:${heightMm}mm" alt="">`

export interface Signature {
  name: Text
  /** The path of a signature that was drawn on the screen. */
  picture?: string | null
  /** Prints a box for a thumbprint instead of a line. */
  thumbprint?: boolean
}

export const signatures = ({ localize }: Paper, signers: Signature[]) =>
  html`<div class="signatures">${signers.map(
    ({ name, picture, thumbprint }) =>
      html`<div><div class="${thumbprint ? 'thumb' : 'signed'}">${storedPicture(picture, thumbprint ? 24 : 16)}</div>${localize(name)}</div>`,
  )}</div>`
