import type { Activity } from '../../../contract/activity.ts'
import { type RefusalBody, type RefusalCode, refusals } from '../../../contract/refusals.ts'

type Values = Record<string, string | number>

/**
 * An answer the shop can act on, worded for its users. Thrown, it undoes the request's work. Returned by a route's
 * rule, it is answered just the same, but what was written stays: a counted wrong PIN, a device that now waits.
 */
export class Refusal extends Error {
  readonly status: number
  readonly body: RefusalBody
  /** What the owner reads of it. The gate writes it when everything else is undone. */
  activity?: Activity

  constructor(code: RefusalCode, values: Values = {}, details?: unknown) {
    const { status, en, ur } = refusals[code]
    const fill = (text: string) =>
      text.replace(/\{\{(\w+)\}\}/g, (hole, name) => String(values[name] ?? hole))
    super(fill(en))
    this.status = status
    this.body = {
      code,
      message_en: fill(en),
      message_ur: fill(ur),
      ...(details === undefined ? {} : { details }),
    }
  }

  leaving(activity: Activity): this {
    this.activity = activity
    return this
  }
}
