// Edge names Chrome and Safari in its text too, and Chrome names Safari: the first that fits counts.
const browsers = { 'Edg/': 'Edge', 'Chrome/': 'Chrome', 'Safari/': 'Safari', 'Firefox/': 'Firefox' }
const systems = { Android: 'Android', iPhone: 'iPhone', iPad: 'iPhone', Windows: 'Windows', Mac: 'Mac' }

/** The name of the first mark that a user-agent text holds. */
export const nameIn = (marks: Record<string, string>, agent: string) =>
  Object.entries(marks).find(([mark]) => agent.includes(mark))?.[1]

/** A device's name from its browser's user-agent text, such as "Chrome on Android". */
export const nameBrowser = (agent: string): string =>
  `${nameIn(browsers, agent) ?? 'Browser'} on ${nameIn(systems, agent) ?? 'Device'}`
