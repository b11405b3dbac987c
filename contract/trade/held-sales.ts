import { z } from 'zod'
import { money, secret, strictObject, timestamp } from '../answers.ts'
import { id, optionalText, rupees } from '../fields.ts'

/** The maximum length of a cart as JSON: enough for some hundred phones. */
const maxCartLength = 900_000

/**
 * The sale form's state, which the server stores unchanged. The cost is marked as secret, because a salesman can resume a cart
 * that the owner has parked.
 */
const SaleCart = z.looseObject({
  /** The idempotency key with which this cart is sold. A cart that was held again keeps it, so that only one of them is booked. */
  sale_key: z.string().optional(),
  lines: z.array(z.looseObject({ device: z.looseObject({ id: z.string(), cost_price: secret(money) }) })),
})

/**
 * A parked cart. It doesn't reserve its goods, so others can sell them meanwhile. It stays in the list until it is sold, held again or
 * deleted: whoever resumes it may leave the form without saving.
 */
export const HeldSale = strictObject({
  id: z.string(),
  label: z.string().nullable(),
  total: money,
  /** The number of lines. */
  items: z.number(),
  cart: SaleCart,
  created_at: timestamp,
  created_by_name: z.string(),
})
export type HeldSale = z.output<typeof HeldSale>

export const HoldRequest = z.object({
  /** The resumed held sale that this one replaces. */
  held_sale_id: id.nullish(),
  label: optionalText(80),
  total: rupees,
  items: z.number().int().min(1).max(1000),
  cart: SaleCart.refine((cart) => JSON.stringify(cart).length <= maxCartLength),
})
export type HoldRequest = z.input<typeof HoldRequest>

export const heldSalesApi = {
  'GET /sales/held': { answer: z.array(HeldSale) },
  'POST /sales/held': { body: HoldRequest, answer: HeldSale },
  'DELETE /sales/held/:id': {},
} as const
