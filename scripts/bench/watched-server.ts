import pg from 'pg'

/* The ordinary server in a process of its own. Whenever the benchmark asks, it tells what it has spent since last time. */

export interface Spent {
  /** Milliseconds in which a statement was under way. */
  database: number
  /** The milliseconds of each text. */
  statements: [text: string, milliseconds: number][]
  /** The most memory that the process has ever held. */
  megabytes: number
}

let database = 0
// By text: each of a long import's many statements would be kept, and counted as the server's own memory.
const statements = new Map<string, number>()
let underWay = 0
let since = 0
const query = pg.Client.prototype.query as (...statement: unknown[]) => Promise<unknown>
pg.Client.prototype.query = async function (this: pg.Client, ...statement: [string | { text: string }]) {
  if (underWay++ === 0) since = performance.now()
  try {
    return await query.apply(this, statement)
  } finally {
    const [asked] = statement
    const took = performance.now() - since
    since += took
    underWay--
    database += took
    const text = typeof asked === 'string' ? asked : asked.text
    statements.set(text, (statements.get(text) ?? 0) + took)
  }
} as typeof pg.Client.prototype.query

process.on('disconnect', () => process.exit())
process.on('message', () => {
  const megabytes = process.resourceUsage().maxRSS / 1024
  process.send?.({ database, statements: [...statements], megabytes } satisfies Spent)
  database = 0
  statements.clear()
})
await import('../../server/main.ts')
