import { create } from 'zustand'
import { manages } from '../../../contract/users/roles.ts'
import type { AuthTokens, Me, ShopBrief } from '../../../contract/users/users.ts'
import { setCurrencySettings } from '../format/money.ts'
import { apiBase } from './apiBase.ts'
import { readFromDisk, withTimeout, writeToDisk } from './indexedDb.ts'
import { onStorageChange, readRecord, removeRecord, savedAnswersKey, writeRecord } from './localStorage.ts'

const place = 'veltora.auth'

/** The saved session. With an access token, the user is signed in. */
interface Kept {
  accessToken: string | null
  refreshToken: string | null
  me: Me | null
  activeShopId: string | null
  /** Increases with each change, to find the newest of several stored copies. */
  turn?: number
}

interface Session extends Kept {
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
const tabPlace = 'veltora.shop'

function shopOfTab({ me, activeShopId }: Pick<Kept, 'me' | 'activeShopId'>): string | null {
  try {
    const [user, shop] = JSON.parse(sessionStorage.getItem(tabPlace) ?? '[]')
    const isHis = user === me?.user.id && me?.shops.some(({ id }) => id === shop)
    return isHis ? shop : activeShopId
  } catch {
    return activeShopId
  }
}

function keepShopOfTab({ me, activeShopId }: Kept) {
  // Keep the tab's shop when the user signs out, so that he returns to it.
  if (!me) return
  try {
    sessionStorage.setItem(tabPlace, JSON.stringify([me?.user.id, activeShopId]))
  } catch {
    // Ignore the error. Without session storage, a reloaded tab opens the shop that the user chose last in any tab.
  }
}

const signedOut: Kept = { accessToken: null, refreshToken: null, me: null, activeShopId: null }

export const useSession = create<Session>()((set, get) => {
  const change = (changes: Partial<Kept>) => {
    const { accessToken, refreshToken, me, activeShopId } = get()
    const kept = readRecord<Kept>(place)
    const turn = (kept?.turn ?? 0) + 1
    // Take the other fields from local storage, because another tab may have changed them.
    const record = { accessToken, refreshToken, me, activeShopId, ...kept, ...changes, turn }
    writeToDisk(place, [['latest', record]])
    // If the storage is full, delete the old record. Otherwise this tab would later read it as if it were the newest one.
    if (!writeRecord(place, record)) removeRecord(place)
    set(changes)
  }
  const kept = { ...signedOut, ...readRecord<Kept>(place) }
  return {
    ...kept,
    activeShopId: shopOfTab(kept),

    setSession: (tokens, me) =>
      change({
        ...namedTokens(tokens),
        me,
        activeShopId: shopOfTab({ me, activeShopId: initialShopId(me) }),
      }),
    setTokens: (tokens) => change(namedTokens(tokens)),
    setMe: (me) => change({ me }),
    setActiveShop: (activeShopId) => change({ activeShopId }),

    /** Signs out. The writes in the outbox stay, and are sent after the next sign-in. */
    logout() {
      const { accessToken } = get()
      if (accessToken) void endSignIn(accessToken)
      removeRecord(savedAnswersKey)
      change(signedOut)
    },
  }
})

keepShopOfTab(useSession.getState())
useSession.subscribe(keepShopOfTab)

const namedTokens = (tokens: AuthTokens) => ({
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
  const kept = readRecord<Kept>(place)
  if (!kept) return
  const { me, activeShopId } = useSession.getState()
  const sameUser = me !== null && kept.me?.user.id === me.user.id
  useSession.setState({ ...kept, activeShopId: sameUser ? activeShopId : shopOfTab(kept) })
}
onStorageChange(place, syncWithOtherTabs)

/**
 * Restores the newest session from IndexedDB. After a power cut, local storage may contain an older one, whose tokens no longer
 * work.
 */
async function recall() {
  const { accessToken, activeShopId } = useSession.getState()
  const [latest] = await readFromDisk<Kept>(place)
  const isNewer = (latest?.turn ?? 0) > (readRecord<Kept>(place)?.turn ?? 0)
  if (!isNewer || useSession.getState().accessToken !== accessToken) return
  writeRecord(place, latest)
  syncWithOtherTabs()
  // This tab still has the active shop of the outdated session. Replace it with the shop of the newest session.
  const now = useSession.getState()
  if (latest && now.activeShopId === activeShopId) useSession.setState({ activeShopId: latest.activeShopId })
}

/**
 * Resolves when the session in IndexedDB has been checked and, if it is newer, restored. Resolves after one second at the latest.
 */
export const sessionRestored = withTimeout(1, recall())

type Reader = Pick<Session, 'me' | 'activeShopId'>
const findShop = ({ me, activeShopId }: Reader): ShopBrief | undefined =>
  me?.shops.find(({ id }) => id === activeShopId)

export const activeShop = () => findShop(useSession.getState())
export const useActiveShop = () => useSession(findShop)

export const useIsOwnerOrManager = () => useSession(({ me }) => manages(me?.user.role))

// Formats all amounts with the currency settings of the active shop.
const applyCurrency = (session: Reader) => setCurrencySettings(findShop(session)?.currency)
applyCurrency(useSession.getState())
useSession.subscribe(applyCurrency)

/** The goods that the shop sells. `devices`: it sells phones or laptops. */
export interface TradeLines {
  mobiles: boolean
  laptops: boolean
  accessories: boolean
  devices: boolean
}

export function tradeLinesOf(me: Me | null): TradeLines {
  const list = me?.plan.modules
  const trades = (line: string) => !list || list.includes(line) || Boolean(me?.user.is_superuser)
  const mobiles = !list?.includes('no_mobiles')
  const laptops = trades('laptops')
  return { mobiles, laptops, accessories: trades('accessories'), devices: mobiles || laptops }
}

export const tradeLines = () => tradeLinesOf(useSession.getState().me)
export const useTradeLines = () => tradeLinesOf(useSession((session) => session.me))

/**
 * Returns a function that tells whether to show figures about phones. If the shop sells no phones or laptops, they are shown only
 * if one of the given counts isn't 0.
 */
export function useShowsPhones() {
  const { devices } = useTradeLines()
  return (...counts: number[]) => devices || counts.some(Boolean)
}
