import { z } from 'zod'
import { file, strictObject } from '../answers.ts'
import { PrintQuery } from '../documents.ts'
import { maxRupees } from '../fields.ts'
import { PriceCode } from './changes.ts'
import { printerKinds, rollSizes } from './printers.ts'

const barcodeType = z.enum(['code128', 'ean13', 'qr'])

/** How new barcodes are created. Existing barcodes don't change. */
const BarcodeChoices = z.object({
  type: barcodeType,
  prefix: z.string().regex(/^[A-Z0-9]{0,6}$/),
  /** `imei`: a unit with an IMEI uses it as its barcode. */
  value_mode: z.enum(['sequence', 'imei']),
  /** The counter can only be raised, so that no barcode is used twice. */
  start_number: z.number().int().min(1).max(999_999_999),
})
export type BarcodeChoices = z.output<typeof BarcodeChoices>

export const BarcodeSettings = strictObject({
  ...BarcodeChoices.shape,
  start_number: z.number(),
  /** The number in the latest barcode of the business. */
  seq: z.number(),
  next_value: z.string(),
  next_type: z.string(),
  types: z.array(strictObject({ key: barcodeType, label: z.string() })),
})
export type BarcodeSettings = z.output<typeof BarcodeSettings>

const PriceCodePreview = strictObject({
  codes: z.array(strictObject({ amount: z.number(), code: z.string() })),
  /** Symbols that the price code uses both for a digit and for lakh, thousand or hundred. */
  overlap: z.array(z.string()),
})
export type PriceCodePreview = z.output<typeof PriceCodePreview>

const { lang } = PrintQuery.shape

export const labelSettingsApi = {
  'GET /barcodes/settings': { answer: BarcodeSettings },
  'PATCH /barcodes/settings': { body: BarcodeChoices },
  'POST /barcodes/backfill': { answer: strictObject({ devices: z.number(), items: z.number() }) },
  'GET /barcodes/test-label': { query: z.object({ type: barcodeType.optional(), lang }), answer: file },
  'POST /labels/price-code/preview': {
    body: z.object({
      pattern: PriceCode,
      amounts: z.array(z.number().int().min(0).max(maxRupees)).max(20),
    }),
    answer: PriceCodePreview,
  },
  'GET /labels/printer-test': {
    query: z.object({ kind: z.enum(printerKinds), size: z.enum(rollSizes).default('60x40'), lang }),
    answer: file,
  },
} as const
