import { mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { shopDay } from '../../contract/days.ts'
import { replaceByOldData } from '../testing/old-data.ts'
import { closeTestApp, newPhoneNumber, openTestApp, signInAsOwner } from '../testing/shop.ts'
import { backUp, listOutdatedBackups } from './backups.ts'
import { sql } from './database/database.ts'
import { openEmbeddedDatabase } from './database/embedded.ts'
import { createFileStore } from './files.ts'

test.each([
  {
    rule: '7 nightly and 4 monthly backups',
    days: ['2026-08-01', '2026-09-01', '2026-10-01', '2026-11-02', '2026-11-20', '2026-12-01', '2026-12-02'],
    newer: ['2026-12-21', '2026-12-22', '2026-12-23', '2026-12-24', '2026-12-25', '2026-12-26', '2026-12-27'],
    outdated: ['2026-08-01', '2026-11-20', '2026-12-02'],
  },
  { rule: 'all backups if there are only two', days: ['2026-12-26'], newer: ['2026-12-27'], outdated: [] },
  {
    rule: 'the last 2 copies from before updates',
    days: ['2026-09-09-before-058', '2026-10-10-before-060', '2026-12-20'],
    newer: ['2026-12-26-before-061', '2026-12-27'],
    outdated: ['2026-09-09-before-058'],
  },
])('the cleanup of old backups keeps $rule', ({ days, newer, outdated }) => {
  expect(listOutdatedBackups([...days, ...newer])).toEqual(outdated)
})

let folder: string
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'veltora-backups-'))
})
afterAll(() => rm(folder, { recursive: true }))
afterEach(() => vi.useRealTimers())

const phone = newPhoneNumber()

async function openShop(name: string) {
  const { app, database, environment } = await openTestApp({ DATA_DIR: join(folder, name) })
  const till = await signInAsOwner(app, phone)
  return {
    ...till,
    backUp: (settings = {}) => backUp(database, { ...environment, ...settings }),
    /** Returns the picture's path in the data folder. */
    async keepPicture() {
      const store = createFileStore(join(environment.DATA_DIR, 'files'))
      const path = await store.savePicture(till.shop, Buffer.from('\xff\xd8\xff picture', 'latin1'))
      return join('files', till.shop, path)
    },
  }
}

test('a backup made while the shop sells is consistent, and restores the shop if it replaces the data folder', {
  timeout: 300_000,
}, async () => {
  const shop = await openShop('data')
  const backups = join(folder, 'data-backups')
  const evening = (await shop.sell('Cable')).no
  const picture = await shop.keepPicture()

  let isMade = false
  const night = shop.backUp().finally(() => {
    isMade = true
  })
  const sold: string[] = []
  while (!isMade) sold.push((await shop.sell('Charger')).no)
  expect(await night).toBe(true)
  expect(sold.length).toBeGreaterThan(3)
  expect(await shop.backUp()).toBe(true)

  // Before the next night, add a backup that a power cut has left unfinished, and a file of the owner.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 86_400_000 })
  const [first] = await readdir(backups)
  const second = shopDay(new Date(Date.now() - 4 * 3_600_000))
  await mkdir(join(backups, `${second}.unfinished/database`), { recursive: true })
  await writeFile(join(backups, 'notes'), 'of the owner')
  expect(await shop.backUp()).toBe(true)
  expect((await readdir(backups)).sort()).toEqual([first, second, 'notes'])
  await closeTestApp()
  vi.useRealTimers()

  await rename(join(folder, 'data'), join(folder, 'data-old'))
  await rename(join(backups, first!), join(folder, 'data'))
  const restored = await openShop('data')
  const [{ no }] = await restored.ask('/sales?limit=1')
  const count = [evening, ...sold].indexOf(no) + 1
  // The backup contains every bill that was saved before the copying ended, and its money.
  expect(count).toBeGreaterThan(1)
  expect((await restored.ask('/ledger/accounts'))[0].balance).toBe(count * 300)
  expect((await restored.ask('/shop-audit/reconcile?preset=all_time')).ok).toBe(true)
  await restored.sell('Cover')
  for (const path of ['secret.key', picture])
    expect(await readFile(join(folder, 'data', path))).toEqual(await readFile(join(folder, 'data-old', path)))
})

