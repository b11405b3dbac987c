import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Party } from '../contract/parties.ts'
import type { Device } from '../contract/stock/devices.ts'
import { luhnValid } from '../contract/stock/values.ts'
import type { SaleRequest, SaleRow, SavedSale } from '../contract/trade/sales.ts'
import type { SignInAnswer } from '../contract/users/users.ts'
import {
  createOwnerClient,
  createTempFolder,
  findChromium,
  launchServer,
  openPage,
  owner,
  type Server,
  signIn,
  signUp,
  startServer,
} from './harness.ts'

/**
 * Creates a client that sends API requests without a browser. It signs up a shop once, and stays signed in when the server
 * restarts.
 */
async function createTillClient({ baseUrl: address }: Server) {
  const post = (path: string, body: object, headers = {}, server = address) =>
    fetch(`${server}/api/v1/${path}`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headers },
      body: JSON.stringify(body),
    })
  const shop = { shop_name: 'Hall Road Mobiles', owner_name: 'Bilal', locale: 'en', ...owner }
  const { tokens, me } = (await (await post('auth/signup', shop)).json()) as SignInAnswer
  const headers = { authorization: `Bearer ${tokens.access_token}`, 'x-shop-id': String(me.active_shop_id) }
  return {
    /** True once the server has answered that the customer is saved. */
    save: (name: string) =>
      post('parties', { name, kinds: ['customer'] }, headers).then(
        (answer) => answer.ok,
        () => false,
      ),
    /** Returns the saved bill, or `undefined` if no answer came. */
    async sell({ baseUrl: address }: Server, key: string, sale: SaleRequest) {
      const answer = await post('sales', sale, { ...headers, 'idempotency-key': key }, address).catch(
        () => null,
      )
      expect(answer?.status ?? 200).toBeLessThan(300)
      return (await answer?.json().catch(() => undefined)) as SavedSale | undefined
    },
    async list({ baseUrl: address }: Server) {
      const answer = await fetch(`${address}/api/v1/parties`, { headers })
      return ((await answer.json()) as Party[]).map(({ name }) => name)
    },
  }
}

test('a power cut during a hundred concurrent writes loses none that the server has confirmed', async () => {
  const server = await startServer()
  const till = await createTillClient(server)
  const saved: string[] = []
  const writes = Array.from({ length: 100 }, async (_, no) => {
    const name = `Customer ${no}`
    if (!(await till.save(name))) return
    saved.push(name)
    if (saved.length === 40) void server.stop('SIGKILL')
  })
  await Promise.all(writes)
  expect(saved.length).toBeLessThan(100)

  const next = await startServer({ DATA_DIR: server.folder })
  expect(await till.list(next)).toEqual(expect.arrayContaining(saved))
})

test('after repeated SIGTERM signals, the server answers all running requests before it exits', async () => {
  const server = await startServer()
  const till = await createTillClient(server)
  const saved: string[] = []
  let stopTimer: NodeJS.Timeout | undefined
  const writes = Array.from({ length: 100 }, async (_, no) => {
    const name = `Customer ${no}`
    if (await till.save(name)) saved.push(name)
    stopTimer ??= setInterval(() => void server.stop('SIGTERM'), 10)
  })
  await Promise.all(writes)
  expect(await server.ended).toBe(0)
  clearInterval(stopTimer)

  const next = await startServer({ DATA_DIR: server.folder })
  expect((await till.list(next)).sort()).toEqual(saved.sort())
})

test('a power cut while eight tills sell loses no confirmed sale, and resending all sales creates no duplicate', async () => {
  const server = await startServer()
  const till = await createTillClient(server)
  const ask = await createOwnerClient(server)
  const [model] = await ask('GET', '/catalogue/models?q=Galaxy A15')
  const cable = await ask('POST', '/accessories', {
    name: 'Cable',
    category: 'cable',
    price: 300,
    opening_qty: 200,
    opening_cost: 150,
  })
  const sales: SaleRequest[] = []
  for (let no = 0; no < 64; no++) {
    // Most bills have no phone: only the idempotency key keeps them from being saved twice.
    const phone: Device | undefined =
      no % 4
        ? undefined
        : await ask('POST', '/devices/opening-stock', {
            brand_id: model.brand_id,
            model_id: model.id,
            condition: 'box_pack',
            pta_status: 'pta_approved',
            cost_price: 40_000,
            imei1: [...'0123456789'].map((digit) => `356938030000${10 + no}${digit}`).find(luhnValid),
          })
    const devices = phone ? [{ device_id: phone.id, price: 45_000 }] : []
    const misc = [{ accessory_id: cable.id, description: 'Cable', qty: 1, unit_price: 300 }]
    sales.push({ devices, misc, paid: phone ? 45_300 : 300 })
  }

  const answered = new Map<number, string>()
  let sent = 0
  const sellRemaining = async () => {
    for (let no = sent++; sales[no]; no = sent++) {
      const bill = await till.sell(server, `sale ${no}`, sales[no]!)
      if (bill && answered.set(no, bill.no).size === 24) void server.stop('SIGKILL')
    }
  }
  await Promise.all(Array.from({ length: 8 }, sellRemaining))
  await server.ended
  expect(answered.size).toBeLessThan(sales.length)

  const next = await startServer({ DATA_DIR: server.folder })
  const askNext = await createOwnerClient(next)
  const listBills = async () =>
    ((await askNext('GET', '/sales?limit=200')) as SaleRow[]).map(({ no }) => no).sort()
  expect(await listBills()).toEqual(expect.arrayContaining([...answered.values()]))

  const again = await Promise.all(
    sales.map(async (sale, no) => (await till.sell(next, `sale ${no}`, sale))?.no),
  )
  for (const [no, first] of answered) expect(again[no]).toBe(first)
  expect(await listBills()).toEqual([...again].sort())
  expect((await askNext('GET', `/accessories/${cable.id}`)).qty).toBe(200 - 64)
  expect((await askNext('GET', '/ledger/accounts'))[0].balance).toBe(16 * 45_000 + 64 * 300)
  expect((await askNext('GET', '/shop-audit/reconcile?preset=all_time')).ok).toBe(true)
})

