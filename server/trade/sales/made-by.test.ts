import { expect, test } from 'vitest'
import type { AuditSecurity, AuditStaff } from '../../../contract/reports/audit-staff.ts'
import type { Purchase } from '../../../contract/trade/purchases.ts'
import type { Sale } from '../../../contract/trade/sales.ts'
import { addParty, aSale, buy, enterPhone, expectOk, phoneLine, sell, unitLine } from '../../testing/goods.ts'
import { startShop } from '../../testing/shop.ts'

test('documents edited by the owner stay credited to the salesman who made them, and name the owner as editor', async () => {
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const [phone, ali] = [await enterPhone(owner), await addParty(owner)]
  const ofAli = { party_id: ali.id, devices: [unitLine(phone, 45_000)], paid: 45_000 }
  const sale = await sell(salesman, ofAli)
  const lower = { ...aSale(ofAli), devices: [unitLine(phone, 44_000)], paid: 44_000, reason: 'Agreed less' }
  const once = await expectOk<Sale>(owner.post(`/sales/${sale.id}/replace`, lower))
  const edited = await expectOk<Sale>(owner.post(`/sales/${once.id}/replace`, lower))
  expect(edited.created_by_name).toBe('salesman')
  expect((await owner.get(`/sales/${edited.id}/receipt`)).body).toContain('salesman')
  expect((await owner.get('/exports/sales?format=csv')).body).toMatch(new RegExp(`${edited.no}.*,salesman,`))

  const devices = [await phoneLine(20_000)]
  const bill = await buy(salesman, { devices, party_id: ali.id })
  const again = { kind: 'supplier', party_id: ali.id, devices, paid: 100, reason: 'Paid a little' }
  const bought = await expectOk<Purchase>(owner.post(`/purchases/${bill.id}/replace`, again))
  expect(bought.created_by_name).toBe('salesman')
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
  // The owner set the lower price, so the security event names the owner.
  const { rows: priceEvents } = await expectOk<AuditSecurity>(
    owner.get('/shop-audit/security?preset=today&kind=below_asking'),
  )
  expect(priceEvents).toMatchObject([{ user_name: 'Bilal', after: 44_000 }])
})
