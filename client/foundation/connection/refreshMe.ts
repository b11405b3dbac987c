import { onPageVisible } from '../today.ts'
import { apiGet } from './requests.ts'
import { initialShopId, useSession } from './session.ts'

/**
 * Reads the user's own record again, now, whenever he comes back to the page and after each shop switch, so that a changed role,
 * name or shop arrives.
 */
export function keepMeFresh() {
  void refreshMe()
  onPageVisible(() => void refreshMe())
  useSession.subscribe((now, before) => {
    const onlySwitched = now.activeShopId !== before.activeShopId && now.me === before.me
    if (onlySwitched) void refreshMe()
  })
}

/** When it fails, the record stays as it is. */
export async function refreshMe() {
  const asked = useSession.getState()
  if (!asked.accessToken) return
  const me = await apiGet('/api/v1/me').catch(() => null)
  const now = useSession.getState()
  // Another user, shop or newer record has come meanwhile: this answer is out of date.
  if (!me || now.me !== asked.me || now.activeShopId !== asked.activeShopId) return
  now.setMe(me)
  if (!me.shops.some(({ id }) => id === now.activeShopId)) now.setActiveShop(initialShopId(me))
}
