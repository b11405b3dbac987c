import { z } from 'zod'
import { date, money, secret, strictObject, timestamp } from '../answers.ts'
import { day, id, optionalText, queryFlag, queryList, queryNumber, rupees, text } from '../fields.ts'
import { entryTypes } from '../money/books.ts'
import {
  boxItemKinds,
  type DeviceStatus,
  deviceCategories,
  deviceConditions,
  deviceEventTypes,
  deviceStatuses,
  lockAnswers,
  lockTypes,
  ptaStatuses,
  verificationStatuses,
  warrantyGivers,
} from './values.ts'

const textOrNull = z.string().nullable()
const numberOrNull = z.number().nullable()
const specValue = z.union([z.string().max(200), z.number(), z.boolean(), z.array(z.string().max(40)).max(20)])
const lockChecks = z.record(z.string().max(20), z.enum(lockAnswers))

/** A box item of a unit, such as its charger. `pending_from`: who still owes it, the seller (`vendor`) or the shop. */
export const DeviceAccessory = strictObject({
  id: z.string(),
  kind: z.enum(boxItemKinds),
  label: textOrNull,
  came_with: z.boolean(),
  pending_from: z.enum(['none', 'vendor', 'shop']),
  expected_at: date.nullable(),
  given_at_sale: z.boolean(),
})
export type DeviceAccessory = z.output<typeof DeviceAccessory>

export const Device = strictObject({
  id: z.string(),
  category: z.enum(deviceCategories),
  cellular: z.boolean().nullable(),
  brand_id: z.string(),
  brand_name: z.string(),
  model_id: z.string(),
  model_name: z.string(),
  storage_id: textOrNull,
  storage_name: textOrNull,
  colour_id: textOrNull,
  colour_name: textOrNull,
  /** The IMEI, or else the serial number, or else the barcode. Never empty. */
  imei1: z.string(),
  imei2: textOrNull,
  serial: textOrNull,
  barcode: z.string(),
  manufacturer_code: textOrNull,
  model_number: textOrNull,
  condition: z.enum(deviceConditions),
  grade: textOrNull,
  pta_status: z.enum(ptaStatuses),
  verification_status: z.enum(verificationStatuses),
  status: z.enum(deviceStatuses),
  faults: z.array(z.string()),
  lock_type: z.enum(lockTypes).nullable(),
  lock_checks: lockChecks.nullable(),
  asking_price: money.nullable(),
  cost_price: secret(money),
  accessories: z.array(DeviceAccessory),
  reserved_party_id: textOrNull,
  reserved_party_name: textOrNull,
  reserved_until: date.nullable(),
  reserved_note: textOrNull,
  location: textOrNull,
  notes: textOrNull,
  patch_details: textOrNull,
  specs: z.record(z.string(), specValue).nullable(),
  size_mm: numberOrNull,
  ram_gb: numberOrNull,
  battery_health: numberOrNull,
  battery_cycles: numberOrNull,
  region_code: textOrNull,
  sim_type: textOrNull,
  sim_lock: z.enum(['unlocked', 'locked']).nullable(),
  sim_lock_carrier: textOrNull,
  sim_time_months: numberOrNull,
  warranty_months: z.number(),
  warranty_by: z.enum(warrantyGivers).nullable(),
  /** The party from whom the shop last bought the unit. */
  source_party_name: textOrNull,
  /** The buyer, or the party that has the unit on amanat. */
  current_party_id: textOrNull,
  current_party_name: textOrNull,
  /** When the unit last came in: bought, or returned by a customer. */
  first_seen_at: timestamp,
  /** When the unit left the shop. `null`: it still belongs to the shop. */
  left_at: timestamp.nullable(),
  last_event_at: timestamp,
  /** The unit's name and details as one text, for searches (`search.ts`). */
  words: z.string(),
})
export type Device = z.output<typeof Device>

const orNull = <Schema extends z.ZodType>(schema: Schema) =>
  schema.nullish().transform((value) => value ?? null)
const integerOrNull = (min: number, max: number) => orNull(z.number().int().min(min).max(max))

