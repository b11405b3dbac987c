import { expect, test } from 'vitest'
import type { TextKey } from '../client/texts/index.ts'
import { asOwner, openPage, owner, scanCode, signIn, signOut, signUp, startServer, type Visit } from './product.ts'

const hamza = { name: 'Hamza', phone: '03011112222', password: 'counter 12' }
const usman = { name: 'Usman', phone: '03013334444', password: 'counter 34' }
const imei = '356938035643809'

/** A phone at 45,000, a hundred cables at 300, a customer and a dealer; two salesmen. */
async function openShop() {
  const server = await startServer()
  await signUp(await openPage(server))
  const ask = await asOwner(server)
  for (const man of [hamza, usman]) await ask('POST', '/staff', { ...man, role: 'salesman' })
  const [model] = await ask('GET', '/catalogue/models?q=Galaxy A15')
  await ask('POST', '/devices/opening-stock', {
    ...{ brand_id: model.brand_id, model_id: model.id, imei1: imei, condition: 'box_pack' },
    ...{ cost_price: 40_000, asking_price: 45_000 },
  })
  const stock = { opening_qty: 100, opening_cost: 150 }
  const cable = await ask('POST', '/accessories', { name: 'Cable', category: 'cable', price: 300, ...stock })
  await ask('POST', '/parties', { name: 'Sajid Butt', kinds: ['customer'] })
  await ask('POST', '/parties', { name: 'Lahori Traders', kinds: ['supplier'] })
  return { server, ask, cable }
}

/** The hands of a salesman, who never needs the address bar. */
function atTheTill(visit: Visit) {
  const { page, say } = visit
  const press = (name: string) => page.getByRole('button', { name, exact: true }).last().click()
  const tap = (key: TextKey) => press(say(key))
  const write = (key: TextKey, text: string) => page.getByLabel(say(key), { exact: true }).last().fill(text)
  return {
    press,
    tap,
    write,
    key: (name: string) => page.keyboard.press(name),
    async spend(amount: number) {
      await page.keyboard.press('F8')
      await tap('expense.new')
      await page.getByRole('dialog').getByRole('button', { name: /^(Shop rent|دکان کا کرایہ)$/ }).click()
      await write('expense.amount', String(amount))
      await tap('common.save')
      await page.getByRole('dialog').waitFor({ state: 'detached' })
    },
    async receive(amount: number) {
      await page.keyboard.press('F4')
      await tap('counter.gotMoney')
      await page.getByRole('dialog').getByText('Sajid Butt').click()
      await write('common.amount', String(amount))
      await tap('party.receive')
    },
  }
}

/** What the counter needs is read in quiet moments. */
const isReady = ({ page }: Visit) =>
  expect
    .poll(() => page.evaluate(() => localStorage.getItem('veltora.cache')?.split('"models"').length ?? 0), {
      timeout: 90_000,
    })
    .toBeGreaterThan(8)

test('a till that was only signed in does all four jobs without internet', async () => {
  const { server, ask } = await openShop()
  const till = await openPage(server, { width: 390, language: 'ur' })
  const { page, say } = till
  await signIn(till, hamza)
  await isReady(till)
  await page.context().setOffline(true)
  const { press, tap, write, key, spend, receive } = atTheTill(till)

  await key('F2')
  await page.getByText(imei).click()
  await page.getByRole('checkbox', { name: say('sale.walkInTick') }).check()
  await tap('sale.complete')
  await tap('confirm.go')
  await page.getByTestId('sale-total').waitFor({ state: 'detached' })

  await key('F3')
  await page.getByRole('button', { name: say('purchase.fromDealer') }).click()
  await page.getByText('Lahori Traders').click()
  await tap('common.next')
  await tap('purchase.addDevice')
  await page.getByRole('dialog').getByRole('textbox').first().fill('490154203237518')
  await page.getByRole('dialog').getByRole('button', { name: /^سام ?سنگ$/ }).click()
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
  await page.getByRole('alert').getByText(say('offline.queued')).waitFor()

  await page.context().setOffline(false)
  await expect.poll(() => page.evaluate(() => localStorage.getItem('veltora.outbox'))).toBe('{"queue":[]}')
  expect(await ask('GET', '/sales')).toMatchObject([{ total: 45_000 }])
  expect(await ask('GET', '/purchases')).toMatchObject([{ total: 30_000, party_name: 'Lahori Traders' }])
  expect(await ask('GET', '/expenses')).toMatchObject([{ amount: 700 }])
  expect(await ask('GET', '/payments')).toMatchObject([{ amount: 1_000, party_name: 'Sajid Butt' }])
})
