// The order matters: Edge's user agent also contains "Chrome" and "Safari", and Chrome's contains "Safari".
const browsers = { 'Edg/': 'Edge', 'Chrome/': 'Chrome', 'Safari/': 'Safari', 'Firefox/': 'Firefox' }
const systems = { Android: 'Android', iPhone: 'iPhone', iPad: 'iPhone', Windows: 'Windows', Mac: 'Mac' }

/** Returns the name of the first text in `nameByMark` that the user agent contains. */
export const matchUserAgent = (nameByMark: Record<string, string>, agent: string) =>
  Object.entries(nameByMark).find(([mark]) => agent.includes(mark))?.[1]

/** Names a device from its user agent, for example "Chrome on Android". */
export const describeBrowser = (agent: string): string =>
  `${matchUserAgent(browsers, agent) ?? 'Browser'} on ${matchUserAgent(systems, agent) ?? 'Device'}`
