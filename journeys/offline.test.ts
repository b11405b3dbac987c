import { expect, test } from 'vitest'
import type { TextKey } from '../client/texts/index.ts'
import { addDays, shopDay } from '../contract/days.ts'
import {
  createOwnerClient,
  openPage,
  scanCode,
  signIn,
  signOut,
  signUp,
  startingWith,
  startServer,
  type Visit,
} from './harness.ts'

const hamza = { name: 'Hamza', phone: '03011112222', password: 'counter 12' }
const usman = { name: 'Usman', phone: '03013334444', password: 'counter 34' }
const imei = '356938035643809'

/** Creates a shop with two salesmen, a customer, a dealer, a phone at 45,000 and a hundred cables at 300. */
async function openShop() {
  const server = await startServer()
  await signUp(await openPage(server))
  const ask = await createOwnerClient(server)
  for (const salesman of [hamza, usman]) await ask('POST', '/staff', { ...salesman, role: 'salesman' })
  const [model] = await ask('GET', '/catalogue/models?q=Galaxy A15')
  await ask('POST', '/devices/opening-stock', {
    brand_id: model.brand_id,
    model_id: model.id,
    imei1: imei,
    condition: 'box_pack',
    cost_price: 40_000,
    asking_price: 45_000,
  })
  const stock = { opening_qty: 100, opening_cost: 150 }
  const cable = await ask('POST', '/accessories', { name: 'Cable', category: 'cable', price: 300, ...stock })
  await ask('POST', '/parties', { name: 'Sajid Butt', kinds: ['customer'] })
  await ask('POST', '/parties', { name: 'Lahori Traders', kinds: ['supplier'] })
  return { server, ask, cable }
}

const countWaiting = (page: Visit['page']): Promise<number> =>
  page.evaluate(() => JSON.parse(localStorage.getItem('veltora.outbox')!).queue.length)

/** Actions of a salesman. He navigates with function keys and buttons, never by URL. */
function createTillActions(visit: Visit) {
  const { page, say } = visit
  const press = (name: string) => page.getByRole('button', { name, exact: true }).last().click()
  const tap = (key: TextKey) => press(say(key))
  const write = (key: TextKey, text: string) => page.getByLabel(say(key), { exact: true }).last().fill(text)
  /** Presses the key again if it had no effect, because a panel was still closing. */
  const go = (fkey: string, path: string) =>
    expect
      .poll(() => page.keyboard.press(fkey).then(() => page.url()), { interval: 2_000, timeout: 30_000 })
      .toContain(path)
  return {
    press,
    tap,
    write,
    key: (name: string) => page.keyboard.press(name),
    async spend(amount: number) {
      await go('F8', '/expenses')
      await tap('expense.new')
      await page
        .getByRole('dialog')
        .getByRole('button', { name: /^(Shop rent|دکان کا کرایہ)$/ })
        .click()
      await write('expense.amount', String(amount))
      await tap('common.save')
      await page.getByRole('dialog').waitFor({ state: 'detached' })
    },
    async receive(amount: number) {
      await go('F4', '/khata')
      // Don't match the whole name: this button contains more text.
      await page.getByRole('button', { name: say('counter.gotMoney') }).click()
      await page.getByRole('dialog').getByText('Sajid Butt').click()
      await write('common.amount', String(amount))
      await tap('party.receive')
      await page.getByRole('dialog').getByRole('alert').waitFor()
      await page.keyboard.press('Escape')
      await page.getByRole('dialog').waitFor({ state: 'detached' })
    },
    async sell(barcode: string, price: number) {
      await go('F2', '/sale/new')
      await page.getByRole('heading', { name: say('counter.sell') }).waitFor()
      await page.getByTestId('cart-line').waitFor({ state: 'detached' })
      await scanCode(page, barcode)
      await page.getByTestId('cart-line').waitFor()
      await write('sale.unitPrice', String(price))
      await page.getByRole('checkbox', { name: say('sale.walkInTick') }).check()
      await tap('sale.complete')
      await page.getByTestId('sale-total').waitFor({ state: 'detached' })
    },
  }
}

/** Waits until the app has cached what the counter needs offline. The app loads this data when it is idle. */
const waitUntilCached = ({ page }: Visit) =>
  expect
    .poll(
      () =>
        page.evaluate(
          () => localStorage.getItem('veltora.cache')?.split(',"/api/v1/catalogue/models').length ?? 0,
        ),
      {
        timeout: 90_000,
      },
    )
    .toBeGreaterThan(8)

const badGateway = { status: 502, contentType: 'text/html', body: '<h1>502 Bad Gateway</h1>' }

