import { setImmediate as letOthersCome, setTimeout as wait } from 'node:timers/promises'
import pg from 'pg'
import sql, { join as joinSql, raw as rawSql, type Sql } from 'sql-template-tag'
import { Refusal } from '../http/refusal.ts'

export { empty as emptySql } from 'sql-template-tag'
export { joinSql, rawSql, type Sql, sql }

/** What a piece of work in a transaction may ask the database. Whoever is given one passes it on and never opens another. */
export interface Transaction {
  /** All rows of the answer. */
  list<Row extends object>(query: Sql): Promise<Row[]>
  /** The first row, or nothing. */
  find<Row extends object>(query: Sql): Promise<Row | undefined>
  /** The record that a request names. Without it the answer is 404. */
  read<Row extends object>(query: Sql): Promise<Row>
  /** The one row that must be there: for `returning`, sums and counts. */
  one<Row extends object>(query: Sql): Promise<Row>
  /** Runs a write and tells how many rows it touched. */
  run(query: Sql): Promise<number>
  /** Runs several statements that take no values: migrations only. */
  script(text: string): Promise<void>
}

export interface Database {
  /** Saves all of the work, or nothing of it when it fails. */
  transaction<Result>(work: (tx: Transaction) => Promise<Result>): Promise<Result>
  /**
   * For reads: all of its statements see the same moment, whatever other tills save meanwhile. On the embedded database the
   * tills have their turn within a long one, and when they saved something it begins anew (`letOthersIn`). So an entry in the
   * activity log comes last. What reads years, `overMoments`, goes on instead.
   */
  snapshot<Result>(work: (tx: Transaction) => Promise<Result>, overMoments?: boolean): Promise<Result>
  /** Does the work while no checkpoint is written: its files can be copied then. Only the embedded database has it. */
  withoutCheckpoints?<Result>(work: () => Promise<Result>): Promise<Result>
  close(): Promise<void>
}

const { builtins, setTypeParser } = pg.types
// A day stays the text that was stored: a Date would move it into the server's time zone.
setTypeParser(builtins.DATE, (text) => text)
setTypeParser(builtins.INT8, (text) => {
  const value = Number(text)
  if (!Number.isSafeInteger(value)) throw new RangeError(`${text} is too large for an exact sum`)
  return value
})
setTypeParser(builtins.NUMERIC, Number)

const worthRepeating = new Set([
  // Two tills that met at the same row, or a distributed engine that asks for another try.
  '40001',
  '40P01',
  // A record was removed between being found and being used: the next try does not find it.
  '23503',
])

// Named statements are planned once a connection. The number of texts is bounded: filters can make many of them.
const statementNames = new Map<string, string>()
function nameStatement(text: string): string | undefined {
  const known = statementNames.get(text)
  if (known || statementNames.size >= 1000) return known
  const name = `q${statementNames.size}`
  statementNames.set(text, name)
  return name
}

/** The database went away before the commit: nothing of the work is saved, and all of it can begin anew. */
class WentAway extends Error {}

/** What is saved by now. */
const readMoment = async (client: pg.PoolClient) =>
  (await client.query<{ moment: string }>('select pg_current_snapshot()::text as moment')).rows[0]!.moment

/** Something was saved while a long read let others in. */
class HasMoved extends Error {}

/** In milliseconds: how long a read keeps the embedded database to itself while somebody waits. */
const longestTurn = 50
/** So often it begins anew in order to see one moment. */
const mostMoves = 2
/** Its last try begins with a turn in which most reports end, so that their cash and khatas agree. A longer one goes on over several moments. */
const lastTryTurn = 120

// A restart takes a few seconds. Who has waited for ten is better told.
const longestAbsence = 10_000

const ignore = () => {}

/** The embedded database works inside this process: without a pause between two long statements, a sale that has arrived is not even read. */
export const pauseForRequests = () => wait(2)

