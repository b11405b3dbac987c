import { expect, test } from 'vitest'
import { openPage, scanCode, signUp, startServer } from './product.ts'

const imei = '356938035643809'

test('a scanner is told from a hand by how fast it types', async () => {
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
