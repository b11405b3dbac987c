import type { Day } from '../../../contract/days.ts'
import type { AuditQuery, Granularity } from '../../../contract/reports/periods.ts'
import type { Transaction } from '../../core/database/database.ts'
import { type Column, column, type Section } from '../../core/documents/content.ts'
import type { Paper, Words } from '../../core/documents/paper.ts'
import type { Asker } from '../../core/http/requests.ts'
import { type AuditPeriod, readAuditPeriod } from '../figures/periods.ts'

/**
 * A section of the audit on paper. It is written from the answer that its screen reads, so both hold the same figures.
 * `false`: not for this reader.
 */
export type AuditSection = (
  tx: Transaction,
  asker: Asker,
  period: AuditPeriod,
  form: SectionForm,
) => Promise<Section | false>

interface SectionForm {
  paper: Paper
  /** How many rows of a list are shown. */
  most: number
}

/** A list's title, which says so where the list is cut: its total is then that of the rows shown. */
export const listTitle = (en: string, ur: string, most: number, all: number): Words =>
  all > most ? { en: `${en} (${most} of ${all})`, ur: `${ur} (${all} میں سے ${most})` } : { en, ur }

export const summed = { total: 'sum' } as const

/** The first column of a series. */
export const bucketColumn = (granularity: Granularity): Column<{ bucket: Day }> => bucketColumns[granularity]

const bucketColumns: Record<Granularity, Column<{ bucket: Day }>> = {
  day: column('day', 'Date', 'تاریخ', (row) => row.bucket),
  week: column('day', 'Week from', 'ہفتے کا آغاز', (row) => row.bucket),
  month: column('code', 'Month', 'مہینہ', (row) => row.bucket.slice(0, 7)),
}

/** The screens take a section's notes in English only. */
export const inEnglish = (notes: Words[]) => notes.map(({ en }) => en)

/** The rule of a route, from what reads a section's answer for a period. */
export const forAuditPeriod =
  <Query extends object, Answer>(
    read: (tx: Transaction, asker: Asker, period: AuditPeriod, query: Query) => Promise<Answer>,
  ) =>
  async (tx: Transaction, asker: Asker, query: AuditQuery & Query) =>
    read(tx, asker, await readAuditPeriod(tx, asker, query), query)
