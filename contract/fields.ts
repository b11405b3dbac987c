import { z } from 'zod'
import { shopDay } from './days.ts'
import { minFixReasonLength, minReasonLength } from './reasons.ts'
import { maxPinLength, minPasswordLength, minPinLength } from './users/secrets.ts'

/** Pieces that the request schemas of all subjects are made of. A message is a key of the server's problem texts. */

/** A text of at most `most` characters; blanks around it go. */
export const text = (most: number, least = 1) => z.string().trim().min(least).max(most)

/** A text that may be left out: null, blank and missing all read as null. */
export const optionalText = (most: number) =>
  z
    .string()
    .nullish()
    .transform((value) => value?.trim() || null)
    .pipe(z.string().max(most).nullable())

const decimal = z.union([
  z.number(),
  z
    .string()
    .regex(/^-?\d+(\.\d+)?$/)
    .transform(Number),
])
const wholePaisa = (value: number) => Number.isInteger(Number(`${value}e2`))

/** Far above any amount of a shop, and far below where sums of paisa would lose exactness. */
export const maxRupees = 9_999_999_999
/** Rupees as a number or a decimal text, with at most two decimals. */
export const rupees = decimal.pipe(z.number().min(0).max(maxRupees).refine(wholePaisa, 'twoDecimals'))
export const rupeesAboveZero = rupees.pipe(z.number().positive())

const isDay = (value: string) => {
  const time = Date.parse(`${value}T00:00:00Z`)
  return (
    // A year typed as 26 arrives as 0026.
    /^[1-9]\d{3}-\d\d-\d\d$/.test(value) &&
    !Number.isNaN(time) &&
    new Date(time).toISOString().startsWith(value)
  )
}
export const day = z.string().refine(isDay, 'day')
/** For `refine(isPeriodInOrder, 'period')` of a query whose days may be left open. */
export const isPeriodInOrder = ({
  date_from,
  date_to,
}: Partial<Record<'date_from' | 'date_to', string | undefined>>) =>
  !date_from || !date_to || date_from <= date_to
/** No shop is older in its books. A 1900 or 1025 is a slip, and its money would be gone from every report. */
export const earliestDay = '2000-01-01'
/** Of anything that has happened: a bill, a payment, an old balance from before the shop began here. */
export const pastDay = day
  .refine((value) => value >= earliestDay, 'tooEarly')
  .refine((value) => value <= shopDay(new Date()), 'future')

/** On the shop's clock, `HH:MM`. */
export const timeOfDay = z.string().regex(/^([01]\d|2[0-3]):[0-5]\d$/)

// The database takes capitals for the same id, and a comparison in a rule must too.
export const id = z.uuid().toLowerCase()

/**
 * The server form of a number: `03` and nine digits, or `+`, the dialling code and the national number. A number signs
 * its owner in, so each has one form: `+92` is written `0`.
 */
export const phone = z.string().regex(/^(03\d{9}|\+(?!92)[1-9]\d{6,14})$/, 'phone')
export const pin = z.string().regex(new RegExp(`^\\d{${minPinLength},${maxPinLength}}$`), 'pin')
export const password = z.string().min(minPasswordLength).max(200)
export const reason = text(2000, minReasonLength)
export const fixReason = text(300, minFixReasonLength)

/**
 * The fields of a new record as those of a change: what is not sent stays. `.partial()` would still fill in what a new one gets for
 * a missing field, and so empty it.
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

/** Of the state that the user has looked at: when it is another by now, his write is refused as `preview_stale`. */
export const stateToken = z.string().max(100).nullish()

/** The query of a long list (`pagination.ts`). With filters: `PaginationQuery.extend({ … })`. */
export const PaginationQuery = z.object({ before: id.optional() })
/** The same of records with a day: those of a period, or one alone. */
export const DatedListQuery = PaginationQuery.extend({
  id: id.optional(),
  date_from: day.optional(),
  date_to: day.optional(),
}).refine(isPeriodInOrder, 'period')

/** Whole pieces, and never more than a shop could hold. */
export const maxPieces = 1_000_000
export const pieces = z.number().int().min(0).max(maxPieces)

// In an address everything is a text.
export const queryFlag = z
  .enum(['true', 'false'])
  .optional()
  .transform((value) => value === 'true')
export const queryNumber = decimal.pipe(z.number().min(-maxRupees).max(maxRupees)).optional()
/** `a,b,c`. Missing or empty, it is a list of none. */
export const queryList = <Schema extends z.ZodType<unknown, string>>(each: Schema) =>
  z
    .string()
    .optional()
    .transform((value) => (value?.split(',').filter(Boolean) ?? []) as z.input<Schema>[])
    .pipe(z.array(each))
