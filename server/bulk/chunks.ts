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
  processRows(chunk: Chunk): Promise<unknown>
}

export interface CreatedRecord {
  kind: 'party' | 'known_party' | 'opening_balance' | 'item' | 'device' | 'purchase' | 'sale' | 'expense'
  id: string
  /** For a person, an expense or an item: what the sheet said, to recognise the row when it is uploaded again. */
  sheet_values?: object
}

/** Some steps of a sheet that run in one transaction. */
export interface Chunk {
  tx: Transaction
  asker: Asker
  options: BulkOptions
  createdCounts: BulkImportResult['created']
  /** True if the rows are only checked, and nothing is saved. */
  isCheck: boolean
  /** What the sheet has created so far, by key. A check needs this, because it saves nothing in the database. */
  seenInSheet: Map<string, unknown>
  /** A cache for this chunk: what it has found or created, by key. */
  chunkCache: Map<string, unknown>
  /** The records that this chunk has created. They are saved with the import, so that it can be undone. */
  createdRecords: Set<CreatedRecord>
  /**
   * Runs `action` for these rows, unless one of them has an error. If `action` throws a refusal, the changes of `action` are
   * rolled back, and the refusal becomes an error of the rows.
   */
  save(rows: Row[], action: () => Promise<unknown>): Promise<void>
}

/** Creates a step for a row that is saved by itself. */
export const singleRowStep = (row: Row, action: (chunk: Chunk) => Promise<unknown>): Step => ({
  rows: [row],
  processRows: (chunk) => chunk.save([row], () => action(chunk)),
})

interface Options {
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

const progressByShop = new Map<string, BulkProgress>()
/** The progress of the sheet that the shop is checking or importing now. */
export const findProgress = (shop: string) => progressByShop.get(shop) ?? null

/**
 * Runs the steps in chunks, each in its own transaction. Other requests get their turn between two chunks. Without `finishChunk`,
 * the rows are only checked, and nothing is saved.
 */
export async function processInChunks(database: Database, { asker, options, steps, finishChunk }: Options) {
  const createdCounts = emptyCounts()
  const seenInSheet: Chunk['seenInSheet'] = new Map()
  const countRows = (group: Step[]) => sumOf(group, ({ rows }) => rows.length)
  try {
    for (let firstIndex = 0; firstIndex < steps.length; ) {
      const processedRowCount = countRows(steps.slice(0, firstIndex))
      progressByShop.set(asker.shop, {
        step: finishChunk ? 'import' : 'preview',
        done: processedRowCount,
        total: countRows(steps),
      })
      await pauseForRequests()
      const restoreState = createRestorePoint({ createdCounts, seenInSheet })
      firstIndex = await database.transaction(async (tx) => {
        // Reset the counts, because a retried transaction runs this function again.
        restoreState()
        const chunk = createChunk({ tx, asker, options, createdCounts, isCheck: !finishChunk, seenInSheet })
        if (!finishChunk) return dryRun(tx, () => processSteps(chunk, steps, firstIndex))
        const nextIndex = await processSteps(chunk, steps, firstIndex)
        const rows = steps.slice(firstIndex, nextIndex).flatMap(({ rows }) => rows)
        await finishChunk(chunk, rows, nextIndex === steps.length)
        return nextIndex
      })
    }
  } finally {
    progressByShop.delete(asker.shop)
  }
}

/** Processes steps until other requests have waited long enough. Returns the index of the next step. */
async function processSteps(chunk: Chunk, steps: Step[], firstIndex: number): Promise<number> {
  const deadline = performance.now() + maxChunkMs
  let nextIndex = firstIndex
  do {
    const { rows, processRows } = steps[nextIndex++]!
    for (const row of rows) row.clearStepResults()
    await processRows(chunk)
  } while (nextIndex < steps.length && performance.now() < deadline)
  return nextIndex
}

function createChunk(context: Omit<Chunk, 'chunkCache' | 'createdRecords' | 'save'>): Chunk {
  const { tx } = context
  const chunkCache: Chunk['chunkCache'] = new Map()
  const createdRecords: Chunk['createdRecords'] = new Set()
  async function save(rows: Row[], action: () => Promise<unknown>) {
    if (!rows.length || !rows.every((row) => row.isValid)) return
    const restoreState = createRestorePoint({ ...context, chunkCache, createdRecords })
    await tx.run(sql`savepoint sheet_rows`)
    try {
      await action()
    } catch (error) {
      const refusal = error instanceof ZodError ? validationRefusal(error) : error
      if (!(refusal instanceof Refusal)) throw error
      for (const row of rows) row.failWith(refusal)
    }
    if (!rows.every((row) => row.isValid)) {
      await tx.run(sql`rollback to savepoint sheet_rows`)
      restoreState()
    }
    await tx.run(sql`release savepoint sheet_rows`)
  }
  return { ...context, chunkCache, createdRecords, save }
}

interface Collection {
  size: number
  keys(): Iterable<unknown>
  delete(key: unknown): boolean
}

/**
 * Returns a function that resets the counts and lists to their present state, for the case that the saved records are rolled
 * back.
 */
function createRestorePoint({
  createdCounts,
  seenInSheet,
  chunkCache = new Map(),
  createdRecords = new Set(),
}: Pick<Chunk, 'createdCounts' | 'seenInSheet'> & Partial<Chunk>) {
  const previousCounts = { ...createdCounts }
  const collections = [seenInSheet, chunkCache, createdRecords].map((collection: Collection) => ({
    collection,
    size: collection.size,
  }))
  return () => {
    Object.assign(createdCounts, previousCounts)
    for (const { collection, size } of collections)
      for (const key of [...collection.keys()].slice(size)) collection.delete(key)
  }
}
