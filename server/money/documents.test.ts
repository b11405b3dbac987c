import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { startShop } from '../testing/shop.ts'

const attack = '=1+1 <img src=x onerror=alert(1)>'

test('receipts and lists carry what outsiders typed as plain text, in both languages', async () => {
  const { owner } = await startShop('Hall Road Mobiles')
  const party = (await owner.post('/parties', { name: attack, phone: '+923001234567', kinds: ['customer'] }))
    .body.id
  const items = [{ description: 'Charger', qty: 2, rate: 450 }]
  await owner.post(`/ledger/parties/${party}/opening-balance`, { party_owes: true, items, settled: 100 })
  const payment = (
    await owner.post('/payments', { party_id: party, direction: 'in', amount: 300.5, notes: attack })
  ).body

  const pages = [
    `/payments/${payment.id}/receipt?format=thermal&lang=ur&autoprint=1`,
    '/exports/khata?format=pdf',
    `/exports/parties/${party}/statement?format=pdf&lang=ur`,
    `/exports/parties/${party}/ledger`,
  ]
  for (const path of pages) {
    const { status, body } = await owner.get(path)
    expect(status).toBe(200)
    expect(body).toContain('Hall Road Mobiles')
    expect(body).toContain('&lt;img src=x')
    expect(body).not.toContain('<img')
    // The policy admits the print start by its hash, and no other script.
    const [, script] = /<script>(.*)<\/script>/.exec(body) ?? []
    if (script) expect(body).toContain(`sha256-${createHash('sha256').update(script).digest('base64')}`)
    expect(Boolean(script)).toBe(path.includes('autoprint'))
  }
  const ledger = (await owner.get(`/exports/parties/${party}/ledger`)).body
  expect(ledger).toContain('2 × 450 · Charger')

  const csv = await owner.get(`/exports/parties/${party}/statement?format=csv`)
  expect(csv.headers['content-disposition']).toMatch(/^attachment; filename="khata[\w.-]+\.csv"$/)
  expect(csv.body).toContain("'=1+1")
  expect(csv.body).toMatch(/,300\.5,499\.5\r\nTotal,,,,800,300\.5,499\.5\r\n$/)
  const workbook = await owner.get('/exports/khata?format=xlsx&lang=ur')
  expect(workbook.body.slice(0, 2)).toBe('PK')
})
