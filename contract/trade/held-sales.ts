import { z } from 'zod'
import { money, record, secret, timestamp } from '../answers.ts'
import { optionalText, rupees } from '../fields.ts'

/** In signs: room for a dealer's bill of some hundred phones. */
const largestCart = 900_000

/** The wizard's own state. The server knows no more of it than where the costs stand: a salesman may resume an owner's. */
const SaleCart = z.looseObject({
  lines: z.array(z.looseObject({ device: z.looseObject({ id: z.string(), cost_price: secret(money) }) })),
})

/** A cart that was put aside. It holds no goods: its units can be sold meanwhile. */
export const HeldSale = record({
  id: z.string(),
  label: z.string().nullable(),
  total: money,
  /** How many lines it has. */
  items: z.number(),
  cart: SaleCart,
  created_at: timestamp,
  created_by_name: z.string(),
})
export type HeldSale = z.output<typeof HeldSale>

export const HoldRequest = z.object({
  label: optionalText(80),
  total: rupees,
  items: z.number().int().min(1).max(1000),
  cart: SaleCart.refine((cart) => JSON.stringify(cart).length <= largestCart),
})
export type HoldRequest = z.input<typeof HoldRequest>

export const heldSalesApi = {
  'GET /sales/held': { answer: z.array(HeldSale) },
  'POST /sales/held': { body: HoldRequest, answer: HeldSale },
  'DELETE /sales/held/:id': {},
} as const
