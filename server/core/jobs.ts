import { randomUUID } from 'node:crypto'
import { type Database, emptySql, sql, type Transaction } from './database/database.ts'

/*
 * Work that is done later, such as a shop's evening report. A job is a database row. It is saved in the same transaction as the
 * bill or setting that needs it.
 */

export interface JobName {
  shop: string
  kind: string
  /** What the job is about: the id of a bill, or a day. A shop has only one job per kind and key. */
  key: string
}

export interface Job extends JobName {
  /** 1 for the first try. */
  tries: number
  /** There is no further try if this one fails. */
  isLastTry: boolean
  /** The server stopped during the last try. An external service may have got the message of that try. */
  wasInterrupted: boolean
  /** Pass this signal to the call of an external service. It ends a call that takes too long. */
  signal: AbortSignal
}

/**
 * Does a job in transactions of its own. No transaction may be open while it waits for an external service. If it throws, the job
 * is tried again later. Before it writes to the ledger, it must call `lockBusinessForWrite`.
 */
export type JobWorker = (database: Database, job: Job) => Promise<void>

/**
 * Saves a new job, unless it exists already, and returns whether it was added. With `redoesExisting`, an existing job is done
 * again, unless it is running.
 */
export const addJob = async (tx: Transaction, { shop, kind, key }: JobName, schedule: Schedule = {}) =>
  (await addJobs(tx, shop, kind, [key], schedule)) > 0

type Schedule = { dueAt?: Date; redoesExisting?: boolean }

export const addJobs = (
  tx: Transaction,
  shop: string,
  kind: string,
  keys: string[],
  { dueAt, redoesExisting = false }: Schedule = {},
) =>
  tx.run(sql`
    insert into later_job as job (shop_id, kind, key, due_at)
    select ${shop}, ${kind}, unnest(${keys}::text[]), ${dueAt ?? new Date()}
    on conflict (shop_id, kind, key) do update set due_at = excluded.due_at, tries = 0, error = null
    where ${redoesExisting} and job.claim_id is null`)

const minute = 60_000
/** After this time another server takes over an unfinished job. */
const claimDuration = 10 * minute
/** Try for about a week, because a shop may be offline that long. The pauses between tries grow to an hour. */
const maxTries = 180
const retryDelay = (tries: number) => Math.min(2 ** (tries - 1), 60) * minute
/** How many jobs of one kind run at the same time. A kind whose service hangs doesn't delay the others. */
const maxParallelJobs = 4

export interface JobRunner {
  /** Starts to look for jobs every few seconds. */
  start(): void
  /** Takes no new jobs, and waits for the running ones. */
  stop(): Promise<void>
  /** Does all jobs that are due. Tests call it with a time of their own. */
  runDueJobs(now?: Date): Promise<void>
}

/** Creates the job runner of a server. Several servers can share a database: each job is claimed by one of them. */
export function createJobRunner(
  database: Database,
  workers: Record<string, JobWorker>,
  reportError: (error: unknown, job?: JobName) => void,
): JobRunner {
  // Each kind of job has its own queue, so that a slow service delays only the jobs of its kind.
  const queues = Object.entries(workers).map(([kind, worker]) => ({
    workerByKind: { [kind]: worker },
    running: new Set<Promise<void>>(),
  }))
  let timer: NodeJS.Timeout | undefined
  let isStopped = false

  async function runJobs(workers: Record<string, JobWorker>, now?: Date) {
    let hasMore = true
    while (hasMore && !isStopped) hasMore = await runNextJob(database, workers, { now, reportError })
  }

  function startWorkers() {
    for (const { workerByKind, running } of queues) {
      if (running.size >= maxParallelJobs) continue
      const run: Promise<void> = runJobs(workerByKind)
        .catch(reportError)
        .finally(() => running.delete(run))
      running.add(run)
    }
  }

  return {
    start() {
      timer ??= setInterval(startWorkers, 2000).unref()
    },
    async stop() {
      isStopped = true
      clearInterval(timer)
      await Promise.all(queues.flatMap(({ running }) => [...running]))
    },
    runDueJobs: (now) => runJobs(workers, now),
  }
}

/** Does one job immediately, because a user is waiting. Does nothing if the job is finished or running. */
export const runJob = (database: Database, worker: JobWorker, jobName: JobName) =>
  runNextJob(database, { [jobName.kind]: worker }, { jobName })

/** Does the next job. Returns whether there was one. */
async function runNextJob(
  database: Database,
  workers: Record<string, JobWorker>,
  {
    now,
    jobName,
    reportError,
  }: { now?: Date; jobName?: JobName; reportError?: (error: unknown, job: JobName) => void },
): Promise<boolean> {
  const claimId = randomUUID()
  const claimedJob = await database.transaction((tx) =>
    claimJob(tx, Object.keys(workers), claimId, now ?? new Date(), jobName),
  )
  if (!claimedJob) return false
  const { shop, kind, key, tries } = claimedJob
  const job = { ...claimedJob, isLastTry: tries >= maxTries, signal: AbortSignal.timeout(minute) }
  let error: string | null = null
  try {
    await workers[kind]!(database, job)
  } catch (failure) {
    error = String(failure).slice(0, 500)
    reportError?.(failure, { shop, kind, key })
  }
  const nextTryAt =
    error === null || job.isLastTry ? null : new Date(+(now ?? new Date()) + retryDelay(tries))
  await database.transaction((tx) =>
    tx.run(sql`
      update later_job set due_at = ${nextTryAt}, error = ${error}, claim_id = null
      where shop_id = ${shop} and kind = ${kind} and key = ${key} and claim_id = ${claimId}`),
  )
  return true
}

/** Claims the job that has been due the longest. If this server stops before the job is done, it becomes due again. */
const claimJob = (tx: Transaction, kinds: string[], claimId: string, now: Date, jobName?: JobName) =>
  tx.find<Omit<Job, 'isLastTry' | 'signal'>>(sql`
    with next as (
      select shop_id, kind, key, claim_id from later_job
      where due_at <= ${now} and kind = any(${kinds}) ${jobName ? sql`and shop_id = ${jobName.shop} and key = ${jobName.key}` : emptySql}
      order by due_at limit 1 for update skip locked
    )
    update later_job job set claim_id = ${claimId}, tries = tries + 1, due_at = ${new Date(+now + claimDuration)}
    from next where (job.shop_id, job.kind, job.key) = (next.shop_id, next.kind, next.key)
    returning job.shop_id as shop, job.kind, job.key, tries, next.claim_id is not null as "wasInterrupted"`)
