import { z } from 'zod'
import { file, money, strictObject, timestamp } from '../answers.ts'
import { ExportQuery, StickerQuery } from '../documents.ts'
import { id, queryFlag, queryList } from '../fields.ts'
import { DeviceFilter } from './devices.ts'
import { reclassifyTargets, stockColumnKeys } from './lists.ts'
import { deviceStatuses } from './values.ts'

/* Actions on many units: stickers, lists, stock value, stock count, change of category. */

/** `sort=oldest`: the unit that has been in stock longest is first. Default: newest first. */
const StockExportQuery = DeviceFilter.extend({
  ...ExportQuery.shape,
  cols: queryList(z.enum(['name', ...stockColumnKeys])),
  sort: z.enum(['name', 'oldest', ...stockColumnKeys]).optional(),
  desc: queryFlag,
  /** Exports a price list for the staff or for customers. `cols` is then ignored. */
  copy: z.enum(['staff', 'customer']).optional(),
})

const ReclassifyRequest = z.object({
  device_ids: z.array(id).min(1).max(1000),
  to_category: z.enum(reclassifyTargets),
})

export const ReclassifyPreviewRow = strictObject({
  id: z.string(),
  imei1: z.string(),
  /** Why the category can't be changed. Empty: it can. */
  problems: z.array(
    z.enum([
      'model_is_phone',
      'model_is_tablet',
      'model_is_watch',
      'model_is_laptop',
      'phone_needs_imei',
      'patched_is_phone_only',
      'model_not_found',
    ]),
  ),
})
export type ReclassifyPreviewRow = z.output<typeof ReclassifyPreviewRow>

const valueFields = { count: z.number(), value: money }

/** The units in the shop, most valuable first. `basis`: owners and managers see costs, all others asking prices. */
export const StockWorth = strictObject({
  basis: z.enum(['cost', 'asking']),
  ...valueFields,
  brands: z.array(
    strictObject({
      brand_id: z.string(),
      name: z.string(),
      ...valueFields,
      models: z.array(strictObject({ model_id: z.string(), name: z.string(), ...valueFields })),
    }),
  ),
})
export type StockWorth = z.output<typeof StockWorth>

const requestStatus = z.enum(['pending', 'approved', 'rejected', 'revoked'])

/**
 * Whether the user may print the tally sheet: the list of units on which he ticks what is in the shop. Salesmen and technicians
 * must ask the owner. `status` is the status of their request.
 */
export const TallyAccess = strictObject({
  allowed: z.boolean(),
  status: requestStatus.nullable(),
  /** For the owner: requests of his staff to print the tally sheet, open and approved ones. */
  requests: z.array(
    strictObject({
      id: z.string(),
      name: z.string(),
      status: requestStatus,
      requested_at: timestamp,
      decided_at: timestamp.nullable(),
    }),
  ),
})
export type TallyAccess = z.output<typeof TallyAccess>

const CountedUnit = strictObject({
  id: z.string(),
  imei1: z.string(),
  barcode: z.string(),
})

/** Compares the scanned codes with the books. Every unit in stock is either in `found_devices` or in `missing`. */
export const StockCountResult = strictObject({
  found_devices: z.array(CountedUnit),
  missing: z.array(CountedUnit),
  unexpected: z.array(
    strictObject({
      code: z.string(),
      /** `written_off`: the unit was lost, and is found again. */
      reason: z.enum(['not_found', 'written_off', ...deviceStatuses]),
      imei1: z.string().nullable(),
      device_id: z.string().nullable(),
    }),
  ),
  /** The scanned items. */
  found_items: z.array(
    strictObject({
      id: z.string(),
      name: z.string(),
      sku: z.string(),
      scanned: z.number(),
      qty: z.number(),
      /** The part of `qty` that may not be on the shelf, because it is on the bills of open repairs. */
      fitted: z.number(),
    }),
  ),
  in_stock: z.number(),
})
export type StockCountResult = z.output<typeof StockCountResult>

export const shelfApi = {
  'GET /labels/devices': {
    query: StickerQuery.extend({ bar: z.enum(['imei', 'code']).default('imei') }),
    answer: file,
  },
  'GET /labels/items': { query: StickerQuery, answer: file },
  'GET /exports/stock': { query: StockExportQuery, answer: file },
  'POST /devices/reclassify/preview': { body: ReclassifyRequest, answer: z.array(ReclassifyPreviewRow) },
  'POST /devices/reclassify/apply': { body: ReclassifyRequest },

  'GET /reports/stock-summary': { answer: StockWorth },
  'GET /exports/stock-summary': { query: ExportQuery, answer: file },
  'GET /exports/stock-cost': { query: ExportQuery, answer: file },
  'GET /exports/stock-tally': { query: ExportQuery.extend({ staff: queryFlag }), answer: file },
  'GET /staff-access/stock_tally': { answer: TallyAccess },
  'POST /staff-access/stock_tally/request': {},
  'POST /staff-access/requests/:id/approve': {},
  'POST /staff-access/requests/:id/reject': {},
  'POST /staff-access/requests/:id/revoke': {},
  'POST /barcodes/count': {
    body: z.object({ codes: z.array(z.string().max(4000)).max(50_000) }),
    answer: StockCountResult,
  },
} as const
