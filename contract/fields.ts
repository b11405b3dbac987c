import { z } from 'zod'
import { shopDay } from './days.ts'
import { minCorrectionReasonLength, minReasonLength } from './reasons.ts'
import { maxPinLength, minPasswordLength, minPinLength } from './users/secrets.ts'

/** Building blocks for the request schemas of all subjects. Each error message is a key of the server's validation texts. */

/** A text of at most `maxLength` characters, without the blanks around it. */
export const text = (maxLength: number, minLength = 1) => z.string().trim().min(minLength).max(maxLength)

/** An optional text: missing, `null` and blank all become `null`. */
export const optionalText = (maxLength: number) =>
  z
    .string()
    .nullish()
    .transform((value) => value?.trim() || null)
    .pipe(z.string().max(maxLength).nullable())

const decimal = z.union([
  z.number(),
  z
    .string()
    .regex(/^-?\d+(\.\d+)?$/)
    .transform(Number),
])
const isWholePaisa = (value: number) => Number.isInteger(Number(`${value}e2`))

/** Much more than any amount of a shop, and small enough that sums in paisa stay exact. */
export const maxRupees = 9_999_999_999
/** Rupees as a number or as text, with at most two decimals. */
export const rupees = decimal.pipe(z.number().min(0).max(maxRupees).refine(isWholePaisa, 'twoDecimals'))
export const rupeesAboveZero = rupees.pipe(z.number().positive())

const isDay = (value: string) => {
  const time = Date.parse(`${value}T00:00:00Z`)
  return (
    // Refuse years below 1000: a year typed as 26 arrives as 0026.
    /^[1-9]\d{3}-\d\d-\d\d$/.test(value) &&
    !Number.isNaN(time) &&
    new Date(time).toISOString().startsWith(value)
  )
}
export const day = z.string().refine(isDay, 'day')
/** Checks that a period doesn't end before it begins: `refine(isPeriodInOrder, 'period')`. Either day may be missing. */
export const isPeriodInOrder = ({
  date_from,
  date_to,
}: Partial<Record<'date_from' | 'date_to', string | undefined>>) =>
  !date_from || !date_to || date_from <= date_to
/** Refuse earlier days. A year such as 1025 is a typing error, and no report would show the record. */
export const earliestDay = '2000-01-01'
/** The day of something that has already happened: a bill, a payment, an old balance. */
export const pastDay = day
  .refine((value) => value >= earliestDay, 'tooEarly')
  .refine((value) => value <= shopDay(new Date()), 'future')

/** A time in the shop, `HH:MM`. */
export const timeOfDay = z.string().regex(/^([01]\d|2[0-3]):[0-5]\d$/)

// Convert ids to lower case. The database treats both cases as the same id, but a comparison in TypeScript doesn't.
export const id = z.uuid().toLowerCase()

/**
 * The stored form of a phone number: `03` and nine digits, or `+`, the country code and the national number. Users sign in with
 * their number, so each number must have exactly one form: `+92` becomes `0`.
 */
export const phone = z.string().regex(/^(03\d{9}|\+(?!92)[1-9]\d{6,14})$/, 'phone')
export const pin = z.string().regex(new RegExp(`^\\d{${minPinLength},${maxPinLength}}$`), 'pin')
export const password = z.string().min(minPasswordLength).max(200)
export const reason = text(2000, minReasonLength)
export const correctionReason = text(300, minCorrectionReasonLength)

/**
 * Makes all fields of a schema optional, for an edit: missing fields keep their values. Don't use `.partial()`, which would set
 * missing fields to their defaults.
 */
export const optionalFields = <Shape extends z.ZodRawShape>(shape: Shape) =>
  Object.fromEntries(
    Object.entries(shape).map(([name, field]) => [
      name,
      z
        .custom()
        .pipe(field as z.ZodType)
        .optional(),
    ]),
  ) as unknown as { [Name in keyof Shape]: z.ZodOptional<Shape[Name]> }

/** A state token: tells which state of the record the user has seen. */
export const stateToken = z.string().max(100).nullish()

/** The query parameters of a paginated list (`pagination.ts`). Add filters with `PaginationQuery.extend({ … })`. */
export const PaginationQuery = z.object({ before: id.optional() })

/** More pieces than any shop could have. */
export const maxPieces = 1_000_000
export const pieces = z.number().int().min(0).max(maxPieces)

// Query values always arrive as text.
export const queryFlag = z
  .enum(['true', 'false'])
  .optional()
  .transform((value) => value === 'true')
export const queryNumber = decimal.pipe(z.number().min(-maxRupees).max(maxRupees)).optional()
/** A list such as `a,b,c`. A missing or empty value is an empty list. */
export const queryList = <Schema extends z.ZodType<unknown, string>>(itemSchema: Schema) =>
  z
    .string()
    .optional()
    .transform((value) => (value?.split(',').filter(Boolean) ?? []) as z.input<Schema>[])
    .pipe(z.array(itemSchema))
