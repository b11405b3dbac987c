import { setTimeout as wait, setImmediate as yieldToEventLoop } from 'node:timers/promises'
import pg from 'pg'
import sql, { join as joinSql, raw as rawSql, type Sql } from 'sql-template-tag'
import { Refusal } from '../http/refusal.ts'

export { empty as emptySql } from 'sql-template-tag'
export { joinSql, rawSql, type Sql, sql }

/**
 * The queries that code inside a transaction can make. Pass it on to other functions, which must not open another transaction.
 */
export interface Transaction {
  /** Returns all rows. */
  list<Row extends object>(query: Sql): Promise<Row[]>
  /** Returns the first row, or undefined. */
  find<Row extends object>(query: Sql): Promise<Row | undefined>
  /** Returns the record that a request names. Throws `not_found` (404) if there is none. */
  read<Row extends object>(query: Sql): Promise<Row>
  /** Returns the only row, which must exist: for `returning`, sums and counts. */
  one<Row extends object>(query: Sql): Promise<Row>
  /** Runs a write and returns the number of changed rows. */
  run(query: Sql): Promise<number>
  /** Runs several statements without values. Only for migrations. */
  script(text: string): Promise<void>
}

export interface Database {
  /** Saves everything, or nothing if the work fails. */
  transaction<Result>(work: (tx: Transaction) => Promise<Result>): Promise<Result>
  /**
   * Runs reads that all see the data of the same moment.
   *
   * On the embedded database, a long read pauses so that tills can save. If they do, `work` runs again from the beginning. So it
   * must not write anything before its last step.
   *
   * With `toleratesChanges`, `work` isn't run again, and its figures can belong to different moments.
   */
  snapshot<Result>(work: (tx: Transaction) => Promise<Result>, toleratesChanges?: boolean): Promise<Result>
  /** Prevents checkpoints during the work, so that the database files can be copied. Missing on a PostgreSQL server. */
  withoutCheckpoints?<Result>(work: () => Promise<Result>): Promise<Result>
  close(): Promise<void>
}

const { builtins, setTypeParser } = pg.types
// Keep a day as text. A `Date` would move it into the server's time zone.
setTypeParser(builtins.DATE, (text) => text)
setTypeParser(builtins.INT8, (text) => {
  const value = Number(text)
  if (!Number.isSafeInteger(value)) throw new RangeError(`${text} is too large for an exact sum`)
  return value
})
setTypeParser(builtins.NUMERIC, Number)

const retryableCodes = new Set([
  // Two transactions changed the same row, or a distributed database asks for a retry.
  '40001',
  '40P01',
  // The work refers to a record that another request has just deleted. The next try finds that the record is gone.
  '23503',
])

// PostgreSQL plans a statement with a name only once per connection. The number of names is limited, because filters produce many
// different statements.
const statementNames = new Map<string, string>()
/**
 * Returns the name under which PostgreSQL remembers the plan of this statement. Returns undefined if there are too many names
 * already.
 */
function nameStatement(text: string): string | undefined {
  const existingName = statementNames.get(text)
  if (existingName || statementNames.size >= 1000) return existingName
  const name = `q${statementNames.size}`
  statementNames.set(text, name)
  return name
}

/** The connection broke before the commit, so nothing was saved and the work can be retried. */
class ConnectionLost extends Error {}

/** Identifies the present state of the database: the value changes when something is saved. */
const readSnapshotId = async (client: pg.PoolClient) =>
  (await client.query<{ moment: string }>('select pg_current_snapshot()::text as moment')).rows[0]!.moment

/** Something was saved while a long read paused, so the read must start again. */
class DataChanged extends Error {}

/** How long a read can block the embedded database while others wait, in milliseconds. */
const maxSliceMs = 50
/** The maximum number of times that a read starts again because something was saved meanwhile. */
const maxRestarts = 2
/**
 * How long the last try of a read may block other requests before its first pause, in milliseconds. If something is saved during
 * a pause, this try continues instead of starting again.
 */
const lastTrySliceMs = 120

// How long to wait for a database that restarts. After ten seconds the user gets an error.
const maxReconnectMs = 10_000

const ignoreError = () => {}

