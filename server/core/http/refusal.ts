import type { Activity } from '../../../contract/activity.ts'
import { type RefusalBody, type RefusalCode, refusals, refusalsOfGoods } from '../../../contract/refusals.ts'
import { adaptToGoods, type OtherGoods } from '../../../contract/words/other-goods.ts'

/** The names in a sentence that are filled in: `{{name}}`. */
type NamesIn<Sentence extends string> = Sentence extends `${string}{{${infer Name}}}${infer Rest}`
  ? Name | NamesIn<Rest>
  : never
/** What both sentences of a refusal ask for: one that lacks would stand before the user as `{{name}}`. */
type ValuesOf<Code extends RefusalCode> = Record<
  NamesIn<(typeof refusals)[Code]['en' | 'ur']>,
  string | number
>

/**
 * An answer the shop can act on, worded for its users. Thrown, it undoes the request's work. Returned by a route's
 * rule, it is answered just the same, but what was written stays: a counted wrong PIN, a device that now waits.
 */
export class Refusal<Code extends RefusalCode = RefusalCode> extends Error {
  readonly status: number
  readonly body: RefusalBody
  /** What the owner reads of it. The gate writes it when everything else is undone. */
  activity?: Activity
  readonly #fill: Record<'en' | 'ur', (text: string) => string>

  constructor(
    code: Code,
    ...[values, details]: [keyof ValuesOf<Code>] extends [never]
      ? [values?: Record<string, never>, details?: unknown]
      : [values: ValuesOf<Code>, details?: unknown]
  ) {
    const { status, en, ur } = refusals[code]
    const known: Record<string, string | number> = { ...values }
    const fill = (text: string) => text.replace(/\{\{(\w+)\}\}/g, (_, name) => String(known[name]))
    // Without the marks around it, a date between Urdu words reads backwards.
    const fillUrdu = (text: string) =>
      text.replace(/\{\{(\w+)\}\}/g, (whole) =>
        fill(whole).replace(/^\d[\d :-]*-[\d :-]*\d$/, '\u2068$&\u2069'),
      )
    super(fill(en))
    this.#fill = { en: fill, ur: fillUrdu }
    this.status = status
    this.body = {
      code,
      message_en: fill(en),
      message_ur: fillUrdu(ur),
      ...(details === undefined ? {} : { details }),
    }
  }

  /** Words it anew for a shop that trades no phones. What is filled in stays as it was typed. */
  speakOf(goods: OtherGoods | undefined) {
    if (!goods || !(this.body.code in refusalsOfGoods)) return
    const { en, ur } = adaptToGoods(refusals[this.body.code], goods)
    Object.assign(this.body, { message_en: this.#fill.en(en), message_ur: this.#fill.ur(ur) })
  }

  leaving(activity: Activity): this {
    this.activity = activity
    return this
  }
}
