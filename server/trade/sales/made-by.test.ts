import { expect, test } from 'vitest'
import type { Expense } from '../../../contract/ledger/expenses.ts'
import type { AuditSecurity, AuditStaff, SecurityEvent } from '../../../contract/reports/audit-staff.ts'
import type { Purchase } from '../../../contract/trade/purchases.ts'
import type { Sale } from '../../../contract/trade/sales.ts'
import { addParty, aSale, buy, enterPhone, expectOk, phoneLine, sell, unitLine } from '../../testing/goods.ts'
import { givePin, staffPin, startShop } from '../../testing/shop.ts'

test('a sale that the owner sends for his salesman is judged and booked as the salesman’s', async () => {
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  await givePin(owner, '4321')
  const sale = aSale({ devices: [unitLine(await enterPhone(owner), 44_000)] })
  const made = { 'idempotency-key': 'a', 'x-made-by': salesman.id, 'x-made-at': new Date().toISOString() }
  const send = (pin?: string) => owner.post('/sales', { ...sale, ...(pin && { approval_pin: pin }) }, made)

  expect((await send()).code, 'under the asking price').toBe('approval_required')
  const sale_rules = { below_asking: 'pin', asking_change: 'manager' } as const
  await expectOk(owner.patch('/shops/current', { sale_rules }))
  expect((await send()).code).toBe('pin_required')
  expect((await send(staffPin)).code).toBe('pin_wrong')
  // Dismissed since: what he sold is sold.
  await expectOk(owner.patch(`/staff/${salesman.id}`, { is_active: false }))
  const { body } = await send('4321')
  expect(body).toMatchObject({ created_by_name: 'salesman', sent_by_name: 'Bilal' })
  expect((await send()).body, 'sent once more').toEqual(body)

  const logOf = async (user: string) =>
    (await owner.get(`/staff-activity/${user}/log?preset=today`)).body
      .filter(({ entity }: { entity: string }) => entity === 'invoice' || entity === 'user')
      .map(({ action, ref }: { action: string; ref: string }) => `${action} ${ref}`)
  expect(await logOf(salesman.id)).toEqual([`create ${body.no}`])
  expect(await logOf(owner.id)).toEqual([`send ${body.no}`, 'disable salesman', 'pin_wrong Bilal'])
  const { rows } = (await owner.get('/shop-audit/security?kind=security')).body
  expect(rows).toMatchObject([
    { user_name: 'Bilal', label: `${body.no} · salesman`, amount: 44_000, logged: { action: 'send' } },
  ])
})

test('what a manager sends of yesterday is dated back once, by who made it', async () => {
  const { owner, hire } = await startShop()
  const [salesman, manager] = [await hire('salesman'), await hire('manager')]
  const [{ id: category_id }] = (await owner.get('/expenses/categories')).body
  const made_at = new Date(Date.now() - 86_400_000).toISOString()
  const made = { 'x-made-by': salesman.id, 'x-made-at': made_at }
  await expectOk(manager.post('/expenses', { category_id, amount: 500 }, made))
  const { rows } = (await owner.get('/shop-audit/security?preset=today')).body
  expect(rows.map(({ kind, user_name }: SecurityEvent) => `${kind} ${user_name}`).sort()).toEqual([
    'dated_back salesman',
    'security manager',
  ])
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
    'a manager for the owner': await spend(manager, owner.id),
    'a manager for nobody': await spend(manager, 'nobody'),
    'a salesman for himself': await spend(salesman, salesman.id),
    'a manager for a salesman': await spend(manager, salesman.id),
  }).toEqual({
    'a salesman for a colleague': 'made_by_another',
    'a salesman for the owner': 'made_by_another',
    'a manager for somebody of another shop': 'made_by_another',
    'a manager for the owner': 'made_by_owner',
    'a manager for nobody': 'made_by_another',
    'a salesman for himself': undefined,
    'a manager for a salesman': undefined,
  })
  const expenses = await expectOk<Expense[]>(owner.get('/expenses'))
  expect(expenses.map(({ user_name }) => user_name)).toEqual(['salesman', 'salesman'])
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

test('what the owner edits stays his salesman’s, and says who edited it', async () => {
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const [phone, ali] = [await enterPhone(owner), await addParty(owner)]
  const ofAli = { party_id: ali.id, devices: [unitLine(phone, 45_000)], paid: 45_000 }
  const sale = await sell(salesman, ofAli)
  const lower = { ...aSale(ofAli), devices: [unitLine(phone, 44_000)], paid: 44_000, reason: 'Agreed less' }
  const once = await expectOk<Sale>(owner.post(`/sales/${sale.id}/replace`, lower))
  const edited = await expectOk<Sale>(owner.post(`/sales/${once.id}/replace`, lower))
  const names = { created_by_name: 'salesman', edited_by_name: 'Bilal' }
  expect([sale.edited_by_name, edited]).toMatchObject([null, names])
  expect((await owner.get(`/sales/${edited.id}/receipt`)).body).toContain('salesman')
  expect((await owner.get('/exports/sales?format=csv')).body).toMatch(new RegExp(`${edited.no}.*,salesman,`))

  const devices = [await phoneLine(20_000)]
  const bill = await buy(salesman, { devices, party_id: ali.id })
  const again = { kind: 'supplier', party_id: ali.id, devices, paid: 100, reason: 'Paid a little' }
  const bought = await expectOk<Purchase>(owner.post(`/purchases/${bill.id}/replace`, again))
  expect(bought).toMatchObject(names)
  await expectOk(salesman.post('/payments', { party_id: ali.id, direction: 'out', amount: 500 }))
  const [payment] = (await owner.get('/payments')).body
  await expectOk(owner.put(`/payments/${payment.id}`, { amount: 600, reason: 'Typed wrong' }))

  const { rows } = await expectOk<AuditStaff>(owner.get('/shop-audit/staff?preset=today'))
  expect(
    rows.map(({ user_name, sales, purchases, payments }) => [
      user_name,
      sales?.bills,
      purchases?.bills,
      payments?.out_count,
    ]),
  ).toEqual([
    ['salesman', 1, 1, 1],
    ['Bilal', undefined, undefined, undefined],
  ])
  // The price is the owner's.
  const { rows: bent } = await expectOk<AuditSecurity>(
    owner.get('/shop-audit/security?preset=today&kind=below_asking'),
  )
  expect(bent).toMatchObject([{ user_name: 'Bilal', after: 44_000 }])
})
