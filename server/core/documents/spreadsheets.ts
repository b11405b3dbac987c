import { shopClock, shopDay } from '../../../contract/days.ts'
import { toRupees } from '../../../contract/money.ts'
import { runAside } from '../aside.ts'
import { type Block, type Cell, headingText, isEmpty, type Kind, type Line, type Section } from './content.ts'
import type { Paper, Text } from './paper.ts'

/** A line of a workbook or CSV. Numbers are numbers, money is rupees, days and moments are written the ISO way. */
interface Row {
  look?: Line['look'] | 'title' | 'head' | 'sentence'
  values: (string | number | null)[]
  kinds?: Kind[]
}

function toValue({ say }: Paper, kind: Kind, cell: Cell): string | number | null {
  if (isEmpty(cell)) return null
  if (kind === 'money') return toRupees(cell as number)
  if (kind === 'moment') return `${shopDay(new Date(cell as string))} ${shopClock(new Date(cell as string))}`
  return typeof cell === 'number' ? cell : say(cell as Text)
}

const gap: Row = { values: [] }
const sentence = (text: string): Row => ({ look: 'sentence', values: [text] })

function toRows(paper: Paper, part: Block | Section): Row[] {
  const title: Row[] = part.title ? [{ look: 'title', values: [paper.say(part.title)] }] : []
  if (part.is === 'section') return [...title, ...stack(paper, part.blocks)]
  if (part.is === 'notes') return [...title, ...part.notes.map((note) => sentence(paper.say(note)))]
  if (part.is === 'figures') {
    const rows = part.figures.map((one) => ({
      values: [headingText(paper, one), toValue(paper, one.kind, one.value)],
      kinds: ['text' as const, one.kind],
    }))
    return [...title, ...rows]
  }
  const kinds = part.columns.map(({ kind }) => kind)
  const rows = part.lines.map(({ look, label, cells }): Row => {
    const values = cells.map((cell, at) => toValue(paper, kinds[at]!, cell))
    if (!label || values[0] !== null) return { look, values, kinds }
    return { look, values: [paper.say(label), ...values.slice(1)], kinds: ['text', ...kinds.slice(1)] }
  })
  return [
    ...title,
    { look: 'head', values: part.columns.map((one) => headingText(paper, one)), kinds },
    ...rows,
  ]
}

/** One below the other, with an empty line between. */
const stack = (paper: Paper, parts: (Block | Section)[]): Row[] =>
  parts.flatMap((part, at) => (at ? [gap, ...toRows(paper, part)] : toRows(paper, part)))

const standsAlone = ({ is }: Block | Section) => is === 'table' || is === 'section'

/** For other programs to read: a list begins with the names of its columns, and what else there is comes below it. */
export function writeCsv(paper: Paper, parts: (Block | Section)[]): string {
  const [list, second] = parts.filter(standsAlone)
  const isList = list?.is === 'table' && !second
  const rows = stack(paper, isList ? [list, ...parts.filter((part) => part !== list)] : parts)
  const write = (value: Row['values'][number]) => {
    if (typeof value === 'number') return String(value)
    // A spreadsheet would run a text that begins like a formula.
    const text = (value ?? '').replace(/^(?=[=+\-@\t\r])/, "'")
    return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
  }
  const lines = rows.slice(isList && list.title ? 1 : 0).map(({ values }) => values.map(write).join(','))
  // With the mark in front, spreadsheets read the Urdu.
  return `\uFEFF${lines.join('\r\n')}\r\n`
}

interface Workbook {
  title: string
  /** The lines with which every sheet begins. */
  head: string[]
  parts: (Block | Section)[]
  result: string | undefined
}

const summary = { en: 'Summary', ur: 'خلاصہ' }

/** A sheet for each table or section. Where there are several, what stands outside of them has a sheet in front. */
export async function writeWorkbook(paper: Paper, { title, head, parts, result }: Workbook): Promise<Buffer> {
  const own = parts.filter(standsAlone)
  const loose = parts.filter((part) => !standsAlone(part))
  const contents =
    own.length > 1
      ? [
          ...(loose.length ? [{ name: paper.say(summary), parts: loose }] : []),
          ...own.map((part) => ({ name: part.title ? paper.say(part.title) : title, parts: [part] })),
        ]
      : [{ name: title, parts }]
  const sheets = contents.map(({ name, parts }, at) => ({
    name,
    rows: [
      ...head.map((line, at): Row => (at ? sentence(line) : { look: 'title', values: [line] })),
      gap,
      ...stack(paper, parts),
      ...(result && at === 0 ? [gap, { look: 'title', values: [result] }] : []),
    ],
  }))
  // In a thread of its own: twenty thousand rows take seconds on a shop's machine, and its tills must not wait for them.
  const data = { sheets, isUrdu: paper.lang === 'ur', decimals: paper.settings.currency.decimals }
  return Buffer.from(
    await runAside<Uint8Array>(new URL('./workbook.mjs', import.meta.url), data, {
      megabytes: 768,
      seconds: 60,
    }),
  )
}