/** The details of a unit that comes in. `receiveUnits` checks its IMEIs, because its error messages can name the unit. */
export const DeviceDetails = z.object({
  category: z.enum(deviceCategories).default('phone'),
  cellular: orNull(z.boolean()),
  imei1: optionalText(64),
  imei2: optionalText(64),
  serial: optionalText(64),
  manufacturer_code: optionalText(64),
  barcode: optionalText(64),
  brand_id: id,
  model_id: id,
  storage_id: orNull(id),
  colour_id: orNull(id),
  ram_gb: orNull(z.number().min(0).max(4096)),
  size_mm: orNull(z.number().min(0).max(1000)),
  model_number: optionalText(80),
  region_code: optionalText(40),
  sim_type: optionalText(60),
  condition: z.enum(deviceConditions),
  patch_details: optionalText(1000),
  battery_health: orNull(z.number().min(1).max(100).transform(Math.round)),
  battery_cycles: integerOrNull(0, 5000),
  grade: optionalText(40),
  pta_status: z.enum(ptaStatuses).default('unknown'),
  sim_lock: orNull(z.enum(['unlocked', 'locked'])),
  sim_lock_carrier: optionalText(80),
  sim_time_months: integerOrNull(0, 120),
  warranty_months: z.number().int().min(0).max(60).default(0),
  warranty_by: orNull(z.enum(warrantyGivers)),
  location: optionalText(60),
  notes: optionalText(2000),
  faults: z.array(text(40)).max(60).default([]),
  lock_type: orNull(z.enum(lockTypes)),
  specs: orNull(z.record(z.string().max(40), specValue).refine((specs) => Object.keys(specs).length <= 60)),
  lock_checks: orNull(lockChecks.refine((checks) => Object.keys(checks).length <= 20)),
  lock_checked: z.boolean().default(false),
})
export type DeviceDetails = z.input<typeof DeviceDetails>

/** A box item that came with a new unit, or that the seller still owes. */
export const BoxItemRequest = z.object({
  kind: z.enum(boxItemKinds),
  label: optionalText(60),
  came_with: z.boolean(),
  pending_from: z.enum(['none', 'vendor']).default('none'),
  expected_at: day.nullish(),
})
export type BoxItemRequest = z.input<typeof BoxItemRequest>

const pricedUnit = {
  asking_price: orNull(rupees),
  accessories: z.array(BoxItemRequest).max(20).default([]),
}

export const DeviceLine = z.object({ device: DeviceDetails, cost: rupees, ...pricedUnit })
export type DeviceLine = z.input<typeof DeviceLine>

/** A unit that the shop had before it started to use Veltora. */
export const OpeningStockRequest = DeviceDetails.extend({ cost_price: rupees, ...pricedUnit })
export type OpeningStockRequest = z.input<typeof OpeningStockRequest>

const nullishText = z.string().nullish()
const changedValue = secret(
  z.union([z.string(), z.number()]).nullish(),
  ({ field }) => field === 'cost' || field === 'paid',
)

/** An event in the history of a unit. If a bill was deleted, the history shows a note instead of its event. */
export const DeviceHistoryEntry = strictObject({
  seq: z.number(),
  type: z.enum(deviceEventTypes),
  at: timestamp,
  user_name: z.string(),
  party_id: textOrNull,
  party_name: textOrNull,
  document_type: z.enum(entryTypes).nullable(),
  document_id: textOrNull,
  document_no: textOrNull,
  /** Only the amounts that customers paid are visible to all users. */
  amount: secret(money.nullable(), ({ type }) => type !== 'sold' && type !== 'sale_returned'),
  /** Lists every field that an event can have, so that no new field reveals a cost unnoticed. */
  data: strictObject({
    field: z.string().optional(),
    from: changedValue,
    to: changedValue,
    reason: nullishText,
    note: nullishText,
    approved_by: nullishText,
    source: z.literal('checkout').optional(),
    barcode: nullishText,
    result: z.string().optional(),
    override: z.boolean().optional(),
    via: z.string().optional(),
    checks: z.record(z.string(), z.enum(lockAnswers)).optional(),
    lock_removed: nullishText,
    faults: z.array(z.string()).optional(),
    parts: z.array(z.string()).optional(),
    until: nullishText,
    from_shop: z.string().optional(),
    to_shop: z.string().optional(),
  }),
})
export type DeviceHistoryEntry = z.output<typeof DeviceHistoryEntry>

