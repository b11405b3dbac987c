import { expect, test } from 'vitest'
import { sql } from '../../core/database/database.ts'
import { aSale, enterPhone, saved, unitAt } from '../../testing/goods.ts'
import { startShop, testApp } from '../../testing/shop.ts'
import { hashSecret } from '../../users/secrets.ts'

test('a sale that the owner sends for his salesman is judged and booked as the salesman’s', async () => {
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const { database } = await testApp()
  const hash = await hashSecret('4321')
  await database.transaction((tx) =>
    tx.run(sql`update app_user set pin_hash = ${hash} where id = ${owner.id}`),
  )
  const sale = aSale({ devices: [unitAt(await enterPhone(owner), 44_000)] })
  const made = { 'idempotency-key': 'a', 'x-made-by': salesman.id, 'x-made-at': new Date().toISOString() }
  const send = (pin?: string) => owner.post('/sales', { ...sale, ...(pin && { approval_pin: pin }) }, made)

  expect((await send()).code, 'under the asking price').toBe('approval_required')
  const sale_rules = { below_asking: 'pin', asking_change: 'manager' } as const
  await saved(owner.patch('/shops/current', { sale_rules }))
  expect((await send()).code).toBe('pin_required')
  expect((await send('1111')).code).toBe('pin_wrong')
  // Dismissed since: what he sold is sold.
  await saved(owner.patch(`/staff/${salesman.id}`, { is_active: false }))
  const { body } = await send('4321')
  expect(body.created_by_name).toBe('salesman')
  expect((await send()).body, 'sent once more').toEqual(body)

  const logOf = async (user: string) =>
    (await owner.get(`/staff-activity/${user}/log?preset=today`)).body
      .filter(({ entity }: { entity: string }) => entity === 'invoice' || entity === 'user')
      .map(({ action, ref }: { action: string; ref: string }) => `${action} ${ref}`)
  expect(await logOf(salesman.id)).toEqual([`create ${body.no}`])
  expect(await logOf(owner.id)).toEqual([`send ${body.no}`, 'disable salesman', 'pin_wrong Bilal'])
})

test('nobody books under a name that is not his to use', async () => {
  const { owner, hire } = await startShop()
  const [salesman, colleague, manager] = [
    await hire('salesman'),
    await hire('salesman'),
    await hire('manager'),
  ]
  const stranger = (await startShop()).owner
  const [{ id: category_id }] = (await owner.get('/expenses/categories')).body
  const spend = async (sender: typeof owner, maker: string) =>
    (await sender.post('/expenses', { category_id, amount: 500 }, { 'x-made-by': maker })).code
  expect({
    'a salesman for a colleague': await spend(salesman, colleague.id),
    'a salesman for the owner': await spend(salesman, owner.id),
    'a manager for somebody of another shop': await spend(manager, stranger.id),
    'a manager for nobody': await spend(manager, 'nobody'),
    'a salesman for himself': await spend(salesman, salesman.id),
    'a manager for a salesman': await spend(manager, salesman.id),
  }).toEqual({
    'a salesman for a colleague': 'made_by_another',
    'a salesman for the owner': 'made_by_another',
    'a manager for somebody of another shop': 'made_by_another',
    'a manager for nobody': 'made_by_another',
    'a salesman for himself': undefined,
    'a manager for a salesman': undefined,
  })
  // Only what may have waited on a device has a maker of its own.
  const account = await owner.post(
    '/parties',
    { name: 'Ali', kinds: ['customer'] },
    { 'x-made-by': salesman.id },
  )
  expect(account.code).toBeUndefined()
  const log = (await owner.get(`/staff-activity/${owner.id}/log?preset=today`)).body
  expect(log).toMatchObject([{ action: 'create', entity: 'party' }])
})
