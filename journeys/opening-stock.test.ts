import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import { luhnValid } from '../contract/stock/values.ts'
import { openPage, scanCode, signUp, startServer } from './harness.ts'

const imeis = Array.from({ length: 10 }, (_, piece) =>
  [...'0123456789'].map((digit) => `3569380356438${piece}${digit}`).find(luhnValid),
) as [string, ...string[]]
const boxCode = '8806095368795'

test('ten phones of one model are entered with scanner and keyboard alone', async () => {
  const visit = await openPage(await startServer())
  const { page, server, say } = visit
  const { keyboard } = page
  await signUp(visit)
  await page.goto(`${server.baseUrl}/stock/opening`)

  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const field = (name: string) => page.getByRole('textbox', { name, exact: true })
  const scan = async (code: string) => {
    await page.waitForTimeout(150)
    await scanCode(page, code)
  }
  const byHand = (text: string) => keyboard.type(text, { delay: 110 })
  async function tabTo(target: Locator) {
    const element = await target.elementHandle()
    for (let tabs = 0; tabs < 120; tabs++) {
      if (await element!.evaluate((one) => one === document.activeElement)) return
      await keyboard.press('Tab')
    }
    throw new Error(`The keyboard does not reach ${target}`)
  }
  async function press(target: Locator, key = 'Enter') {
    await tabTo(target)
    await keyboard.press(key)
  }

  await press(button(say('purchase.addDevice')))
  // Scan the product barcode of the box before its IMEI, while the IMEI field has the focus.
  await scan(boxCode)
  await scan(imeis[0])
  await page.getByText(say('stock.notSeen')).waitFor()
  await press(page.getByRole('switch'), 'Space')
  await press(button('Samsung'))
  await byHand('galaxy a15')
  await press(button('Galaxy A15'))
  await press(button(say('stock.condition.box_pack')))
  await tabTo(field(say('purchase.cost')))
  await byHand('41500')

  // During these scans, the price field still has the focus. One box is scanned twice.
  for (const imei of [...imeis.slice(1, 4), ...imeis.slice(3)]) await scan(imei)
  await page.getByText('10 pieces · Rs. 415,000 in all').waitFor()
  expect(await field(say('purchase.cost')).inputValue()).toBe('41500')
  await keyboard.press('Enter')

  await page.getByText(say('stock.addedOk')).waitFor()
  const sent = page.waitForRequest('**/devices/opening-stock')
  await press(button(say('common.save')))
  await page.getByText('Old stock saved').waitFor()

  const answer = await page.request.get(`${server.baseUrl}/api/v1/devices`, {
    headers: (await sent).headers(),
  })
  const units: { imei1: string }[] = await answer.json()
  expect(units.map((unit) => unit.imei1).sort()).toEqual(imeis)
  for (const unit of units)
    expect(unit).toMatchObject({
      model_name: 'Galaxy A15',
      condition: 'box_pack',
      cost_price: 41_500,
      manufacturer_code: boxCode,
      imei2: null,
    })
})
