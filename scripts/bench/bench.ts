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
import { controlRoomPages, startServerWithCustomers } from './control-room.ts'
import { measures, openTill, type Till } from './counter.ts'
import { khataMeasures, openKhataShop } from './khatas.ts'
import { listExportPaths, periodQueries, reports } from './reports.ts'
import { sheetOfPhones, sheetOfSales } from './sheet.ts'
import { forkScript, type Shop, startShop } from './shop.ts'
import {
  formatRowCells,
  hasGrown,
  type Measure,
  markdownRow,
  maxGrowth,
  percentile,
  type Row,
  timeOnce,
  timeRepeatedly,
} from './timing.ts'
import { newImei, stretchDays } from './trade.ts'

/**
 * `npm run bench`: measures how fast the server is in a shop with five years of trade, and writes the results to
 * `docs/benchmark.md`.
 */

const { values: options, positionals: wantedParts } = parseArgs({
  args: process.argv.slice(3),
  allowPositionals: true,
  options: {
    keep: { type: 'string' },
    only: { type: 'string', default: '' },
    statements: { type: 'boolean' },
  },
})
/** No till should wait longer than this many milliseconds. */
const maxWaitMs = 300

/** How many stretches of two weeks the shops have traded. */
const stretchCounts = { large: 130, small: 13 }
const periods = periodQueries(stretchCounts.large * stretchDays)

const summaryRows: Row[] = []
const reportRows: Row[] = []
const khataRows: Row[] = []
const remarks: string[] = []
function addRow(row: Row, rows = summaryRows) {
  rows.push(row)
  console.log(markdownRow(formatRowCells(row)))
}
const isWanted = ({ name }: { name: string }) => new RegExp(options.only).test(name)

const runningShops = new Map<string, Shop>()
const bothShops = memoize(() =>
  openLargeAndSmallShop('fill', [stretchCounts.large, stretchCounts.small], openTill),
)
const bothKhataShops = memoize(() => openLargeAndSmallShop('fill-khatas', [10_000, 1_000], openKhataShop))

/** The parts of the benchmark. `writes` comes after the parts that only read, because it changes the shops. */
const parts: Record<string, () => Promise<void>> = {
  money: () => timeEach(bothShops, measures.money),
  stock: () => timeEach(bothShops, measures.stock),
  repairs: () => timeEach(bothShops, measures.repairs),
  reports: timeReports,
  writes: () => timeEach(bothShops, measures.writes),
  tills: timeTills,
  full: timeFullReport,
  khatas: () => timeEach(bothKhataShops, khataMeasures, khataRows),
  import: timeImport,
  exports: timeExports,
  waits: timeWaits,
  control: timeControlRoom,
}

const unknownPart = wantedParts.find((name) => !(name in parts))
if (unknownPart) {
  console.error(`There is no part "${unknownPart}". There are: ${Object.keys(parts).join(', ')}.`)
  process.exit(1)
}

const scratchFolder = await mkdtemp(join(tmpdir(), 'veltora-bench-'))
const machineLoads: number[] = []
try {
  // Fill all shops in parallel, before anything is measured.
  if (!wantedParts.length) await Promise.all([bothShops(), bothKhataShops()])
  for (const [name, run] of Object.entries(parts)) {
    if (wantedParts.length && !wantedParts.includes(name)) continue
    await run()
    machineLoads.push(loadavg()[0]!)
    console.log(
      `${name}: done after ${process.uptime().toFixed(0)} s, at a load of ${machineLoads.at(-1)?.toFixed(1)}\n`,
    )
  }
  const large = runningShops.get(`fill-${stretchCounts.large}`)
  if (large) await addMemoryRow(large, 'after everything on this page')
  if (!wantedParts.length && !options.only) await writePage()
} finally {
  for (const shop of runningShops.values()) await shop.stop()
  await rm(scratchFolder, { recursive: true, maxRetries: 5 })
}

/** Adds a row with the highest memory use of the large shop's server so far. */
async function addMemoryRow(shop: Pick<Shop, 'readUsage'>, moment: string) {
  const { megabytes } = await shop.readUsage()
  addRow({
    name: `the server's memory at its highest, in MB: ${moment}`,
    target: 600,
    large: { all: megabytes },
  })
}

