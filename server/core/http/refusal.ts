import type { Activity } from '../../../contract/activity.ts'
import { type RefusalBody, type RefusalCode, refusals } from '../../../contract/refusals.ts'

/** The placeholders in a sentence: `{{name}}`. */
type PlaceholdersIn<Sentence extends string> = Sentence extends `${string}{{${infer Name}}}${infer Rest}`
  ? Name | PlaceholdersIn<Rest>
  : never
/** The values that the sentences of a refusal need. If one is missing, the type check reports it. */
type PlaceholderValues<Code extends RefusalCode> = Record<
  PlaceholdersIn<(typeof refusals)[Code]['en' | 'ur']>,
  string | number
>

/**
 * An expected error, with a message for the user. If it is thrown, everything that the request has written is rolled back. If a
 * route's handler returns it instead, the writes stay, for example the number of wrong PINs.
 */
export class Refusal<Code extends RefusalCode = RefusalCode> extends Error {
  readonly status: number
  readonly body: RefusalBody
  /** An entry for the owner's security list. The gate saves it after the rollback. */
  activity?: Activity

  constructor(
    code: Code,
    ...[values, details]: [keyof PlaceholderValues<Code>] extends [never]
      ? [values?: Record<string, never>, details?: unknown]
      : [values: PlaceholderValues<Code>, details?: unknown]
  ) {
    const { status, en, ur } = refusals[code]
    const placeholderValues: Record<string, string | number> = { ...values }
    const fill = (text: string) =>
      text.replace(/\{\{(\w+)\}\}/g, (_, name) => String(placeholderValues[name]))
    // Isolate dates with direction marks. Otherwise they would be reversed between Urdu words.
    const fillUrdu = (text: string) =>
      text.replace(/\{\{(\w+)\}\}/g, (placeholder) =>
        fill(placeholder).replace(/^\d[\d :-]*-[\d :-]*\d$/, '\u2068$&\u2069'),
      )
    super(fill(en))
    this.status = status
    this.body = {
      code,
      message_en: fill(en),
      message_ur: fillUrdu(ur),
      ...(details === undefined ? {} : { details }),
    }
  }

  withActivity(activity: Activity): this {
    this.activity = activity
    return this
  }
}
