import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { expect, test } from 'vitest'
import { findA11yProblems } from './accessibility.ts'
import { openPage, signUp, startServer } from './harness.ts'
import { readQrCode, saveByApi } from './papers.ts'

test.each([
  { language: 'ur', width: 390, button: 'sale.printThermal' },
  { language: 'en', width: 1440, button: 'sale.printA4' },
] as const)(
  'the QR code of a printed bill shows the bill to a visitor, without the customer’s name ($language, $width)',
  async ({ button, ...look }) => {
    const PORT = await findFreePort()
    const server = await startServer({ PORT, PUBLIC_URL: `http://localhost:${PORT}` })
    const visit = await openPage(server, look)
    const { page, say } = visit
    await page.context().addInitScript(() => {
      window.print = () => void Object.assign(window, { isPrinted: true })
    })
    await signUp(visit)
    const customer = await saveByApi(page, '/parties', { name: 'Usman Ghani', kinds: ['customer'] })
    const misc = [{ description: 'Charger', qty: 2, unit_price: 1500 }]
    const sale = await saveByApi(page, '/sales', { party_id: customer.id, misc, paid: 1000 })

    await page.goto(`${server.baseUrl}/sales`)
    await page.getByText(sale.no).click()
    const [paper] = await Promise.all([
      page.waitForEvent('popup'),
      page.getByRole('button', { name: say(button) }).click(),
    ])
    await expect.poll(() => paper.evaluate(() => 'isPrinted' in window)).toBe(true)
    await paper.getByText('Usman Ghani').waitFor()
    const address = await readQrCode(await paper.screenshot({ fullPage: true }))

    const stranger = await openPage(server, look)
    await stranger.page.goto(address!)
    await stranger.page.getByText(say('billcheck.state.partial')).waitFor()
    const shown = await stranger.page.locator('main').innerText()
    expect(shown).toMatch(/Charger.*Rs\. 2,000/s)
    expect(shown).not.toContain('Usman')
    expect(await findA11yProblems(stranger.page)).toEqual([])
  },
)

test('a bill edited without changes keeps its total and bank account after the shop’s tax settings changed', async () => {
  const visit = await openPage(await startServer())
  const { page, server, say } = visit
  await signUp(visit)
  const customer = await saveByApi(page, '/parties', { name: 'Usman Ghani', kinds: ['customer'] })
  const payment = { method: 'online', bank: 'HBL' }
  const misc = [{ description: 'Charger', qty: 1, unit_price: 30_000 }]
  const sale = await saveByApi(page, '/sales', {
    party_id: customer.id,
    misc,
    tax_rate: 18,
    paid: 35_400,
    payment,
  })
  await saveByApi(page, '/ledger/accounts', { kind: 'bank', name: 'HBL 0042', opening_balance: 50_000 })
  await saveByApi(page, '/shops/current', { tax_enabled: true, tax_inclusive: true }, 'PATCH')

  await page.goto(`${server.baseUrl}/sale/new?replace=${sale.id}`)
  await page.getByLabel(say('common.reason'), { exact: true }).fill('A word was missing')
  await expect.poll(() => page.getByTestId('sale-total').innerText()).toBe('Rs. 35,400')
  await page.getByRole('button', { name: say('sale.complete') }).click()
  await page.getByText(say('sale.created')).waitFor()
  await page.goto(`${server.baseUrl}/more/cash`)
  await page.getByText('HBL 0042').waitFor()
  const shown = await page.locator('main').innerText()
  expect(shown).toMatch(/35,400/)
  expect(shown).toMatch(/50,000/)
})

/** Finds a free port in advance, because the server must know its public URL before it starts. */
async function findFreePort() {
  const trial = createServer().listen(0)
  await once(trial, 'listening')
  const { port } = trial.address() as AddressInfo
  await once(trial.close(), 'close')
  return String(port)
}
