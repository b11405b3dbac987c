import { z } from 'zod'
import { day } from './fields.ts'

/** Documents are made in one of these, whatever the language of the screens. */
export type DocumentLanguage = 'en' | 'ur'

/** Asked of every printable page. */
export const PageQuery = z.object({
  format: z.enum(['thermal', 'a4']).default('thermal'),
  lang: z.enum(['en', 'ur']).default('en'),
})

/** Asked of every list that can leave the shop. `pdf` is an A4 page too: the device makes the PDF from it. */
export const ExportQuery = z.object({
  format: z.enum(['pdf', 'xlsx', 'csv']).default('pdf'),
  lang: z.enum(['en', 'ur']).default('en'),
})

/** An export of some days, or of everything. */
export const PeriodExportQuery = ExportQuery.extend({
  date_from: day.optional(),
  date_to: day.optional(),
}).refine(({ date_from, date_to }) => !date_from || !date_to || date_from <= date_to, 'period')
