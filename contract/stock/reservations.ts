import { z } from 'zod'
import { date, strictObject } from '../answers.ts'
import { day, id, optionalText, pieces } from '../fields.ts'

/** Reserves goods for a customer. He pays nothing yet, and the goods stay in stock. */
export const Reservation = z.object({ party_id: id, until: day.nullish(), note: optionalText(200) })
export type Reservation = z.input<typeof Reservation>

/** Pieces of an item that are or were reserved. */
export const ReservationRow = strictObject({
  id: z.string(),
  status: z.enum(['open', 'released', 'sold']),
  party_name: z.string(),
  left: z.number(),
  until: date.nullable(),
  note: z.string().nullable(),
})
export type ReservationRow = z.output<typeof ReservationRow>

export const reservationsApi = {
  'POST /devices/:id/reserve': { body: Reservation },
  'POST /devices/:id/release': {},
  'GET /accessories/:id/reservations': { answer: z.array(ReservationRow) },
  'POST /accessories/:id/reserve': { body: Reservation.extend({ qty: pieces.min(1) }) },
  'POST /accessories/reservations/:id/release': {},
} as const