test.each([
  {
    problem: 'has no internet',
    setDown: (page: Visit['page'], isDown: boolean) => page.context().setOffline(isDown),
  },
  {
    problem: 'gets only a proxy’s errors',
    setDown: (page: Visit['page'], isDown: boolean) =>
      isDown ? page.route('**/api/**', (route) => route.fulfill(badGateway)) : page.unroute('**/api/**'),
  },
])(
  'a till that $problem can still sell, buy, record an expense and receive a payment',
  async ({ setDown }) => {
    const { server, ask } = await openShop()
    const till = await openPage(server, { width: 390, language: 'ur' })
    const { page, say } = till
    await signIn(till, hamza)
    await waitUntilCached(till)
    await setDown(page, true)
    const { press, tap, write, key, spend, receive } = createTillActions(till)

    await key('F2')
    await page.getByText(imei).click()
    await page.getByRole('checkbox', { name: say('sale.walkInTick') }).check()
    await tap('sale.complete')
    await tap('confirm.go')
    await page.getByTestId('sale-total').waitFor({ state: 'detached' })

    await key('F3')
    await page.getByRole('button', { name: startingWith(say('purchase.fromDealer')) }).click()
    await page.getByText('Lahori Traders').click()
    await tap('common.next')
    await tap('purchase.addDevice')
    await page.getByRole('dialog').getByRole('textbox').first().fill('490154203237518')
    await page
      .getByRole('dialog')
      .getByRole('button', { name: /^سام ?سنگ$/ })
      .click()
    await write('stock.model', 'Galaxy A15')
    await press('Galaxy A15')
    await write('purchase.cost', '30000')
    await tap('common.add')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    await tap('counter.putInStock')
    await page.getByLabel(say('purchase.review.ok')).check()
    await tap('counter.putInStock')
    await page.getByRole('dialog').waitFor({ state: 'detached' })

    await spend(700)
    await receive(1_000)

    await setDown(page, false)
    await expect.poll(() => countWaiting(page)).toBe(0)
    expect(await ask('GET', '/sales')).toMatchObject([{ total: 45_000 }])
    expect(await ask('GET', '/purchases')).toMatchObject([{ total: 30_000, party_name: 'Lahori Traders' }])
    expect(await ask('GET', '/expenses')).toMatchObject([{ amount: 700 }])
    expect(await ask('GET', '/payments')).toMatchObject([{ amount: 1_000, party_name: 'Sajid Butt' }])
  },
  300_000,
)

test('screens are still cached for offline use if the connection drops for three seconds while they load', async () => {
  const { server } = await openShop()
  const till = await openPage(server, { width: 390 })
  const { page, say } = till
  await signIn(till, hamza)
  const line = (isCut: boolean) => page.context().setOffline(isCut)
  const browser = await page.context().newCDPSession(page)
  /** Simulates the first start after an update, when no file is cached. */
  async function reloadWithoutCache() {
    await browser.send('Network.clearBrowserCache')
    await page.reload()
    await page.getByTestId('profile-button').waitFor()
  }

  // A screen that isn't cached yet shows why it can't be opened, and opens after a retry when the connection is back.
  await reloadWithoutCache()
  await line(true)
  await page.keyboard.press('F2')
  const again = page.getByRole('button', { name: say('offline.retry') })
  await again.waitFor()
  await page.getByText('No internet connection').waitFor()
  await line(false)
  await again.click()
  await page.getByText(imei).waitFor()

  await page.evaluate(() => localStorage.removeItem('veltora.cache'))
  await reloadWithoutCache()
  // By now the app has begun to load the other screens in advance.
  await page.waitForTimeout(4_500)
  await line(true)
  await page.waitForTimeout(3_000)
  await line(false)
  await waitUntilCached(till)
  await line(true)
  for (const key of ['F3', 'F4', 'F8', 'F2']) {
    await page.keyboard.press(key)
    await page.getByRole('heading', { level: 1 }).waitFor()
  }
  await page.getByText(imei).waitFor()
}, 300_000)

test('two salesmen on one till with a bad connection: each entry is saved once, under the name of its user', async () => {
  const { server, ask, cable } = await openShop()
  const till = await openPage(server)
  const { page, say } = till
  const { sell, spend, receive } = createTillActions(till)

  // Of three writes, the first is saved but its answer is lost, the second succeeds, and the third never arrives.
  let line: 'good' | 'flickers' | 'gone' = 'flickers'
  let sent = 0
  await page.route(/api\/v1\/(sales|expenses|payments)$/, async (route) => {
    if (route.request().method() !== 'POST' || line === 'good') return route.continue()
    const fate = line === 'gone' ? 0 : ++sent % 3
    if (fate === 2) return route.continue()
    if (fate === 1) await route.fetch()
    return route.abort()
  })
  async function work(amounts: number[]) {
    for (const amount of amounts) {
      await sell(cable.barcode, 300 + amount)
      await spend(amount)
      await receive(amount)
    }
  }

  await signIn(till, hamza)
  await work([1, 2, 3])
  line = 'gone'
  await work([4, 5])
  await signOut(till)

  await signIn(till, usman)
  await work([10, 20])
  line = 'flickers'
  await work([30, 40])
  await page.reload()
  await page.getByTestId('profile-button').waitFor()
  await work([50])
  line = 'good'
  // The app sends Usman's entries automatically, and keeps Hamza's until Hamza signs in.
  await expect.poll(() => countWaiting(page), { timeout: 60_000 }).toBeGreaterThanOrEqual(6)
  await page.getByTestId('offline-banner').click()
  await page.getByRole('dialog').getByText(say('offline.ofColleague')).first().waitFor()
  expect(
    await page
      .getByRole('dialog')
      .getByRole('button', { name: say('crud.delete') })
      .count(),
  ).toBe(0)
  await page.keyboard.press('Escape')
  await signOut(till)

  await signIn(till, hamza)
  await expect.poll(() => countWaiting(page), { timeout: 60_000 }).toBe(0)
  const figures = (user_name: string, one: number) => ({
    user_name,
    sales_count: 5,
    sales_total: 1_500 + 15 * one,
    expenses_total: 15 * one,
    received: 1_500 + 30 * one,
  })
  // Include the previous day, because the test may have begun before midnight.
  const yesterday = addDays(shopDay(new Date()), -1)
  expect(await ask('GET', `/staff-activity?date_from=${yesterday}`)).toEqual(
    expect.arrayContaining(
      [figures('Hamza', 1), figures('Usman', 10)].map((row) => expect.objectContaining(row)),
    ),
  )
}, 600_000)
