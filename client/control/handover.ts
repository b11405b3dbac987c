import { apiBase } from '../foundation/connection/apiBase.ts'
import { useShopQuery } from '../foundation/connection/queries.ts'

/* What the provider gives to a new customer: the URL for signing in, a password, and the link to the app. */

export const siteAddress = apiBase || location.origin
export const appDownloadLink = `${siteAddress}/app.apk`

/** Whether the server has the Android app. If it doesn't, no link to the app is shown. */
export const useHasAndroidApp = () => useShopQuery('/api/v1/public/info').data?.android_app === true

/** Creates a password that is easy to say on the phone: `vq` and seven digits. */
export const makeShopPassword = () => `vq${randomBetween(1000, 9999)}${randomBetween(100, 999)}`

function randomBetween(min: number, max: number): number {
  const [randomValue] = crypto.getRandomValues(new Uint32Array(1))
  return min + (randomValue! % (max - min + 1))
}
