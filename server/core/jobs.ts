import { randomUUID } from 'node:crypto'
import { type Database, emptySql, sql, type Transaction } from './database/database.ts'

/*
 * Work for later: a bill for the tax authority, a shop's report of the night. A job is a row, saved together with what
 * called for it, so neither a refusal nor a power cut leaves the one without the other.
 */

export interface JobName {
  shop: string
  kind: string
  /** What it is about: a bill's id, a day. A shop has one job of a kind and key, however often it is added. */
  key: string
}

export interface Job extends JobName {
  /** 1 at the first try. */
  tries: number
  /** If this one fails too, the job is given up. */
  isLastTry: boolean
  /** A server stopped in the middle of the try before. Whatever that one sent out may have arrived. */
  wasCutOff: boolean
  /** Give it to the outside call: it ends the call long before another server would take the job over. */
  signal: AbortSignal
}

/**
 * Does a job. It is in no transaction and opens its own, before and after the outside call; one that writes into the books
 * begins with `lockBusiness`. When it fails, it is tried again later.
 */
export type JobWorker = (database: Database, job: Job) => Promise<void>

/**
 * Adds a job for now, or for a later moment. One that is there already stays as it is. With `again` it begins anew, also
 * when it is over ("Send again", another hour for the report), unless a server is working on it. Tells whether it was taken.
 */
export const addJob = async (tx: Transaction, { shop, kind, key }: JobName, when: When = {}) =>
  (await addJobs(tx, shop, kind, [key], when)) > 0

type When = { at?: Date; again?: boolean }

/** The same for many at once. Tells how many were taken. */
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

/** Takes back a job that still waits. */
export const cancelJob = (tx: Transaction, { shop, kind, key }: JobName) =>
  tx.run(sql`
    delete from later_job
    where shop_id = ${shop} and kind = ${kind} and key = ${key} and due_at is not null and claim is null`)

const minute = 60_000
/** A job that nobody has finished after this long has lost its server. */
const claimLasts = 10 * minute
/** With pauses of one minute, two, four, up to an hour: a shop may be a week without internet. */
const mostTries = 180
const pauseAfter = (tries: number) => Math.min(2 ** (tries - 1), 60) * minute
/** Of one kind. Each kind has hands of its own: a gateway that hangs must not hold up what is for others. */
const sideBySide = 4

export interface JobRunner {
  /** Looks for jobs every few seconds from now on. */
  start(): void
  /** Takes no more, and waits for those under way. */
  stop(): Promise<void>
  /** Does all that is due. Tests call it themselves, with the moment that they pretend it is. */
  runDue(now?: Date): Promise<void>
}

/** Every server has one. They may share a database: a job is claimed before it is begun. */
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

/** Does one job at once, for a user who waits: unless it is over, or a runner has it. A failure is kept with the job. */
export const runJob = (database: Database, worker: JobWorker, only: JobName) =>
  doNext(database, { [only.kind]: worker }, { only })

/** Tells whether there was one. */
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

/** Takes the job that has been due longest. It comes due again by itself should this server never finish it. */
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