function memoize<Thing>(make: () => Thing): () => Thing {
  let thing: Thing | undefined
  return () => (thing ??= make())
}

/**
 * Fills a large and a small shop, and starts a server for each. With `--keep`, uses copies of shops that were filled earlier
 * today.
 */
function openLargeAndSmallShop<PreparedShop>(
  script: string,
  [largeSize, smallSize]: [number, number],
  prepare: (shop: Shop) => Promise<PreparedShop>,
) {
  const openShop = async (size: number) => {
    const name = `${script}-${size}`
    const folder = join(scratchFolder, name)
    const savedFolder = options.keep && (await prepareSavedFolder(resolve(options.keep), name))
    if (savedFolder && existsSync(savedFolder)) await cp(savedFolder, folder, { recursive: true })
    else {
      console.log(`Filling a shop: ${script}.ts ${size}`)
      const [exitCode] = await once(forkScript(`${script}.ts`, [folder, String(size)]), 'exit')
      if (exitCode !== 0) throw new Error(`${script}.ts ${size} failed`)
      if (savedFolder) await cp(folder, savedFolder, { recursive: true })
    }
    const shop = await startShop({ DATA_DIR: folder })
    runningShops.set(name, shop)
    return prepare(shop)
  }
  return Promise.all([openShop(largeSize), openShop(smallSize)])
}

/**
 * Returns the folder in which `--keep` saves a filled shop. The shop can be used again only on the same day and with the same
 * tables, so the folder's name contains the date and the number of migrations.
 */
async function prepareSavedFolder(folder: string, name: string) {
  const { length: migrationCount } = await readdir(new URL('../../server/migrations', import.meta.url))
  const folderName = `${name}-${shopDay(new Date())}-${migrationCount}`
  await mkdir(folder, { recursive: true })
  for (const existingFolder of await readdir(folder))
    if (existingFolder.startsWith(`${name}-`) && existingFolder !== folderName)
      await rm(join(folder, existingFolder), { recursive: true })
  return join(folder, folderName)
}

async function timeEach<PreparedShop extends Shop>(
  openShops: () => Promise<PreparedShop[]>,
  allMeasures: Measure<PreparedShop>[],
  rows = summaryRows,
) {
  for (const { work, ...measure } of allMeasures.filter(isWanted)) {
    const [large, small] = await timeRepeatedly(await openShops(), work)
    addRow({ ...measure, large: large!, small }, rows)
  }
}

async function timeReports() {
  const shops = await bothShops()
  const spans = [
    { span: 'a month', days: periods.month, target: 150, warmUps: 6 },
    { span: 'a month five years ago', days: periods.firstMonth, target: 150, warmUps: 0 },
    { span: 'a year', days: periods.year, target: 600, warmUps: 0 },
    { span: 'all time', days: periods.allTime, target: 2_000, warmUps: 0 },
  ]
  for (const { span, days: daysQuery, target, warmUps } of spans) {
    const isRecent = daysQuery === periods.month
    const rows: Row[] = []
    for (const { name, takesDays, pathFor } of reports.filter(isWanted)) {
      if (!takesDays && !isRecent) continue
      const runLimits = { warmUps, maxRuns: 9, seconds: isRecent ? 0.6 : 0.2 }
      const [large, small] = await timeRepeatedly(
        isRecent ? shops : [shops[0]],
        ({ ask }) => ask(pathFor(daysQuery)),
        runLimits,
      )
      addRow(
        {
          name: `${name}, ${takesDays ? span : 'today'}`,
          target,
          mustNotGrow: takesDays,
          large: large!,
          small,
        },
        rows,
      )
    }
    reportRows.push(...rows)
    const [slowestRow] = [...rows].sort((a, b) => b.large.all - a.large.all)
    if (slowestRow)
      addRow({ ...slowestRow, name: `the slowest of ${rows.length} reports: ${slowestRow.name}` })
    const grownReports = rows.filter(hasGrown).map(({ name }) => name.split(',')[0])
    if (grownReports.length)
      remarks.push(
        `**Missed:** a month takes more than ${maxGrowth} times as long in the large shop in ${grownReports.join(', ')}. Their figures stand under *Every report*; [figures.md](figures.md) tells what in a month's report grows with the years.`,
      )
  }
}

