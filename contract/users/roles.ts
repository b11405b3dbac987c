import type { Role } from './users.ts'

/* Don't import schemas here, so that screens don't have to load the schema library. */

/** The roles that may correct and delete records, and see cost and profit. */
export const managerRoles: Role[] = ['owner', 'manager']
export const isManagerRole = (role: Role | undefined) => role !== undefined && managerRoles.includes(role)
