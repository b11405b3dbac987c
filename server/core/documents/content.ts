import type { Day } from '../../../contract/days.ts'
import { type Paisa, type Rupees, toPaisa } from '../../../contract/money.ts'
import { type BilingualText, canShow, type Paper, type Secrecy, type Text } from './paper.ts'

/*
 * The content of a document: tables, figures, notes, and sections of them. Pages, workbooks and CSV files are all generated from
 * it.
 */

interface Values {
  text: Text
  /** An IMEI, phone or document number: read from left to right, never wrapped, and stored as text in a workbook. */
  code: string
  count: number
  /** 12.5 means 12.5 %. */
  percent: number
  money: Paisa
  /** An amount in rupees, as answers contain it. */
  rupees: Rupees
  day: Day
  moment: Date | string
  /** Empty fields to fill in by hand: a box to tick, or space to write. */
  tick: null
  blank: null
}
export type CellKind = Exclude<keyof Values, 'rupees'>
export type Cell = Values[CellKind] | undefined
type ValueOf<K extends keyof Values> = Values[K] | null | undefined

const toCellKind = (kind: keyof Values): CellKind => (kind === 'rupees' ? 'money' : kind)
const toCell = <K extends keyof Values>(kind: K, value: ValueOf<K>): Cell =>
  kind === 'rupees' && value != null ? toPaisa(value as Rupees) : value

export interface Heading extends Secrecy {
  kind: CellKind
  name: BilingualText
}

export interface Column<Row> extends Heading {
  getCell: (row: Row) => Cell
  total?: 'sum' | ((rows: Row[]) => Cell)
}

/** Describes a column. `total`: the sum, or another value calculated from the rows. It is printed below the column. */
export const column = <Row, K extends keyof Values>(
  kind: K,
  en: string,
  ur: string,
  getValue: (row: Row) => ValueOf<K>,
  { total, ...options }: Secrecy & { total?: 'sum' | ((rows: Row[]) => ValueOf<K>) } = {},
): Column<Row> => ({
  kind: toCellKind(kind),
  name: { en, ur },
  getCell: (row) => toCell(kind, getValue(row)),
  ...(total && { total: total === 'sum' ? total : (rows) => toCell(kind, total(rows)) }),
  ...options,
})

export interface Figure extends Heading {
  value: Cell
  strong?: boolean
  /** The figure is a part of the sum above it. */
  part?: boolean
}

/**
 * Creates a figure with its name in both languages. A figure without a value isn't printed. `part`: the figure is a part of the sum
 * above it.
 */
export const figure = <K extends keyof Values>(
  kind: K,
  en: string,
  ur: string,
  value: ValueOf<K>,
  options: Secrecy & { strong?: boolean; part?: boolean } = {},
): Figure => ({ kind: toCellKind(kind), name: { en, ur }, value: toCell(kind, value), ...options })

/**
 * `gone`: the record was voided or cancelled, so its row is struck through. A cell must also say so, because a CSV file has no
 * formatting.
 */
type RowStyle = 'gone' | 'strong'

export interface Line {
  /** `above`: the first of two printed lines that belong to one row. */
  style?: RowStyle | 'above' | 'group' | 'subtotal' | 'total' | undefined
  /** The name of a group or total, printed in the empty cells at the beginning of the line. */
  label?: Text
  cells: Cell[]
}

export interface Table extends Secrecy {
  is: 'table'
  title?: BilingualText
  columns: Heading[]
  /** The rows are generated while the table is written. Creating the rows of several years in one step would block the tills. */
  lines: Iterable<Line>
}

interface TableOptions<Row> extends Secrecy {
  title?: BilingualText
  /** Groups the rows by this name, with a subtotal for each group. The groups are in the order of their first rows. */
  groupBy?: (row: Row) => Text
  rowStyle?: (row: Row) => RowStyle | false | undefined
  /** The total lines, each for some of the rows. Default: one line "Total" for all rows. */
  totals?: { name: BilingualText; rows: Row[] }[]
}

const total: BilingualText = { en: 'Total', ur: 'کل' }

/**
 * Describes a table. Its lines are generated from `rows` when the document is written. `false` in the list of columns: a column
 * that isn't needed this time.
 */
export function table<Row>(
  rows: Row[],
  columnsOrFalse: (Column<NoInfer<Row>> | false)[],
  { groupBy, rowStyle, totals = [{ name: total, rows }], ...options }: TableOptions<NoInfer<Row>> = {},
): Table {
  const columns = columnsOrFalse.filter((columnOrFalse) => columnOrFalse !== false)
  const toLine = (row: Row): Line => ({
    style: rowStyle?.(row) || undefined,
    cells: columns.map(({ getCell }) => getCell(row)),
  })
  const toTotalLine = (style: Line['style'], label: Text, summedRows: Row[]): Line => ({
    style,
    label,
    cells: columns.map(({ getCell, total: columnTotal }) =>
      columnTotal === 'sum'
        ? summedRows.reduce((sum, row) => sum + Number(getCell(row) ?? 0), 0)
        : columnTotal?.(summedRows),
    ),
  })
  function* generateLines(): Generator<Line> {
    if (groupBy)
      for (const { name, members } of groupRows(rows, groupBy)) {
        yield { style: 'group', label: name, cells: columns.map(() => null) }
        for (const row of members) yield toLine(row)
        yield toTotalLine(
          'subtotal',
          { en: `${total.en}: ${name.en}`, ur: `${total.ur}: ${name.ur}` },
          members,
        )
      }
    else for (const row of rows) yield toLine(row)
    if (rows.length) for (const { name, rows } of totals) yield toTotalLine('total', name, rows)
  }
  return { is: 'table', columns, lines: { [Symbol.iterator]: generateLines }, ...options }
}

