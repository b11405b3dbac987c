import { z } from 'zod'
import type { Rupees } from './money.ts'

/*
 * Building blocks for the answers of all subjects. The type check compares the code with these schemas. It can't check what SQL
 * returns, so the tests also compare every real answer with its schema.
 */

/** An object with exactly these fields. */
export const strictObject = z.strictObject

/** The document that replaced an edited one. */
export const successor = strictObject({ id: z.string(), no: z.string() }).nullable()

/** Rupees, with at most two decimals. */
export const money: z.ZodType<Rupees, Rupees> = z
  .number()
  .refine((rupees) => Math.abs(rupees * 100 - Math.round(rupees * 100)) < 0.001, 'at most two decimals')

/** A day of the shop, `YYYY-MM-DD`. */
export const date = z.iso.date()

/** A timestamp in UTC, always in the same format (`2026-01-31T09:15:00.000Z`), so that screens can sort timestamps as text. */
export const timestamp = z.iso.datetime({ precision: 3 })

/** Marks an answer that isn't JSON: a page to print, a workbook, a picture. */
export const file = 'file'

/** One route of the server, as listed in `api.ts`. Without `answer` the response is empty (204). */
export interface RouteContract {
  query?: z.ZodType
  body?: z.ZodType
  answer?: z.ZodType | typeof file
}

// biome-ignore lint/suspicious/noExplicitAny: a field's schema can't know the type of the object that will contain it
type Parent = any

interface Marks {
  secretWhen?: (parent: Parent) => boolean
  revealWhen?: (record: Parent, userId: string) => boolean
  publicReason?: string
}

/**
 * The marks that `secret`, `revealSecretsIf` and `noSecret` have set. The gate reads them (`server/core/http/remove-secrets.ts`).
 */
export const schemaMarks = new WeakMap<z.core.$ZodType, Marks>()

function markSchema<Schema extends z.ZodType>(schema: Schema, newMarks: Marks): Schema {
  // Mark a copy, because the same schema is also used elsewhere without the mark.
  const copy = schema.clone()
  schemaMarks.set(copy, { ...schemaMarks.get(schema), ...newMarks })
  return copy
}

/**
 * Marks a field that only owners and managers may see: cost, profit, the price of bought goods. The gate removes its value for
 * other users. Call this function last: `secret(money.nullable())`.
 *
 * `condition`: the field is secret only in the records for which this function returns true.
 */
export function secret<Schema extends z.ZodType>(
  schema: Schema,
  condition: (parent: Parent) => boolean = () => true,
) {
  const removableSchema = schema.safeParse(null).success ? schema : schema.optional()
  return markSchema(removableSchema, { secretWhen: condition }) as null extends z.output<Schema>
    ? Schema
    : z.ZodOptional<Schema>
}

/**
 * Lets some other users see the secrets of a record. For example, a salesman sees the prices of a purchase that he entered
 * himself.
 */
export const revealSecretsIf = <Schema extends z.ZodType>(
  schema: Schema,
  condition: (record: z.output<Schema>, userId: string) => boolean,
) => markSchema(schema, { revealWhen: condition })

/**
 * Marks a field that everybody may see, although its name sounds like cost or profit. A test requires either this mark or
 * `secret` (`api.test.ts`).
 */
export const noSecret = <Schema extends z.ZodType>(schema: Schema, reason: string) =>
  markSchema(schema, { publicReason: reason })

/** Returns the mark that `secret` has set on a schema, even if `.optional()` or `.nullable()` was called after it. */
export function findSecretMark(schema: z.core.$ZodType): ((parent: unknown) => boolean) | undefined {
  const { innerType } = schema._zod.def as { innerType?: z.core.$ZodType }
  return schemaMarks.get(schema)?.secretWhen ?? (innerType && findSecretMark(innerType))
}

/** Returns the schemas that a schema directly contains, including every option of a union. */
export function listChildSchemas(schema: z.core.$ZodType): z.core.$ZodType[] {
  // These are the schema library's names for the parts of optional fields, lists, records, unions, intersections and conversions.
  const { innerType, element, valueType, options, left, right, out } = schema._zod.def as unknown as Record<
    string,
    z.core.$ZodType | undefined
  >
  return [innerType, element, valueType, options, left, right, out]
    .flat()
    .filter((part) => part !== undefined)
}
