import { expect, test } from 'vitest'
import type { TextKey } from '../client/texts/index.ts'
import { openPage, signIn, signUp, startingWith, startServer, type Visit } from './harness.ts'

const customer = 'Usman Ghani'

test('after payments, lending and expenses, the khata and cash screens show the same figures on phone and desk', async () => {
  const server = await startServer()
  const phone = await openPage(server, { language: 'ur', width: 390 })
  const { page, say } = phone
  // Take the last match: in the DOM, a panel comes after its page, and the bar at the bottom after both.
  const tap = (key: TextKey) =>
    page
      .getByRole('button', { name: startingWith(say(key)) })
      .last()
      .click()
  const go = (key: TextKey) =>
    page
      .getByRole('link', { name: say(key), exact: true })
      .last()
      .click()
  const write = (key: TextKey, text: string) => page.getByLabel(say(key), { exact: true }).fill(text)
  const closeSheet = () => page.getByRole('button', { name: 'Close' }).click()
  await signUp(phone)

  // The customer's old balance.
  await go('nav.khata')
  await tap('counter.newPerson')
  await write('party.name', customer)
  await tap('common.save')
  await tap('old.add')
  await tap('party.partyOwes')
  await tap('old.onlyAmount')
  await write('old.amount', '10000')
  await tap('common.next')
  await tap('common.save')

  await tap('counter.gotMoney')
  await write('common.amount', '4000')
  await tap('party.receive')
  await tap('common.done')

  await tap('lending.give')
  await write('common.amount', '1500')
  await tap('lending.saveGive')
  await tap('common.done')

  await go('nav.home')
  await go('counter.expense')
  await tap('expense.new')
  await page.getByRole('button', { name: 'دکان کا کرایہ' }).click()
  await write('expense.amount', '700')
  await tap('common.save')

  // The customer's second payment is entered offline.
  await go('nav.khata')
  await page.getByText(customer).waitFor()
  await page.context().setOffline(true)
  await tap('counter.gotMoney')
  await page.getByRole('dialog').getByText(customer).click()
  await write('common.amount', '1000')
  await tap('party.receive')
  await page.getByRole('alert').getByText(say('offline.queued')).waitFor()
  await closeSheet()
  await page.getByTestId('offline-banner').click()
  await page.getByRole('dialog').getByText(`${customer} · Rs. 1,000`).waitFor()
  await page.context().setOffline(false)
  await page.getByText(say('offline.empty')).waitFor()
  await closeSheet()

  await go('nav.home')
  await go('counter.expense')
  await tap('expense.dayClose')
  await write('expense.counted', '2800')
  await tap('expense.dayClose')
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
  await checkFigures(phone)

  const desk = await openPage(server, { language: 'en', width: 1440 })
  await signIn(desk)
  await checkFigures(desk)
})

/** The customer owes 10,000 − 4,000 + 1,500 − 1,000 = 6,500. The drawer holds 4,000 − 1,500 − 700 + 1,000 = 2,800. */
async function checkFigures({ page, server, say }: Visit) {
  const expectFigure = (words: string, amount: string) => {
    const figure = page
      .getByText(words, { exact: true })
      .first()
      .locator('xpath=following::*[contains(@class, "number") and normalize-space()][1]')
    // The screen shows cached figures until the server's answer arrives.
    return expect.poll(() => figure.innerText(), { message: words, timeout: 30_000 }).toBe(amount)
  }
  await page.goto(`${server.baseUrl}/khata`)
  await expectFigure(say('counter.toGet'), '6,500')
  await expectFigure(customer, '6,500')
  await page.getByText(customer).click()
  await expectFigure(say('counter.toGet'), 'Rs. 6,500')

  await page.goto(`${server.baseUrl}/more/cash`)
  await expectFigure(say('pay.cash'), 'Rs. 2,800')
  await page.goto(`${server.baseUrl}/expenses`)
  await expectFigure(say('expense.expected'), 'Rs. 2,800')
  await page.getByRole('button', { name: startingWith(say('expense.dayClose')) }).click()
  await page.getByText(say('expense.alreadyClosed')).waitFor()
}