async function timeTills() {
  const waits = []
  for (const { sell } of await bothShops()) {
    const times: number[] = []
    const sellAtTill = async () => {
      for (let sale = 0; sale < 25; sale++) times.push(await timeOnce(sell))
    }
    await Promise.all(Array.from({ length: 8 }, sellAtTill))
    waits.push({ all: percentile(times, 0.99) })
  }
  addRow({
    name: 'eight tills sell without a pause: 99 of 100 wait at most',
    target: 300,
    large: waits[0]!,
    small: waits[1],
  })
}

async function timeFullReport() {
  const [shop] = await bothShops()
  const createReport = () => shop.ask(`/shop-audit/report?mode=detail&${periods.year}`)
  const [large] = await timeRepeatedly([shop], createReport, { warmUps: 0, maxRuns: 3, seconds: 0 })
  addRow({ name: 'the full report of a year', target: 5_000, large: large! })

  const waits = await sellDuring(shop, createReport())
  addRow({
    name: `the longest that one of ${waits.length} sales waits meanwhile`,
    target: maxWaitMs,
    large: { all: Math.max(...waits) },
  })
}

/** Makes sales while other work is running, and returns how long each sale took. */
async function sellDuring(
  { sell }: Pick<Till, 'sell'>,
  work: Promise<unknown>,
  pause = 150,
): Promise<number[]> {
  let isFinished = false
  const markFinished = () => (isFinished = true)
  work.then(markFinished, markFinished)
  const waits: number[] = []
  while (!isFinished) {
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
  const shops = { 'the shop of five years': large, 'a shop without goods': (await bothKhataShops())[1] }
  for (const [shopName, shop] of Object.entries(shops)) {
    for (const step of ['preview', 'import']) {
      await shop.readUsage()
      const totalMs = await timeOnce(() => uploadSheet(shop, `/bulk/${step}/stock`, sheet))
      const { database } = await shop.readUsage()
      addRow({
        name: `a workbook of 2,000 phones in ${shopName}: one ${step}`,
        target: 10_000,
        large: { all: totalMs, database },
      })
    }
  }

  const sales = await sheetOfSales(imeis)
  for (const step of ['preview', 'import']) {
    const till = await openStockedTill(large, random)
    let totalMs = 0
    const waits = await sellDuring(
      till,
      timeOnce(() => uploadSheet(large, `/bulk/${step}/sales`, sales)).then(
        (milliseconds) => (totalMs = milliseconds),
      ),
    )
    addRow({ name: `a workbook of 2,000 sales, while a till sells: one ${step}`, large: { all: totalMs } })
    addRow({
      name: `the longest that one of ${waits.length} sales waits meanwhile`,
      target: maxWaitMs,
      large: { all: Math.max(...waits) },
    })
  }
}

async function uploadSheet(shop: Shop, path: string, sheet: FormData, rows = 2_000) {
  const { counts } = await shop.read<BulkImportResult>(path, sheet)
  if (counts.ok + counts.warn !== rows) throw new Error(`Not all rows were taken: ${JSON.stringify(counts)}`)
}

/** Opens a till with enough phones to sell for a while. */
async function openStockedTill(shop: Shop, random: SeededRandom) {
  const till = await openTill(shop)
  if (till.countShelf() >= 600) return till
  await uploadSheet(shop, '/bulk/import/stock', await sheetOfPhones(random, newImeis(random, 600)), 600)
  return openTill(shop)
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
    const till = await openStockedTill(large, random)
    let totalMs = 0
    const waits = await sellDuring(
      till,
      timeOnce(() => large.ask(path)).then((milliseconds) => (totalMs = milliseconds)),
    )
    addRow({ name: `${name}, while a till sells`, large: { all: totalMs } })
    addRow({
      name: `the longest that one of ${waits.length} sales waits meanwhile`,
      target: maxWaitMs,
      large: { all: Math.max(...waits) },
    })
  }
  await addMemoryRow(large, 'after the long imports and exports')
}

