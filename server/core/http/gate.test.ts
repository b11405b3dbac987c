import { expect, test } from 'vitest'
import { startShop } from '../../testing/shop.ts'

test('what the database and printers cannot take is left out of every text', async () => {
  const { owner } = await startShop()
  // Half an emoji is what remains when a program cuts a text off in the middle of one.
  const card = { owner_name: 'Bi\u0000lal \ud83d', bank_details: { bank: 'Meezan\u0007' } }
  expect((await owner.patch('/shops/current', card)).status).toBe(204)
  expect((await owner.get('/shops/current')).body).toMatchObject({
    owner_name: 'Bilal',
    bank_details: { bank: 'Meezan' },
  })
  expect((await owner.get('/parties/by-phone/%00')).status).toBe(404)
})

test.each([
  ['an address that is none', '/files/%', 'unreadable'],
  ['a day before all days', '/exports/expenses?date_from=0000-01-01', 'validation'],
])('%s is refused in the words of the shop', async (_, path, code) => {
  const { owner } = await startShop()
  const { body } = await owner.get(path)
  expect(body.error).toMatchObject({
    code,
    message_en: expect.any(String),
    message_ur: expect.any(String),
  })
})
