import { z } from 'zod'
import { file, money, record, timestamp } from '../answers.ts'
import { ExportQuery, StickerQuery } from '../documents.ts'
import { id, queryFlag, queryList } from '../fields.ts'
import { DeviceFilter } from './devices.ts'
import { retypeTargets, stockColumnKeys } from './lists.ts'
import { deviceStatuses } from './values.ts'

/* Many units at once: their stickers and lists, their worth, their count, their kind. */

/** `sort=oldest`: by the latest event. Without a `sort`, the newest first. */
const StockExportQuery = DeviceFilter.extend({
  ...ExportQuery.shape,
  cols: queryList(z.enum(['name', ...stockColumnKeys])),
  sort: z.enum(['name', 'oldest', ...stockColumnKeys]).optional(),
  desc: queryFlag,
  /** A price list, with columns of its own. */
  copy: z.enum(['staff', 'customer']).optional(),
})

const ReclassifyRequest = z.object({
  device_ids: z.array(id).min(1).max(1000),
  to_category: z.enum(retypeTargets),
})

export const ReclassifyPreviewRow = record({
  id: z.string(),
  imei1: z.string(),
  /** Empty: it may change. */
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

const worth = { count: z.number(), value: money }

/** The units in the shop, the most valuable first: at cost for owners and managers, at asking price for all others. */
export const StockWorth = record({
  basis: z.enum(['cost', 'asking']),
  ...worth,
  brands: z.array(
    record({
      brand_id: z.string(),
      name: z.string(),
      ...worth,
      models: z.array(record({ model_id: z.string(), name: z.string(), ...worth })),
    }),
  ),
})
export type StockWorth = z.output<typeof StockWorth>

const requestStatus = z.enum(['pending', 'approved', 'rejected', 'revoked'])

/** Who may print the counting sheet. Allowed without a request of one's own: with its money too. */
export const TallyAccess = record({
  allowed: z.boolean(),
  status: requestStatus.nullable(),
  /** For the owner: those that wait, and those that he has allowed. */
  requests: z.array(
    record({
      id: z.string(),
      name: z.string(),
      status: requestStatus,
      requested_at: timestamp,
      decided_at: timestamp.nullable(),
    }),
  ),
})
export type TallyAccess = z.output<typeof TallyAccess>

const CountedUnit = record({ id: z.string(), label: z.string(), imei1: z.string(), barcode: z.string() })

/** The scanned codes against the books. Found and missing units together are `in_stock`. */
export const StockCountResult = record({
  found_devices: z.array(CountedUnit),
  missing: z.array(CountedUnit),
  unexpected: z.array(
    record({
      code: z.string(),
      /** `written_off`: it was missing, and has turned up. */
      reason: z.enum(['not_found', 'written_off', ...deviceStatuses]),
      imei1: z.string().nullable(),
      device_id: z.string().nullable(),
    }),
  ),
  /** Once an item was scanned, also those in stock of which nothing was. */
  found_items: z.array(
    record({
      id: z.string(),
      name: z.string(),
      sku: z.string(),
      scanned: z.number(),
      /** In the books, when the last piece of it was scanned; without one, when the count ended. */
      qty: z.number(),
      /** Of these, the ones in repaired phones that wait for their owners: no shelf has them. */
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
    body: z.object({
      codes: z.array(z.string().max(4000)).max(50_000),
      /** How long ago each was scanned, in seconds: the shop may have sold since. */
      ages: z.array(z.number().int().min(0)).max(50_000).default([]),
    }),
    answer: StockCountResult,
  },
} as const