export function wrapPool(pool: pg.Pool, report: (error: unknown) => void): Database {
  // An idle connection that breaks (the database restarted) would otherwise end the whole process.
  pool.on('error', ({ message }) => report(`A connection to the database broke: ${message}`))

  // The embedded database. A server has a connection for each.
  const isShared = pool.options.max === 1

  /** Of the long reads one goes on at a time: else a till would wait for a turn of each. */
  let lastLongRead: Promise<void> = Promise.resolve()
  async function waitForPlace(): Promise<() => void> {
    const before = lastLongRead
    let leave = ignore
    lastLongRead = new Promise((resolve) => {
      leave = resolve
    })
    await before
    return leave
  }

  async function connect() {
    const client = await pool.connect().catch((cause) => {
      throw new WentAway('', { cause })
    })
    // One in use that breaks would do so too. Its next statement fails and tells.
    client.on('error', ignore)
    // The embedded database works in this same thread without a pause. While the tills queue for it, new requests and the
    // files of a phone that opens the app would only come when the queue is empty.
    await letOthersCome()
    return client
  }

  function release(client: pg.PoolClient, broken?: Error) {
    client.off('error', ignore)
    // A connection that cannot even roll back is thrown away, not handed to the next request.
    client.release(broken)
  }

  async function attempt<Result>(
    begin: string,
    work: (tx: Transaction) => Promise<Result>,
    { mayMove, firstTurn }: { mayMove: boolean; firstTurn: number },
    takePlace?: () => Promise<void>,
  ): Promise<Result> {
    let client = await connect()
    let since = performance.now()
    let turn = firstTurn

    /**
     * Nobody else's sale can be saved within a transaction of the only connection. So a long read ends it between two
     * statements and goes on in a new one: at the same moment, unless somebody saved something in between.
     */
    async function letOthersIn() {
      await pauseForRequests()
      if (pool.waitingCount) {
        await client.query('commit')
        const moment = await readMoment(client)
        release(client)
        // A sale takes two or three transactions. The next of them is asked for when the one before is over.
        const until = performance.now() + longestTurn
        do await wait(2)
        while (!pool.idleCount && performance.now() < until)
        await takePlace?.()
        client = await connect()
        await client.query(begin)
        if ((await readMoment(client)) !== moment && !mayMove) throw new HasMoved()
      }
      since = performance.now()
      turn = longestTurn
    }

    const ask = async (query: Sql) => {
      if (takePlace && performance.now() - since > turn) await letOthersIn()
      const text = query.text
      return client.query({ name: nameStatement(text), text, values: query.values })
    }
    const tx: Transaction = {
      list: async <Row>(query: Sql) => (await ask(query)).rows as Row[],
      find: async <Row>(query: Sql) => (await ask(query)).rows[0] as Row | undefined,
      read: async <Row>(query: Sql) => firstOrNotFound((await ask(query)).rows as Row[]),
      one: async <Row>(query: Sql) => {
        const { rows } = await ask(query)
        if (rows.length !== 1) throw new Error(`Expected one row, got ${rows.length}: ${query.text}`)
        return rows[0] as Row
      },
      run: async (query) => (await ask(query)).rowCount ?? 0,
      script: async (text) => void (await client.query(text)),
    }
    let broken: Error | undefined
    let isDecided = false
    try {
      await client.query(begin)
      const result = await work(tx)
      isDecided = true
      await client.query('commit')
      return result
    } catch (error) {
      await client.query('rollback').catch((failure) => {
        broken = failure
      })
      throw broken && !isDecided ? new WentAway('', { cause: error }) : error
    } finally {
      release(client, broken)
    }
  }

  async function transact<Result>(
    begin: string,
    work: (tx: Transaction) => Promise<Result>,
    letsOthersIn = false,
    overMoments = false,
  ): Promise<Result> {
    const start = Date.now()
    let moves = 0
    // It keeps its place when it begins anew.
    let leave: (() => void) | undefined
    const takePlace = async () => {
      leave ??= await waitForPlace()
    }
    try {
      for (let tries = 1; ; tries++) {
        try {
          const isLastTry = moves >= mostMoves
          const way = {
            mayMove: isLastTry || overMoments,
            firstTurn: isLastTry ? lastTryTurn : longestTurn,
          }
          return await attempt(begin, work, way, letsOthersIn ? takePlace : undefined)
        } catch (error) {
          if (error instanceof HasMoved) moves++
          else if (error instanceof WentAway) {
            if (Date.now() - start > longestAbsence) throw error.cause
            await wait(250)
          } else if (tries >= 3 || !worthRepeating.has((error as { code?: string }).code ?? '')) throw error
        }
      }
    } finally {
      leave?.()
    }
  }

  return {
    transaction: (work) => transact('begin', work),
    snapshot: (work, overMoments) =>
      transact('begin isolation level repeatable read', work, isShared, overMoments),
    close: () => pool.end(),
  }
}

/**
 * All rows of an answer that may have thousands: the embedded database hands them over as one text in a third of the
 * time. Moments come as texts: let the query write them by `moment()`.
 */
export async function listAsJson<Row extends object>(tx: Transaction, query: Sql): Promise<Row[]> {
  const { rows } = await tx.one<{ rows: Row[] | null }>(sql`select json_agg(row) as rows from (${query}) row`)
  return rows ?? []
}

/**
 * The same rows as the texts that a `JsonAnswer` sends: reading and writing them again would double the time. Each is a
 * list of up to 250 rows, and none is empty. One text of megabytes would be copied to fresh memory at every step of its way.
 */
export async function listJsonChunks(tx: Transaction, query: Sql): Promise<string[]> {
  const lists = await tx.list<{ text: string }>(sql`
    select array_to_json(rows[first : first + 249])::text as text
    from (select array_agg(row) as rows from (${query}) row) whole, generate_series(1, cardinality(rows), 250) first`)
  return lists.map(({ text }) => text)
}

/** What a request names, of a list that was asked for it alone. Without it the answer is 404. */
export function firstOrNotFound<Row>([row]: Row[]): Row {
  if (!row) throw new Refusal('not_found')
  return row
}

/** Writes `name = …, city = …` for an update. The names must be those of a schema, never the request's own. */
export const setClause = (changes: object): Sql =>
  joinSql(Object.entries(changes).map(([column, value]) => sql`${rawSql(column)} = ${value}`))

/** Does the work and takes all of it back: what it answers tells what it would have changed. */
export async function dryRun<Result>(tx: Transaction, work: () => Promise<Result>): Promise<Result> {
  await tx.run(sql`savepoint rehearsal`)
  try {
    return await work()
  } finally {
    await tx.run(sql`rollback to savepoint rehearsal`)
    await tx.run(sql`release savepoint rehearsal`)
  }
}

/** Deletes rows that nothing refers to. Answers false, and leaves them, when a record of any subject still does. */
export async function deleteIfUnused(tx: Transaction, query: Sql): Promise<boolean> {
  await tx.run(sql`savepoint removal`)
  try {
    await tx.run(query)
    return true
  } catch (error) {
    if ((error as { code?: string }).code !== '23503') throw error
    await tx.run(sql`rollback to savepoint removal`)
    return false
  }
}
