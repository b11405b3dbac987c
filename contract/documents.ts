import { z } from 'zod'
import { file, strictObject } from './answers.ts'
import { day, id, isPeriodInOrder } from './fields.ts'
import { maxStickers, stickerSizes } from './stock/lists.ts'

/** The languages of printed documents. They don't depend on the language of the screens. */
export type DocumentLanguage = 'en' | 'ur'

/** `thermal`: a roll of 80 mm. `pdf`: an A4 page from which the device makes the PDF. */
export type DocumentFormat = 'thermal' | 'a4' | 'pdf' | 'xlsx' | 'csv'

const lang = z.enum(['en', 'ur']).default('en')

export const PrintQuery = z.object({
  format: z.enum(['thermal', 'a4']).default('thermal'),
  lang,
})

/** For `pdf`, the server returns an A4 page, from which the device makes the PDF. */
export const ExportQuery = z.object({
  format: z.enum(['pdf', 'xlsx', 'csv']).default('pdf'),
  lang,
})

export const PeriodExportQuery = ExportQuery.extend({
  date_from: day.optional(),
  date_to: day.optional(),
}).refine(isPeriodInOrder, 'period')

const commaList = z.string().transform((text) => text.split(',').filter(Boolean))

/**
 * The query parameters for printing stickers. `w` and `h` are in millimetres and override `size`. Unknown `fields` are ignored.
 */
export const StickerQuery = z.object({
  ids: commaList.pipe(z.array(id).min(1).max(maxStickers)),
  copies: z.coerce.number().int().min(1).max(10).default(1),
  fields: commaList.optional(),
  size: z.enum(stickerSizes).default('50x30'),
  w: z.coerce.number().min(20).max(110).optional(),
  h: z.coerce.number().min(10).max(110).optional(),
  /** Returns the stickers without the A4 sheet around them, for a small preview. */
  preview: z.literal('1').optional(),
  lang,
})

/** `configured`: the server can answer questions and read photos. `used_today`: how many of today's `limit` were already used. */
export const AiStatus = strictObject({
  configured: z.boolean(),
  used_today: z.number(),
  limit: z.number(),
})

/** The values that were read from a photo. Dates are `DD.MM.YYYY`. `null`: not readable. */
const ImeiReading = strictObject({ imei1: z.string(), imei2: z.string() })
const textOrNull = z.string().nullable()
const CnicReading = strictObject({
  cnic: textOrNull,
  name: textOrNull,
  father_name: textOrNull,
  gender: textOrNull,
  dob: textOrNull,
  issue: textOrNull,
  expiry: textOrNull,
})
export interface PhotoReadings {
  imei: z.output<typeof ImeiReading>
  cnic: z.output<typeof CnicReading>
}

export const documentsApi = {
  'GET /documents/fonts.css': { answer: file },
  'GET /documents/fonts/:name': { answer: file },
  'POST /files': { answer: strictObject({ path: z.string() }) },
  'GET /files/*': { answer: file },
  'GET /plan/backup': { answer: file },
  'GET /ai/status': { answer: AiStatus },
  'POST /ai/read-photo': {
    query: z.object({ kind: z.enum(['imei', 'cnic']) }),
    answer: z.union([ImeiReading, CnicReading]),
  },
} as const
