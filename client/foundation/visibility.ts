import type { Me, Role } from '../../contract/users/users.ts'
import { tradeLinesOf, useSession } from './connection/session.ts'

/** Whom a page, a report or a file is offered to. Who gets it is the server's to say: nobody is offered what it would refuse him. */
export interface Visibility {
  /** Left out: everyone. */
  roles?: Role[]
  /** What the shop must trade, or that the user works in several shops. */
  needs?: 'devices' | 'accessories' | 'branches'
}

export function createVisibilityFilter(me: Me | null) {
  const has = { ...tradeLinesOf(me), branches: (me?.shops.length ?? 0) > 1 }
  return ({ roles, needs }: Visibility) =>
    (!roles || (me !== null && roles.includes(me.user.role))) && (!needs || has[needs])
}

/** What of a list is offered to the user: `tabs.filter(useVisibilityFilter())`. */
export const useVisibilityFilter = () => createVisibilityFilter(useSession(({ me }) => me))
