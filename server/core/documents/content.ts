import type { Day } from '../../../contract/days.ts'
import { type Paisa, type Rupees, toPaisa } from '../../../contract/money.ts'
import { adaptToGoods } from '../../../contract/words/other-goods.ts'
import { type BilingualText, canShow, type Paper, type Secrecy, type Text } from './paper.ts'

/*
 * The content of a document: tables, figures, notes, and sections of them. Pages, workbooks and CSV files are all generated from
 * it.
 */

interface Values {
  text: Text
  /** An IMEI or document number: read from left to right, never wrapped, and stored as text in a workbook. */
  code: string
  /** A phone number. Its heading keeps the word "phone" even in a shop that sells no phones. */
  call: string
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
export type Kind = Exclude<keyof Values, 'rupees'>
export type Cell = Values[Kind] | undefined
type ValueOf<K extends keyof Values> = Values[K] | null | undefined

const kindOf = (kind: keyof Values): Kind => (kind === 'rupees' ? 'money' : kind)
const cellOf = <K extends keyof Values>(kind: K, value: ValueOf<K>): Cell =>
  kind === 'rupees' && value != null ? toPaisa(value as Rupees) : value

export interface Marks extends Secrecy {
  /** The figure is a number of phones. A shop that sells only accessories doesn't see it if it is 0. */
  ofPhones?: boolean
}
export const asPhoneCount = { ofPhones: true } as const

export interface Heading extends Marks {
  kind: Kind
  name: BilingualText
}

export interface Column<Row> extends Heading {
  cell: (row: Row) => Cell
  total?: 'sum' | ((rows: Row[]) => Cell)
}

/** Describes a column. `total`: the sum, or another value calculated from the rows. It is printed below the column. */
export const column = <Row, K extends keyof Values>(
  kind: K,
  en: string,
  ur: string,
  cell: (row: Row) => ValueOf<K>,
  { total, ...more }: Marks & { total?: 'sum' | ((rows: Row[]) => ValueOf<K>) } = {},
): Column<Row> => ({
  kind: kindOf(kind),
  name: { en, ur },
  cell: (row) => cellOf(kind, cell(row)),
  ...(total && { total: total === 'sum' ? total : (rows) => cellOf(kind, total(rows)) }),
  ...more,
})

export interface Figure extends Heading {
  value: Cell
  strong?: boolean
  /** The figure is a part of the sum above it. */
  part?: boolean
}

/** Creates a figure with its name in both languages. A figure without a value isn't printed. */
export const figure = <K extends keyof Values>(
  kind: K,
  en: string,
  ur: string,
  value: ValueOf<K>,
  more: Marks & { strong?: boolean; part?: boolean } = {},
): Figure => ({ kind: kindOf(kind), name: { en, ur }, value: cellOf(kind, value), ...more })

/**
 * `gone`: the record was voided or cancelled, so its row is struck through. A cell must also say so, because a CSV file has no
 * formatting.
 */
type RowLook = 'gone' | 'strong'

export interface Line {
  /** `above`: the first of two printed lines that belong to one row. */
  look?: RowLook | 'above' | 'group' | 'subtotal' | 'total' | undefined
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
  look?: (row: Row) => RowLook | false | undefined
  /** The total lines, each for some of the rows. Default: one line "Total" for all rows. */
  totals?: { name: BilingualText; rows: Row[] }[]
}

const total: BilingualText = { en: 'Total', ur: 'کل' }

export function table<Row>(
  rows: Row[],
  wanted: (Column<NoInfer<Row>> | false)[],
  { groupBy, look, totals = [{ name: total, rows }], ...more }: TableOptions<NoInfer<Row>> = {},
): Table {
  const columns = wanted.filter((one) => one !== false)
  const toLine = (row: Row): Line => ({
    look: look?.(row) || undefined,
    cells: columns.map(({ cell }) => cell(row)),
  })
  const addUp = (look: Line['look'], label: Text, some: Row[]): Line => ({
    look,
    label,
    cells: columns.map(({ cell, total }) =>
      total === 'sum' ? some.reduce((sum, row) => sum + Number(cell(row) ?? 0), 0) : total?.(some),
    ),
  })
  function* listLines(): Generator<Line> {
    if (groupBy)
      for (const { name, members } of group(rows, groupBy)) {
        yield { look: 'group', label: name, cells: columns.map(() => null) }
        for (const row of members) yield toLine(row)
        yield addUp('subtotal', { en: `${total.en}: ${name.en}`, ur: `${total.ur}: ${name.ur}` }, members)
      }
    else for (const row of rows) yield toLine(row)
    if (rows.length) for (const { name, rows } of totals) yield addUp('total', name, rows)
  }
  return { is: 'table', columns, lines: { [Symbol.iterator]: listLines }, ...more }
}

function group<Row>(rows: Row[], nameOf: (row: Row) => Text) {
  const groups = new Map<string, { name: BilingualText; members: Row[] }>()
  for (const row of rows) {
    const text = nameOf(row)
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
  all: (Figure | false)[],
  more: Secrecy & { title?: BilingualText } = {},
): Figures => ({
  is: 'figures',
  figures: all.filter((one) => one !== false),
  ...more,
})

export interface Notes extends Secrecy {
  is: 'notes'
  title?: BilingualText
  notes: Text[]
}

export const notes = (all: Text[], more: Secrecy & { title?: BilingualText } = {}): Notes => ({
  is: 'notes',
  notes: all,
  ...more,
})

export type Block = Table | Figures | Notes

export interface Section extends Secrecy {
  is: 'section'
  title: BilingualText
  blocks: Block[]
}

/** Describes a chapter of a long report, which is also a sheet of its workbook. */
export const section = (title: BilingualText, blocks: (Block | false)[], more: Secrecy = {}): Section => ({
  is: 'section',
  title,
  blocks: blocks.filter((one) => one !== false),
  ...more,
})

/** Removes everything that the reader may not see. All content must pass through this function before it is written. */
export function filterVisible<Part extends Block | Section>(
  paper: Paper,
  parts: Part[],
  within?: Secrecy,
): Part[] {
  return parts.flatMap((part) => {
    const marks = inherit(within, part)
    if (!canShow(paper, part.title, marks)) return []
    const shows = (heading: Heading) => canShow(paper, heading.name, inherit(marks, heading))
    const named = { ...part, ...(part.title && { title: adaptToGoods(part.title, paper.goods) }) } as Part
    if (named.is === 'section') return { ...named, blocks: filterVisible(paper, named.blocks, marks) }
    if (named.is === 'table') {
      const isOfPhones = named.columns.map((one) => countsFormerPhones(paper, one))
      const counted = isOfPhones.includes(true) && [...named.lines]
      if (counted && !counted.length) return []
      const isShown = (one: Heading, at: number) =>
        shows(one) && !(counted && isOfPhones[at] && counted.every(({ cells }) => !cells[at]))
      const { columns, lines } = filterColumns(named, named.columns.map(isShown))
      return { ...named, columns: columns.map((one) => inShopsWords(paper, one)), lines }
    }
    if (named.is === 'notes') return named.notes.length ? named : []
    const shown = named.figures.filter(
      (one) => shows(one) && !isEmpty(one.value) && !(countsFormerPhones(paper, one) && !one.value),
    )
    return shown.length ? { ...named, figures: shown.map((one) => inShopsWords(paper, one)) } : []
  })
}

/**
 * In a shop that sells no phones, replaces the word "phone" in a heading. It stays if it means a phone number, or phones that the
 * shop sold in the past.
 */
const inShopsWords = <One extends Heading>(paper: Paper, one: One): One =>
  one.kind === 'call' || countsFormerPhones(paper, one)
    ? one
    : { ...one, name: adaptToGoods(one.name, paper.goods) }

const countsFormerPhones = ({ goods }: Paper, one: Heading) => goods === 'items' && !!one.ofPhones

export const isNumber = (kind: Kind) => kind === 'money' || kind === 'count' || kind === 'percent'

/** Everything inside a secret part is also secret. */
const inherit = (outer: Secrecy | undefined, own: Secrecy): Secrecy => (outer?.secret ? outer : own)

export const isEmpty = (cell: Cell) => cell === null || cell === undefined || cell === ''

export const isTotal = ({ look }: Line) => look === 'total' || look === 'subtotal'

export function filterColumns({ columns, lines }: Table, kept: boolean[]): Pick<Table, 'columns' | 'lines'> {
  const keep = <One>(all: One[]) => all.filter((_, at) => kept[at])
  function* keepLines(): Generator<Line> {
    for (const { cells, ...line } of lines) {
      const shown = { ...line, cells: keep(cells) }
      // Leave out a total line that is empty now, because the columns with its totals were removed.
      if (!isTotal(shown) || !shown.cells.every(isEmpty)) yield shown
    }
  }
  return { columns: keep(columns), lines: { [Symbol.iterator]: keepLines } }
}

/** Returns a column's heading, with the currency if the column contains money. */
export const headingText = ({ say, settings }: Paper, { kind, name }: Heading) =>
  kind === 'money' ? `${say(name)} (${settings.currency.symbol})` : say(name)