/** What the shop knows about an IMEI or serial number. */
export const ImeiLookup = strictObject({
  found: z.boolean(),
  /** Whether the check digit is right. `null`: the number is no IMEI. */
  luhn_ok: z.boolean().nullable(),
  times_bought: z.number(),
  /** The unit that has this number now, or else the last one that had it. */
  device: Device.nullable(),
  /** The other branch that has a unit with this number in stock. */
  in_branch: z.string().optional(),
})
export type ImeiLookup = z.output<typeof ImeiLookup>

/** The shop's settings for units, and the values that the unit form suggests. */
export const DeviceOptions = strictObject({
  require_lock_check: z.boolean(),
  grades: z.array(z.string()),
  region_codes: z.array(z.string()),
  sim_types: z.array(z.string()),
  faults: z.array(z.string()),
})
export type DeviceOptions = z.output<typeof DeviceOptions>

/** Filters units: a unit must match all given filters. Lists and exports use the same filters. */
export const DeviceFilter = z.object({
  q: optionalText(200),
  status: z.enum([...deviceStatuses, 'all']).optional(),
  statuses: queryList(z.enum(deviceStatuses)),
  with_faulty: queryFlag,
  category: z.enum(deviceCategories).optional(),
  model_id: id.optional(),
  brand_ids: queryList(id),
  conditions: queryList(z.enum(deviceConditions)),
  pta_statuses: queryList(z.enum(ptaStatuses)),
  grade: optionalText(40),
  ram_gb: queryNumber,
  location: optionalText(60),
  supplier_id: id.optional(),
  price_min: queryNumber,
  price_max: queryNumber,
  /** The limits for the cost. Ignored for salesmen and technicians. */
  cost_min: queryNumber,
  cost_max: queryNumber,
  age_min: queryNumber,
  lock_unchecked: queryFlag,
  sellable: queryFlag,
  inspection: queryFlag,
  reserved: queryFlag,
  locked: queryFlag,
})

/** The filters for units, as screens send them. A list is a text with commas, such as `phone,tablet`. */
export type DeviceFilter = {
  [Name in Exclude<keyof z.output<typeof DeviceFilter>, 'status'>]?:
    | string
    | number
    | boolean
    | null
    | undefined
} & { status?: DeviceStatus | 'all' | '' | undefined; limit?: number }

/** The cards of the stock page. Each number is the length of the list that the card opens. */
export const StockStatus = strictObject({
  units: strictObject({
    on_hand: z.number(),
    available: z.number(),
    reserved: z.number(),
    approval: z.number(),
    inspection: z.number(),
    in_repair: z.number(),
    faulty: z.number(),
    locked: z.number(),
  }),
  items: strictObject({ on_hand: z.number(), low: z.number(), out: z.number(), reserved: z.number() }),
  by_kind: z.record(z.enum(deviceCategories), z.number()),
  /** The value of all units and items in the books, including units on amanat. */
  value_cost: secret(money.nullable()),
  units_value_cost: secret(money.nullable()),
})
export type StockStatus = z.output<typeof StockStatus>

export const devicesApi = {
  'GET /devices': {
    query: DeviceFilter.extend({
      /** Returns only the units of this sale or purchase. */
      bill_id: id.optional(),
      limit: z.coerce.number().int().min(1).max(1000).default(500),
    }),
    answer: z.array(Device),
  },
  'GET /devices/options': { answer: DeviceOptions },
  'GET /devices/stock-status': { query: DeviceFilter.pick({ category: true }), answer: StockStatus },
  'GET /devices/imei/:number': { answer: ImeiLookup },
  'GET /devices/:id': { answer: Device },
  'GET /devices/:id/history': { answer: z.array(DeviceHistoryEntry) },
  'POST /devices/opening-stock': { body: OpeningStockRequest, answer: Device },
} as const
