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
import { partLongWord } from '../contract/words/urdu.ts'
import { checkA11yOnEachScreen, findA11yProblems } from './accessibility.ts'

/*
 * The product as its users meet it: the real server process on a data folder of its own, and a real browser.
 *
 *   const server = await startServer()
 *   const shop = await openPage(server, { language: 'ur', width: 390 })
 *   await signUp(shop)
 *   await shop.page.getByText(shop.say('home.greeting')).waitFor()
 *
 * Whatever a file started ends with it. An error in a page fails the test, whatever the test looks at, and so
 * does a screen or sheet on its way that some people could not read or use (accessibility.ts).
 */

/** A server process, from its start on. */
export interface Launched {
  folder: string
  /** What it wrote on the screen so far. */
  said: () => string
  /** Ends it as Ctrl-C does, or as a power cut (`SIGKILL`). Answers its exit code. */
  stop: (signal?: NodeJS.Signals) => Promise<number | null>
  /** Its exit code, once it ends by itself. */
  ended: Promise<number | null>
}

export interface Server extends Launched {
  address: string
}

const running = new Set<ChildProcess>()
const folders = new Set<string>()
let usualBrowser: Promise<Browser> | undefined
const faults: string[] = []

const visited: Page[] = []
/** What each page has asked for and not got yet. */
const underWay = new WeakMap<Page, Set<Request>>()

afterEach(async () => {
  for (const page of visited.splice(0)) faults.push(...(await findA11yProblems(page)))
  expect([...new Set(faults.splice(0))], 'what went wrong in the pages').toEqual([])
})

afterAll(async () => {
  await (await usualBrowser)?.close()
  usualBrowser = undefined
  for (const server of running) server.kill('SIGKILL')
  await Promise.all([...folders].map((folder) => rm(folder, { recursive: true, force: true })))
})

export async function createTempFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'veltora-journey-'))
  folders.add(folder)
  return folder
}

/** Starts a server on a free port, and without any shop unless `DATA_DIR` brings some. */
export async function startServer(settings: Record<string, string> = {}): Promise<Server> {
  const folder = settings.DATA_DIR ?? join(await createTempFolder(), 'data')
  if (!settings.DATA_DIR) await cp(inject('emptyData'), folder, { recursive: true })
  const server = await launch({ ...settings, DATA_DIR: folder })
  const address = await new Promise<string>((open, fail) => {
    const looking = setInterval(() => {
      const [found] = /http:\/\/localhost:\d+/.exec(server.said()) ?? []
      if (!found) return
      clearInterval(looking)
      open(found)
    }, 20)
    server.ended.then(() => {
      clearInterval(looking)
      fail(new Error(`The server did not start: ${server.said()}`))
    })
  })
  return { ...server, address }
}

/** A start, the very first one unless `DATA_DIR` says otherwise, that may be cut off or refused. */
export async function launch(settings: Record<string, string> = {}): Promise<Launched> {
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
  running.add(server)
  let text = ''
  for (const stream of [server.stdout, server.stderr]) stream.on('data', (part) => (text += part))
  const ended = once(server, 'close').then(([code]) => {
    running.delete(server)
    return code as number | null
  })
  return {
    folder,
    said: () => text,
    ended,
    stop(signal = 'SIGINT') {
      server.kill(signal)
      return ended
    },
  }
}

/** A page of its own device: nothing is remembered from another one. */
export interface Visit {
  page: Page
  server: Server
  /** A text of the dictionary as this user reads it. */
  say: (key: TextKey) => string
}

interface PageOptions {
  language?: Language
  width?: 360 | 390 | 1440
  /** The first address, where it is not the sign-in screen's. */
  path?: string
  /** One that the test has started itself: with a camera, say. */
  browser?: Browser
}

/** Opens the sign-in screen in a language. `width` 360 is a small phone, 390 a usual one, 1440 a desktop. */
export async function openPage(
  server: Server,
  { language = 'en', width = 1440, path = '/login', browser }: PageOptions = {},
): Promise<Visit> {
  if (!browser) usualBrowser ??= chromium.launch({ executablePath: findChromium() })
  const size = { width, height: { 360: 720, 390: 844, 1440: 900 }[width] }
  const device = await (browser ?? (await usualBrowser)!).newContext({
    viewport: size,
    hasTouch: width < 1000,
    timezoneId: 'Asia/Karachi',
  })
  await device.addInitScript((locale) => localStorage.setItem('locale', locale), language)
  const page = await device.newPage()
  page.on('pageerror', (error) => faults.push(String(error.stack)))
  page.on('console', (line) => line.text().includes('Content Security Policy') && faults.push(line.text()))
  visited.push(page)
  const open = new Set<Request>()
  underWay.set(page, open)
  page.on('request', (request) => open.add(request))
  page.on('requestfinished', (request) => open.delete(request))
  page.on('requestfailed', (request) => open.delete(request))
  await checkA11yOnEachScreen(page, (found) => faults.push(...found))
  await page.goto(server.address + path)
  return { page, server, say: (key) => partLongWord(readText(key, language)) }
}

