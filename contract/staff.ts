import { z } from 'zod'
import { password, phone, pin, text } from './fields.ts'
import type { Role } from './people.ts'

export interface StaffUser {
  id: string
  name: string
  /** The sign-in name. */
  phone: string
  role: Role
  is_active: boolean
}

/** A new member of the staff. There is one owner, and he opened the shop. */
export const StaffRequest = z.object({
  name: text(120, 2),
  phone,
  password,
  pin: pin.nullish(),
  role: z.enum(['manager', 'salesman', 'technician']),
})
export type StaffRequest = z.input<typeof StaffRequest>
