import { expect, test } from 'vitest'
import { openPage, startServer } from './harness.ts'
import { createShop } from './page-actions.ts'

const imeis = ['356938035643809', '490154203237518', '352099001761481']

test('unsaved purchases, sales and bill edits are restored after "back", a reload or an app update', async () => {
  const visit = await openPage(await startServer(), { language: 'ur', width: 390 })
  const { page, server, say } = visit
  const counter = await createShop(visit)
  const { tap, api } = counter
  const openTab = (to: string) => page.locator(`nav a[href="${to}"]`).last().click()
  const waitForTotal = (amount: string) =>
    page.getByTestId('sale-total').getByText(amount, { exact: true }).waitFor()

  // After entering two phones, the user opens another page by mistake.
  await page.goto(server.baseUrl)
  await page.locator('main a[href="/purchase/new"]').click()
  await counter.chooseSeller('purchase.fromDealer', 'Hafeez Centre')
  await counter.addPhone(imeis[0]!, '40000')
  await counter.addPhone(imeis[1]!, '41000')
  await openTab('/khata')
  await page.waitForURL('**/khata')
  await page.goBack()
  await page.getByText(imeis[1]!).waitFor()
  await counter.putInStock()
  // After the purchase is saved, the first "back" leads from the receipt to the home screen.
  await page.goBack()
  await expect.poll(() => new URL(page.url()).pathname).toBe('/')

  const devices: { id: string; imei1: string }[] = await api('/devices')
  const sold = devices.find(({ imei1 }) => imei1 === imeis[0])!
  const line = { device_id: sold.id, price: 45_000 }
  const sale = await api('/sales', { party_id: null, devices: [line], misc: [], paid: 45_000 })
  await page.goto(`${server.baseUrl}/sales/${sale.id}`)
  await tap('sedit.button')
  await waitForTotal('Rs. 45,000')
  await counter.write('common.reason', 'Wrong price')
  await page.keyboard.press('F2')
  await page.getByTestId('sale-total').waitFor({ state: 'detached' })
  await page.reload()
  await page.getByText(say('counter.whichPhone')).first().waitFor()
  expect(await page.getByTestId('cart-line').count()).toBe(0)
  await page.goBack()
  await waitForTotal('Rs. 45,000')
  await counter.write('counter.soldFor', '44000')
  await tap('sale.complete')
  await tap('confirm.go')
  await page.getByText(say('sale.created')).waitFor()
  expect(await api('/sales')).toMatchObject([{ total: 44_000, status: 'paid' }, { status: 'void' }])

  // The draft of the next sale, on the same screen, also survives a reload.
  await tap('counter.newSale')
  await page.getByText(imeis[1]!).click()
  await waitForTotal('Rs. 0')
  await counter.write('counter.soldFor', '43000')
  await page.reload()
  await waitForTotal('Rs. 43,000')

  // Simulate an app update: a file that this screen still has to load is gone from the server.
  await page.route(/\/assets\/ur-/, (asked) => asked.fulfill({ status: 404 }))
  await page.route(`${server.baseUrl}/`, (asked) =>
    asked.fulfill({
      contentType: 'text/html',
      body: '<script type="module" src="/assets/next.js"></script>',
    }),
  )
  await page.locator('main [data-help]').first().click()
  const load = page.getByTestId('help-sheet').getByRole('button', { name: 'نیا ورژن کھولیں' })
  await load.waitFor()
  await page.unrouteAll()
  await load.click()
  await waitForTotal('Rs. 43,000')
})
