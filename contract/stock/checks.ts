import { z } from 'zod'
import { date, money, secret, strictObject } from '../answers.ts'
import { id, optionalText } from '../fields.ts'
import { Device } from './devices.ts'
import { deviceConditions, lockAnswers, ptaCheckResults } from './values.ts'

/** What a model costs in this shop: the prices of the last six months, and the asking prices of the units on the shelf. */
export const PriceHint = strictObject({
  /**
   * Which sold phones the prices come from: same storage and condition (`exact`), same condition, or only the same model.
   * `stock`: none was sold, so there are only the asking prices.
   */
  basis: z.enum(['exact', 'condition', 'model', 'stock']),
  samples: z.number(),
  last: strictObject({ price: money, date, days_to_sell: z.number().nullable() }).nullable(),
  low: money,
  high: money,
  cost_median: secret(money),
  in_stock_same: z.number(),
  stock_asking_low: money,
  stock_asking_high: money,
  /** The suggested price. 0 if the shop hasn't sold a similar unit. */
  suggested: money,
})
export type PriceHint = z.output<typeof PriceHint>

/** Details of a model, taken from earlier units of the shop. */
export const ModelSpecs = Device.pick({ model_number: true, ram_gb: true, specs: true })
export type ModelSpecs = z.output<typeof ModelSpecs>

export const checksApi = {
  'GET /devices/price-hint': {
    query: z.object({
      model_id: id,
      storage_id: id.optional(),
      condition: z.enum(deviceConditions).optional(),
      exclude_device_id: id.optional(),
    }),
    answer: PriceHint,
  },
  'GET /devices/model-specs/:id': { answer: ModelSpecs },
  'POST /devices/:id/pta-check': {
    body: z.object({ result: z.enum(ptaCheckResults), via: z.enum(['dirbs', 'sms']) }),
    answer: Device,
  },
  'POST /devices/:id/lock-check': {
    body: z.object({ checks: z.record(z.string().max(20), z.enum(lockAnswers)), note: optionalText(500) }),
    answer: Device,
  },
} as const
