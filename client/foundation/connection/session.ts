import { create } from 'zustand'
import { isManagerRole } from '../../../contract/users/roles.ts'
import { readTradeLines, type TradeLines } from '../../../contract/users/trade-lines.ts'
import type { AuthTokens, Me, ShopBrief } from '../../../contract/users/users.ts'
import { setCurrencySettings } from '../format/money.ts'
import { apiBase } from './apiBase.ts'
import { readFromIndexedDb, waitAtMostSeconds, writeToIndexedDb } from './indexedDb.ts'
import {
  cachedAnswersKey,
  onStorageChange,
  readFromLocalStorage,
  removeFromLocalStorage,
  writeToLocalStorage,
} from './localStorage.ts'

const storageKey = 'veltora.auth'

/** The saved session. With an access token, the user is signed in. */
interface StoredSession {
  accessToken: string | null
  refreshToken: string | null
  me: Me | null
  activeShopId: string | null
  /** When a shop was last chosen, in milliseconds. */
  shopChosenAt?: number
}

interface Session extends StoredSession {
  setSession: (tokens: AuthTokens, me: Me) => void
  setTokens: (tokens: AuthTokens) => void
  setMe: (me: Me) => void
  setActiveShop: (shopId: string | null) => void
  logout: () => void
}

/**
 * The key of the tab's shop in the session storage. Each tab remembers its own shop, so that a bill isn't saved in the wrong
 * branch.
 */
const tabStorageKey = 'veltora.shop'

/** Returns the shop that this user has open in this tab, or else `activeShopId`. */
function readTabShopId({ me, activeShopId }: Pick<StoredSession, 'me' | 'activeShopId'>): string | null {
  try {
    const [userId, shopId] = JSON.parse(sessionStorage.getItem(tabStorageKey) ?? '[]')
    const isOwnShop = userId === me?.user.id && me?.shops.some(({ id }) => id === shopId)
    return isOwnShop ? shopId : activeShopId
  } catch {
    return activeShopId
  }
}

function writeTabShopId({ me, activeShopId }: StoredSession) {
  // Keep the tab's shop when the user signs out, so that he returns to it.
  if (!me) return
  try {
    sessionStorage.setItem(tabStorageKey, JSON.stringify([me?.user.id, activeShopId]))
  } catch {
    // Ignore the error. Without session storage, a reloaded tab opens the shop that the user chose last in any tab.
  }
}

const signedOutSession: StoredSession = {
  accessToken: null,
  refreshToken: null,
  me: null,
  activeShopId: null,
}

export const useSession = create<Session>()((set, get) => {
  const saveChanges = (changes: Partial<StoredSession>) => {
    const { accessToken, refreshToken, me, activeShopId } = get()
    const storedSession = readFromLocalStorage<StoredSession>(storageKey)
    // Take the other fields from local storage, because another tab may have changed them.
    const record = { accessToken, refreshToken, me, activeShopId, ...storedSession, ...changes }
    // If the storage is full, delete the old record. Otherwise this tab would later read it as if it were the newest one.
    if (!writeToLocalStorage(storageKey, record)) removeFromLocalStorage(storageKey)
    set(changes)
  }
  const storedSession = { ...signedOutSession, ...readFromLocalStorage<StoredSession>(storageKey) }
  return {
    ...storedSession,
    activeShopId: readTabShopId(storedSession),

    setSession: (tokens, me) =>
      saveChanges({
        ...toSessionTokens(tokens),
        me,
        activeShopId: readTabShopId({ me, activeShopId: initialShopId(me) }),
      }),
    setTokens: (tokens) => saveChanges(toSessionTokens(tokens)),
    setMe: (me) => saveChanges({ me }),
    setActiveShop(activeShopId) {
      const choice: ShopChoice = { activeShopId, shopChosenAt: Date.now() }
      saveChanges(choice)
      writeToIndexedDb(storageKey, [['latest', choice]])
    },

    /** Signs out. The writes in the outbox stay, and are sent after the next sign-in. */
    logout() {
      const { accessToken } = get()
      if (accessToken) void endSignIn(accessToken)
      removeFromLocalStorage(cachedAnswersKey)
      saveChanges(signedOutSession)
    },
  }
})

