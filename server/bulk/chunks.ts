import { ZodError } from 'zod'
import {
  type BulkImportResult,
  type BulkOptions,
  type BulkProgress,
  createdNames,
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
  book(piece: Chunk): Promise<unknown>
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
  /**
   * A check rolls back every chunk, so the database doesn't contain what earlier chunks have created. Only `known` lists that.
   */
  isCheck: boolean
  /** What the sheet has created so far, in this chunk and earlier ones. */
  known: Map<string, unknown>
  /** What this chunk has found or created. */
  here: Map<string, unknown>
  /** The records that this chunk has created. They are saved with the import, so that it can be undone. */
  made: Set<CreatedRecord>
  /**
   * Runs `work` for these rows, unless one of them has an error. If it is refused, its changes are rolled back and the refusal
   * becomes an error of the rows.
   */
  save(rows: Row[], work: () => Promise<unknown>): Promise<void>
}

/** Creates a step for a row that is saved by itself. */
export const singleRowStep = (row: Row, work: (piece: Chunk) => Promise<unknown>): Step => ({
  rows: [row],
  book: (piece) => piece.save([row], () => work(piece)),
})

interface Work {
  asker: Asker
  options: BulkOptions
  steps: Step[]
  /** Called at the end of each chunk of an import. Absent: this is a check, and every chunk is rolled back. */
  keep?: (piece: Chunk, rows: Row[], isLast: boolean) => Promise<unknown>
}

export const noneCreated = () =>
  Object.fromEntries(createdNames.map((name) => [name, 0])) as BulkImportResult['created']

/** In milliseconds. Other requests wait at most this long for a chunk. */
const longestPiece = 40

const underWay = new Map<string, BulkProgress>()
/** The progress of the sheet that the shop is checking or importing now. */
export const findProgress = (shop: string) => underWay.get(shop) ?? null

/** Books the steps in chunks, each in its own transaction. Other requests get their turn between two chunks. */
export async function processInChunks(database: Database, { asker, options, steps, keep }: Work) {
  const created = noneCreated()
  const known: Chunk['known'] = new Map()
  const countRows = (some: Step[]) => sumOf(some, ({ rows }) => rows.length)
  try {
    for (let first = 0; first < steps.length; ) {
      const done = countRows(steps.slice(0, first))
      underWay.set(asker.shop, { step: keep ? 'import' : 'preview', done, total: countRows(steps) })
      await pauseForRequests()
      const goBack = markPlace({ created, known })
      first = await database.transaction(async (tx) => {
        // If the transaction is retried, start again with the same counts as the first time.
        goBack()
        const piece = openPiece({ tx, asker, options, created, isCheck: !keep, known })
        const book = async () => {
          const end = performance.now() + longestPiece
          let next = first
          do {
            const { rows, book } = steps[next++]!
            for (const row of rows) row.beginAnew()
            await book(piece)
          } while (next < steps.length && performance.now() < end)
          return next
        }
        if (!keep) return dryRun(tx, book)
        const next = await book()
        const rows = steps.slice(first, next).flatMap(({ rows }) => rows)
        await keep(piece, rows, next === steps.length)
        return next
      })
    }
  } finally {
    underWay.delete(asker.shop)
  }
}

function openPiece(given: Omit<Chunk, 'here' | 'made' | 'save'>): Chunk {
  const { tx } = given
  const here: Chunk['here'] = new Map()
  const made: Chunk['made'] = new Set()
  async function save(rows: Row[], work: () => Promise<unknown>) {
    if (!rows.length || !rows.every((row) => row.isSound)) return
    const goBack = markPlace({ ...given, here, made })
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
      goBack()
    }
    await tx.run(sql`release savepoint sheet_rows`)
  }
  return { ...given, here, made, save }
}

interface Memory {
  size: number
  keys(): Iterable<unknown>
  delete(key: unknown): boolean
}

/** Returns a function that resets the counts and lists to their present state. Call it when the saved records are rolled back. */
function markPlace({
  created,
  known,
  here = new Map(),
  made = new Set(),
}: Pick<Chunk, 'created' | 'known'> & Partial<Chunk>) {
  const before = { ...created }
  const memories = [known, here, made].map((memory: Memory) => ({ memory, size: memory.size }))
  return () => {
    Object.assign(created, before)
    for (const { memory, size } of memories)
      for (const key of [...memory.keys()].slice(size)) memory.delete(key)
  }
}
