import { expect, test } from 'vitest'
import type { TextKey } from '../client/texts/index.ts'
import {
  createOwnerClient,
  openPage,
  owner,
  scanCode,
  signIn,
  signUp,
  startServer,
  type Visit,
} from './harness.ts'

const imeis = ['356938035643809', '490154203237518', '352099001761481', '358240051111110']
const salesman = { phone: '03011112222', password: 'counter 12' }
const pin = '4821'

const counters = [
  { language: 'ur', width: 390 },
  { language: 'en', width: 1440 },
] as const

test.each(counters)(
  'a phone and two cables are sold by scanning them, partly on udhaar ($language, $width)',
  async (look) => {
    const { till, ask, cable } = await openShop(look)
    await till.scan(imeis[0]!, 1)
    // The price field has the focus while the next code is scanned.
    await till.write('counter.soldFor', '46000')
    await till.scan(cable.barcode, 2)
    await till.scan(cable.barcode, 2)
    await till.shows('Rs. 46,600')
    await till.page.reload()
    await till.shows('Rs. 46,600')

    await till.page
      .locator('[data-part=payment]')
      .getByRole('button', { name: till.say('counter.udhaar'), exact: true })
      .click()
    await till.page.getByText('Usman Ghani').click()
    await till.write('counter.paidNowOpt', '30000')
    await till.tap('sale.complete')
    await till.tap('confirm.go')
    await till.page.getByRole('alert').getByText('16,600').waitFor()

    expect(await ask('GET', '/sales')).toMatchObject([
      { total: 46_600, balance_due: 16_600, party_name: 'Usman Ghani' },
    ])
    expect(await ask('GET', `/accessories/${cable.id}`)).toMatchObject({ qty: 8 })
    expect((await ask('GET', '/ledger/accounts'))[0]).toMatchObject({ balance: 30_000 })

    await till.tap('counter.newSale')
    await till.scan(imeis[0]!, 0)
    await till.page.getByText(till.say('barcode.notSellable')).waitFor()
  },
)

test.each(counters)(
  'a refused offline sale does not block other sales, and can be corrected and booked later ($language, $width)',
  async (look) => {
    const { till, ask, cable, phones } = await openShop(look)
    const { page } = till
    await page.context().setOffline(true)
    await ask('POST', '/sales', { devices: [{ device_id: phones[1].id, price: 47_000 }], paid: 47_000 })

    const udhaar = page
      .locator('[data-part=payment]')
      .getByRole('button', { name: till.say('counter.udhaar'), exact: true })
    for (const codes of [[imeis[0]], [imeis[1], cable.barcode], [imeis[2], cable.barcode]]) {
      for (const [index, code] of codes.entries()) await till.scan(code!, index + 1)
      if (codes[0] === imeis[1]) {
        await udhaar.click()
        await page.getByText('Usman Ghani').click()
      } else await till.walkIn().check()
      await till.tap('sale.complete')
      await till.tap('confirm.go')
      await page.getByTestId('sale-total').waitFor({ state: 'detached' })
    }
    // A phone on a sale that still waits to be sent can't be sold again.
    await till.scan(imeis[0]!, 0)
    await page.getByText(till.say('barcode.notSellable')).waitFor()

    // The first sale is saved, but its answer is lost.
    await page.route('**/api/v1/sales', (route) => route.fetch().then(() => route.abort()), { times: 1 })
    await page.getByTestId('offline-banner').click()
    const waiting = page.getByRole('dialog').getByRole('listitem')
    await waiting.getByText(`${till.say('counter.sell')} · Rs. 45,300`).waitFor()
    await page.context().setOffline(false)
    await expect.poll(() => waiting.count(), { timeout: 45_000 }).toBe(1)
    await waiting.getByRole('button', { name: till.say('offline.retry') }).waitFor()
    const sales: { total: number }[] = await ask('GET', '/sales')
    expect(sales.map(({ total }) => total).sort()).toEqual([45_000, 45_300, 47_000])

    // The phone was sold meanwhile, so the customer got another one.
    await waiting.getByText(/Rs. 0 · .* Rs. 45,300 · Usman Ghani · .*Cable$/).waitFor()
    await waiting.getByRole('button', { name: till.say('offline.openSale') }).click()
    await page.getByText(till.say('hold.sold').split('{{n}}')[1]!).waitFor()
    await till.scan(imeis[3]!, 2)
    await till.tap('sale.complete')
    await till.tap('confirm.go')
    await page.getByText(till.say('sale.created')).waitFor()
    await page.getByTestId('offline-banner').waitFor({ state: 'detached' })
    expect((await ask('GET', '/sales'))[0]).toMatchObject({
      party_name: 'Usman Ghani',
      total: 45_300,
      balance_due: 45_300,
    })
  },
)

