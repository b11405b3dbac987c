import pg from 'pg'

/* The ordinary server in a process of its own. Whenever the benchmark asks, it tells what it has spent since last time. */

export interface Spent {
  /** Milliseconds in which a statement was under way. */
  database: number
  statements: [text: string, milliseconds: number][]
  /** The most memory that the process has ever held. */
  megabytes: number
}

let spent = { database: 0, statements: [] as Spent['statements'] }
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
    spent.database += took
    spent.statements.push([typeof asked === 'string' ? asked : asked.text, took])
  }
} as typeof pg.Client.prototype.query

process.on('disconnect', () => process.exit())
process.on('message', () => {
  process.send?.({ ...spent, megabytes: process.resourceUsage().maxRSS / 1024 } satisfies Spent)
  spent = { database: 0, statements: [] }
})
await import('../../server/main.ts')