writeTabShopId(useSession.getState())
useSession.subscribe(writeTabShopId)

type ShopChoice = Pick<StoredSession, 'activeShopId' | 'shopChosenAt'>

/**
 * Opens the shop that the user chose last, if a power cut has removed the choice from local storage. Otherwise the next sale would
 * be booked in the wrong branch.
 */
export async function restoreChosenShop() {
  const [choice] = (await waitAtMostSeconds(1, readFromIndexedDb<ShopChoice>(storageKey))) ?? []
  const { me, setActiveShop } = useSession.getState()
  const storedChoiceAt = readFromLocalStorage<StoredSession>(storageKey)?.shopChosenAt ?? 0
  const isChoiceLost = (choice?.shopChosenAt ?? 0) > storedChoiceAt
  if (isChoiceLost && me?.shops.some(({ id }) => id === choice!.activeShopId))
    setActiveShop(choice!.activeShopId)
}

const toSessionTokens = (tokens: AuthTokens) => ({
  accessToken: tokens.access_token,
  refreshToken: tokens.refresh_token,
})

/** The shop in which a user starts to work. */
export const initialShopId = (me: Me): string | null => me.active_shop_id ?? me.shops[0]?.id ?? null

/** Running writes. Signing out waits for them, because the server would refuse them afterwards. */
export const pendingWrites = new Set<Promise<unknown>>()

/** Tells the server to end the sign-in. An error is ignored: on this device the user is signed out anyway. */
async function endSignIn(accessToken: string) {
  await Promise.allSettled(pendingWrites)
  await fetch(`${apiBase}/api/v1/auth/logout`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${accessToken}` },
    keepalive: true,
  }).catch(() => {})
}

/** Takes over changes of other tabs: new tokens, a sign-out, another user. */
export function syncWithOtherTabs() {
  const storedSession = readFromLocalStorage<StoredSession>(storageKey)
  if (!storedSession) return
  const { me, activeShopId } = useSession.getState()
  const isSameUser = me !== null && storedSession.me?.user.id === me.user.id
  useSession.setState({
    ...storedSession,
    activeShopId: isSameUser ? activeShopId : readTabShopId(storedSession),
  })
}
onStorageChange(storageKey, syncWithOtherTabs)

type UserAndShop = Pick<Session, 'me' | 'activeShopId'>
const findActiveShop = ({ me, activeShopId }: UserAndShop): ShopBrief | undefined =>
  me?.shops.find(({ id }) => id === activeShopId)

export const activeShop = () => findActiveShop(useSession.getState())
export const useActiveShop = () => useSession(findActiveShop)

export const useIsOwnerOrManager = () => useSession(({ me }) => isManagerRole(me?.user.role))

// Formats all amounts with the currency settings of the active shop.
const applyCurrency = (session: UserAndShop) => setCurrencySettings(findActiveShop(session)?.currency)
applyCurrency(useSession.getState())
useSession.subscribe(applyCurrency)

export type { TradeLines }

export const tradeLinesOf = (me: Me | null) => readTradeLines(me?.plan.modules ?? null, me?.user.is_superuser)

export const tradeLines = () => tradeLinesOf(useSession.getState().me)
export const useTradeLines = () => tradeLinesOf(useSession((session) => session.me))

/**
 * Returns a function that tells whether to show figures about phones. If the shop sells no phones or laptops, they are shown only
 * if one of the given counts isn't 0.
 */
export function useShouldShowPhoneCount() {
  const { devices: sellsUnits } = useTradeLines()
  return (...counts: number[]) => sellsUnits || counts.some(Boolean)
}
