import { beforeAll, expect, test, vi } from 'vitest'
import type { AuditSecurity, AuditStaff } from '../../../../contract/reports/audit-staff.ts'
import {
  addParty,
  buy,
  enterItem,
  enterPhone,
  expectOk,
  itemLine,
  phoneLine,
  sell,
  unitLine,
} from '../../../testing/goods.ts'
import { startShop, type TestUser } from '../../../testing/shop.ts'
import { setClock } from '../../../testing/worked-example.ts'

let owner: TestUser
let manager: TestUser
let salesman: TestUser
const [earlier, between, day] = ['2025-02-10', '2025-02-20', '2025-03-04']
const on = (day: string) => `preset=custom&date_from=${day}&date_to=${day}`
const security = async (query = on(day)): Promise<AuditSecurity> =>
  (await owner.get(`/shop-audit/security?${query}`)).body

beforeAll(async () => {
  const shop = await startShop()
  ;({ owner } = shop)
  ;[manager, salesman] = [await shop.hire('manager'), await shop.hire('salesman')]
  const phone = () => enterPhone(owner, { cost_price: 40_000, asking_price: 45_000 })

  await setClock(earlier)
  const ali = await addParty(owner)
  const old = await sell(salesman, { devices: [unitLine(await phone(), 45_000)] })
  const [category] = (await owner.get('/expenses/categories')).body
  const rent = await expectOk<{ id: string }>(
    manager.post('/expenses', { category_id: category.id, amount: 9_000 }),
  )

  await setClock(between)
  const charger = await enterItem(owner, { name: 'Charger', price: 2_000, min_price: 1_800 })
  await sell(manager, { misc: [itemLine(charger, 3, 1_500)] })

  await setClock(day, '00:30')
  await expectOk(manager.post(`/sales/${old.id}/void`, { reason: 'Never sold' }))
  await expectOk(manager.put(`/expenses/${rent.id}`, { category_id: category.id, amount: 900 }))
  for (const price of [39_000, 38_000])
    await sell(manager, { devices: [unitLine(await phone(), price)], below_cost_ok: true })
  const back = await sell(manager, { devices: [unitLine(await phone(), 45_000)] })
  const line_ids = back.lines.map((line) => line.id)
  const returned = await expectOk<{ id: string }>(
    manager.post('/returns/sale', { invoice_id: back.id, line_ids, settlement: 'refund' }),
  )
  await expectOk(manager.post(`/returns/${returned.id}/void`, { reason: 'Kept it' }))
  const sale = { party_id: ali.id, devices: [unitLine(await phone(), 47_000)], discount: 1_000, paid: 30_000 }
  await sell(salesman, sale)
  await expectOk(salesman.post('/payments', { party_id: ali.id, direction: 'in', amount: 1_000 }))
  await buy(salesman, { party_id: ali.id, devices: [await phoneLine(20_000)] })
  await expectOk(owner.patch(`/devices/${(await phone()).id}`, { asking_price: 44_000 }))
  const cable = await enterItem(owner, { opening_qty: 10, opening_cost: 100 })
  await expectOk(owner.post(`/accessories/${cable.id}/adjust`, { qty_delta: -2, note: 'Lost' }))
  const [cash, bank] = (await owner.get('/ledger/accounts')).body
  await expectOk(
    owner.post('/ledger/transfers', { from_account_id: cash.id, to_account_id: bank.id, amount: 5_000 }),
  )
  await expectOk(owner.delete(`/parties/${(await addParty(owner, 'Nobody')).id}`))
  await expectOk(
    owner.patch(`/staff/${(await shop.hire('technician')).id}`, { password: 'another-password-7' }),
  )
  return () => void vi.useRealTimers()
})

