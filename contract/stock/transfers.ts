import { z } from 'zod'
import { money, secret, strictObject, timestamp } from '../answers.ts'
import { VoidRequest } from '../corrections.ts'
import { id, optionalText, PaginationQuery, pieces } from '../fields.ts'

/** Goods that one branch sent to another. The ids are those of the branch that makes the request. */
export const BranchTransfer = strictObject({
  id: z.string(),
  no: z.string(),
  direction: z.enum(['out', 'in']),
  other_shop: z.string(),
  at: timestamp,
  note: z.string().nullable(),
  lines: z.array(
    strictObject({
      kind: z.enum(['device', 'item']),
      device_id: z.string().nullable(),
      item_id: z.string().nullable(),
      label: z.string(),
      qty: z.number(),
      cost: secret(money),
    }),
  ),
  total_cost: secret(money),
  /** The transfer that sent these goods back. `null`: they weren't sent back. */
  undone_by: z.string().nullable(),
})
export type BranchTransfer = z.output<typeof BranchTransfer>

const Branch = strictObject({ id: z.string(), name: z.string(), city: z.string().nullable() })
export type Branch = z.output<typeof Branch>

const CreatedTransfer = strictObject({ id: z.string() })

export const transfersApi = {
  'GET /transfers': { query: PaginationQuery, answer: z.array(BranchTransfer) },
  'GET /transfers/branches': { answer: z.array(Branch) },
  'GET /transfers/:id': { answer: BranchTransfer },
  'POST /transfers': {
    body: z.object({
      to_shop_id: id,
      devices: z.array(id).max(500).default([]),
      items: z
        .array(z.object({ id, qty: pieces }))
        .max(500)
        .default([]),
      note: optionalText(500),
    }),
    answer: CreatedTransfer,
  },
  'POST /transfers/:id/undo': { body: VoidRequest, answer: CreatedTransfer },
} as const
