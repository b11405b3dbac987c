import type { Me, Role } from '../../contract/users/users.ts'
import { linesOf, useSession } from './connection/session.ts'

/** Whom a page, a report or a file is offered to. Who gets it is the server's to say: nobody is offered what it would refuse him. */
export interface Offer {
  /** Left out: everyone. */
  roles?: Role[]
  /** What the shop must trade, or that the user works in several shops. */
  needs?: 'devices' | 'accessories' | 'branches'
}

export function offersTo(me: Me | null) {
  const has = { ...linesOf(me), branches: (me?.shops.length ?? 0) > 1 }
  return ({ roles, needs }: Offer) =>
    (!roles || (me !== null && roles.includes(me.user.role))) && (!needs || has[needs])
}

/** What of a list is offered to the user: `tabs.filter(useOffers())`. */
export const useOffers = () => offersTo(useSession(({ me }) => me))
