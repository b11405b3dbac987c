import { z } from 'zod'
import type { Rupees } from './money.ts'

/*
 * Pieces that the answers of all subjects are made of. The type check holds rules and screens to them; in tests the gate
 * holds every real answer to them too, because types cannot see into SQL.
 */

/** A record with these fields and no others. */
export const record = z.strictObject

/** Of an edited record: the one that took its place. */
export const successor = record({ id: z.string(), no: z.string() }).nullable()

/** Rupees, with at most two decimals. */
export const money: z.ZodType<Rupees, Rupees> = z
  .number()
  .refine((rupees) => Math.abs(rupees * 100 - Math.round(rupees * 100)) < 0.001, 'at most two decimals')

/** A day of the shop, `YYYY-MM-DD`. */
export const date = z.iso.date()

/** An instant in UTC, always in one form (`2026-01-31T09:15:00.000Z`): screens sort them as texts. */
export const timestamp = z.iso.datetime({ precision: 3 })

/** An answer that is no JSON: a page to print, a workbook, a picture. */
export const file = 'file'

/** One address of the server, as a row of `api.ts`. Without `answer` it answers nothing (204). */
export interface Address {
  query?: z.ZodType
  body?: z.ZodType
  answer?: z.ZodType | typeof file
}

// biome-ignore lint/suspicious/noExplicitAny: a mark is written beside its record, where the fields are plain to see
type Parent = any

interface Marks {
  secretWhen?: (parent: Parent) => boolean
  openWhen?: (record: Parent, userId: string) => boolean
  whyOpen?: string
}

/** What the three functions below have said of a schema. The gate reads it (server/core/http/remove-secrets.ts). */
export const marks = new WeakMap<z.core.$ZodType, Marks>()

function mark<Schema extends z.ZodType>(schema: Schema, said: Marks): Schema {
  // A copy: the same schema stands in other places, unmarked.
  const copy = schema.clone()
  marks.set(copy, { ...marks.get(schema), ...said })
  return copy
}

/**
 * A field for owners and managers only: cost, profit, what was paid for goods. Rules always fill it; the gate takes it
 * out for everybody else. A field that may be null is then null, any other is missing. Call it last: `secret(money.nullable())`.
 * With `when`, it is a secret only in some of the records that hold it.
 */
export function secret<Schema extends z.ZodType>(
  schema: Schema,
  when: (parent: Parent) => boolean = () => true,
) {
  const shown = schema.safeParse(null).success ? schema : schema.optional()
  return mark(shown, { secretWhen: when }) as null extends z.output<Schema> ? Schema : z.ZodOptional<Schema>
}

/** A record whose secrets some other users see too: a salesman the prices of a purchase that he entered himself. */
export const openTo = <Schema extends z.ZodType>(
  schema: Schema,
  when: (record: z.output<Schema>, userId: string) => boolean,
) => mark(schema, { openWhen: when })

/** A field that sounds like cost or profit and still is for everybody. A test asks for this or `secret` (api.test.ts). */
export const noSecret = <Schema extends z.ZodType>(schema: Schema, why: string) =>
  mark(schema, { whyOpen: why })

/** Also below `.optional()` and `.nullable()`: a secret stays one in whichever order they were written. */
export function findSecretMark(schema: z.core.$ZodType): ((parent: unknown) => boolean) | undefined {
  const { innerType } = schema._zod.def as { innerType?: z.core.$ZodType }
  return marks.get(schema)?.secretWhen ?? (innerType && findSecretMark(innerType))
}

/** The schemas that this one is made of. Of a union all count: what is a secret in one is a secret. */
export function partsOf(schema: z.core.$ZodType): z.core.$ZodType[] {
  const { innerType, element, valueType, options, left, right, out } = schema._zod.def as unknown as Record<
    string,
    z.core.$ZodType | undefined
  >
  return [innerType, element, valueType, options, left, right, out]
    .flat()
    .filter((part) => part !== undefined)
}