test('a cash sale needs no mouse', async () => {
  const { till, ask } = await openShop(counters[1])
  const { page, say } = till
  const { keyboard } = page
  // Type slowly, because fast keystrokes count as a barcode scan.
  const typeAndEnter = async (text: string) => {
    await keyboard.type(text, { delay: 120 })
    await keyboard.press('Enter')
  }
  async function payInCash() {
    await keyboard.press('Space')
    await keyboard.press('Enter')
    await page.getByRole('dialog').waitFor()
    await keyboard.press('Enter')
    await page.getByText(say('sale.created')).waitFor()
  }

  await till.scan(imeis[0]!, 1)
  await typeAndEnter('46500')
  await payInCash()

  // Search the next phone by the last digits of its IMEI.
  await keyboard.press('F2')
  await page.getByText(imeis[1]!).waitFor()
  await keyboard.type('1110', { delay: 120 })
  await page.getByText(imeis[1]!).waitFor({ state: 'detached' })
  const isOnPhone = () => page.evaluate(() => document.activeElement?.textContent?.includes('Rs. 45,000'))
  for (let tabs = 0; tabs < 30 && !(await isOnPhone()); tabs++) await keyboard.press('Tab')
  await keyboard.press('Enter')
  await till.shows('Rs. 45,000')
  await keyboard.press('Enter')
  await payInCash()
  expect(await ask('GET', '/sales')).toMatchObject([
    { total: 45_000, status: 'paid' },
    { total: 46_500, status: 'paid' },
  ])
})

test.each(counters)(
  'a salesman can sell a phone or an item below its price with the owner’s PIN ($language, $width)',
  async (look) => {
    const { till: desk, ask, cable } = await openShop(look)
    await ask('POST', '/staff', { name: 'Hamza', role: 'salesman', ...salesman })
    await ask('PUT', '/me/pin', { pin, password: owner.password })
    await ask('PATCH', '/shops/current', { sale_rules: { below_asking: 'pin' } })
    const visit = await openPage(desk.server, look)
    await signIn(visit, salesman)
    const till = await openTill(visit)
    const approve = async (typed: string, answer: TextKey) => {
      await till.write('confirm.ownerPin', typed)
      await till.tap('confirm.withPin')
      await till.page.getByText(till.say(answer)).waitFor()
    }

    await till.scan(imeis[0]!, 1)
    await till.write('counter.soldFor', '44000')
    await till.walkIn().check()
    await till.tap('sale.complete')
    await till.tap('confirm.go')
    await approve('1111', 'confirm.pinWrong')
    await approve(pin, 'sale.created')

    await till.tap('counter.newSale')
    await till.scan(cable.barcode, 1)
    await till.write('sale.unitPrice', '200')
    await till.walkIn().check()
    await till.tap('sale.complete')
    await till.tap('confirm.go')
    await approve(pin, 'sale.created')
    expect(await ask('GET', '/sales')).toMatchObject([{ total: 200 }, { total: 44_000 }])
  },
)

/** Creates a shop with four phones at 45,000, ten cables at 300 and one customer. The owner is signed in. */
async function openShop(look: (typeof counters)[number]) {
  const visit = await openPage(await startServer(), look)
  await signUp(visit)
  const ask = await createOwnerClient(visit.server)
  const [model] = await ask('GET', '/catalogue/models?q=Galaxy A15')
  const phones = []
  for (const imei1 of imeis) {
    const unit = { brand_id: model.brand_id, model_id: model.id, imei1, condition: 'box_pack' }
    phones.push(
      await ask('POST', '/devices/opening-stock', { ...unit, cost_price: 40_000, asking_price: 45_000 }),
    )
  }
  const item = {
    name: 'Cable',
    category: 'cable',
    price: 300,
    min_price: 250,
    opening_qty: 10,
    opening_cost: 150,
  }
  const cable = await ask('POST', '/accessories', item)
  await ask('POST', '/parties', { name: 'Usman Ghani', kinds: ['customer'] })
  return { till: await openTill(visit), ask, phones, cable }
}

async function openTill(visit: Visit) {
  const { page, server, say } = visit
  await page.goto(`${server.baseUrl}/sale/new`, { waitUntil: 'networkidle' })
  await page.getByText(imeis[0]!).waitFor()
  return {
    ...visit,
    tap: (key: TextKey) =>
      page
        .getByRole('button', { name: say(key), exact: true })
        .last()
        .click(),
    write: (key: TextKey, text: string) => page.getByLabel(say(key), { exact: true }).fill(text),
    walkIn: () => page.getByRole('checkbox', { name: say('sale.walkInTick') }),
    shows: (total: string) => page.getByTestId('sale-total').getByText(total, { exact: true }).waitFor(),
    /** Scans a code, and waits until the bill has this number of lines. */
    async scan(code: string, lines: number) {
      await scanCode(page, code)
      await expect.poll(() => page.getByTestId('cart-line').count(), { timeout: 30_000 }).toBe(lines)
    },
  }
}
