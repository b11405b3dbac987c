import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { cp, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium, type Page, type Request } from 'playwright-core'
import { afterAll, afterEach, expect, inject } from 'vitest'
import type { Language } from '../client/foundation/text/dictionary.ts'
import type { TextKey } from '../client/texts/index.ts'
import { splitLongWord } from '../contract/words/urdu.ts'
import { checkA11yOnEachScreen, findA11yProblems } from './accessibility.ts'

/*
 * Tests the whole product: a real server process with its own data folder, and a real browser.
 *
 *   const server = await startServer()
 *   const shop = await openPage(server, { language: 'ur', width: 390 })
 *   await signUp(shop)
 *   await shop.page.getByText(shop.say('home.greeting')).waitFor()
 *
 * Everything that a test file has started ends with it. A test also fails if an error occurs in a page, or if a page or panel
 * that it opens has accessibility problems (`accessibility.ts`).
 */

interface ServerProcess {
  folder: string
  /** What the server has printed so far. */
  readOutput: () => string
  /** Stops the server like Ctrl-C, or with `SIGKILL` like a power cut. Returns its exit code. */
  stop: (signal?: NodeJS.Signals) => Promise<number | null>
  /** Resolves with the exit code when the process ends. */
  ended: Promise<number | null>
}

export interface Server extends ServerProcess {
  baseUrl: string
}

const runningServers = new Set<ChildProcess>()
const tempFolders = new Set<string>()
let sharedBrowser: Promise<Browser> | undefined
const pageFaults: string[] = []

const openedPages: Page[] = []
/** The unfinished requests of each page. */
const pendingRequests = new WeakMap<Page, Set<Request>>()

afterEach(async () => {
  for (const page of openedPages.splice(0)) pageFaults.push(...(await findA11yProblems(page)))
  expect([...new Set(pageFaults.splice(0))], 'errors and accessibility problems in the opened pages').toEqual(
    [],
  )
})

afterAll(async () => {
  await (await sharedBrowser)?.close()
  sharedBrowser = undefined
  for (const server of runningServers) server.kill('SIGKILL')
  await Promise.all([...tempFolders].map((folder) => rm(folder, { recursive: true, force: true })))
})

export async function createTempFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'veltora-journey-'))
  tempFolders.add(folder)
  return folder
}

/** Starts a server on a free port and waits until it is ready. It has no shop yet, unless the given `DATA_DIR` contains one. */
export async function startServer(settings: Record<string, string> = {}): Promise<Server> {
  const folder = settings.DATA_DIR ?? join(await createTempFolder(), 'data')
  if (!settings.DATA_DIR) await cp(inject('emptyData'), folder, { recursive: true })
  const server = await launchServer({ ...settings, DATA_DIR: folder })
  const baseUrl = await new Promise<string>((resolve, reject) => {
    const timer = setInterval(() => {
      const [url] = /http:\/\/localhost:\d+/.exec(server.readOutput()) ?? []
      if (!url) return
      clearInterval(timer)
      resolve(url)
    }, 20)
    server.ended.then(() => {
      clearInterval(timer)
      reject(new Error(`The server did not start: ${server.readOutput()}`))
    })
  })
  return { ...server, baseUrl }
}