/** Until the page stands as it will stay: nothing is on its way to it, nothing left to draw, no placeholder in it. */
export async function waitUntilSettled(page: Page) {
  const findWork = async () => {
    const unfinished = await page.evaluate(async () => {
      await new Promise((idle) => requestIdleCallback(idle))
      const parts = document.querySelectorAll('.animate-spin, .animate-pulse, #root:empty')
      return Array.from(parts, (part) => part.outerHTML)
    })
    return [...unfinished, ...Array.from(underWay.get(page)!, (request) => request.url())]
  }
  // Twice, since an answer may ask for more.
  await expect.poll(async () => [...(await findWork()), ...(await findWork())], { interval: 20 }).toEqual([])
}

/** Of a button's name how it begins: that of its row may follow, and the "?" beside it is named after it. */
export const startingWith = (words: string) => new RegExp(`^${words.replace(/[^\p{L}\p{N}]/gu, '\\$&')}`)

/** `npm test` names the browser that it found or installed. */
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

/** Opens a shop through the sign-up screen, and stands in its frame. */
export async function signUp({ page, server, say }: Visit, shopName = 'Hall Road Mobiles', account = owner) {
  await page.goto(`${server.address}/signup`)
  await page.getByLabel(say('auth.shopName')).fill(shopName)
  await page.getByLabel(say('auth.ownerName')).fill('Bilal Ahmed')
  await page.getByLabel(say('auth.city')).fill('Lahore')
  await page.getByLabel(say('auth.phone')).fill(account.phone)
  await page.getByLabel(say('auth.password')).fill(account.password)
  await page.getByRole('button', { name: say('auth.signup') }).click()
  await page.getByTestId('profile-button').waitFor()
}

export async function signIn({ page, server, say }: Visit, account = owner) {
  await page.goto(`${server.address}/login`)
  await page.getByLabel(say('auth.phone')).fill(account.phone)
  await page.getByLabel(say('auth.password')).fill(account.password)
  await page.getByRole('button', { name: say('auth.login') }).click()
  await page.getByTestId('profile-button').waitFor()
}

/** Ends at the sign-in screen. From the home screen the way there leads over the website. */
export async function signOut({ page }: Visit) {
  await page.getByTestId('profile-button').click()
  await page.getByTestId('profile-logout').click()
  await page.waitForURL(/\/(login|welcome)$/)
  if (page.url().endsWith('/welcome')) await page.locator('a[href="/login"]:visible').click()
  await page.waitForURL('**/login')
}

/** The owner at another till. */
export async function createOwnerClient({ address }: Server) {
  const headers: Record<string, string> = {}
  // biome-ignore lint/suspicious/noExplicitAny: the server holds its answers to the contract
  async function ask(method: string, path: string, body?: object): Promise<any> {
    const response = await fetch(`${address}/api/v1${path}`, {
      method,
      headers: { ...headers, ...(body && { 'Content-Type': 'application/json' }) },
      ...(body && { body: JSON.stringify(body) }),
    })
    const text = await response.text()
    expect(response.ok, `${method} ${path}: ${text}`).toBe(true)
    return text && JSON.parse(text)
  }
  const { tokens, me } = await ask('POST', '/auth/login', owner)
  Object.assign(headers, { Authorization: `Bearer ${tokens.access_token}`, 'X-Shop-Id': me.shops[0].id })
  return ask
}

export async function scanCode(page: Page, code: string) {
  // Stamped as a scanner sends them, however busy this machine is.
  const keys = await page.context().newCDPSession(page)
  const start = Date.now() / 1000
  for (const [index, key] of [...code, 'Enter'].entries()) {
    const stroke = { key, timestamp: start + index / 1000 }
    await keys.send('Input.dispatchKeyEvent', {
      ...stroke,
      type: 'keyDown',
      text: key === 'Enter' ? '\r' : key,
    })
    await keys.send('Input.dispatchKeyEvent', { ...stroke, type: 'keyUp' })
  }
}
