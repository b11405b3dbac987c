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
export function deviceName(agent?: string | null): string {
  if (!agent) return translator.lookup('logins.unknownDevice')
  const browserName = /; wv\)|veltora/i.test(agent)
    ? translator.lookup('logins.theApp')
    : (matchUserAgent(browsers, agent) ?? translator.lookup('logins.browser'))
  const system = matchUserAgent(systems, agent.toLowerCase())
  return system ? `${browserName} · ${system}` : browserName
}

export const isPhone = (agent: string | null) => /android|iphone|ipad/i.test(agent ?? '')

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
