import type { Day } from '../../../contract/days.ts'
import type { AuditQuery, Granularity } from '../../../contract/reports/periods.ts'
import type { Transaction } from '../../core/database/database.ts'
import { type Column, column, type Section } from '../../core/documents/content.ts'
import type { BilingualText, Paper } from '../../core/documents/paper.ts'
import type { Asker } from '../../core/http/requests.ts'
import { type AuditPeriod, readAuditPeriod } from '../figures/periods.ts'

/** Creates a section of the audit as a paper, with the same figures as its screen. `false`: leave the section out. */
export type AuditSection = (
  tx: Transaction,
  asker: Asker,
  period: AuditPeriod,
  options: SectionOptions,
) => Promise<Section | false>

interface SectionOptions {
  paper: Paper
  maxRows: number
}

/** The title of a list. If the list is cut off, the title says how many rows are shown. */
export const listTitle = (en: string, ur: string, maxRows: number, rowCount: number): BilingualText =>
  rowCount > maxRows
    ? { en: `${en} (${maxRows} of ${rowCount})`, ur: `${ur} (${rowCount} میں سے ${maxRows})` }
    : { en, ur }

export const withTotal = { total: 'sum' } as const

/** The first column of a table that has one row for each day, week or month. */
export const bucketColumn = (granularity: Granularity): Column<{ bucket: Day }> => bucketColumns[granularity]

const bucketColumns: Record<Granularity, Column<{ bucket: Day }>> = {
  day: column('day', 'Date', 'تاریخ', (row) => row.bucket),
  week: column('day', 'Week from', 'ہفتے کا آغاز', (row) => row.bucket),
  month: column('code', 'Month', 'مہینہ', (row) => row.bucket.slice(0, 7)),
}

/** Screens get the notes of a section only in English. */
export const inEnglish = (notes: BilingualText[]) => notes.map(({ en }) => en)

/** Converts a function that reads a section of the audit for a period into a route's handler. */
export const forAuditPeriod =
  <Query extends object, Answer>(
    readSection: (tx: Transaction, asker: Asker, period: AuditPeriod, query: Query) => Promise<Answer>,
  ) =>
  async (tx: Transaction, asker: Asker, query: AuditQuery & Query) =>
    readSection(tx, asker, await readAuditPeriod(tx, asker, query), query)
