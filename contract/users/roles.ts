import type { Role } from './users.ts'

/* No schemas here: screens load this file. */

/** Who may correct and delete what is saved, and see what things cost. */
export const managers: Role[] = ['owner', 'manager']
export const manages = (role: Role | undefined) => role !== undefined && managers.includes(role)