test('if a disk write fails, the server exits without confirming the unsaved record', async () => {
  const failureFile = join(await createTempFolder(), 'the disk fails')
  // Simulates a broken disk: flushing fails as soon as this file exists.
  const brokenDisk = `
    import fs from 'node:fs'
    import { syncBuiltinESMExports } from 'node:module'
    const flush = fs.fdatasyncSync
    fs.fdatasyncSync = (file) => {
      if (fs.existsSync(${JSON.stringify(failureFile)})) throw Object.assign(new Error('EIO'), { code: 'EIO' })
      flush(file)
    }
    syncBuiltinESMExports()`
  const server = await startServer({
    NODE_OPTIONS: `--import data:text/javascript,${encodeURIComponent(brokenDisk)}`,
  })
  const till = await createTillClient(server)
  expect(await till.save('Before')).toBe(true)
  await writeFile(failureFile, '')
  expect(await till.save('After')).toBe(false)
  expect(await server.ended).toBe(1)
  expect(server.readOutput()).toContain('The database stopped: could not fsync file')

  const next = await startServer({ DATA_DIR: server.folder })
  expect(await till.list(next)).toContain('Before')
})

test('a server whose first start was interrupted starts normally the next time', async () => {
  const first = await launchServer()
  await vi.waitUntil(() => existsSync(join(first.folder, 'database.new', 'PG_VERSION')), { timeout: 90_000 })
  await first.stop('SIGKILL')
  const next = await startServer({ DATA_DIR: first.folder })
  expect(await (await createTillClient(next)).save('First customer')).toBe(true)
})

/** Starts a browser that stores its data in this folder, so that the data survives when the browser is killed. */
async function openPersistentBrowser(folder: string) {
  const options = ['--headless', '--no-sandbox', '--remote-debugging-port=0', `--user-data-dir=${folder}`]
  const browser = spawn(findChromium()!, options, { stdio: ['ignore', 'ignore', 'pipe'] })
  onTestFinished(() => void browser.kill('SIGKILL'))
  let said = ''
  browser.stderr.on('data', (part) => (said += part))
  const address = await vi.waitUntil(() => /ws:\S+/.exec(said)?.[0], 30_000)
  const [context] = (await chromium.connectOverCDP(address)).contexts()
  return { page: await context!.newPage(), cut: () => browser.kill('SIGKILL') }
}

test('an expense entered offline survives a power cut at the till and is sent later', async () => {
  const server = await startServer()
  const visit = await openPage(server)
  const { say } = visit
  await signUp(visit)
  const folder = await createTempFolder()

  const before = await openPersistentBrowser(folder)
  await signIn({ ...visit, page: before.page })
  await before.page.keyboard.press('F8')
  await before.page
    .getByRole('button', { name: say('expense.new'), exact: true })
    .last()
    .click()
  await before.page.context().setOffline(true)
  const sheet = before.page.getByRole('dialog')
  await sheet.getByRole('button', { name: 'Shop rent', exact: true }).click()
  await sheet.getByLabel(say('expense.amount'), { exact: true }).fill('700')
  await sheet.getByRole('button', { name: say('common.save'), exact: true }).click()
  await sheet.waitFor({ state: 'detached' })
  before.cut()

  const after = await openPersistentBrowser(folder)
  await after.page.goto(`${server.baseUrl}/login`)
  // The power cut may have lost the sign-in, too.
  const phone = after.page.getByLabel(say('auth.phone'))
  await phone.or(after.page.getByTestId('profile-button')).waitFor()
  if (await phone.isVisible()) await signIn({ ...visit, page: after.page })
  const ask = await createOwnerClient(server)
  await expect.poll(() => ask('GET', '/expenses'), { timeout: 20_000 }).toMatchObject([{ amount: 700 }])
})