/**
 * Lets the server read new requests. The embedded database runs in the same process, so the server can't do that during a
 * statement.
 */
export const pauseForRequests = () => wait(2)

export function wrapPool(pool: pg.Pool, reportError: (error: unknown) => void): Database {
  // Without this listener, the error of an idle connection would end the whole process, for example when the database restarts.
  pool.on('error', ({ message }) => reportError(`A connection to the database broke: ${message}`))

  // True for the embedded database, which has a single connection.
  const hasOneConnection = pool.options.max === 1
  const createTurn = createLongReadQueue()

  async function tryTransaction<Result>(
    beginStatement: string,
    work: (tx: Transaction) => Promise<Result>,
    { toleratesChanges, firstSliceMs }: { toleratesChanges: boolean; firstSliceMs: number },
    turn?: Turn,
  ): Promise<Result> {
    let client = await connect(pool)
    let sliceStart = performance.now()
    let sliceMs = firstSliceMs

    /**
     * Pauses a long read between two statements. The embedded database has only one connection, so the read ends its transaction
     * while other requests run. If they save something, the read starts again.
     */
    async function pauseForOthers() {
      await pauseForRequests()
      if (pool.waitingCount) {
        await client.query('commit')
        const snapshotId = await readSnapshotId(client)
        release(client)
        // Give the waiting requests some time. A sale needs two or three transactions, and this read should not continue between
        // them.
        const pauseEnd = performance.now() + maxSliceMs
        do await wait(2)
        while (!pool.idleCount && performance.now() < pauseEnd)
        await turn?.waitForTurn()
        client = await connect(pool)
        await client.query(beginStatement)
        if ((await readSnapshotId(client)) !== snapshotId && !toleratesChanges) throw new DataChanged()
      }
      sliceStart = performance.now()
      sliceMs = maxSliceMs
    }

    const runQuery = async (query: Sql) => {
      if (turn && performance.now() - sliceStart > sliceMs) await pauseForOthers()
      const text = query.text
      return client.query({ name: nameStatement(text), text, values: query.values })
    }
    let rollbackError: Error | undefined
    let isWorkDone = false
    try {
      await client.query(beginStatement)
      const result = await work(createTransaction(runQuery, (text) => client.query(text)))
      isWorkDone = true
      await client.query('commit')
      return result
    } catch (error) {
      await client.query('rollback').catch((failure) => {
        rollbackError = failure
      })
      throw rollbackError && !isWorkDone ? new ConnectionLost('', { cause: error }) : error
    } finally {
      release(client, rollbackError)
    }
  }

  async function runTransaction<Result>(
    beginStatement: string,
    work: (tx: Transaction) => Promise<Result>,
    pausesForOthers = false,
    toleratesChanges = false,
  ): Promise<Result> {
    const startTime = Date.now()
    let restartCount = 0
    const turn = pausesForOthers ? createTurn() : undefined
    try {
      for (let tries = 1; ; tries++) {
        try {
          const isLastTry = restartCount >= maxRestarts
          const options = {
            toleratesChanges: isLastTry || toleratesChanges,
            firstSliceMs: isLastTry ? lastTrySliceMs : maxSliceMs,
          }
          return await tryTransaction(beginStatement, work, options, turn)
        } catch (error) {
          if (error instanceof DataChanged) restartCount++
          else if (error instanceof ConnectionLost) {
            if (Date.now() - startTime > maxReconnectMs) throw error.cause
            await wait(250)
          } else if (tries >= 3 || !retryableCodes.has((error as { code?: string }).code ?? '')) throw error
        }
      }
    } finally {
      turn?.end()
    }
  }

  return {
    transaction: (work) => runTransaction('begin', work),
    snapshot: (work, toleratesChanges) =>
      runTransaction('begin isolation level repeatable read', work, hasOneConnection, toleratesChanges),
    close: () => pool.end(),
  }
}

/** The right of a long read to continue after a pause. */
interface Turn {
  /** Waits until the read may continue. A read that starts again keeps its turn. */
  waitForTurn(): Promise<void>
  end(): void
}

/**
 * Makes long reads take turns: after a pause, only one of them may continue at a time. Otherwise a till would have to wait for all
 * of them.
 */
