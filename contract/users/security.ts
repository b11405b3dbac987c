import { z } from 'zod'
import { strictObject, timestamp } from '../answers.ts'
import { timeOfDay } from '../fields.ts'
import { Role } from './users.ts'

/** One sign-in, active or ended. */
export const LoginSession = strictObject({
  id: z.string(),
  user_id: z.string(),
  user_name: z.string(),
  role: Role,
  user_agent: z.string().nullable(),
  ip: z.string().nullable(),
  /** The sign-in was used within the last five minutes. */
  online: z.boolean(),
  this_device: z.boolean(),
  started_at: timestamp,
  method: z.enum(['password', 'pin', 'fingerprint', 'passkey', 'signup', 'reset', 'resumed']),
  last_seen_at: timestamp,
  ended_at: timestamp.nullable(),
  /**
   * `user`: the user signed out. `owner`: the owner ended the sign-in. Anything else: the server ended it, for example after a
   * new `password`.
   */
  end_reason: z.string().nullable(),
})
export type LoginSession = z.output<typeof LoginSession>

/** Rules for the sign-ins of the staff, in all branches. The hours can pass midnight: from 22:00 to 02:00. */
const rules = {
  device_approval: z.boolean(),
  hours_on: z.boolean(),
  hours_from: timeOfDay,
  hours_to: timeOfDay,
}

/** A device on which somebody of the staff tried to sign in. */
export const SecurityDevice = strictObject({
  id: z.string(),
  status: z.enum(['pending', 'approved', 'rejected']),
  user_name: z.string(),
  role: Role,
  label: z.string().nullable(),
  ip: z.string().nullable(),
  requested_at: timestamp,
  last_used_at: timestamp.nullable(),
  decided_at: timestamp.nullable(),
})
export type SecurityDevice = z.output<typeof SecurityDevice>

export const LoginSecurity = strictObject({
  rules: strictObject(rules),
  devices: z.array(SecurityDevice),
  /** The number of devices that wait for the owner's approval. */
  pending: z.number(),
})
export type LoginSecurity = z.output<typeof LoginSecurity>

const emptyRequest = { body: z.object({}) }

export const securityApi = {
  'GET /login-activity': {
    query: z.object({ days: z.coerce.number().int().min(1).max(30).default(7) }),
    answer: z.array(LoginSession),
  },
  'POST /login-activity/:id/end': emptyRequest,
  'GET /security': { answer: LoginSecurity },
  'PUT /security/rules': { body: z.object(rules).partial() },
  'POST /security/devices/:id/approve': emptyRequest,
  'POST /security/devices/:id/reject': emptyRequest,
  'POST /security/devices/:id/revoke': emptyRequest,
  'POST /security/logout-staff': { ...emptyRequest, answer: strictObject({ ended: z.number() }) },
} as const
