/*
 * Joins the routes about users, sign-ins and staff into one flat list; three groups are built from
 * the environment, the others are ready-made.
 */
import type { Environment } from '../core/environment.ts'
import { attendance } from './attendance.ts'
import { credentials } from './credentials.ts'
import { fingerprint } from './fingerprint.ts'
import { links } from './links.ts'
import { me } from './me.ts'
import { oneTimeCodes } from './one-time-codes.ts'
import { security } from './security.ts'
import { signingIn } from './signing-in.ts'
import { staff } from './staff.ts'

/**
 * `flat` removes one level, so each group can be an array.
 */
export const userRoutes = (environment: Environment) =>
  [
    signingIn(environment),
    oneTimeCodes(environment),
    fingerprint(environment),
    credentials,
    links,
    me,
    staff,
    attendance,
    security,
  ].flat()
