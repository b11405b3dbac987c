import { apiBase } from '../foundation/connection/apiBase.ts'
import { useShopQuery } from '../foundation/connection/queries.ts'

/* What the provider hands to a shop: where it signs in, with what, and the app. */

export const siteAddress = apiBase || location.origin
export const appDownloadLink = `${siteAddress}/app.apk`

/** A link to an app that isn't there is offered to nobody. */
export const useHasAndroidApp = () => useShopQuery('/api/v1/public/info').data?.android_app === true

/** `vq` and seven digits, easy to say over the phone. */
export const makeShopPassword = () => `vq${drawBetween(1000, 9999)}${drawBetween(100, 999)}`

function drawBetween(least: number, most: number): number {
  const [drawn] = crypto.getRandomValues(new Uint32Array(1))
  return least + (drawn! % (most - least + 1))
}
