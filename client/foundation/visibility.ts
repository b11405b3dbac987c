import type { Me, Role } from '../../contract/users/users.ts'
import { tradeLinesOf, useSession } from './connection/session.ts'

/** Decides who is offered a page, report or file. This only hides what the server would refuse anyway. */
export interface Visibility {
  /** Absent: all roles. */
  roles?: Role[]
  /** `devices`, `accessories`: only if the shop sells them. `branches`: only if the user works in several shops. */
  needs?: 'devices' | 'accessories' | 'branches'
}

export function createVisibilityFilter(me: Me | null) {
  const availability = { ...tradeLinesOf(me), branches: (me?.shops.length ?? 0) > 1 }
  return ({ roles, needs }: Visibility) =>
    (!roles || (me !== null && roles.includes(me.user.role))) && (!needs || availability[needs])
}

/** Returns a filter that leaves out what isn't offered to the user: `tabs.filter(useVisibilityFilter())`. */
export const useVisibilityFilter = () => createVisibilityFilter(useSession(({ me }) => me))
