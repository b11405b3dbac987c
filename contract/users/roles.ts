import type { Role } from './users.ts'

/* Screens load this file, so it must not import schemas. */

/** The roles that may correct and delete records, and see cost and profit. */
export const managers: Role[] = ['owner', 'manager']
export const manages = (role: Role | undefined) => role !== undefined && managers.includes(role)
