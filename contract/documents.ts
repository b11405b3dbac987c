import { z } from 'zod'
import { file, record } from './answers.ts'
import { day, id, isPeriodInOrder } from './fields.ts'
import { maxStickers, stickerSizes } from './stock/lists.ts'

/** Documents are made in one of these, whatever the language of the screens. */
export type DocumentLanguage = 'en' | 'ur'

/** A roll of 80 mm, an A4 page, the A4 page from which a device makes a PDF, a workbook, plain text. */
export type DocumentFormat = 'thermal' | 'a4' | 'pdf' | 'xlsx' | 'csv'

const lang = z.enum(['en', 'ur']).default('en')

/** Asked of every printable page. */
export const PrintQuery = z.object({
  format: z.enum(['thermal', 'a4']).default('thermal'),
  lang,
})

/** Asked of every list that can leave the shop. `pdf` is an A4 page too: the device makes the PDF from it. */
export const ExportQuery = z.object({
  format: z.enum(['pdf', 'xlsx', 'csv']).default('pdf'),
  lang,
})

/** An export of some days, or of everything. */
export const PeriodExportQuery = ExportQuery.extend({
  date_from: day.optional(),
  date_to: day.optional(),
}).refine(isPeriodInOrder, 'period')

const commaList = z.string().transform((text) => text.split(',').filter(Boolean))

/** Asked of all stickers. `w` and `h`, in millimetres, count instead of `size`; unknown `fields` are passed over. */
export const StickerQuery = z.object({
  ids: commaList.pipe(z.array(id).min(1).max(maxStickers)),
  copies: z.coerce.number().int().min(1).max(10).default(1),
  fields: commaList.optional(),
  size: z.enum(stickerSizes).default('50x30'),
  w: z.coerce.number().min(20).max(110).optional(),
  h: z.coerce.number().min(10).max(110).optional(),
  /** To be looked at in a small frame: without the sheet around it. */
  preview: z.literal('1').optional(),
  lang,
})

/** Whether the server answers questions (`configured`) and reads photos, and how much of that is left today. */
export const AiStatus = record({
  configured: z.boolean(),
  reads_photos: z.boolean(),
  used_today: z.number(),
  limit: z.number(),
})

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
  'GET /plan/backup': { answer: file },
  'GET /ai/status': { answer: AiStatus },
  'POST /ai/read-photo': {
    query: z.object({ kind: z.enum(['imei', 'cnic']) }),
    answer: z.union([ImeiReading, CnicReading]),
  },
} as const
