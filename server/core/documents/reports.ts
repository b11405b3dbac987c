import type { Day } from '../../../contract/days.ts'
import { DeferredAnswer, FileAnswer } from '../http/answers.ts'
import { Refusal } from '../http/refusal.ts'
import { runInTimeSlices } from '../time-slices.ts'
import { type Block, filterVisible, type Section } from './content.ts'
import { formatDay, formatTimestamp } from './format.ts'
import { type Html, html } from './html.ts'
import { type Page, printedWord, renderPage, shopName } from './page.ts'
import {
  type Person,
  renderFigures,
  renderPerson,
  type Signature,
  signatures,
  summarySentence,
} from './page-elements.ts'
import { type BilingualText, canShow, type Paper, type Secrecy, type Text } from './paper.ts'
import { renderCsv, renderWorkbook } from './spreadsheets.ts'
import { type MeasuredTable, measureTable, pageWidths, renderTable, tableFontSize } from './tables.ts'

export interface Report extends Secrecy {
  /** The file name without its extension. By default, the screen names the file. */
  file?: string
  title: BilingualText
  /** The period, which may have no first or last day. `as_of`: the report shows the state at the end of this day. */
  period?: { date_from?: Day | undefined; date_to?: Day | undefined } | { as_of: Day }
  person?: Person
  /** Lines below the title: the active filters, or the account that the report is about. */
  about?: (Text | false | null | undefined)[]
  content: (Block | Section | false)[]
  /** The sentence at the end that sums up the report, for example who owes whom. */
  result?: BilingualText & Pick<Secrecy, 'secret'>
  signatures?: Signature[]
}

/**
 * Returns the report in the paper's format, without the parts that the reader may not see. `about`: the lines below the title.
 * `result`: the sentence at the end that sums up the report.
 */
export function exportReport(paper: Paper, report: Report): DeferredAnswer {
  if (!canShow(paper, report.title, report)) throw new Refusal('forbidden')
  const parts = report.content.filter((part) => part !== false)
  const visibleReport: VisibleReport = {
    title: paper.localize(report.title),
    period: report.period && paper.localize(describePeriod(report.period)),
    about: (report.about ?? []).flatMap((text) => (text ? paper.localize(text) : [])),
    parts: filterVisible(paper, parts, report),
    result:
      report.result && canShow(paper, undefined, report.result) ? paper.localize(report.result) : undefined,
  }
  return new DeferredAnswer(async (files) => {
    if (paper.format === 'csv')
      return new FileAnswer(
        'text/csv; charset=utf-8',
        await renderCsv(paper, visibleReport.parts),
        report.file && `${report.file}.csv`,
      )
    if (paper.format === 'xlsx') {
      const workbook = await renderWorkbook(paper, {
        ...visibleReport,
        headLines: listHeadLines(paper, report, visibleReport),
      })
      return new FileAnswer(excelType, workbook, report.file && `${report.file}.xlsx`)
    }
    return renderPage(paper, await createPage(paper, report, visibleReport), files)
  })
}

interface VisibleReport {
  title: string
  period: string | undefined
  about: string[]
  parts: (Block | Section)[]
  result: string | undefined
}

const excelType = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'

function describePeriod(period: NonNullable<Report['period']>): Text {
  if ('as_of' in period)
    return { en: `As on ${formatDay(period.as_of)}`, ur: `${formatDay(period.as_of)} تک` }
  const [from, to] = [period.date_from, period.date_to].map((day) => day && formatDay(day))
  // Add direction marks, so that the digits of a day keep their order after an Urdu word.
  if (from && to)
    return from === to ? from : { en: `${from} to ${to}`, ur: `\u200f${from} سے \u200e${to}\u200f تک` }
  if (from) return { en: `From ${from}`, ur: `${from} سے` }
  return to ? { en: `Up to ${to}`, ur: `${to} تک` } : { en: 'From the beginning', ur: 'شروع سے اب تک' }
}

/** Returns the heading of a page as text, for the top of a workbook's sheets. */
function listHeadLines(paper: Paper, { person }: Report, { title, period, about }: VisibleReport): string[] {
  const lines = [
    [shopName(paper), title],
    person ? [paper.localize(person.name), ...(person.details ?? [])] : [],
    [period, ...about],
    [`${paper.localize(printedWord)} ${formatTimestamp(paper.printed.at)}`, paper.printed.by],
  ]
  return lines.map((line) => line.filter(Boolean).join(' · ')).filter(Boolean)
}

async function createPage(paper: Paper, report: Report, visibleReport: VisibleReport): Promise<Page> {
  const measuredTables = new Map<Block, MeasuredTable>()
  for (const block of visibleReport.parts.flatMap((part) => (part.is === 'section' ? part.blocks : part)))
    if (block.is === 'table') measuredTables.set(block, await runInTimeSlices(measureTable(paper, block)))
  // A landscape page has a third fewer lines. So use it only if many lines would wrap otherwise.
  const landscape = [...measuredTables.values()].some(
    ({ idealWidth }) => idealWidth * tableFontSize > pageWidths.a4 * 1.15,
  )

  const renderPart = async (part: Block | Section): Promise<Html> => {
    if (part.is === 'section')
      return html`<h3 class="section">${paper.localize(part.title)}</h3>${await renderParts(part.blocks)}`
    const title = part.title && html`<h4>${paper.localize(part.title)}</h4>`
    if (part.is === 'figures') return html`${title}${renderFigures(paper, 'figures', part.figures)}`
    if (part.is === 'notes')
      return html`${title}${part.notes.map((note) => html`<p class="text">${paper.localize(note)}</p>`)}`
    const rows = renderTable(
      paper,
      measuredTables.get(part)!,
      landscape ? pageWidths.landscape : pageWidths.a4,
    )
    return html`${title}${await runInTimeSlices(rows)}`
  }
  const renderParts = async (parts: (Block | Section)[]) => {
    const renderedParts: Html[] = []
    for (const part of parts) renderedParts.push(await renderPart(part))
    return renderedParts
  }
  const body = html`${report.person && renderPerson(paper, report.person)}
${visibleReport.about.map((line) => html`<p class="note"><bdi>${line}</bdi></p>`)}
${await renderParts(visibleReport.parts)}
${visibleReport.result && summarySentence(paper, visibleReport.result)}
${report.signatures && signatures(paper, report.signatures)}`
  return { title: visibleReport.title, subtitle: visibleReport.period, landscape, numbered: true, body }
}
