import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { expect, test } from 'vitest'
import { prepareZXingModule, readBarcodes } from 'zxing-wasm/reader'
import type { TextKey } from '../client/texts/index.ts'
import { createOwnerClient, openPage, scanCode, signUp, startServer } from './harness.ts'

function createRepairActions({ page, say }: Awaited<ReturnType<typeof openPage>>) {
  const field = (key: TextKey) => page.getByLabel(say(key), { exact: true })
  return {
    sheet: page.getByRole('dialog'),
    tap: (key: TextKey, within = page.locator('main')) =>
      within
        .getByRole('button', { name: say(key), exact: true })
        .last()
        .click(),
    write: (key: TextKey, text: string) => field(key).fill(text),
    // A field that has the focus shows its amount without commas.
    holds: (key: TextKey, text: string) =>
      expect.poll(async () => (await field(key).inputValue()).replace(',', '')).toBe(text),
  }
}

test('a repair goes from intake to the lab and back, and its customer follows each step on his status link', async () => {
  const wasm = await readFile(createRequire(import.meta.url).resolve('zxing-wasm/reader/zxing_reader.wasm'))
  prepareZXingModule({ overrides: { wasmBinary: new Uint8Array(wasm).buffer } })
  const server = await startServer()
  const visit = await openPage(server, { language: 'ur', width: 390 })
  const { page, say } = visit
  await page.context().addInitScript(() => {
    window.print = () => void Object.assign(window, { isPrinted: true })
  })
  await signUp(visit)
  const ask = await createOwnerClient(server)
  await ask('PATCH', '/shops/current', { default_locale: 'ur' })
  const zain = await ask('POST', '/parties', { name: 'Zain Abbas', kinds: ['customer'] })
  await ask('POST', '/parties', { name: 'Chip Masters', kinds: ['technician'] })

  const { sheet, tap, write, holds } = createRepairActions(visit)
  async function print(press: Promise<void>) {
    const [paper] = await Promise.all([page.waitForEvent('popup'), press])
    await expect.poll(() => paper.evaluate(() => 'isPrinted' in window)).toBe(true)
    return paper
  }

  await page.goto(`${server.baseUrl}/repairs/new`)
  await page.getByText('Zain Abbas').click()
  await write('counter.phoneName', 'Oppo A57')
  await page.getByRole('button', { name: 'اسکرین', exact: true }).click()
  await page.getByText(say('rwho.shop'), { exact: true }).click()
  await write('counter.estimateCost', '2500')
  await write('counter.advanceTaken', '500')
  await tap('counter.moreDetails')
  await write('repair.imei', '356938035643809')
  const slip = await print(tap('counter.saveAndPrint'))
  expect(await slip.locator('body').innerText()).toMatch(/R-000001.*Zain Abbas.*356938035643809.*2,500/s)
  await slip.close()

  await tap('rlab.printSticker')
  const sticker = await print(tap('label.print', sheet))
  // Enlarge the sticker, because its bars are too fine for a screenshot.
  await sticker.addStyleTag({ content: 'main { zoom: 2.115 }' })
  await sticker.setViewportSize({ width: 800, height: 600 })
  const [code] = await readBarcodes(new Uint8Array(await sticker.screenshot()), { formats: ['Code128'] })
  await sticker.close()
  await page.goto(`${server.baseUrl}/repairs`)
  await page.getByText('Oppo A57').waitFor()
  await scanCode(page, code!.text)

  await tap('rstatus.send')
  const link = await page.getByTestId('status-link').innerText()
  await page.keyboard.press('Escape')
  // The customer's browser has no language setting yet.
  const customer = await (await page.context().browser()!.newContext()).newPage()
  async function customerSees(status: TextKey, left: string | null) {
    await sheet.waitFor({ state: 'detached' })
    await customer.goto(link)
    await customer.getByTestId('repair-status').getByText(say(status), { exact: true }).waitFor()
    const seen = await customer.locator('main').innerText()
    expect(seen).not.toMatch(/Zain|Chip Masters|35693803|1,234/)
    expect(seen.split(say('rstatus.left'))[1]?.match(/Rs\. [\d,]+/)?.[0] ?? null).toBe(left)
  }
  await customerSees('repair.status.received', 'Rs. 2,000')

  await tap('rlab.send')
  await sheet.getByText('Chip Masters').click()
  await write('rlab.quoted', '1234')
  await tap('rlab.sendNow', sheet)
  await customerSees('rstatus.atWorkshop', 'Rs. 2,000')
  await tap('rlab.back')
  await tap('rlab.saveBack', sheet)
  await customerSees('repair.status.repaired', 'Rs. 2,000')

  // The lab has repaired the phone, but nobody has entered the bill yet.
  await tap('counter.giveBackCustomer')
  await holds('counter.labourCharge', '2500')
  await write('counter.labourCharge', '3000')
  await tap('common.save', sheet)
  await holds('counter.takeNow', '2500')
  await write('counter.takeNow', '2000')
  await tap('counter.giveBackCustomer', sheet)
  await customerSees('repair.status.delivered', 'Rs. 500')

  expect((await ask('GET', '/ledger/accounts'))[0]).toMatchObject({ balance: 2_500 })
  await ask('POST', '/payments', { party_id: zain.id, direction: 'in', amount: 500 })
  await customerSees('repair.status.delivered', null)
})

