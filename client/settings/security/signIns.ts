import { matchUserAgent } from '../../../contract/users/browsers.ts'
import { fillIn, translator } from '../../foundation/text/translator.ts'

// The first match counts: the user agent of Android also contains "Linux", and that of Edge also "Chrome" and "Safari".
const systems = {
  android: 'Android',
  iphone: 'iPhone / iPad',
  ipad: 'iPhone / iPad',
  ios: 'iPhone / iPad',
  windows: 'Windows',
  'mac os': 'Mac',
  macintosh: 'Mac',
  linux: 'Linux',
}
const browsers = {
  'Edg/': 'Edge',
  'OPR/': 'Opera',
  'Firefox/': 'Firefox',
  'Chrome/': 'Chrome',
  'Safari/': 'Safari',
}

/** Returns a short name for a browser's user agent: "Chrome · Android". */
export function deviceName(userAgent?: string | null): string {
  if (!userAgent) return translator.lookup('logins.unknownDevice')
  // The Android app shows its pages in a WebView, whose user agent contains "; wv)".
  const browserName = /; wv\)|veltora/i.test(userAgent)
    ? translator.lookup('logins.theApp')
    : (matchUserAgent(browsers, userAgent) ?? translator.lookup('logins.browser'))
  const system = matchUserAgent(systems, userAgent.toLowerCase())
  return system ? `${browserName} · ${system}` : browserName
}

export const isPhone = (userAgent: string | null) => /android|iphone|ipad/i.test(userAgent ?? '')

export function timeAgo(timestamp: string): string {
  const seconds = (Date.now() - Date.parse(timestamp)) / 1000
  if (seconds < 31) return translator.lookup('logins.justNow')
  const minutes = Math.round(seconds / 60)
  const hours = Math.round(minutes / 60)
  const [key, n] =
    minutes < 60
      ? ['minAgo', minutes]
      : hours < 48
        ? ['hoursAgo', hours]
        : ['daysAgo', Math.round(hours / 24)]
  return fillIn(translator.lookup(`logins.${key}`), { n })
}
