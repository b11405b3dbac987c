import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { startShop } from '../../testing/shop.ts'

test('repeated and parallel requests with one idempotency key save one expense', async () => {
  const { owner } = await startShop()
  const { owner: neighbour } = await startShop()
  const [category] = (await owner.get('/expenses/categories')).body
  const key = { 'idempotency-key': randomUUID() }
  const tea = { category_id: category.id, amount: 250, description: 'Tea' }
  const countExpenses = async () => (await owner.get('/expenses')).body.length

  // A refused request frees its key, because the user corrects the form and sends it with the same key.
  expect((await owner.post('/expenses', { ...tea, category_id: randomUUID() }, key)).status).toBe(404)
  const [first, second] = await Promise.all([
    owner.post('/expenses', tea, key),
    owner.post('/expenses', tea, key),
  ])
  expect(first.status).toBe(200)
  expect(second.body).toEqual(first.body)
  expect(await countExpenses()).toBe(1)

  const { description, ...rest } = tea
  expect((await owner.post('/expenses', { description, ...rest }, key)).body).toEqual(first.body)
  // The form links to the saved expense. The answer contains only the expense's id, because not every user may see its amount.
  const changed = await owner.post('/expenses', { ...tea, amount: 260 }, key)
  expect(changed.body.error).toMatchObject({ code: 'key_reused', details: { id: first.body.id } })
  expect(JSON.stringify(changed.body)).not.toMatch(/\b250\b/)
  expect(await countExpenses()).toBe(1)

  // The user has filled in the form again after a lost answer. Only he knows whether this is a second expense, so the server
  // doesn't answer "saved".
  const anew = await owner.post('/expenses', tea, { ...key, 'x-typed-anew': 'yes' })
  expect(anew.body.error).toMatchObject({ code: 'saved_before', details: { id: first.body.id } })
  expect(await countExpenses()).toBe(1)
  const lost = { 'idempotency-key': randomUUID(), 'x-typed-anew': 'yes' }
  expect((await owner.post('/expenses', tea, lost)).status).toBe(200)

  const [own] = (await neighbour.get('/expenses/categories')).body
  expect((await neighbour.post('/expenses', { ...tea, category_id: own.id }, key)).status).toBe(200)
})
