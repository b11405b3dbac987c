import { randomUUID } from 'node:crypto'
import { expect, test, vi } from 'vitest'
import { startShop, testApp } from '../testing/shop.ts'
import { sql } from './database/database.ts'
import { addJob, createJobRunner, type Job, type JobWorker } from './jobs.ts'

const inMinutes = (minutes: number) => new Date(Date.now() + minutes * 60_000)

/** Creates a new kind of job, and records the jobs that its worker receives. */
async function prepare(work: JobWorker = async () => {}) {
  const { database } = await testApp()
  const name = { shop: (await startShop()).id, kind: randomUUID(), key: 'INV-1' }
  const receivedJobs: Job[] = []
  const worker: JobWorker = (_, job) => {
    receivedJobs.push(job)
    return work(database, job)
  }
  return {
    database,
    name,
    receivedJobs,
    add: (when?: Parameters<typeof addJob>[2], key = name.key) =>
      database.transaction((tx) => addJob(tx, { ...name, key }, when)),
    newServer: () => createJobRunner(database, { [name.kind]: worker }, () => {}),
  }
}

test('a job that was added several times runs once, when it is due', async () => {
  const { add, receivedJobs, newServer, name } = await prepare()
  const server = newServer()
  expect([await add({ dueAt: inMinutes(30) }), await add()]).toEqual([true, false])
  await server.runDueJobs()
  expect(receivedJobs).toEqual([])

  await server.runDueJobs(inMinutes(31))
  await add()
  await server.runDueJobs(inMinutes(600))
  expect(receivedJobs).toMatchObject([{ ...name, tries: 1, wasInterrupted: false }])

  await add({ redoesExisting: true })
  await server.runDueJobs()
  expect(receivedJobs).toMatchObject([{ tries: 1 }, { tries: 1 }])
})

test('a failed job is retried after growing delays, and given up after the last attempt', async () => {
  const { add, receivedJobs, newServer } = await prepare(() => Promise.reject(new Error('No connection')))
  const server = newServer()
  await add()
  const start = Date.now()
  const triedAt: number[] = []
  for (let minute = 0; minute <= 16; minute++) {
    await server.runDueJobs(new Date(start + minute * 60_000))
    if (receivedJobs.length > triedAt.length) triedAt.push(minute)
  }
  expect(triedAt).toEqual([0, 1, 3, 7, 15])

  for (let hour = 1; hour <= 200; hour++) await server.runDueJobs(inMinutes(hour * 61))
  expect(receivedJobs.filter(({ isLastTry }) => isLastTry)).toEqual([receivedJobs.at(-1)])
  expect(receivedJobs.some(({ wasInterrupted }) => wasInterrupted)).toBe(false)
})

test('if a server stops responding, another one takes over its job, marked as interrupted', async () => {
  let wakeUp = () => {}
  const { add, receivedJobs, newServer } = await prepare(async (_, { tries }) => {
    if (tries === 1) await new Promise((_, fail) => (wakeUp = () => fail(new Error('Too late'))))
  })
  await add()
  const silent = newServer().runDueJobs()
  await vi.waitFor(() => expect(receivedJobs).toHaveLength(1))

  // While the worker waits, no transaction is open, and the job can't be started a second time.
  expect(await add({ redoesExisting: true })).toBe(false)
  await newServer().runDueJobs(inMinutes(5))
  expect(receivedJobs).toHaveLength(1)
  await newServer().runDueJobs(inMinutes(11))
  expect(receivedJobs[1]).toMatchObject({ tries: 2, wasInterrupted: true })

  wakeUp()
  await silent
  await newServer().runDueJobs(inMinutes(600))
  expect(receivedJobs).toHaveLength(2)
})

test('several servers can run jobs at the same time, and no job runs twice', async () => {
  const { add, receivedJobs, newServer } = await prepare()
  const keys = Array.from({ length: 30 }, (_, at) => `INV-${at}`)
  for (const key of keys) await add({}, key)
  await Promise.all([newServer().runDueJobs(), newServer().runDueJobs(), newServer().runDueJobs()])
  expect(receivedJobs.map(({ key }) => key).sort()).toEqual(keys.sort())
})

test('jobs of one kind that all hang don’t block jobs of another kind', async () => {
  const { database, name, add } = await prepare()
  let wakeUp = () => {}
  const hanging = new Promise<void>((done) => (wakeUp = done))
  let isDone = false
  const prompt = randomUUID()
  const server = createJobRunner(
    database,
    {
      [name.kind]: () => hanging,
      [prompt]: async () => {
        isDone = true
      },
    },
    () => {},
  )
  for (const key of ['1', '2', '3', '4', '5']) await add({}, key)
  server.start()
  await vi.waitFor(
    async () => {
      const taken = sql`select 1 as yes from later_job where kind = ${name.kind} and claim_id is not null`
      expect(await database.snapshot((tx) => tx.list(taken))).toHaveLength(4)
    },
    { timeout: 20_000, interval: 200 },
  )
  await database.transaction((tx) => addJob(tx, { ...name, kind: prompt }))
  await vi.waitFor(() => expect(isDone).toBe(true), { timeout: 10_000 })
  wakeUp()
  await server.stop()
}, 40_000)

test('a started job runner finds waiting jobs, and stopping it waits for the running job', async () => {
  let isDone = false
  const { add, receivedJobs, newServer } = await prepare(async () => {
    await new Promise((done) => setTimeout(done, 300))
    isDone = true
  })
  const server = newServer()
  await add()
  await add({}, 'second')
  server.start()
  await vi.waitFor(() => expect(receivedJobs).toHaveLength(1), { timeout: 10_000, interval: 10 })
  await server.stop()
  expect({ isDone, begun: receivedJobs.length }).toEqual({ isDone: true, begun: 1 })
})
