import pg from 'pg'

/*
 * The ordinary server in a process of its own. It also measures its database time and its memory, and sends both when the
 * benchmark asks for them.
 */

export interface ServerUsage {
  /** The time during which at least one SQL statement was running, in milliseconds. */
  database: number
  /** The milliseconds for each SQL text. */
  statements: [text: string, milliseconds: number][]
  /** The highest memory use of the process so far. */
  megabytes: number
}

let databaseMs = 0
// Add up the time for each SQL text. A list of all statements would need much memory, and this benchmark also measures the
// server's memory.
const statements = new Map<string, number>()
let runningStatements = 0
let measuredUntil = 0
const originalQuery = pg.Client.prototype.query as (...statement: unknown[]) => Promise<unknown>
pg.Client.prototype.query = async function (this: pg.Client, ...statement: [string | { text: string }]) {
  if (runningStatements++ === 0) measuredUntil = performance.now()
  try {
    return await originalQuery.apply(this, statement)
  } finally {
    const [textOrQuery] = statement
    const milliseconds = performance.now() - measuredUntil
    measuredUntil += milliseconds
    runningStatements--
    databaseMs += milliseconds
    const text = typeof textOrQuery === 'string' ? textOrQuery : textOrQuery.text
    statements.set(text, (statements.get(text) ?? 0) + milliseconds)
  }
} as typeof pg.Client.prototype.query

process.on('disconnect', () => process.exit())
process.on('message', () => {
  const megabytes = process.resourceUsage().maxRSS / 1024
  process.send?.({ database: databaseMs, statements: [...statements], megabytes } satisfies ServerUsage)
  databaseMs = 0
  statements.clear()
})
await import('../../server/main.ts')