/** Finds the report and the exported file that make a till wait longest. */
async function timeWaits() {
  const [large] = await bothShops()
  const random = createSeededRandom('waits')
  const reportsWithDays = reports.filter(({ takesDays }) => takesDays)
  const groups = {
    reports: reportsWithDays.map(({ name, pathFor }) => ({ name, path: pathFor(periods.allTime) })),
    files: listExportPaths(periods.allTime),
  }
  for (const [kind, paths] of Object.entries(groups)) {
    const wantedPaths = paths.filter(isWanted)
    const longestWaits: { name: string; milliseconds: number }[] = []
    let till = await openStockedTill(large, random)
    for (const { name, path } of wantedPaths) {
      if (till.countShelf() < 400) till = await openStockedTill(large, random)
      const waits = []
      // Run each report three times. It is so fast that only a few sales can be measured beside a single run.
      for (let remainingRuns = kind === 'reports' ? 3 : 1; remainingRuns > 0; remainingRuns--)
        waits.push(...(await sellDuring(till, large.ask(path), 50)))
      const milliseconds = Math.max(...waits)
      longestWaits.push({ name, milliseconds })
      console.log(`    ${milliseconds.toFixed(0)}  ${name}`)
    }
    const [longestWait] = longestWaits.sort((a, b) => b.milliseconds - a.milliseconds)
    if (longestWait)
      addRow({
        name: `the longest that a sale waits beside any of ${wantedPaths.length} ${kind} over all time: ${longestWait.name}`,
        target: maxWaitMs,
        large: { all: longestWait.milliseconds },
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
    const DATA_DIR = join(scratchFolder, 'control')
    await mkdir(DATA_DIR)
    const controlRoom = await startServerWithCustomers({ DATABASE_URL, DATA_DIR })
    try {
      for (const [name, paths] of Object.entries(controlRoomPages)) {
        const [large] = await timeRepeatedly([controlRoom], ({ open }) => open(...paths), {
          warmUps: 7,
          maxRuns: 15,
          seconds: 1,
        })
        addRow({ name: `5,000 shops on PostgreSQL: ${name}`, target: 300, large: large! })
      }
    } finally {
      await controlRoom.stop()
    }
  })
}

function writePage() {
  const table = (rows: Row[], large = 'five years', small = 'half a year') =>
    [
      markdownRow(['in ms', 'target', large, 'of it database', small, 'of it database', 'ratio']),
      `|---|${'--:|'.repeat(6)}`,
      ...rows.map((row) => markdownRow(formatRowCells(row))),
    ].join('\n')
  const page = `# How fast a shop answers

Written by \`npm run bench\`, on ${availableParallelism()} cores under a load of ${percentile(machineLoads, 0.5).toFixed(1)}. Medians of the owner's requests through HTTP to a server on the embedded database, whose commits reach the disk.

The shop of five years has 20,000 units, 3,000 items, 40,000 sales, 10,000 people and 10,000 repairs; that of half a year the same trade a month, and the same 500 phones on its shelf. Two weeks are lived through the real routes and repeated by SQL, and the books must then pass their six checks. What does not depend on history may take ${maxGrowth} times as long in the large shop; other ratios stand in brackets.

${[table(summaryRows), ...remarks].join('\n\n')}

## A shop of nothing but khatas

Thirty lines of the ledger for each person, and nearly every khata open. The targets are what these took before the server knew goods and bills.

${table(khataRows, '10,000 people', '1,000 people')}

## One part

\`npm run bench -- stock writes\` measures only those, of ${Object.keys(parts).join(', ')}, and leaves this page alone. \`--only IMEI\` picks rows by their name, \`--statements\` prints the slowest statements above each row, and \`--keep folder\` keeps the filled shops for the next run of the same day.

## Every report

${table([...reportRows].sort((a, b) => a.name.split(',')[0]!.localeCompare(b.name.split(',')[0]!)))}
`
  return writeFile(new URL('../../docs/benchmark.md', import.meta.url), page)
}