function groupRows<Row>(rows: Row[], getGroupName: (row: Row) => Text) {
  const groups = new Map<string, { name: BilingualText; members: Row[] }>()
  for (const row of rows) {
    const text = getGroupName(row)
    const name = typeof text === 'string' ? { en: text, ur: text } : text
    if (!groups.has(name.en)) groups.set(name.en, { name, members: [] })
    groups.get(name.en)?.members.push(row)
  }
  return [...groups.values()]
}

export interface Figures extends Secrecy {
  is: 'figures'
  title?: BilingualText
  figures: Figure[]
}

/** Describes the key figures, which are printed large and side by side. */
export const figures = (
  figuresOrFalse: (Figure | false)[],
  options: Secrecy & { title?: BilingualText } = {},
): Figures => ({
  is: 'figures',
  figures: figuresOrFalse.filter((figureOrFalse) => figureOrFalse !== false),
  ...options,
})

export interface Notes extends Secrecy {
  is: 'notes'
  title?: BilingualText
  notes: Text[]
}

export const notes = (texts: Text[], options: Secrecy & { title?: BilingualText } = {}): Notes => ({
  is: 'notes',
  notes: texts,
  ...options,
})

export type Block = Table | Figures | Notes

export interface Section extends Secrecy {
  is: 'section'
  title: BilingualText
  blocks: Block[]
}

/** Describes a chapter of a long report, which is also a sheet of its workbook. */
export const section = (title: BilingualText, blocks: (Block | false)[], options: Secrecy = {}): Section => ({
  is: 'section',
  title,
  blocks: blocks.filter((block) => block !== false),
  ...options,
})

/** Removes everything that the reader may not see. All content must pass through this function before it is written. */
export function filterVisible<Part extends Block | Section>(
  paper: Paper,
  parts: Part[],
  outerSecrecy?: Secrecy,
): Part[] {
  return parts.flatMap((part) => {
    const secrecy = inheritSecrecy(outerSecrecy, part)
    if (!canShow(paper, part.title, secrecy)) return []
    return filterPart(paper, part, secrecy) ?? []
  }) as Part[]
}

/** Returns undefined if nothing of the part is left. */
function filterPart(paper: Paper, part: Block | Section, secrecy: Secrecy): Block | Section | undefined {
  switch (part.is) {
    case 'section':
      return { ...part, blocks: filterVisible(paper, part.blocks, secrecy) }
    case 'notes':
      return part.notes.length ? part : undefined
    case 'table':
      return filterTable(paper, part, secrecy)
    case 'figures':
      return filterFigures(paper, part, secrecy)
  }
}

function filterTable(paper: Paper, table: Table, secrecy: Secrecy): Table | undefined {
  const areVisible = table.columns.map((heading) => isHeadingVisible(paper, heading, secrecy))
  return { ...table, ...filterColumns(table, areVisible) }
}

function filterFigures(paper: Paper, { figures, ...block }: Figures, secrecy: Secrecy): Figures | undefined {
  const visibleFigures = figures.filter(
    (item) => isHeadingVisible(paper, item, secrecy) && !isEmpty(item.value),
  )
  if (visibleFigures.length) return { ...block, figures: visibleFigures }
}

const isHeadingVisible = (paper: Paper, heading: Heading, secrecy: Secrecy) =>
  canShow(paper, heading.name, inheritSecrecy(secrecy, heading))

export const isNumericKind = (kind: CellKind) => kind === 'money' || kind === 'count' || kind === 'percent'

/** Everything inside a secret part is also secret. */
const inheritSecrecy = (outerSecrecy: Secrecy | undefined, ownSecrecy: Secrecy): Secrecy =>
  outerSecrecy?.secret ? outerSecrecy : ownSecrecy

export const isEmpty = (cell: Cell) => cell === null || cell === undefined || cell === ''

export const isTotal = ({ style }: Line) => style === 'total' || style === 'subtotal'

/** Keeps only the columns that are marked `true` in `areColumnsKept`, with their cells. */
export function filterColumns(
  { columns, lines }: Table,
  areColumnsKept: boolean[],
): Pick<Table, 'columns' | 'lines'> {
  const filterKept = <Item>(items: Item[]) => items.filter((_, index) => areColumnsKept[index])
  function* filterLines(): Generator<Line> {
    for (const { cells, ...line } of lines) {
      const filteredLine = { ...line, cells: filterKept(cells) }
      // Leave out a total line that is empty now, because the columns with its totals were removed.
      if (!isTotal(filteredLine) || !filteredLine.cells.every(isEmpty)) yield filteredLine
    }
  }
  return { columns: filterKept(columns), lines: { [Symbol.iterator]: filterLines } }
}

/** Returns a column's heading, with the currency if the column contains money. */
export const headingText = ({ localize, settings }: Paper, { kind, name }: Heading) =>
  kind === 'money' ? `${localize(name)} (${settings.currency.symbol})` : localize(name)