function createLongReadQueue(): () => Turn {
  let lastTurn: Promise<void> = Promise.resolve()
  return () => {
    let endTurn: (() => void) | undefined
    return {
      async waitForTurn() {
        if (endTurn) return
        const previousTurn = lastTurn
        lastTurn = new Promise((resolve) => {
          endTurn = resolve
        })
        await previousTurn
      },
      end: () => endTurn?.(),
    }
  }
}

async function connect(pool: pg.Pool) {
  const client = await pool.connect().catch((cause) => {
    throw new ConnectionLost('', { cause })
  })
  // Without a listener, an error of the connection would end the whole process. The next statement fails anyway and reports the
  // problem.
  client.on('error', ignoreError)
  // Let the server read new requests first. The embedded database runs in the same thread, so busy tills would otherwise prevent
  // that.
  await yieldToEventLoop()
  return client
}

function release(client: pg.PoolClient, rollbackError?: Error) {
  client.off('error', ignoreError)
  // A connection that can't roll back is closed, so that no other request gets it.
  client.release(rollbackError)
}

const createTransaction = (
  runQuery: (query: Sql) => Promise<pg.QueryResult>,
  runScript: (text: string) => Promise<unknown>,
): Transaction => ({
  list: async <Row>(query: Sql) => (await runQuery(query)).rows as Row[],
  find: async <Row>(query: Sql) => (await runQuery(query)).rows[0] as Row | undefined,
  read: async <Row>(query: Sql) => firstOrNotFound((await runQuery(query)).rows as Row[]),
  one: async <Row>(query: Sql) => {
    const { rows } = await runQuery(query)
    if (rows.length !== 1) throw new Error(`Expected one row, got ${rows.length}: ${query.text}`)
    return rows[0] as Row
  },
  run: async (query) => (await runQuery(query)).rowCount ?? 0,
  script: async (text) => void (await runScript(text)),
})

/**
 * Returns thousands of rows as a single JSON text, which is three times as fast on the embedded database. In JSON, a timestamp is
 * text, so format it with the database function `moment()`.
 */
export async function listViaJson<Row extends object>(tx: Transaction, query: Sql): Promise<Row[]> {
  const { rows } = await tx.one<{ rows: Row[] | null }>(sql`select json_agg(row) as rows from (${query}) row`)
  return rows ?? []
}

/**
 * Returns the rows as JSON texts for a `JsonAnswer`, without parsing them. Each text has up to 250 rows, because very long texts
 * need much memory.
 */
export async function listJsonChunks(tx: Transaction, query: Sql): Promise<string[]> {
  const chunks = await tx.list<{ text: string }>(sql`
    select array_to_json(rows[first : first + 249])::text as text
    from (select array_agg(row) as rows from (${query}) row) whole, generate_series(1, cardinality(rows), 250) first`)
  return chunks.map(({ text }) => text)
}

/** Returns the first row of a list that was read for a single record. Throws `not_found` (404) if the list is empty. */
export function firstOrNotFound<Row>([row]: Row[]): Row {
  if (!row) throw new Refusal('not_found')
  return row
}

/** Builds `name = …, city = …` for an update. The column names must come from a schema, never from the request itself. */
export const setClause = (changes: object): Sql =>
  joinSql(Object.entries(changes).map(([column, value]) => sql`${rawSql(column)} = ${value}`))

/** Does the work, returns its result, and rolls everything back. Use it to find out what a write would change. */
export async function dryRun<Result>(tx: Transaction, work: () => Promise<Result>): Promise<Result> {
  await tx.run(sql`savepoint rehearsal`)
  try {
    return await work()
  } finally {
    await tx.run(sql`rollback to savepoint rehearsal`)
    await tx.run(sql`release savepoint rehearsal`)
  }
}

/** Deletes a row if no other record refers to it. Otherwise returns false and leaves it. */
export async function deleteIfUnused(tx: Transaction, deletionSql: Sql): Promise<boolean> {
  await tx.run(sql`savepoint removal`)
  try {
    await tx.run(deletionSql)
    return true
  } catch (error) {
    if ((error as { code?: string }).code !== '23503') throw error
    await tx.run(sql`rollback to savepoint removal`)
    return false
  }
}
