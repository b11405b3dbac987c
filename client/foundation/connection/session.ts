import { create } from 'zustand'
import { manages } from '../../../contract/users/roles.ts'
import type { AuthTokens, Me, ShopBrief } from '../../../contract/users/users.ts'
import { setCurrencySettings } from '../format/money.ts'
import { apiBase } from './apiBase.ts'
import { readFromDisk, withTimeout, writeToDisk } from './indexedDb.ts'
import { onStorageChange, readRecord, removeRecord, savedAnswersKey, writeRecord } from './localStorage.ts'

const place = 'veltora.auth'

/** Signed in is who has an access token. */
interface Kept {
  accessToken: string | null
  refreshToken: string | null
  me: Me | null
  activeShopId: string | null
  /** Each change has the next one. */
  turn?: number
}

interface Session extends Kept {
  setSession: (tokens: AuthTokens, me: Me) => void
  setTokens: (tokens: AuthTokens) => void
  setMe: (me: Me) => void
  setActiveShop: (shopId: string | null) => void
  logout: () => void
}

/** Each tab has a shop of its own, also after a reload: a bill must not end up in another one's shop. */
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
  // Who signs out, here or in another tab, comes back to where he was.
  if (!me) return
  try {
    sessionStorage.setItem(tabPlace, JSON.stringify([me?.user.id, activeShopId]))
  } catch {
    // A reload then opens the user's last one.
  }
}

const signedOut: Kept = { accessToken: null, refreshToken: null, me: null, activeShopId: null }

export const useSession = create<Session>()((set, get) => {
  const change = (changes: Partial<Kept>) => {
    const { accessToken, refreshToken, me, activeShopId } = get()
    const kept = readRecord<Kept>(place)
    const turn = (kept?.turn ?? 0) + 1
    // Another tab may have changed the other fields meanwhile: they stay as the device has them.
    const record = { accessToken, refreshToken, me, activeShopId, ...kept, ...changes, turn }
    writeToDisk(place, [['latest', record]])
    // On a full device the old record would stay, and pass for another tab that signed this user out.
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

    /** Writes that wait in the outbox stay: they go out after the next sign-in. */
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

/** Writes that are still on their way. The server would refuse them if the sign-out overtook them. */
export const pendingWrites = new Set<Promise<unknown>>()

/** Tells the server; whether it hears it changes nothing here. */
async function endSignIn(accessToken: string) {
  await Promise.allSettled(pendingWrites)
  await fetch(`${apiBase}/api/v1/auth/logout`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${accessToken}` },
    keepalive: true,
  }).catch(() => {})
}

/** Takes over what another tab did: new tokens, a sign-out, another user. */
export function syncWithOtherTabs() {
  const kept = readRecord<Kept>(place)
  if (!kept) return
  const { me, activeShopId } = useSession.getState()
  const sameUser = me !== null && kept.me?.user.id === me.user.id
  useSession.setState({ ...kept, activeShopId: sameUser ? activeShopId : shopOfTab(kept) })
}
onStorageChange(place, syncWithOtherTabs)

/**
 * After a power cut local storage is as it was some time before: with tokens that are spent, or with somebody who has signed out
 * since. The disk has the latest.
 */
async function recall() {
  const { accessToken, activeShopId } = useSession.getState()
  const [latest] = await readFromDisk<Kept>(place)
  const isNewer = (latest?.turn ?? 0) > (readRecord<Kept>(place)?.turn ?? 0)
  if (!isNewer || useSession.getState().accessToken !== accessToken) return
  writeRecord(place, latest)
  syncWithOtherTabs()
  // The tab's own is as old.
  const now = useSession.getState()
  if (latest && now.activeShopId === activeShopId) useSession.setState({ activeShopId: latest.activeShopId })
}

/** No token is spent before. */
export const sessionRestored = withTimeout(1, recall())

type Reader = Pick<Session, 'me' | 'activeShopId'>
const findShop = ({ me, activeShopId }: Reader): ShopBrief | undefined =>
  me?.shops.find(({ id }) => id === activeShopId)

export const activeShop = () => findShop(useSession.getState())
export const useActiveShop = () => useSession(findShop)

export const useIsOwnerOrManager = () => useSession(({ me }) => manages(me?.user.role))

// Every amount on the screens is written in the way of the shop being worked in.
const applyCurrency = (session: Reader) => setCurrencySettings(findShop(session)?.currency)
applyCurrency(useSession.getState())
useSession.subscribe(applyCurrency)

/** The goods that the shop trades. Without devices (neither phones nor laptops) it sells accessories alone. */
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

/** Whether a report shows these counts of phones. A shop of accessories alone sees only those from when it still had some. */
export function useShowsPhones() {
  const { devices } = useTradeLines()
  return (...counts: number[]) => devices || counts.some(Boolean)
}
