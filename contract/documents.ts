import { z } from 'zod'
import { file, record } from './answers.ts'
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

/** Whether the server can read photos and answer questions, and how much of that is left today. */
export const AiStatus = record({ configured: z.boolean(), used_today: z.number(), limit: z.number() })
export type AiStatus = z.output<typeof AiStatus>

/** What the server read on a photograph. Dates are written DD.MM.YYYY; what it could not read is null. */
const ImeiReading = record({ imei1: z.string(), imei2: z.string() })
const read = z.string().nullable()
const CnicReading = record({
  cnic: read,
  name: read,
  father_name: read,
  gender: read,
  dob: read,
  issue: read,
  expiry: read,
})
export interface PhotoReadings {
  imei: z.output<typeof ImeiReading>
  cnic: z.output<typeof CnicReading>
}

export const documentsApi = {
  'GET /documents/fonts.css': { answer: file },
  'GET /documents/fonts/:name': { answer: file },
  'POST /files': { answer: record({ path: z.string() }) },
  'GET /files/*': { answer: file },
  'GET /ai/status': { answer: AiStatus },
  'POST /ai/read-photo': {
    query: z.object({ kind: z.enum(['imei', 'cnic']) }),
    answer: z.union([ImeiReading, CnicReading]),
  },
} as const