test.each([
  ['asking_changed', { before: 45_000, after: 44_000, amount: -1_000, link: { type: 'device' } }],
  ['below_asking', { before: 45_000, after: 38_000, amount: -7_000, link: { type: 'invoice' } }],
  ['below_cost', { before: 40_000, after: 38_000, amount: -2_000 }],
  ['discount', { label: 'Ali', before: 47_000, after: 46_000, amount: -1_000 }],
  ['void', { reason: 'Never sold', amount: -45_000, link: { type: 'invoice' } }],
  ['reversal', { before: 9_000, after: 900, amount: 8_100, link: { type: 'expense' } }],
  ['stock_adjust', { label: 'Cable', before: 10, after: 8, reason: 'Lost', amount: -200 }],
  ['transfer', { label: 'Cash (galla) → Bank', amount: 5_000 }],
  ['delete', { label: 'Nobody', log_entry: { entity: 'party' } }],
  ['security', { log_entry: { action: 'new_password' } }],
] as const)('the security list contains events of the kind "%s"', async (kind, row) => {
  const { rows, counts } = await security(`${on(day)}&kind=${kind}`)
  expect(rows.map((one) => one.kind)).toEqual(Array(counts[kind]).fill(kind))
  expect(rows.sort((a, b) => (a.amount ?? 0) - (b.amount ?? 0))[0]).toMatchObject(row)
})

test('an item sold below its lowest price is listed with the total shortfall of all its pieces', async () => {
  expect((await security(`${on(between)}&kind=below_asking`)).rows).toMatchObject([
    { kind: 'below_asking', label: 'Charger', before: 1_800, after: 1_500, amount: -900 },
  ])
})

test('deleting or correcting an old record is listed on the day of the change, under the user who changed it', async () => {
  expect((await security(on(earlier))).counts).toEqual({ stock_adjust: 1 })
  const { by_user, total, rows } = await security()
  expect(by_user[0]).toMatchObject({
    user_id: manager.id,
    flags: ['below_cost'],
    kinds: { below_asking: 2, below_cost: 2, void: 1, reversal: 2 },
  })
  expect(rows).toHaveLength(total)
  // The amount of a return is the price of the goods, without adding their cost.
  expect(rows.find(({ reason }) => reason === 'Kept it')).toMatchObject({ kind: 'reversal', amount: 45_000 })
})

test('a low or changed price is listed exactly once, even if its bill is edited and deleted later', async () => {
  const phone = await enterPhone(owner, { cost_price: 30_000, asking_price: 45_000 })
  const repriced = {
    ...unitLine(await enterPhone(owner, { asking_price: 45_000 }), 42_000),
    new_asking_price: 42_000,
  }
  const devices = [unitLine(phone, 41_000), repriced]
  const before = await security('preset=today')
  const sale = await sell(manager, { devices })
  const bill = { devices, misc: [], paid: 83_000, due_date: '2025-04-01', reason: 'Typed wrong' }
  const edited = await expectOk<{ id: string }>(manager.post(`/sales/${sale.id}/replace`, bill))
  await expectOk(manager.post(`/sales/${edited.id}/void`, { reason: 'Never sold' }))
  const { counts } = await security('preset=today')
  const countNew = (kind: 'below_asking' | 'asking_changed' | 'void') =>
    (counts[kind] ?? 0) - (before.counts[kind] ?? 0)
  expect([countNew('below_asking'), countNew('asking_changed'), countNew('void')]).toEqual([1, 1, 2])
})

test("the staff report shows each user's own entries, and has the same total as the sales report", async () => {
  const { totals, rows }: AuditStaff = (await owner.get(`/shop-audit/staff?${on(day)}`)).body
  expect(rows.find((row) => row.user_id === salesman.id)).toMatchObject({
    sales: { billed: 46_000, bills: 1, discount: 1_000, profit: 6_000, on_credit: 16_000, returns: 0 },
    purchases: { bills: 1, total: 20_000 },
    payments: { in_count: 1, out_count: 0 },
    security: { flags: [], kinds: { discount: 1 } },
  })
  expect(totals).toEqual({ sales_billed: 168_000, people: 3, discount: 1_000 })
  expect((await owner.get(`/shop-audit/sales?${on(day)}`)).body.totals.billed).toBe(168_000)
})

test('only the owner sees security events, and a salesman sees no profits or purchases in the staff report', async () => {
  for (const user of [manager, salesman]) {
    expect((await user.get('/shop-audit/security')).status).toBe(403)
    const { security_shown, rows }: AuditStaff = (await user.get(`/shop-audit/staff?${on(day)}`)).body
    const his = rows.find((row) => row.user_id === salesman.id)!
    expect([security_shown, rows.some((row) => row.security)]).toEqual([false, false])
    expect([his.sales?.profit, his.purchases?.total]).toEqual(
      user === manager ? [6_000, 20_000] : [null, undefined],
    )
  }
})
