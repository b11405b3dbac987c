import { ZodError } from 'zod'
import {
  type BulkImportResult,
  type BulkOptions,
  type BulkProgress,
  createdRecordKinds,
} from '../../contract/bulk.ts'
import { sumOf } from '../../contract/money.ts'
import { type Database, dryRun, pauseForRequests, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Asker } from '../core/http/requests.ts'
import { validationRefusal } from '../core/http/validation-refusal.ts'
import type { Row } from './row.ts'

/** Rows that are saved together, and the function that saves them. Each row belongs to one step. */
export interface Step {
  rows: Row[]
  book(chunk: Chunk): Promise<unknown>
}

export interface CreatedRecord {
  kind: 'party' | 'known_party' | 'opening_balance' | 'item' | 'device' | 'purchase' | 'sale' | 'expense'
  id: string
  /** For a person: the name, number and balance that the sheet had for him. */
  said?: object
}

/** Some steps of a sheet that run in one transaction. */
export interface Chunk {
  tx: Transaction
  asker: Asker
  options: BulkOptions
  created: BulkImportResult['created']
  /** True if the rows are only checked, and nothing is saved. */
  isCheck: boolean
  /** What the sheet has created so far, by key. A check needs this, because it saves nothing in the database. */
  known: Map<string, unknown>
  /** A cache for this chunk: what it has found or created, by key. */
  inChunk: Map<string, unknown>
  /** The records that this chunk has created. They are saved with the import, so that it can be undone. */
  made: Set<CreatedRecord>
  /**
   * Runs `work` for these rows, unless one of them has an error. A refusal rolls its changes back, and becomes an error of the
   * rows.
   */
  save(rows: Row[], work: () => Promise<unknown>): Promise<void>
}

/** Creates a step for a row that is saved by itself. */
export const singleRowStep = (row: Row, work: (chunk: Chunk) => Promise<unknown>): Step => ({
  rows: [row],
  book: (chunk) => chunk.save([row], () => work(chunk)),
})

interface Work {
  asker: Asker
  options: BulkOptions
  steps: Step[]
  /** Called at the end of each chunk. Absent: this is a check, which saves nothing. */
  finishChunk?: (chunk: Chunk, rows: Row[], isLast: boolean) => Promise<unknown>
}

export const emptyCounts = () =>
  Object.fromEntries(createdRecordKinds.map((name) => [name, 0])) as BulkImportResult['created']

/** In milliseconds. Other requests wait at most this long for a chunk. */
const maxChunkMs = 40

const progress = new Map<string, BulkProgress>()
/** The progress of the sheet that the shop is checking or importing now. */
export const findProgress = (shop: string) => progress.get(shop) ?? null

/** Books the steps in chunks, each in its own transaction. Other requests get their turn between two chunks. */
export async function processInChunks(database: Database, { asker, options, steps, finishChunk }: Work) {
  const created = emptyCounts()
  const known: Chunk['known'] = new Map()
  const countRows = (some: Step[]) => sumOf(some, ({ rows }) => rows.length)
  try {
    for (let first = 0; first < steps.length; ) {
      const done = countRows(steps.slice(0, first))
      progress.set(asker.shop, { step: finishChunk ? 'import' : 'preview', done, total: countRows(steps) })
      await pauseForRequests()
      const restore = createRestorePoint({ created, known })
      first = await database.transaction(async (tx) => {
        // Reset the counts, because a retried transaction runs this function again.
        restore()
        const chunk = createChunk({ tx, asker, options, created, isCheck: !finishChunk, known })
        const book = async () => {
          const end = performance.now() + maxChunkMs
          let next = first
          do {
            const { rows, book } = steps[next++]!
            for (const row of rows) row.beginAnew()
            await book(chunk)
          } while (next < steps.length && performance.now() < end)
          return next
        }
        if (!finishChunk) return dryRun(tx, book)
        const next = await book()
        const rows = steps.slice(first, next).flatMap(({ rows }) => rows)
        await finishChunk(chunk, rows, next === steps.length)
        return next
      })
    }
  } finally {
    progress.delete(asker.shop)
  }
}

function createChunk(context: Omit<Chunk, 'inChunk' | 'made' | 'save'>): Chunk {
  const { tx } = context
  const inChunk: Chunk['inChunk'] = new Map()
  const made: Chunk['made'] = new Set()
  async function save(rows: Row[], work: () => Promise<unknown>) {
    if (!rows.length || !rows.every((row) => row.isSound)) return
    const restore = createRestorePoint({ ...context, inChunk, made })
    await tx.run(sql`savepoint sheet_rows`)
    try {
      await work()
    } catch (error) {
      const refusal = error instanceof ZodError ? validationRefusal(error) : error
      if (!(refusal instanceof Refusal)) throw error
      for (const row of rows) row.refuse(refusal)
    }
    if (!rows.every((row) => row.isSound)) {
      await tx.run(sql`rollback to savepoint sheet_rows`)
      restore()
    }
    await tx.run(sql`release savepoint sheet_rows`)
  }
  return { ...context, inChunk, made, save }
}

interface Memory {
  size: number
  keys(): Iterable<unknown>
  delete(key: unknown): boolean
}

/**
 * Returns a function that resets the counts and lists to their present state, for the case that the saved records are rolled
 * back.
 */
function createRestorePoint({
  created,
  known,
  inChunk = new Map(),
  made = new Set(),
}: Pick<Chunk, 'created' | 'known'> & Partial<Chunk>) {
  const before = { ...created }
  const memories = [known, inChunk, made].map((memory: Memory) => ({ memory, size: memory.size }))
  return () => {
    Object.assign(created, before)
    for (const { memory, size } of memories)
      for (const key of [...memory.keys()].slice(size)) memory.delete(key)
  }
}