test('a repair’s estimate becomes its bill, and a wrong bill can be corrected after delivery', async () => {
  const server = await startServer()
  const visit = await openPage(server, { language: 'en', width: 360 })
  const { page } = visit
  const { sheet, tap, write, holds } = createRepairActions(visit)
  await signUp(visit)
  const ask = await createOwnerClient(server)
  const zain = await ask('POST', '/parties', { name: 'Zain Abbas', kinds: ['customer'] })
  const panel = { name: 'A54 panel', category: 'other', price: 2_000, opening_qty: 2, opening_cost: 1_500 }
  const { id: item } = await ask('POST', '/accessories', panel)
  const phone = { party_id: zain.id, device_desc: 'Samsung A54', fault_codes: ['screen'] }
  const { id } = await ask('POST', '/repairs', { ...phone, estimate: 3_000, advance: 500 })
  const inDrawer = async () => (await ask('GET', '/ledger/accounts'))[0].balance

  await page.goto(`${server.baseUrl}/repairs/${id}`)
  await tap('counter.markReady')
  await holds('counter.labourCharge', '3000')
  await tap('counter.addPart', sheet)
  await write('counter.partName', 'a54')
  await sheet.getByRole('button', { name: 'A54 panel (2)' }).click()
  await holds('counter.labourCharge', '1000')
  await tap('counter.markReady', sheet)
  await tap('counter.giveBackCustomer')
  await holds('counter.takeNow', '2500')
  await tap('counter.giveBackCustomer', sheet)

  const undo = page.getByRole('button', { name: 'Undo the giving back' })
  await undo.click()
  expect([await inDrawer(), (await ask('GET', `/accessories/${item}`)).qty]).toEqual([3_000, 1])
  await write('crud.reason', 'He was promised 2,800')
  await undo.last().click()
  await tap('counter.billTitle')
  expect([await inDrawer(), (await ask('GET', `/accessories/${item}`)).qty]).toEqual([500, 2])
  await write('counter.labourCharge', '800')
  await tap('common.save', sheet)
  await sheet.waitFor({ state: 'detached' })
  await tap('counter.giveBackCustomer')
  // The form suggests the 2,500 that the customer had paid. The new bill is 200 lower, so the shop would owe him 200.
  await holds('counter.takeNow', '2500')
  await sheet.getByText(/owes the customer .*200/).waitFor()
  await write('counter.takeNow', '2300')
  await tap('counter.giveBackCustomer', sheet)
  await undo.waitFor()
  expect([await inDrawer(), (await ask('GET', `/accessories/${item}`)).qty]).toEqual([2_800, 1])
})
