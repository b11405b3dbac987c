import { expect, test } from 'vitest'
import { openPage, signUp, startServer, type Visit } from './harness.ts'

test('a photo of an ID card fills in name and CNIC without a request to another host', async () => {
  const visit = await openPage(await startServer(), { language: 'ur', width: 390 })
  const { page, server, say } = visit
  await signUp(visit)
  await page.goto(`${server.baseUrl}/parties`)
  await page.getByRole('button', { name: say('party.new') }).click()
  await page.getByLabel(say('party.moreDetails')).check()

  const hosts = new Set<string>()
  page.context().on('request', (request) => hosts.add(new URL(request.url()).origin))
  await page.getByTestId('cnic-photo').setInputFiles({
    name: 'card.jpg',
    mimeType: 'image/jpeg',
    buffer: await photographCard(visit),
  })
  const cnic = page.getByLabel(say('party.cnic'), { exact: true })
  await expect.poll(() => cnic.inputValue(), { timeout: 60_000 }).toBe('35202-1234567-1')
  expect(await page.getByLabel(say('party.name'), { exact: true }).inputValue()).toBe('Muhammad Bilal')
  expect([...hosts]).toEqual([server.baseUrl])
})

/** Creates a picture of a card's front, with the lines that the text recognition looks for. */
async function photographCard({ page }: Visit): Promise<Buffer> {
  const table = await page.context().newPage()
  await table.setViewportSize({ width: 1000, height: 640 })
  const rows = [
    'PAKISTAN National Identity Card',
    'Name',
    'Muhammad Bilal',
    'Father Name',
    'Abdul Rehman',
    'Identity Number',
    '35202-1234567-1',
  ]
  await table.setContent(
    `<body style="margin: 40px; background: #dcecd9; font: 32px/2 Arial">${rows.map((row) => `<div>${row}</div>`).join('')}`,
  )
  const photo = await table.screenshot({ type: 'jpeg', quality: 80 })
  await table.close()
  return photo
}
