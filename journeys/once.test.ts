import type { Page, Route } from 'playwright-core'
import { expect, test } from 'vitest'
import type { TextKey } from '../client/texts/index.ts'
import {
  createOwnerClient,
  openPage,
  scanCode,
  signUp,
  startingWith,
  startServer,
  type Visit,
  waitUntilSettled,
} from './harness.ts'
import { createPageActions } from './page-actions.ts'

/*
 * The connection breaks after the server has saved a write, and before its answer arrives. The user then goes back, reloads the
 * page, or taps the same button again.
 */

async function openShop() {
  const server = await startServer()
  const till = await openPage(server, { width: 390 })
  await signUp(till)
  const ask = await createOwnerClient(server)
  const stock = { opening_qty: 100, opening_cost: 150 }
  const cable = await ask('POST', '/accessories', { name: 'Cable', category: 'cable', price: 300, ...stock })
  await ask('POST', '/parties', { name: 'Sajid Butt', kinds: ['customer', 'supplier'] })
  return { server, till, ask, cable }
}

/** The next write to this path is saved, but its answer never arrives. `saved` resolves when the server has saved it. */
async function loseAnswer(page: Page, path: string) {
  let markSaved = () => {}
  const saved = new Promise<void>((done) => (markSaved = done))
  const address = `**/api/v1/${path}`
  let isLost = false
  const lose = async (route: Route) => {
    if (isLost || route.request().method() !== 'POST') return route.fallback()
    isLost = true
    await route.fetch()
    markSaved()
  }
  await page.route(address, lose)
  return { saved }
}

/** Opens the home screen, and returns with the browser's back button. */
async function homeAndBack({ page, say }: Visit) {
  await page
    .getByRole('link', { name: startingWith(say('nav.home')) })
    .last()
    .click()
  await page.waitForURL(/\/$/)
  await page.goBack()
}

test('a sale whose response was lost is booked once, even after going back, a reload and a second tap', async () => {
  const { till, ask, cable } = await openShop()
  const { page, say } = till
  const { tap } = createPageActions(till)
  await page
    .getByRole('link', { name: startingWith(say('counter.sell')) })
    .first()
    .click()
  await page.getByRole('heading', { name: say('counter.sell') }).waitFor()
  await scanCode(page, cable.sku)
  await page.getByTestId('cart-line').waitFor()
  await page.getByRole('checkbox', { name: say('sale.walkInTick') }).check()
  const { saved } = await loseAnswer(page, 'sales')
  await tap('sale.complete')
  await saved
  await homeAndBack(till)
  // The sale is still being sent, so it can't be completed again.
  await page.getByTestId('cart-line').waitFor()
  expect(await page.getByRole('button', { name: say('sale.complete') }).count()).toBe(0)
  await page.reload()
  await page.getByRole('heading', { name: say('counter.sell') }).waitFor()
  await tap('sale.complete')
  await page.getByText(say('sale.created')).waitFor()
  expect(await ask('GET', '/sales')).toHaveLength(1)
  expect((await ask('GET', `/accessories/${cable.id}`)).qty).toBe(99)

  // A saved sale must not stay as a draft.
  await page.reload()
  await waitUntilSettled(page)
  expect(await page.getByTestId('cart-line').count()).toBe(0)
})

test('a payment or expense typed anew after a lost response is saved once; after a confirmed save, it is saved again', async () => {
  const { server, till, ask } = await openShop()
  const { page, say } = till
  const { tap, write } = createPageActions(till)
  async function spend() {
    await page.goto(`${server.baseUrl}/expenses`)
    await tap('expense.new')
    await page.getByRole('dialog').getByRole('button', { name: 'Shop rent', exact: true }).click()
    await write('expense.amount', '700')
    await tap('common.save')
  }
  async function receive() {
    await page.goto(`${server.baseUrl}/khata`)
    await waitUntilSettled(page)
    await page.getByRole('button', { name: say('counter.gotMoney') }).click()
    await page.getByRole('dialog').getByText('Sajid Butt').click()
    await write('common.amount', '500')
    await tap('party.receive')
  }
  const countRecords = async () => [
    (await ask('GET', '/expenses')).length,
    (await ask('GET', '/payments')).length,
  ]
  for (const [path, enter] of [
    ['expenses', spend],
    ['payments', receive],
  ] as const) {
    const { saved } = await loseAnswer(page, path)
    await enter()
    await saved
    // Entering the same record again loads a new page, so the first page never reads an answer.
    await enter()
    await waitUntilSettled(page)
  }
  expect(await countRecords()).toEqual([1, 1])
  await spend()
  await receive()
  await waitUntilSettled(page)
  expect(await countRecords()).toEqual([2, 2])
})

test('a return, an exchange and a repair delivery are each booked once if the response is lost and the user retries', async () => {
  const { server, till, ask, cable } = await openShop()
  const { page, say } = till
  const { tap, write, addPhone } = createPageActions(till)
  const [sajid] = await ask('GET', '/parties')
  const [model] = await ask('GET', '/catalogue/models?q=Galaxy A15')
  const phone = {
    brand_id: model.brand_id,
    model_id: model.id,
    imei1: '356938035643809',
    condition: 'box_pack',
  }
  await ask('POST', '/devices/opening-stock', { ...phone, cost_price: 40_000, asking_price: 45_000 })
  const misc = [{ description: 'Cable', qty: 1, unit_price: 300, accessory_id: cable.id }]
  const sale = await ask('POST', '/sales', { party_id: sajid.id, misc, paid: 300 })
  const repairedPhone = { party_id: sajid.id, device_desc: 'Samsung A54', fault_codes: ['screen'] }
  const repair = await ask('POST', '/repairs', repairedPhone)
  await ask('PATCH', `/repairs/${repair.id}`, {
    status: 'repaired',
    labour: 2_000,
  })
  const readCash = async () => (await ask('GET', '/ledger/accounts'))[0].balance

  /** Taps the button twice. The first request is saved, but its answer is lost. */
  async function saveTwice(path: string, button: TextKey) {
    await page.route(
      `**/api/v1/${path}`,
      async (route) => {
        await route.fetch()
        await route.abort()
      },
      { times: 1 },
    )
    await tap(button)
    await page.getByText(/^No answer came, so this may have been saved already/).waitFor()
    await tap(button)
  }

  await page.goto(`${server.baseUrl}/return/new?invoice=${sale.id}`)
  await tap('ret.reason.fault')
  await tap('counter.returnBtn')
  await saveTwice('returns/sale', 'ret.cf.confirm')
  await page.getByText(say('counter.returnDone')).waitFor()
  expect([(await ask('GET', `/accessories/${cable.id}`)).qty, await readCash()]).toEqual([100, 0])

  await page.goto(`${server.baseUrl}/repairs/${repair.id}`)
  await tap('counter.giveBackCustomer')
  await saveTwice(`repairs/${repair.id}/deliver`, 'counter.giveBackCustomer')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(await readCash()).toBe(2_000)

  await page.goto(`${server.baseUrl}/exchange/new`)
  await page.getByText('Sajid Butt').click()
  await tap('common.next')
  await addPhone('490154203237518', '20000', 'exchange.addOld')
  await tap('common.next')
  await tap('exchange.pickNew')
  await page.getByText(phone.imei1).click()
  await tap('common.next')
  await write('sale.paidNow', '25000')
  await saveTwice('exchanges', 'exchange.confirm')
  await page.getByText(say('exchange.done')).waitFor()
  expect(await readCash()).toBe(27_000)
})
