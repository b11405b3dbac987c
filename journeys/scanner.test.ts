import { expect, test } from 'vitest'
import { openPage, scanCode, signUp, startingWith, startServer } from './harness.ts'
import { createShop } from './page-actions.ts'

const imei = '356938035643809'

test('fast keystrokes count as a barcode scan, and slow typing does not', async () => {
  const visit = await openPage(await startServer(), { language: 'ur', width: 390 })
  await signUp(visit)
  const codes = await visit.page.evaluateHandle(() => {
    const codes: string[] = []
    window.addEventListener('scan', (event) => codes.push((event as CustomEvent).detail.code))
    return codes
  })
  const { keyboard } = visit.page
  await keyboard.type('12345', { delay: 100 })
  await keyboard.press('Enter')
  await scanCode(visit.page, imei)

  const notice = visit.page.getByTestId('scan-miss')
  await notice.getByText(imei).waitFor()
  await notice.getByText(visit.say('barcode.notFound')).waitFor()
  expect(await codes.jsonValue()).toEqual([imei])
})

test('a scanned IMEI opens the phone form on a purchase, but does not interrupt an open payment', async () => {
  const visit = await openPage(await startServer(), { width: 390 })
  const { page, server, say } = visit
  const { api, chooseSeller, tap } = await createShop(visit)
  await page.getByText(say('purchase.fromDealer'), { exact: true }).waitFor()
  await chooseSeller('purchase.fromDealer', 'Hafeez Centre')
  const sheet = page.getByRole('dialog')
  for (const code of [imei, '490154203237518']) {
    await scanCode(page, code)
    await expect.poll(() => sheet.getByRole('textbox').first().inputValue()).toBe(code)
    await tap('common.close')
  }
  await sheet.waitFor({ state: 'detached' })

  const { id } = await api('/parties', { name: 'Ali', phone: '03001234567', kinds: ['customer'] })
  await page.goto(`${server.baseUrl}/parties/${id}`)
  await page.getByRole('button', { name: startingWith(say('counter.gotMoney')) }).click()
  const amount = sheet.getByLabel(say('common.amount'), { exact: true })
  await amount.fill('500')
  await scanCode(page, imei)
  await page.keyboard.press('F2')
  await expect.poll(() => amount.inputValue()).toBe('500')
  expect(new URL(page.url()).pathname).toBe(`/parties/${id}`)
})
