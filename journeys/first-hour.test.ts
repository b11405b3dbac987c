import { expect, test } from 'vitest'
import { createOwnerClient, openPage, signUp, startingWith, startServer } from './harness.ts'
import { createPageActions } from './page-actions.ts'

const imei = '356938035643809'

test.each([
  { language: 'ur', width: 360 },
  { language: 'en', width: 1440 },
] as const)(
  'in a new shop, the first phone and the first charger can be bought and sold ($language, $width px)',
  async (look) => {
    const server = await startServer()
    const visit = await openPage(server, look)
    const { page, say } = visit
    const { tap, write, chooseSeller, addPhone, putInStock } = createPageActions(visit)
    const follow = (to: string) => page.locator(`a[href="${to}"]:visible`).first().click()
    async function complete() {
      await page.getByRole('checkbox', { name: say('sale.walkInTick') }).check()
      await tap('sale.complete')
      const sure = page.getByRole('button', { name: say('confirm.go') })
      const done = page.getByText(say('sale.created'))
      // A sale without a phone is saved without a confirmation dialog.
      await sure.or(done).waitFor()
      if (await sure.isVisible()) await sure.click()
      await done.waitFor()
    }
    await signUp(visit)

    await follow('/sale/new')
    // The text can appear twice, because it is also announced to screen readers.
    await page.getByText(say('counter.noStock')).first().waitFor()
    await follow('/')
    await follow('/purchase/new')
    await chooseSeller('purchase.fromDealer', 'Hamza Traders')
    await addPhone(imei, '40000')
    await putInStock()
    await follow('/')
    await follow('/sale/new')
    await page.getByText(imei).click()
    await write('counter.soldFor', '45000')
    await complete()

    await tap('counter.newSale')
    await tap('items.sellButton')
    await page.getByRole('dialog').getByText(say('items.noneSell')).waitFor()
    await page.goto(`${server.baseUrl}/purchase/new`)
    await page.getByRole('button', { name: startingWith(say('purchase.fromDealer')) }).click()
    await page.getByText('Hamza Traders').click()
    await tap('common.next')
    await tap('items.buyButton')
    await page.getByPlaceholder(say('items.searchBuy')).fill('25W charger')
    await page.getByRole('dialog').getByText(/25W/).first().click()
    await write('buy.qty', '5')
    await write('buy.cost', '900')
    await write('items.sellPrice', '1500')
    await tap('items.saveNew')
    await putInStock()
    await follow('/')
    await follow('/sale/new')
    await tap('items.sellButton')
    await page.getByRole('dialog').getByText(/25W/).first().click()
    await complete()

    const ask = await createOwnerClient(server)
    expect(await ask('GET', '/sales')).toMatchObject([{ total: 1_500 }, { total: 45_000 }])
    expect(await ask('GET', '/accessories')).toMatchObject([{ qty: 4 }])
  },
)
