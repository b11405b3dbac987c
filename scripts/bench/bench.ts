import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { cp, mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { availableParallelism, loadavg, tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { parseArgs } from 'node:util'
import type { BulkImportResult } from '../../contract/bulk.ts'
import { shopDay } from '../../contract/days.ts'
import { createSeededRandom, type SeededRandom } from '../demo/seeded-random.ts'
import { findOrInstall, withPostgres } from '../machine.ts'
import { controlRoomPages, startControlRoom } from './control-room.ts'
import { type Counter, measures, openCounter } from './counter.ts'
import { khataMeasures, openDesk } from './khatas.ts'
import { listFiles, periodsOf, reports } from './reports.ts'
import { sheetOfPhones, sheetOfSales } from './sheet.ts'
import { forkScript, type Shop, startShop } from './shop.ts'
import {
  cellsOf,
  hasGrown,
  type Measure,
  markdownRow,
  maxGrowth,
  percentile,
  type Row,
  time,
  timeOnce,
} from './timing.ts'
import { newImei, stretchDays } from './trade.ts'

/**
 * `npm run bench`: measures how fast the server is in a shop with five years of trade, and writes the results to
 * `docs/benchmark.md`.
 */

const { values: options, positionals: wanted } = parseArgs({
  args: process.argv.slice(3),
  allowPositionals: true,
  options: {
    keep: { type: 'string' },
    only: { type: 'string', default: '' },
    statements: { type: 'boolean' },
  },
})
/** No till should wait longer than this many milliseconds. */
const maxWait = 300

const stretches = { large: 130, small: 13 }
const periods = periodsOf(stretches.large * stretchDays)

const summary: Row[] = []
const everyReport: Row[] = []
const khataRows: Row[] = []
const remarks: string[] = []
function note(row: Row, rows = summary) {
  rows.push(row)
  console.log(markdownRow(cellsOf(row)))
}
const isWanted = ({ name }: { name: string }) => new RegExp(options.only).test(name)

const running = new Map<string, Shop>()
const bothShops = lazily(() => openBoth('fill', [stretches.large, stretches.small], openCounter))
const bothDesks = lazily(() => openBoth('fill-khatas', [10_000, 1_000], openDesk))

/** The parts of the benchmark. `writes` comes after the parts that only read, because it changes the shops. */
const parts: Record<string, () => Promise<void>> = {
  money: () => timeEach(bothShops, measures.money),
  stock: () => timeEach(bothShops, measures.stock),
  repairs: () => timeEach(bothShops, measures.repairs),
  reports: timeReports,
  writes: () => timeEach(bothShops, measures.writes),
  tills: timeTills,
  full: timeFullReport,
  khatas: () => timeEach(bothDesks, khataMeasures, khataRows),
  import: timeImport,
  exports: timeExports,
  waits: timeWaits,
  control: timeControlRoom,
}

const unknown = wanted.find((name) => !(name in parts))
if (unknown) {
  console.error(`There is no part "${unknown}". There are: ${Object.keys(parts).join(', ')}.`)
  process.exit(1)
}

const scratch = await mkdtemp(join(tmpdir(), 'veltora-bench-'))
const loads: number[] = []
try {
  // Fill all shops in parallel, before anything is measured.
  if (!wanted.length) await Promise.all([bothShops(), bothDesks()])
  for (const [name, run] of Object.entries(parts)) {
    if (wanted.length && !wanted.includes(name)) continue
    await run()
    loads.push(loadavg()[0]!)
    console.log(
      `${name}: done after ${process.uptime().toFixed(0)} s, at a load of ${loads.at(-1)?.toFixed(1)}\n`,
    )
  }
  const large = running.get(`fill-${stretches.large}`)
  if (large) await noteMemory(large, 'after everything on this page')
  if (!wanted.length && !options.only) await writePage()
} finally {
  for (const shop of running.values()) await shop.stop()
  await rm(scratch, { recursive: true, maxRetries: 5 })
}

async function noteMemory(shop: Pick<Shop, 'readSpent'>, until: string) {
  const { megabytes } = await shop.readSpent()
  note({
    name: `the server's memory at its highest, in MB: ${until}`,
    target: 600,
    large: { all: megabytes },
  })
}

function lazily<Thing>(make: () => Thing): () => Thing {
  let thing: Thing | undefined
  return () => (thing ??= make())
}

/**
 * Fills a large and a small shop, and starts a server for each. With `--keep`, uses copies of shops that were filled earlier
 * today.
 */
function openBoth<Place>(
  script: string,
  [large, small]: [number, number],
  enter: (shop: Shop) => Promise<Place>,
) {
  const open = async (size: number) => {
    const name = `${script}-${size}`
    const folder = join(scratch, name)
    const kept = options.keep && (await keptFolder(resolve(options.keep), name))
    if (kept && existsSync(kept)) await cp(kept, folder, { recursive: true })
    else {
      console.log(`Filling a shop: ${script}.ts ${size}`)
      const [failed] = await once(forkScript(`${script}.ts`, [folder, String(size)]), 'exit')
      if (failed !== 0) throw new Error(`${script}.ts ${size} failed`)
      if (kept) await cp(folder, kept, { recursive: true })
    }
    const shop = await startShop({ DATA_DIR: folder })
    running.set(name, shop)
    return enter(shop)
  }
  return Promise.all([open(large), open(small)])
}

/**
 * Returns the folder in which `--keep` saves a filled shop. The shop can be used again only on the same day and with the same
 * migrations, so the folder's name contains the date and the number of migrations.
 */
async function keptFolder(folder: string, name: string) {
  const { length: steps } = await readdir(new URL('../../server/migrations', import.meta.url))
  const place = `${name}-${shopDay(new Date())}-${steps}`
  await mkdir(folder, { recursive: true })
  for (const other of await readdir(folder))
    if (other.startsWith(`${name}-`) && other !== place) await rm(join(folder, other), { recursive: true })
  return join(folder, place)
}

async function timeEach<Place extends Shop>(
  places: () => Promise<Place[]>,
  list: Measure<Place>[],
  rows = summary,
) {
  for (const { work, ...measure } of list.filter(isWanted)) {
    const [large, small] = await time(await places(), work)
    note({ ...measure, large: large!, small }, rows)
  }
}

async function timeReports() {
  const both = await bothShops()
  const spans = [
    { span: 'a month', days: periods.month, target: 150, warmUps: 6 },
    { span: 'a month five years ago', days: periods.firstMonth, target: 150, warmUps: 0 },
    { span: 'a year', days: periods.year, target: 600, warmUps: 0 },
    { span: 'all time', days: periods.allTime, target: 2_000, warmUps: 0 },
  ]
  for (const { span, days, target, warmUps } of spans) {
    const isRecent = days === periods.month
    const rows: Row[] = []
    for (const { name, takesDays, pathFor } of reports.filter(isWanted)) {
      if (!takesDays && !isRecent) continue
      const runs = { warmUps, maxRuns: 9, seconds: isRecent ? 0.6 : 0.2 }
      const [large, small] = await time(isRecent ? both : [both[0]], ({ ask }) => ask(pathFor(days)), runs)
      note(
        { name: `${name}, ${takesDays ? span : 'today'}`, target, isFlat: takesDays, large: large!, small },
        rows,
      )
    }
    everyReport.push(...rows)
    const [slowest] = [...rows].sort((a, b) => b.large.all - a.large.all)
    if (slowest) note({ ...slowest, name: `the slowest of ${rows.length} reports: ${slowest.name}` })
    const grown = rows.filter(hasGrown).map(({ name }) => name.split(',')[0])
    if (grown.length)
      remarks.push(
        `**Missed:** a month takes more than ${maxGrowth} times as long in the large shop in ${grown.join(', ')}. Their figures stand under *Every report*; [figures.md](figures.md) tells what in a month's report grows with the years.`,
      )
  }
}

async function timeTills() {
  const waits = []
  for (const { sell } of await bothShops()) {
    const times: number[] = []
    const till = async () => {
      for (let sale = 0; sale < 25; sale++) times.push(await timeOnce(sell))
    }
    await Promise.all(Array.from({ length: 8 }, till))
    waits.push({ all: percentile(times, 0.99) })
  }
  note({
    name: 'eight tills sell without a pause: 99 of 100 wait at most',
    target: 300,
    large: waits[0]!,
    small: waits[1],
  })
}

async function timeFullReport() {
  const [shop] = await bothShops()
  const make = () => shop.ask(`/shop-audit/report?mode=detail&${periods.year}`)
  const [large] = await time([shop], make, { warmUps: 0, maxRuns: 3, seconds: 0 })
  note({ name: 'the full report of a year', target: 5_000, large: large! })

  const waits = await sellBeside(shop, make())
  note({
    name: `the longest that one of ${waits.length} sales waits meanwhile`,
    target: maxWait,
    large: { all: Math.max(...waits) },
  })
}

/** Makes sales while other work is running, and returns how long each sale took. */
async function sellBeside(
  { sell }: Pick<Counter, 'sell'>,
  work: Promise<unknown>,
  pause = 150,
): Promise<number[]> {
  let isOver = false
  const end = () => (isOver = true)
  work.then(end, end)
  const waits: number[] = []
  while (!isOver) {
    waits.push(await timeOnce(sell))
    await wait(pause)
  }
  await work
  return waits
}

/**
 * Measures imports into a large shop and into one without goods. Most shops import on their first day, when the database has no
 * statistics about its tables yet.
 */
async function timeImport() {
  const random = createSeededRandom('sheet')
  const imeis = newImeis(random)
  const sheet = await sheetOfPhones(random, imeis)
  const [large] = await bothShops()
  const shops = { 'the shop of five years': large, 'a shop without goods': (await bothDesks())[1] }
  for (const [where, shop] of Object.entries(shops)) {
    for (const step of ['preview', 'import']) {
      await shop.readSpent()
      const all = await timeOnce(() => takeIn(shop, `/bulk/${step}/stock`, sheet))
      const { database } = await shop.readSpent()
      note({
        name: `a workbook of 2,000 phones in ${where}: one ${step}`,
        target: 10_000,
        large: { all, database },
      })
    }
  }

  const sales = await sheetOfSales(imeis)
  for (const step of ['preview', 'import']) {
    const till = await openTill(large, random)
    let all = 0
    const waits = await sellBeside(
      till,
      timeOnce(() => takeIn(large, `/bulk/${step}/sales`, sales)).then((took) => (all = took)),
    )
    note({ name: `a workbook of 2,000 sales, while a till sells: one ${step}`, large: { all } })
    note({
      name: `the longest that one of ${waits.length} sales waits meanwhile`,
      target: maxWait,
      large: { all: Math.max(...waits) },
    })
  }
}

async function takeIn(shop: Shop, path: string, sheet: FormData, rows = 2_000) {
  const { counts } = await shop.read<BulkImportResult>(path, sheet)
  if (counts.ok + counts.warn !== rows) throw new Error(`Not all rows were taken: ${JSON.stringify(counts)}`)
}

/** Opens a till with enough phones to sell for a while. */
async function openTill(shop: Shop, random: SeededRandom) {
  const till = await openCounter(shop)
  if (till.countShelf() >= 600) return till
  await takeIn(shop, '/bulk/import/stock', await sheetOfPhones(random, newImeis(random, 600)), 600)
  return openCounter(shop)
}

function newImeis(random: SeededRandom, length = 2_000) {
  return Array.from({ length }, () => newImei(random))
}

async function timeExports() {
  const [large] = await bothShops()
  const random = createSeededRandom('exports')
  const files = {
    'all sales of five years as Excel': `/exports/sales?format=xlsx&${periods.allTime}`,
    'all sales of five years as PDF': `/exports/sales?format=pdf&${periods.allTime}`,
    "the backup of the shop's five years": '/plan/backup',
  }
  for (const [name, path] of Object.entries(files)) {
    const till = await openTill(large, random)
    let all = 0
    const waits = await sellBeside(
      till,
      timeOnce(() => large.ask(path)).then((took) => (all = took)),
    )
    note({ name: `${name}, while a till sells`, large: { all } })
    note({
      name: `the longest that one of ${waits.length} sales waits meanwhile`,
      target: maxWait,
      large: { all: Math.max(...waits) },
    })
  }
  await noteMemory(large, 'after the long imports and exports')
}

/** Finds the report and the exported file that make a till wait longest. */
async function timeWaits() {
  const [large] = await bothShops()
  const random = createSeededRandom('waits')
  const long = reports.filter(({ takesDays }) => takesDays)
  const groups = {
    reports: long.map(({ name, pathFor }) => ({ name, path: pathFor(periods.allTime) })),
    files: listFiles(periods.allTime),
  }
  for (const [kind, all] of Object.entries(groups)) {
    const wanted = all.filter(isWanted)
    const longest: { name: string; wait: number }[] = []
    let till = await openTill(large, random)
    for (const { name, path } of wanted) {
      if (till.countShelf() < 400) till = await openTill(large, random)
      const waits = []
      // Run each report three times. It is so fast that only a few sales can be measured beside a single run.
      for (let times = kind === 'reports' ? 3 : 1; times > 0; times--)
        waits.push(...(await sellBeside(till, large.ask(path), 50)))
      const wait = Math.max(...waits)
      longest.push({ name, wait })
      console.log(`    ${wait.toFixed(0)}  ${name}`)
    }
    const [worst] = longest.sort((a, b) => b.wait - a.wait)
    if (worst)
      note({
        name: `the longest that a sale waits beside any of ${wanted.length} ${kind} over all time: ${worst.name}`,
        target: maxWait,
        large: { all: worst.wait },
      })
  }
}

async function timeControlRoom() {
  const postgres = findOrInstall('postgresql')
  if ('missing' in postgres) {
    remarks.push(`The control room was not measured. ${postgres.missing}`)
    return console.log(remarks.at(-1))
  }
  await withPostgres(postgres.path, async (DATABASE_URL) => {
    const DATA_DIR = join(scratch, 'control')
    await mkdir(DATA_DIR)
    const room = await startControlRoom({ DATABASE_URL, DATA_DIR })
    try {
      for (const [name, paths] of Object.entries(controlRoomPages)) {
        const [large] = await time([room], ({ open }) => open(...paths), {
          warmUps: 7,
          maxRuns: 15,
          seconds: 1,
        })
        note({ name: `5,000 shops on PostgreSQL: ${name}`, target: 300, large: large! })
      }
    } finally {
      await room.stop()
    }
  })
}

function writePage() {
  const table = (rows: Row[], large = 'five years', small = 'half a year') =>
    [
      markdownRow(['in ms', 'target', large, 'of it database', small, 'of it database', 'ratio']),
      `|---|${'--:|'.repeat(6)}`,
      ...rows.map((row) => markdownRow(cellsOf(row))),
    ].join('\n')
  const page = `# How fast a shop answers

Written by \`npm run bench\`, on ${availableParallelism()} cores under a load of ${percentile(loads, 0.5).toFixed(1)}. Medians of the owner's requests through HTTP to a server on the embedded database, whose commits reach the disk.

The shop of five years has 20,000 units, 3,000 items, 40,000 sales, 10,000 people and 10,000 repairs; that of half a year the same trade a month, and the same 500 phones on its shelf. Two weeks are lived through the real routes and repeated by SQL, and the books must then pass their six checks. What does not depend on history may take ${maxGrowth} times as long in the large shop; other ratios stand in brackets.

${[table(summary), ...remarks].join('\n\n')}

## A shop of nothing but khatas

Thirty lines of the ledger for each person, and nearly every khata open. The targets are what these took before the server knew goods and bills.

${table(khataRows, '10,000 people', '1,000 people')}

## One part

\`npm run bench -- stock writes\` measures only those, of ${Object.keys(parts).join(', ')}, and leaves this page alone. \`--only IMEI\` picks rows by their name, \`--statements\` prints the slowest statements above each row, and \`--keep folder\` keeps the filled shops for the next run of the same day.

## Every report

${table([...everyReport].sort((a, b) => a.name.split(',')[0]!.localeCompare(b.name.split(',')[0]!)))}
`
  return writeFile(new URL('../../docs/benchmark.md', import.meta.url), page)
}
