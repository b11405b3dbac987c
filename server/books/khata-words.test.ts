import { expect, test } from 'vitest'
import type { Statement } from '../../contract/parties.ts'
import { addParty, buy, enterPhone, expectOk, phoneLine, sell, unitLine } from '../testing/goods.ts'
import { startShop } from '../testing/shop.ts'

test('a khata describes each bill, payment, return and correction in words, on the screen and on paper', async () => {
  const { owner, hire } = await startShop()
  const [ali, bilal] = [await addParty(owner), await addParty(owner, 'Bilal')]
  const sale = await sell(owner, {
    party_id: ali.id,
    devices: [unitLine(await enterPhone(owner), 50_000)],
    paid: 40_000,
  })
  const payment = await expectOk<{ id: string; no: string }>(
    owner.post('/payments', { party_id: ali.id, direction: 'in', amount: 1_000, notes: 'Eid' }),
  )
  const edited = await owner.put(`/payments/${payment.id}`, { amount: 2_000, reason: 'a slip' })
  await expectOk(owner.post(`/payments/${edited.body.id}/void`, { reason: 'a mistake' }))
  const back = await expectOk<{ no: string }>(
    owner.post('/returns/sale', {
      invoice_id: sale.id,
      line_ids: [sale.lines[0]!.id],
      settlement: 'refund',
      refund_amount: 38_000,
      kept_amount: 2_000,
    }),
  )
  const moved = await sell(owner, {
    party_id: ali.id,
    devices: [unitLine(await enterPhone(owner), 45_000)],
    paid: 10_000,
  })
  await expectOk(owner.post(`/sales/${moved.id}/customer`, { party_id: bilal.id, reason: 'his brother' }))
  const purchase = await buy(owner, { party_id: bilal.id, devices: [await phoneLine(20_000)], paid: 5_000 })
  await expectOk(owner.post(`/purchases/${purchase.id}/paid`, { paid_now: 4_000, reason: 'miscounted' }))
  const lending = { party_id: bilal.id, direction: 'in', amount: 700, purpose: 'lending' }
  const lent = await expectOk<{ no: string }>(owner.post('/payments', lending))

  const read = async ({ id }: { id: string }, user = owner) =>
    (await expectOk<Statement>(user.get(`/ledger/parties/${id}/statement`))).rows
  const rows = await read(ali)
  expect(rows.map(({ memo, debit, credit }) => [memo, debit - credit])).toEqual([
    [`Bill ${sale.no}`, 50_000],
    [`Paid with ${sale.no}`, -40_000],
    [`Payment ${payment.no} · Eid`, -1_000],
    [`Payment ${payment.no} · Edited, replaced by ${edited.body.no}`, 1_000],
    [`Payment ${edited.body.no}`, -2_000],
    [`Payment ${edited.body.no} · Undone`, 2_000],
    [`Return ${back.no}`, -50_000],
    [`Money back with ${back.no}`, 38_000],
    [`Kept by the shop from ${back.no}`, 2_000],
    [`Bill ${moved.no}`, 45_000],
    [`Paid with ${moved.no}`, -10_000],
    [`Bill ${moved.no} · Customer corrected`, -45_000],
    [`Paid with ${moved.no} · Customer corrected`, 10_000],
  ])
  expect(rows.slice(1, 4).map(({ memo_ur }) => memo_ur)).toEqual([
    `بل ${sale.no} کے ساتھ ادا`,
    `ادائیگی ${payment.no} · Eid`,
    `ادائیگی ${payment.no} · درست کیا گیا، نیا اندراج ${edited.body.no}`,
  ])
  expect((await read(bilal)).map(({ memo, debit, credit }) => [memo, debit - credit])).toEqual([
    [`Bill ${moved.no} · Customer corrected`, 45_000],
    [`Paid with ${moved.no} · Customer corrected`, -10_000],
    [`Bought by the shop, ${purchase.no}`, -20_000],
    [`Paid by the shop with ${purchase.no}`, 5_000],
    [`Paid with ${purchase.no}, corrected`, -1_000],
    [`Len-den ${lent.no}, the shop took`, -700],
  ])
  expect((await read(bilal)).at(-1)?.memo_roman).toBe(`Len-den ${lent.no}, dukaan ne liya`)

  // A salesman sees the owner's purchase without amounts.
  const seen = await read(bilal, await hire('salesman'))
  expect(seen.slice(2).map(({ memo, credit, balance }) => [memo, credit, balance])).toEqual([
    [`Purchase ${purchase.no}`, 0, undefined],
    [`Paid with ${purchase.no}, corrected`, 0, undefined],
    [`Len-den ${lent.no}, the shop took`, 700, 18_300],
  ])

  for (const paper of ['statement', 'ledger']) {
    const { body } = await owner.get(`/exports/parties/${ali.id}/${paper}?format=csv&lang=ur`)
    expect(body).toContain(`بل ${sale.no} کے ساتھ ادا`)
    expect(body).toContain(`ادائیگی ${payment.no} (منسوخ)`)
  }
})