test('backups dated in the future by a wrong clock get past dates, and don’t prevent later backups', {
  timeout: 300_000,
}, async () => {
  const shop = await openShop('ahead')
  const backups = join(folder, 'ahead-backups')
  const night = async (now: string) => {
    vi.useFakeTimers({ toFake: ['Date'], now: new Date(now) })
    expect(await shop.backUp()).toBe(true)
    return (await readdir(backups)).sort()
  }
  await night('2031-03-01T12:00+05:00')
  await night('2031-03-06T12:00+05:00')
  await night('2031-03-07T12:00+05:00')
  const nights = ['2031-03-01', '2031-03-02', '2031-03-03', '2031-03-04']
  expect(await night('2031-03-04T12:00+05:00')).toEqual(nights)
  // The clock was reset to the day on which the PC was built.
  expect(await night('2015-01-01T12:00+05:00')).toEqual(['2015-01-01', ...nights])
  vi.useRealTimers()
  await closeTestApp()
})

test('the home screen reports a missing backup until one succeeds', {
  timeout: 300_000,
}, async () => {
  const errorSpy = vi.spyOn(console, 'error').mockImplementation(() => {})
  const shop = await openShop('data')
  const countMissingBackups = async () => (await shop.ask('/reports/dashboard')).missing_backups
  expect(await countMissingBackups()).toBe(0)
  const unplugged = { BACKUP_DIR: join(folder, 'usb/veltora') }
  expect(await shop.backUp(unplugged)).toBe(false)
  expect(await shop.backUp(unplugged)).toBe(false)
  expect(await countMissingBackups()).toBe(1)
  expect(errorSpy.mock.lastCall?.[0]).toContain('There is no backup of')
  await mkdir(join(folder, 'usb'))
  expect(await shop.backUp(unplugged)).toBe(true)
  expect(await countMissingBackups()).toBe(0)
  await closeTestApp()
})

test('backups of other shops in the backup folder stay, and don’t prevent those of this one', {
  timeout: 300_000,
}, async () => {
  const errorSpy = vi.spyOn(console, 'error').mockImplementation(() => {})
  const shop = await openShop('data')
  const shared = join(folder, 'shared')
  const others = ['2015-11-10', '2015-11-11.unfinished']
  for (const day of others) {
    await mkdir(join(shared, day), { recursive: true })
    await writeFile(join(shared, day, 'secret.key'), 'of another shop')
  }
  expect(await shop.backUp({ BACKUP_DIR: shared })).toBe(true)
  const [tonight] = (await readdir(shared)).filter((name) => !others.includes(name))
  await writeFile(join(shared, tonight!, 'secret.key'), 'of another shop')
  expect(await shop.backUp({ BACKUP_DIR: shared })).toBe(false)
  expect(errorSpy.mock.lastCall?.[0]).toContain('Set BACKUP_DIR to a folder that nothing else uses')
  expect((await readdir(shared)).sort()).toEqual([...others, tonight])
  await closeTestApp()
})

test('an update backs up the data once before changing it, and changes nothing if the backup fails', {
  timeout: 300_000,
}, async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const DATA_DIR = join(folder, 'data')
  const backups = join(folder, 'before')
  const step = '228_leftovers.sql'
  const { database } = await openTestApp({ DATA_DIR })
  await replaceByOldData(database)
  // Let the migration fail at first: it can't drop a table that a view uses.
  await database.transaction((tx) => tx.script('create view in_use as select * from kept_part'))
  const runUpdate = async (settings: Record<string, string>) => {
    const { database } = await openTestApp({ DATA_DIR, ...settings })
    return database.transaction((tx) => tx.find(sql`select 1 as yes from migration where name = ${step}`))
  }

  const unplugged = runUpdate({ BACKUP_DIR: join(folder, 'unplugged/veltora') })
  await expect(unplugged).rejects.toThrow('Nothing was changed. Make room')
  await expect(runUpdate({ BACKUP_DIR: backups })).rejects.toThrow(`${step} failed`)
  const { pool, close } = await openEmbeddedDatabase(DATA_DIR)
  await pool.query('drop view in_use')
  await close()
  expect(await runUpdate({ BACKUP_DIR: backups })).toBeTruthy()
  await closeTestApp()
  const copies = await readdir(backups)
  expect(copies).toEqual([expect.stringMatching(/^\d{4}-\d\d-\d\d-before-225$/)])

  // The backup contains the data before the update, so a server that starts with this data runs the update again.
  const again = join(folder, 'again')
  await openTestApp({ DATA_DIR: join(backups, copies[0]!), BACKUP_DIR: again })
  expect(await readdir(again)).toEqual(copies)
  await closeTestApp()
})
