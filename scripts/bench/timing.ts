import { sumOf } from '../../contract/money.ts'
import type { Shop } from './shop.ts'

/**
 * `all`: the measured value, usually the median time in milliseconds. `database`: the part of this time that the database took.
 */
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
  mustNotGrow?: boolean | undefined
}

export type Measure<PreparedShop> = Omit<Row, 'large' | 'small'> & {
  work: (shop: PreparedShop) => Promise<unknown>
}

export const maxGrowth = 1.5

export function percentile(values: number[], fraction: number) {
  return (
    [...values].sort((a, b) => a - b)[Math.min(Math.floor(values.length * fraction), values.length - 1)] ?? 0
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
export async function timeRepeatedly<PreparedShop extends Shop>(
  shops: PreparedShop[],
  work: (shop: PreparedShop) => Promise<unknown>,
  { warmUps, maxRuns, seconds }: Runs = { warmUps: 7, maxRuns: 41, seconds: 3 },
): Promise<Time[]> {
  for (let runIndex = 0; runIndex < warmUps; runIndex++) for (const shop of shops) await work(shop)
  const measurements = shops.map((shop) => ({
    shop,
    all: [] as number[],
    database: [] as number[],
    statements: new Map<string, number>(),
  }))
  const deadline = performance.now() + seconds * 1000
  for (let runIndex = 0; runIndex < 3 || (runIndex < maxRuns && performance.now() < deadline); runIndex++) {
    for (const { shop, all, database, statements } of measurements) {
      await shop.readUsage()
      all.push(await timeOnce(() => work(shop)))
      const usage = await shop.readUsage()
      database.push(usage.database)
      for (const [text, milliseconds] of usage.statements)
        statements.set(text, (statements.get(text) ?? 0) + milliseconds)
    }
  }
  if (process.argv.includes('--statements')) {
    for (const [text, milliseconds] of [...measurements[0]!.statements].sort((a, b) => b[1] - a[1])) {
      if (milliseconds < sumOf(measurements[0]!.database, Number) / 50) break
      const averages = measurements.map(({ statements, all }) =>
        ((statements.get(text) ?? 0) / all.length).toFixed(1),
      )
      console.log(`    ${averages.join(' / ')}  ${text.replace(/\s+/g, ' ').trim().slice(0, 170)}`)
    }
  }
  return measurements.map(({ all, database }) => ({
    all: percentile(all, 0.5),
    database: percentile(database, 0.5),
  }))
}

export const hasGrown = ({ mustNotGrow, large, small }: Row) =>
  mustNotGrow && small && large.all > maxGrowth * small.all

export function formatRowCells(row: Row): string[] {
  const { name, large, small, target, mustNotGrow } = row
  const formatFigure = (figure?: number) => figure?.toFixed(figure < 100 ? 1 : 0) ?? ''
  const markMissed = (isMissed: unknown, text: string) => (isMissed ? `**${text} missed**` : text)
  const growth = small && large.all / small.all
  return [
    name,
    String(target ?? ''),
    markMissed(target && large.all > target, formatFigure(large.all)),
    formatFigure(large.database),
    formatFigure(small?.all),
    formatFigure(small?.database),
    growth ? markMissed(hasGrown(row), mustNotGrow ? growth.toFixed(2) : `(${growth.toFixed(1)})`) : '',
  ]
}

export const markdownRow = (cells: string[]) => `| ${cells.join(' | ')} |`
