import type { TextKey } from '../client/texts/index.ts'
import { signUp, startingWith, type Visit } from './harness.ts'

/** Creates a new shop in the browser, and returns actions with which tests buy and add goods there. */
export async function createShop(visit: Visit) {
  const { page, server } = visit
  await signUp(visit)
  const shopRequest = page.waitForRequest((request) => 'x-shop-id' in request.headers())
  await page.goto(`${server.baseUrl}/purchase/new`)
  const headers = (await shopRequest).headers()
  return {
    ...createPageActions(visit),
    async api(path: string, data?: object) {
      const method = data ? 'POST' : 'GET'
      return (await page.request.fetch(`${server.baseUrl}/api/v1${path}`, { method, headers, data })).json()
    },
  }
}

export function createPageActions({ page, say }: Visit) {
  // An open panel comes after its page, so the last match is the button in the panel.
  const press = (name: string) => page.getByRole('button', { name, exact: true }).last().click()
  const tap = (key: TextKey) => press(say(key))
  const field = (key: TextKey) => page.getByLabel(say(key), { exact: true }).last()
  const write = (key: TextKey, text: string) => field(key).fill(text)
  return {
    press,
    tap,
    write,
    async chooseSeller(card: TextKey, name: string) {
      await page.getByRole('button', { name: startingWith(say(card)) }).click()
      await tap('party.new')
      await write('party.name', name)
      await tap('common.save')
      await page.getByRole('button', { name: startingWith(say('counter.change')) }).waitFor()
      await tap('common.next')
    },
    async addPhone(imei: string, cost: string, button: TextKey = 'purchase.addDevice') {
      await tap(button)
      const form = page.getByRole('dialog')
      await form.getByRole('textbox').first().fill(imei)
      await form.getByRole('button', { name: /^(Samsung|سام ?سنگ)$/ }).click()
      await write('stock.model', 'Galaxy A15')
      await press('Galaxy A15')
      await write('purchase.cost', cost)
      await tap('common.add')
      await form.waitFor({ state: 'detached' })
    },
    async putInStock() {
      await tap('counter.putInStock')
      await field('purchase.review.ok').check()
      await tap('counter.putInStock')
      await page.getByText(say('purchase.created')).waitFor()
    },
  }
}
