import { z } from 'zod'
import { record } from '../answers.ts'
import { password, phone, pin, text } from '../fields.ts'
import { Role } from './users.ts'

export const StaffUser = record({
  id: z.string(),
  name: z.string(),
  /** The sign-in name. */
  phone: z.string(),
  role: Role,
  is_active: z.boolean(),
})
export type StaffUser = z.output<typeof StaffUser>

/** A new member of the staff. There is one owner, and he opened the shop. */
export const StaffRequest = z.object({
  name: text(120, 2),
  phone,
  password,
  pin: pin.nullish(),
  role: z.enum(['manager', 'salesman', 'technician']),
})
export type StaffRequest = z.input<typeof StaffRequest>

export const staffApi = {
  'POST /staff': { body: StaffRequest, answer: StaffUser },
} as const
