import { z } from 'zod'
import { date, money, noSecret, secret, strictObject } from '../answers.ts'
import { day, id, optionalFields, optionalText, pieces, queryFlag, rupees, text } from '../fields.ts'
import { itemGrades, packUnits } from './values.ts'

const textOrNull = z.string().nullable()
const packSizes = z.record(z.enum(packUnits), z.number())

/** Each colour or size of a product is an item of its own. */
export const ItemRow = strictObject({
  id: z.string(),
  name: z.string(),
  name_ur: textOrNull,
  variant: textOrNull,
  category: z.string(),
  sku: z.string(),
  brand: textOrNull,
  color: textOrNull,
  compatible: textOrNull,
  grade: z.string(),
  location: textOrNull,
  /** Negative if the shop sold more pieces than it had. */
  qty: z.number(),
  /** Pieces that are built into repaired phones which still wait for their owners. `qty` includes these pieces. */
  fitted: z.number(),
  low_stock: z.boolean(),
  price: money,
  avg_cost: secret(money),
  /** The item's own pack sizes. */
  pack_units: strictObject({ box: z.number().optional(), carton: z.number().optional() }).nullable(),
  /** The pack sizes that apply: the item's own, otherwise the shop's. */
  units: packSizes,
  /** The fields with which a device can scan and sell the item offline. `codes`: the codes that suppliers use for the item. */
  barcode: z.string(),
  codes: z.array(z.string()).nullable(),
  tax_rate: z.number().nullable(),
  tax_inclusive: z.boolean().nullable(),
  min_price: noSecret(
    money.nullable(),
    'the sale warns whoever sells below this price, also without a connection',
  ),
  show_in_sale: z.boolean(),
  /** The item's name and details as one text, for searches (`search.ts`). */
  words: z.string(),
})
export type ItemRow = z.output<typeof ItemRow>

export const AccessoryItem = ItemRow.extend({
  /** Pieces on the bills of open repairs, whether they are built in yet or not. `qty` includes these pieces. */
  in_repairs: z.number(),
  reorder_level: z.number(),
  max_stock: z.number().nullable(),
  wholesale_price: money.nullable(),
  min_price: secret(money.nullable()),
  promo_price: money.nullable(),
  promo_from: date.nullable(),
  promo_to: date.nullable(),
  pricing_mode: z.enum(['fixed', 'markup']),
  /** Secret, because price and markup together reveal the cost. */
  markup_pct: secret(z.number().nullable()),
  warranty_days: z.number(),
  warranty_by: z.enum(['shop', 'supplier']),
  warranty_terms: textOrNull,
  size: textOrNull,
  capacity: textOrNull,
  connector: textOrNull,
  wattage: textOrNull,
  description: textOrNull,
  supplier_skus: z.array(strictObject({ party_id: textOrNull, party_name: textOrNull, sku: z.string() })),
  profit: secret(money.nullable()),
  margin_pct: secret(z.number().nullable()),
  stock_value: secret(money),
})
export type AccessoryItem = z.output<typeof AccessoryItem>

const packSize = z.number().int().min(1).max(100_000).nullish()

export const ItemRequest = z
  .object({
    name: text(150),
    category: text(20),
    price: rupees.default(0),
    reorder_level: pieces.default(3),
    max_stock: pieces.nullish(),
    brand: optionalText(80),
    compatible: optionalText(200),
    color: optionalText(40),
    size: optionalText(40),
    capacity: optionalText(40),
    connector: optionalText(40),
    wattage: optionalText(20),
    location: optionalText(60),
    description: optionalText(2000),
    grade: z.enum(itemGrades).default('unspecified'),
    warranty_days: z.number().int().min(0).max(3650).default(0),
    warranty_by: z.enum(['shop', 'supplier']).default('shop'),
    warranty_terms: optionalText(300),
    pack_units: z.object({ box: packSize, carton: packSize }).nullish(),
    wholesale_price: rupees.nullish(),
    min_price: rupees.nullish(),
    promo_price: rupees.nullish(),
    promo_from: day.nullish(),
    promo_to: day.nullish(),
    pricing_mode: z.enum(['fixed', 'markup']).default('fixed'),
    markup_pct: z.number().min(0).max(10_000).nullish(),
    tax_rate: z.number().min(0).max(100).nullish(),
    tax_inclusive: z.boolean().nullish(),
    show_in_sale: z.boolean().default(true),
    supplier_skus: z
      .array(z.object({ party_id: id.nullish(), sku: text(60) }))
      .max(50)
      .default([]),
  })
  .superRefine(({ promo_from, promo_to, pricing_mode, markup_pct }, context) => {
    if (promo_from && promo_to && promo_from > promo_to)
      context.addIssue({ code: 'custom', message: 'period', path: ['promo_to'] })
    if (pricing_mode === 'markup' && markup_pct == null)
      context.addIssue({ code: 'invalid_type', expected: 'number', input: undefined, path: ['markup_pct'] })
  })
export type ItemRequest = z.input<typeof ItemRequest>

/** An edit of an item. Missing fields keep their values. */
export const ItemChanges = z.object(optionalFields(ItemRequest.shape))
export type ItemChanges = z.input<typeof ItemChanges>

/** A new item, with the pieces that the shop already has and the cost of one of them. */
export const NewItemRequest = ItemRequest.safeExtend({
  name_ur: optionalText(150),
  opening_qty: pieces.default(0),
  opening_cost: rupees.default(0),
})
export type NewItemRequest = z.input<typeof NewItemRequest>

const ItemFilter = z.object({
  q: optionalText(200),
  category: optionalText(20),
  brand: optionalText(80),
  grade: optionalText(20),
  low_only: queryFlag,
  out_only: queryFlag,
  sale_only: queryFlag,
})

export const ItemOptions = strictObject({
  brands: z.array(z.string()),
  grades: z.array(z.string()),
  locations: z.array(z.string()),
  units: packSizes,
  allow_negative_stock: z.boolean(),
})
export type ItemOptions = z.output<typeof ItemOptions>

export const ItemSalePrice = strictObject({
  price: money,
  tier: z.enum(['retail', 'wholesale', 'promo']),
  min_price: noSecret(money.nullable(), 'the sale warns whoever sells below this price'),
  /** The pieces that this customer can buy, without those reserved for others. */
  qty: z.number(),
  warranty_days: z.number(),
  tax_rate: z.number().nullable(),
  tax_inclusive: z.boolean().nullable(),
})
export type ItemSalePrice = z.output<typeof ItemSalePrice>

export const itemsApi = {
  'GET /accessories': { query: ItemFilter, answer: z.array(ItemRow) },
  'GET /accessories/options': { answer: ItemOptions },
  'GET /accessories/categories': { answer: z.array(z.string()) },
  'GET /accessories/:id': { answer: AccessoryItem },
  'GET /accessories/:id/price': { query: z.object({ party_id: id.optional() }), answer: ItemSalePrice },
  'POST /accessories': { body: NewItemRequest, answer: AccessoryItem },
} as const
