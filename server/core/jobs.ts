import { randomUUID } from 'node:crypto'
import { type Database, emptySql, sql, type Transaction } from './database/database.ts'

/*
 * Work that is done later: a bill for the tax authority, a shop's evening report. A job is a database row. It is saved in the
 * same transaction as the bill or setting that needs it, so neither can exist without the other.
 */

export interface JobName {
  shop: string
  kind: string
  /** What the job is about: the id of a bill, a day. A shop has only one job per kind and key, however often it is added. */
  key: string
}

export interface Job extends JobName {
  /** 1 for the first try. */
  tries: number
  /** If this try fails, the job is given up. */
  isLastTry: boolean
  /** The server stopped during the last try. Whatever that try sent may have arrived. */
  wasCutOff: boolean
  /** Pass this signal to the call of an external service. It ends the call long before another server would take over the job. */
  signal: AbortSignal
}

/**
 * Does a job. It runs outside a transaction, and opens its own before and after it calls an external service. If it writes to the
 * ledger, it must call `lockBusiness` first. If it throws, the job is tried again later.
 */
export type JobWorker = (database: Database, job: Job) => Promise<void>

/**
 * Adds a job, for now or for a later time, and returns whether it was added. If the job exists already, nothing changes. With
 * `again`, an existing job is done again, unless a server is working on it.
 */
export const addJob = async (tx: Transaction, { shop, kind, key }: JobName, when: When = {}) =>
  (await addJobs(tx, shop, kind, [key], when)) > 0

type When = { at?: Date; again?: boolean }

/** Adds many jobs, and returns how many were added. */
export const addJobs = (
  tx: Transaction,
  shop: string,
  kind: string,
  keys: string[],
  { at, again = false }: When = {},
) =>
  tx.run(sql`
    insert into later_job as job (shop_id, kind, key, due_at)
    select ${shop}, ${kind}, unnest(${keys}::text[]), ${at ?? new Date()}
    on conflict (shop_id, kind, key) do update set due_at = excluded.due_at, tries = 0, error = null
    where ${again} and job.claim is null`)

/** Deletes a job that hasn't started. */
export const cancelJob = (tx: Transaction, { shop, kind, key }: JobName) =>
  tx.run(sql`
    delete from later_job
    where shop_id = ${shop} and kind = ${kind} and key = ${key} and due_at is not null and claim is null`)

const minute = 60_000
/** After this time another server takes over an unfinished job. */
const claimLasts = 10 * minute
/** Try for about a week, because a shop may be offline that long. The pauses between tries grow from one minute to an hour. */
const mostTries = 180
const pauseAfter = (tries: number) => Math.min(2 ** (tries - 1), 60) * minute
/**
 * How many jobs of one kind run at the same time. Each kind has its own limit, so that a gateway which hangs doesn't delay other
 * kinds.
 */
const sideBySide = 4

export interface JobRunner {
  /** Starts to look for jobs every few seconds. */
  start(): void
  /** Takes no new jobs, and waits for the running ones. */
  stop(): Promise<void>
  /** Does all jobs that are due. Tests call it with a time of their own. */
  runDue(now?: Date): Promise<void>
}

/** Creates the job runner of a server. Several servers can share a database, because each job is claimed before it starts. */
export function createJobRunner(
  database: Database,
  workers: Record<string, JobWorker>,
  report: (error: unknown, job?: JobName) => void,
): JobRunner {
  const kinds = Object.entries(workers).map(([kind, worker]) => ({
    only: { [kind]: worker },
    underWay: new Set<Promise<void>>(),
  }))
  let timer: NodeJS.Timeout | undefined
  let isStopped = false

  async function work(workers: Record<string, JobWorker>, now?: Date) {
    let found = true
    while (found && !isStopped) found = await doNext(database, workers, { now, report })
  }

  function addHands() {
    for (const { only, underWay } of kinds) {
      if (underWay.size >= sideBySide) continue
      const hand: Promise<void> = work(only)
        .catch(report)
        .finally(() => underWay.delete(hand))
      underWay.add(hand)
    }
  }

  return {
    start() {
      timer ??= setInterval(addHands, 2000).unref()
    },
    async stop() {
      isStopped = true
      clearInterval(timer)
      await Promise.all(kinds.flatMap(({ underWay }) => [...underWay]))
    },
    runDue: (now) => work(workers, now),
  }
}

/**
 * Does one job immediately, because a user is waiting, unless it is finished or already running. An error is saved with the job.
 */
export const runJob = (database: Database, worker: JobWorker, only: JobName) =>
  doNext(database, { [only.kind]: worker }, { only })

/** Does the next job. Returns whether there was one. */
async function doNext(
  database: Database,
  workers: Record<string, JobWorker>,
  { now, only, report }: { now?: Date; only?: JobName; report?: (error: unknown, job: JobName) => void },
): Promise<boolean> {
  const claim = randomUUID()
  const found = await database.transaction((tx) =>
    claimJob(tx, Object.keys(workers), claim, now ?? new Date(), only),
  )
  if (!found) return false
  const { shop, kind, key, tries } = found
  const job = { ...found, isLastTry: tries >= mostTries, signal: AbortSignal.timeout(minute) }
  let error: string | null = null
  try {
    await workers[kind]!(database, job)
  } catch (failure) {
    error = String(failure).slice(0, 500)
    report?.(failure, { shop, kind, key })
  }
  const next = error === null || job.isLastTry ? null : new Date(+(now ?? new Date()) + pauseAfter(tries))
  await database.transaction((tx) =>
    tx.run(sql`
      update later_job set due_at = ${next}, error = ${error}, claim = null
      where shop_id = ${shop} and kind = ${kind} and key = ${key} and claim = ${claim}`),
  )
  return true
}

/** Claims the job that has been due the longest. If this server never finishes it, the job becomes due again. */
const claimJob = (tx: Transaction, kinds: string[], claim: string, now: Date, only?: JobName) =>
  tx.find<Omit<Job, 'isLastTry' | 'signal'>>(sql`
    with next as (
      select shop_id, kind, key, claim from later_job
      where due_at <= ${now} and kind = any(${kinds}) ${only ? sql`and shop_id = ${only.shop} and key = ${only.key}` : emptySql}
      order by due_at limit 1 for update skip locked
    )
    update later_job job set claim = ${claim}, tries = tries + 1, due_at = ${new Date(+now + claimLasts)}
    from next where (job.shop_id, job.kind, job.key) = (next.shop_id, next.kind, next.key)
    returning job.shop_id as shop, job.kind, job.key, tries, next.claim is not null as "wasCutOff"`)
