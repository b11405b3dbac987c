import { z } from 'zod'
import { strictObject } from '../answers.ts'
import { password, phone, pin, text } from '../fields.ts'
import { Role } from './users.ts'

export const StaffUser = strictObject({
  id: z.string(),
  name: z.string(),
  /** The number with which the user signs in. */
  phone: z.string(),
  role: Role,
  is_active: z.boolean(),
})
export type StaffUser = z.output<typeof StaffUser>

/** `kept_login`: the person already works in another branch, so he keeps his name, role and password. */
const AddedUser = StaffUser.extend({ kept_login: z.literal(true).optional() })

/** `owner` is missing: a shop's only owner is the user who created it. */
const staffRole = z.enum(['manager', 'salesman', 'technician'])

export const StaffRequest = z.object({
  name: text(120, 2),
  phone,
  password,
  pin: pin.nullish(),
  role: staffRole,
})
export type StaffRequest = z.input<typeof StaffRequest>

export const StaffChange = z.object({ role: staffRole, password, is_active: z.boolean() }).partial()
export type StaffChange = z.input<typeof StaffChange>

export const staffApi = {
  'GET /staff': { answer: z.array(StaffUser) },
  'PATCH /staff/:id': { body: StaffChange, answer: StaffUser },
  'POST /staff': { body: StaffRequest, answer: AddedUser },
} as const
