import { sumOf } from '../../contract/money.ts'
import type { Shop } from './shop.ts'

/** A median in milliseconds. `database`: how much of it the database took. */
export interface Time {
  all: number
  database?: number
}

export interface Row {
  name: string
  large: Time
  small?: Time | undefined
  /** The maximum in the large shop, in milliseconds. */
  target?: number | undefined
  /** In a shop with ten times the history, the request must take hardly longer. */
  isFlat?: boolean | undefined
}

export type Measure<Place> = Omit<Row, 'large' | 'small'> & { work: (shop: Place) => Promise<unknown> }

export const maxGrowth = 1.5

export function percentile(values: number[], share: number) {
  return (
    [...values].sort((a, b) => a - b)[Math.min(Math.floor(values.length * share), values.length - 1)] ?? 0
  )
}

export async function timeOnce(work: () => Promise<unknown>) {
  const start = performance.now()
  await work()
  return performance.now() - start
}

interface Runs {
  /**
   * The first runs aren't measured. The very first reads from the disk, and after five runs PostgreSQL may use another query
   * plan.
   */
  warmUps: number
  /** The maximum number of measured runs. After three runs, measuring also ends when `seconds` have passed. */
  maxRuns: number
  seconds: number
}

/** Measures the same work in each shop. The shops take turns, so that other programs slow down all of them equally. */
export async function time<Place extends Shop>(
  shops: Place[],
  work: (shop: Place) => Promise<unknown>,
  { warmUps, maxRuns, seconds }: Runs = { warmUps: 7, maxRuns: 41, seconds: 3 },
): Promise<Time[]> {
  for (let round = 0; round < warmUps; round++) for (const shop of shops) await work(shop)
  const taken = shops.map((shop) => ({
    shop,
    all: [] as number[],
    database: [] as number[],
    statements: new Map<string, number>(),
  }))
  const end = performance.now() + seconds * 1000
  for (let round = 0; round < 3 || (round < maxRuns && performance.now() < end); round++) {
    for (const { shop, all, database, statements } of taken) {
      await shop.readSpent()
      all.push(await timeOnce(() => work(shop)))
      const spent = await shop.readSpent()
      database.push(spent.database)
      for (const [text, took] of spent.statements) statements.set(text, (statements.get(text) ?? 0) + took)
    }
  }
  if (process.argv.includes('--statements')) {
    for (const [text, took] of [...taken[0]!.statements].sort((a, b) => b[1] - a[1])) {
      if (took < sumOf(taken[0]!.database, Number) / 50) break
      const each = taken.map(({ statements, all }) => ((statements.get(text) ?? 0) / all.length).toFixed(1))
      console.log(`    ${each.join(' / ')}  ${text.replace(/\s+/g, ' ').trim().slice(0, 170)}`)
    }
  }
  return taken.map(({ all, database }) => ({
    all: percentile(all, 0.5),
    database: percentile(database, 0.5),
  }))
}

export const hasGrown = ({ isFlat, large, small }: Row) =>
  isFlat && small && large.all > maxGrowth * small.all

export function cellsOf(row: Row): string[] {
  const { name, large, small, target, isFlat } = row
  const shown = (figure?: number) => figure?.toFixed(figure < 100 ? 1 : 0) ?? ''
  const mark = (isMissed: unknown, text: string) => (isMissed ? `**${text} missed**` : text)
  const growth = small && large.all / small.all
  return [
    name,
    String(target ?? ''),
    mark(target && large.all > target, shown(large.all)),
    shown(large.database),
    shown(small?.all),
    shown(small?.database),
    growth ? mark(hasGrown(row), isFlat ? growth.toFixed(2) : `(${growth.toFixed(1)})`) : '',
  ]
}

export const markdownRow = (cells: string[]) => `| ${cells.join(' | ')} |`