/** Starts a server without waiting, for tests that interrupt its start. */
export async function launchServer(settings: Record<string, string> = {}): Promise<ServerProcess> {
  const folder = settings.DATA_DIR ?? join(await createTempFolder(), 'data')
  const server = spawn(process.execPath, ['--import', 'tsx', 'server/main.ts'], {
    env: {
      PATH: process.env.PATH,
      HOST: '127.0.0.1',
      PORT: '0',
      DATA_DIR: folder,
      CHECK_ANSWERS: 'yes',
      ...settings,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  runningServers.add(server)
  let output = ''
  for (const stream of [server.stdout, server.stderr]) stream.on('data', (part) => (output += part))
  const ended = once(server, 'close').then(([code]) => {
    runningServers.delete(server)
    return code as number | null
  })
  return {
    folder,
    readOutput: () => output,
    ended,
    stop(signal = 'SIGINT') {
      server.kill(signal)
      return ended
    },
  }
}

/** A page on a device of its own, with empty storage. */
export interface Visit {
  page: Page
  server: Server
  /** Returns a text of the dictionary in the user's language. */
  say: (key: TextKey) => string
}

interface PageOptions {
  language?: Language
  width?: 360 | 390 | 1440
  /** The first path. Default: the sign-in page. */
  path?: string
  /** A browser that the test has started itself, for example with a camera. */
  browser?: Browser
}

/** Opens the sign-in page in a language. The widths: 360 is a small phone, 390 a normal one, 1440 a computer. */
export async function openPage(
  server: Server,
  { language = 'en', width = 1440, path = '/login', browser }: PageOptions = {},
): Promise<Visit> {
  if (!browser) sharedBrowser ??= chromium.launch({ executablePath: findHeadlessChromium() })
  const viewport = { width, height: { 360: 720, 390: 844, 1440: 900 }[width] }
  const device = await (browser ?? (await sharedBrowser)!).newContext({
    viewport,
    hasTouch: width < 1000,
    timezoneId: 'Asia/Karachi',
  })
  await device.addInitScript((locale) => localStorage.setItem('locale', locale), language)
  const page = await device.newPage()
  page.on('pageerror', (error) => pageFaults.push(String(error.stack)))
  page.on(
    'console',
    (line) => line.text().includes('Content Security Policy') && pageFaults.push(line.text()),
  )
  openedPages.push(page)
  const requests = new Set<Request>()
  pendingRequests.set(page, requests)
  page.on('request', (request) => requests.add(request))
  page.on('requestfinished', (request) => requests.delete(request))
  page.on('requestfailed', (request) => requests.delete(request))
  await checkA11yOnEachScreen(page, (found) => pageFaults.push(...found))
  await page.goto(server.baseUrl + path)
  return { page, server, say: (key) => splitLongWord(readText(key, language)) }
}

/** Waits until a page is complete: no request is running, and no spinner or placeholder is shown. */
export async function waitUntilSettled(page: Page) {
  const listUnfinished = async () => {
    const loadingElements = await page.evaluate(async () => {
      await new Promise((resolve) => requestIdleCallback(resolve))
      const parts = document.querySelectorAll('.animate-spin, .animate-pulse, #root:empty')
      return Array.from(parts, (element) => element.outerHTML)
    })
    return [...loadingElements, ...Array.from(pendingRequests.get(page)!, (request) => request.url())]
  }
  // Check twice, because an answer may start another request.
  await expect
    .poll(async () => [...(await listUnfinished()), ...(await listUnfinished())], { interval: 20 })
    .toEqual([])
}

/** Matches every name that begins with these words. The name of a button can contain more text after them. */
export const startingWith = (words: string) => new RegExp(`^${words.replace(/[^\p{L}\p{N}]/gu, '\\$&')}`)

/** A faster browser without windows. It can't save a page's data on the disk. Tests that need this use `findChromium`. */
export const findHeadlessChromium = () => process.env.HEADLESS_CHROMIUM ?? findChromium()

/** `npm test` sets `CHROMIUM` to the browser that it has found or installed. */
export const findChromium = () =>
  [process.env.CHROMIUM, '/usr/bin/chromium', '/usr/bin/google-chrome'].find(
    (path) => path && existsSync(path),
  )

function readText(key: TextKey, language: Language): string {
  const [namespace, ...path] = key.split('.')
  const file = new URL(`../client/texts/${namespace}.json`, import.meta.url)
  const texts = path.reduce((node, step) => node[step], JSON.parse(readFileSync(file, 'utf8')))
  return texts[['en', 'roman', 'ur'].indexOf(language)]
}

export const owner = { phone: '03004567890', password: 'bazaar 47' }

/** Creates a shop through the sign-up page and waits for its home screen. */
export async function signUp({ page, server, say }: Visit, shopName = 'Hall Road Mobiles', account = owner) {
  await page.goto(`${server.baseUrl}/signup`)
  await page.getByLabel(say('auth.shopName')).fill(shopName)
  await page.getByLabel(say('auth.ownerName')).fill('Bilal Ahmed')
  await page.getByLabel(say('auth.city')).fill('Lahore')
  await page.getByLabel(say('auth.phone')).fill(account.phone)
  await page.getByLabel(say('auth.password')).fill(account.password)
  await page.getByRole('button', { name: say('auth.signup') }).click()
  await page.getByTestId('profile-button').waitFor()
}

export async function signIn({ page, server, say }: Visit, account = owner) {
  await page.goto(`${server.baseUrl}/login`)
  await page.getByLabel(say('auth.phone')).fill(account.phone)
  await page.getByLabel(say('auth.password')).fill(account.password)
  await page.getByRole('button', { name: say('auth.login') }).click()
  await page.getByTestId('profile-button').waitFor()
}

/** Signs out and ends on the sign-in page. From the home screen, signing out leads to the website first. */
export async function signOut({ page, say }: Visit) {
  await page.getByTestId('profile-button').click()
  await page.getByTestId('profile-logout').click()
  // Without internet, the app asks for a confirmation first.
  const question = page.getByRole('dialog')
  await question.or(page.locator('a[href="/login"]:visible, input[type=password]')).first().waitFor()
  if (await question.isVisible()) await question.getByRole('button', { name: say('auth.logout') }).click()
  await page.waitForURL(/\/(login|welcome)$/)
  if (page.url().endsWith('/welcome')) await page.locator('a[href="/login"]:visible').click()
  await page.waitForURL('**/login')
}

/** Returns a function that sends API requests as the owner, like another device. */
export async function createOwnerClient({ baseUrl }: Server) {
  const headers: Record<string, string> = {}
  // biome-ignore lint/suspicious/noExplicitAny: the server holds its answers to the contract
  async function sendRequest(method: string, path: string, body?: object): Promise<any> {
    const response = await fetch(`${baseUrl}/api/v1${path}`, {
      method,
      headers: { ...headers, ...(body && { 'Content-Type': 'application/json' }) },
      ...(body && { body: JSON.stringify(body) }),
    })
    const text = await response.text()
    expect(response.ok, `${method} ${path}: ${text}`).toBe(true)
    return text && JSON.parse(text)
  }
  const { tokens, me } = await sendRequest('POST', '/auth/login', owner)
  Object.assign(headers, { Authorization: `Bearer ${tokens.access_token}`, 'X-Shop-Id': me.shops[0].id })
  return sendRequest
}

export async function scanCode(page: Page, code: string) {
  // A barcode scanner types one key per millisecond. This machine may be slower, so set the timestamps here.
  const session = await page.context().newCDPSession(page)
  const start = Date.now() / 1000
  for (const [index, key] of [...code, 'Enter'].entries()) {
    const keyEvent = { key, timestamp: start + index / 1000 }
    await session.send('Input.dispatchKeyEvent', {
      ...keyEvent,
      type: 'keyDown',
      text: key === 'Enter' ? '\r' : key,
    })
    await session.send('Input.dispatchKeyEvent', { ...keyEvent, type: 'keyUp' })
  }
}
