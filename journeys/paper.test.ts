import { readFile } from 'node:fs/promises'
import { inflateSync } from 'node:zlib'
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { openPage, signUp, startingWith, startServer, type Visit } from './harness.ts'
import { readQrCode, saveByApi } from './papers.ts'

/* Exports a customer's khata as a PDF, which the browser creates itself, and prints a receipt. */

let visit: Visit
let page: Page
const entries = 300
const customer = 'عثمان <img src=x onerror=alert(1)>'

beforeAll(async () => {
  visit = await openPage(await startServer(), { language: 'ur', width: 390 })
  page = visit.page
  await page.context().addInitScript(() => {
    window.print = () => void Object.assign(window, { isPrinted: true })
  })
  await signUp(visit)
  const { id } = await saveByApi(page, '/parties', { name: customer, kinds: ['customer'] })
  const notes = ['قسط\nجمعہ کو\nدکان پر', 'باقی رقم\nاگلے ہفتے ادا کریں گے\nگارنٹی والے صاحب\nساتھ تھے', null]
  for (let i = 0; i < entries; i++) {
    await saveByApi(page, '/payments', {
      party_id: id,
      direction: 'in',
      amount: 500 + i,
      notes: notes[i % notes.length],
    })
  }
  await page.goto(`${visit.server.baseUrl}/parties/${id}`)
}, 120_000)

test('the PDF of a long khata has every entry once, and no entry is split across two pages', async () => {
  await page
    .getByRole('button', { name: startingWith(visit.say('counter.download')) })
    .last()
    .click()
  const sheet = page.getByRole('dialog')
  await sheet.getByRole('button', { name: 'اردو' }).click()
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    sheet.getByText(visit.say('counter.pdf'), { exact: true }).click(),
  ])
  const pdf = await readFile(await download.path())
  const pages = readPictures(pdf).map(findLines)

  // So many pages don't fit on one canvas.
  expect(pages.length).toBeGreaterThan(16)
  // There is a line below each entry, below the shop's heading, and below the column names of each page.
  expect(pages.reduce((sum, { lines }) => sum + lines, 0)).toBe(entries + 1 + pages.length)
  // Only the last page doesn't end with a line, but with the sentence that says who owes whom.
  expect(pages.filter(({ endsInLine }) => !endsInLine)).toEqual([pages.at(-1)])
  expect(pdf.length / pages.length).toBeLessThan(200_000)
})

/**
 * Reads the pages of a long PDF, which are pictures. Each page is a list of pixel rows, with greys from 0 (black) to 15 (white).
 */
const readPictures = (pdf: Buffer): number[][][] =>
  Array.from(
    pdf.toString('latin1').matchAll(/\/Width (\d+).*?stream\n(.*?)\nendstream/gs),
    ([, width, packed]) => {
      const bytes = inflateSync(Buffer.from(packed!, 'latin1'))
      const length = 1 + Number(width) / 2
      return Array.from({ length: bytes.length / length }, (_, row) => {
        // Each byte holds two pixels, and is stored as the difference from the previous byte.
        let byte = 0
        return [...bytes.subarray(row * length + 1, (row + 1) * length)].flatMap((difference) => {
          byte = (byte + difference) % 256
          return [byte >> 4, byte % 16]
        })
      })
    },
  )

/** Counts the lines that cross the whole width of a page, and checks whether the page ends with such a line. */
function findLines(rows: number[][]) {
  let lines = 0
  let wasLine = false
  let endsInLine = false
  for (const row of rows) {
    const ink = row.filter((grey) => grey < 15).length
    const isLine = ink > row.length * 0.98
    if (isLine && !wasLine) lines++
    if (ink > 0) endsInLine = isLine
    wasLine = isLine
  }
  return { lines, endsInLine }
}

test('a receipt prints in its own window, where HTML in a customer’s name is shown as text and no script runs', async () => {
  await page.reload()
  const [paper] = await Promise.all([
    page.waitForEvent('popup'),
    page
      .getByRole('button', { name: startingWith(visit.say('unit.printReceipt')) })
      .first()
      .click(),
  ])
  await expect.poll(() => paper.evaluate(() => 'isPrinted' in window)).toBe(true)
  expect(await paper.getByText(customer, { exact: true }).count()).toBe(1)
  expect(await readQrCode(await paper.screenshot())).toBe(`PAY-000${entries}`)

  // Scripts must be blocked, even if unescaped text ever got into this page.
  const runs = await paper.evaluate(() => {
    const script = document.createElement('script')
    script.textContent = 'window.hasRun = true'
    document.body.append(script)
    return 'hasRun' in window
  })
  expect(runs).toBe(false)
})
