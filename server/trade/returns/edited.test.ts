/*
 * Checks that a sale or purchase can still be edited after some of its goods were returned, and
 * that the figures stay right. The usual path is to book a bill, return a line, replace the bill,
 * and compare the outcome with what was read before the edit. A replacement gets its own id, so a
 * further edit or void has to use the id that the last edit gave. The request of an edit lists the
 * goods that the bill should have now; a returned line that it leaves out stays on its return.
 */
import { expect, test } from 'vitest'
import type { PurchaseRequest } from '../../../contract/trade/purchases.ts'
import type { PurchaseReturnRequest, SaleReturnRequest } from '../../../contract/trade/returns.ts'
import type { Sale, SaleRequest } from '../../../contract/trade/sales.ts'
import { checkBooks } from '../../testing/books.ts'
import {
  addParty,
  buy,
  enterItem,
  enterPhone,
  expectOk,
  itemLine,
  phoneLine,
  readLedger,
  sell,
  startStockedShop,
  unchangedEdit,
  unitLine,
} from '../../testing/goods.ts'
import { startShop } from '../../testing/shop.ts'
import { readFigures, readTradeState } from '../../testing/trade-state.ts'

const edit = { reason: 'A wrong price' }

/** Two phones at 45,000 and 60,000 and two cables; the first phone comes back, and is sold to somebody else. */
test.each<[rule: string, bill: Partial<SaleRequest>, terms: Partial<SaleReturnRequest>, paid: number]>([
  ['was refunded', { paid: 105_600 }, { settlement: 'refund' }, 60_600],
  ['lowered the udhaar', { paid: 30_000 }, { settlement: 'credit' }, 30_000],
  ['left a credit on the khata', { paid: 105_600 }, { settlement: 'credit' }, 60_600],
  [
    'included a cut, discount and tax',
    { paid: 50_000, discount: 600, tax_rate: 10 },
    { settlement: 'refund', refund_amount: 20_000, kept_amount: 5000 },
    25_000,
  ],
])(
  'a sale whose return %s can be edited, and reverting the edit restores all figures',
  async (_, bill, terms, paid) => {
    const shop = await startStockedShop()
    const { owner, ali, phone: first, cable } = shop
    const second = await enterPhone(owner)
    // `rest` is what the first bill and its edits have in common. The edits override its `paid`
    // and `discount`, because those amounts also cover the phone that came back.
    const rest = { ...bill, party_id: ali.id, misc: [itemLine(cable, 2, 300)] }
    const sale = await sell(owner, { ...rest, devices: [unitLine(first, 45_000), unitLine(second, 60_000)] })
    const [returned] = sale.lines
    const back = { invoice_id: sale.id, line_ids: [returned!.id], ...terms }
    // After this return, the money that still counts for the rest is 105,600 - 45,000 = 60,600 in
    // the first and third cases, and 50,000 - 20,000 - 5,000 = 25,000 in the last. In the second
    // case 75,600 was owed, so the return just lowers the debt and all 30,000 stays.
    const { id } = await expectOk<{ id: string }>(owner.post('/returns/sale', back))
    const resold = await sell(owner, { devices: [unitLine(first, 47_000)] })
    const before = await readFigures(shop, 'sale', sale.id)

    expect((await owner.get(`/delete-check/sale/${sale.id}?to_edit=true`)).body).toMatchObject({ ok: true })
    // Like the sale screen: a bill that was paid in full is paid in full at the new price, too.
    const more = before.figures.balance_due ? 0 : 1000
    // Sends only the phone that was kept. The returned phone takes its share of the discount with
    // it: of 600 on goods worth 105,600, the 45,000 phone carried about 256, so about 344 is sent.
    // `other` is spread last so that it can override any field, such as the party.
    const change = (which: string, price: number, other = {}) =>
      owner.post(`/sales/${which}/replace`, {
        ...rest,
        ...edit,
        devices: [unitLine(second, price)],
        paid: price > 60_000 ? paid + more : paid,
        discount: Number(bill.discount ?? 0) - returned!.discount,
        ...other,
      })
    // The return was booked on Ali's bill, so an edit may not move that bill to another party.
    // After the refusal the bill is still in force, and the next edit can use `sale.id` again.
    const sana = (await addParty(owner, 'Sana')).id
    expect((await change(sale.id, 60_000, { party_id: sana })).code).toBe('returned_holds_terms')
    const dearer = await expectOk<{ id: string; returned_total: number }>(change(sale.id, 61_000))
    // The return keeps the value at which the phone was sold, whatever the edit does to the other
    // phone's price.
    expect(dearer.returned_total).toBe(returned!.net_total)
    const edited = await expectOk<{ id: string; no: string }>(change(dearer.id, 60_000))
    expect(await readFigures(shop, 'sale', edited.id)).toEqual(before)

    // The phone's history and the return name the edited bill.
    expect((await owner.get(`/returns/${id}`)).body.bill_no).toBe(edited.no)
    const history: { type: string; document_no: string }[] = (await owner.get(`/devices/${first.id}/history`))
      .body
    // The edits must not add sold events: the first sale appears once, under the number of the
    // latest bill, followed by the resale.
    expect(history.filter(({ type }) => type === 'sold').map((event) => event.document_no)).toEqual([
      edited.no,
      resold.no,
    ])
    // The resale is voided first, because a return can't be voided while its phone is sold to
    // somebody else. In the end only the opening stock is left; credits are negative in this
    // ledger.
    await expectOk(owner.post(`/sales/${resold.id}/void`, edit))
    await expectOk(owner.post(`/returns/${id}/void`, edit))
    await expectOk(owner.post(`/sales/${edited.id}/void`, edit))
    expect((await readTradeState(shop.id)).ledger).toEqual({ inventory: 81_500, equity: -81_500 })
  },
)

/** Two phones of 40,000 and 20,000 and ten cables of 100; the first phone goes back to its seller. */
test.each<[string, Partial<PurchaseRequest>, Partial<PurchaseReturnRequest>, paid: number]>([
  ['lowered the debt', {}, {}, 0],
  ['was refunded', { paid: 61_000 }, { refund_amount: 40_000 }, 21_000],
  [
    'included a cut, discount and freight',
    { discount: 610, extra_costs: 1220, paid: 50_000 },
    { cut_amount: 2000 },
    21_210,
  ],
])(
  'a purchase whose return %s can be edited, and reverting the edit restores all figures',
  async (_, bill, terms, paid) => {
    // This shop starts without stock, and the cable is entered with a quantity of zero. That is
    // why the ledger must be empty once the return and the purchase are voided.
    const shop = await startShop()
    const { owner } = shop
    const cable = await enterItem(owner, { opening_qty: 0 })
    const [first, second] = [await phoneLine(40_000), await phoneLine(20_000)]
    const rest = { ...bill, misc: [itemLine(cable, 10, 100)] }
    const purchase = await buy(owner, { ...rest, devices: [first, second] })
    const [returned, ...kept] = purchase.lines
    const back = { purchase_id: purchase.id, line_ids: [returned!.id], ...terms }
    // After a refund, 61,000 - 40,000 = 21,000 stays paid. In the last case the discount is 1% of
    // the goods and the freight 2%, so the kept goods cost 21,000 - 210 + 420 = 21,210, and that
    // much of the 50,000 counts for them.
    const { id } = await expectOk<{ id: string }>(owner.post('/returns/purchase', back))
    const before = await readFigures(shop, 'purchase', purchase.id)

    expect((await owner.get(`/delete-check/purchase/${purchase.id}?to_edit=true`)).body).toMatchObject({
      ok: true,
    })
    // A settled bill stays settled at the dearer price: 21,000 paid becomes 22,000 and goes back
    // to 21,000 with the second edit.
    const more = before.figures.balance_due ? 0 : 1000
    const sum = (paisaOf: (line: (typeof kept)[number]) => number) =>
      kept.reduce((all, line) => all + paisaOf(line), 0)
    // The discount and freight are added up from the kept lines, 210 and 420 in the last case.
    // Sending the bill's first 610 and 1,220 would load the returned phone's shares onto the goods
    // that stayed.
    const change = (which: string, cost: number) =>
      expectOk<{ id: string }>(
        owner.post(`/purchases/${which}/replace`, {
          ...rest,
          ...edit,
          kind: 'supplier',
          party_id: purchase.party_id,
          paid: cost > 20_000 ? paid + more : paid,
          devices: [{ ...second, cost }],
          discount: sum((line) => line.qty * line.unit_cost! - line.net_cost!),
          extra_costs: sum((line) => line.landed_cost! - line.net_cost!),
        }),
      )
    // The inner edit raises the phone to 21,000; the outer one replaces that result and takes the
    // price back to 20,000.
    const edited = await change((await change(purchase.id, 21_000)).id, 20_000)
    expect(await readFigures(shop, 'purchase', edited.id)).toEqual(before)
    await expectOk(owner.post(`/returns/${id}/void`, edit))
    await expectOk(owner.post(`/purchases/${edited.id}/void`, edit))
    expect((await readTradeState(shop.id)).ledger).toEqual({})
  },
)

test.each([1000, 1180])(
  'if a bill has the same item with and without tax, the line for %d keeps its total when the other line is removed',
  async (total) => {
    const { owner, ali, cable } = await startStockedShop()
    // The same line is sold twice, so item, quantity and price can't tell the two apart later.
    const line = itemLine(cable, 1, 1000)
    const replace = (id: string, request: object) =>
      expectOk<Sale>(owner.post(`/sales/${id}/replace`, { party_id: ali.id, paid: 0, ...edit, ...request }))
    // One line is returned, an edit removes the tax from the other line, and then the return is deleted.
    const sold = await sell(owner, { party_id: ali.id, misc: [line, line], tax_rate: 18, paid: 0 })
    const back = { invoice_id: sold.id, line_ids: [sold.lines[0]!.id], settlement: 'credit' }
    const { id: returnId } = await expectOk<{ id: string }>(owner.post('/returns/sale', back))
    // Sends just the line that wasn't returned, now at 1,000 without tax. Voiding the return then
    // brings the other line back at its old 1,180, so one bill holds both.
    const { id } = await replace(sold.id, { misc: [line], tax_rate: 0 })
    await expectOk(owner.post(`/returns/${returnId}/void`, edit))

    const { lines } = await expectOk<Sale>(owner.get(`/sales/${id}`))
    expect(lines.map((soldLine) => soldLine.net_total).sort()).toEqual([1000, 1180])
    // `sold_line_id` says which of the two saved lines stays. The request has no `tax_rate`, so
    // the total of 1,180 depends on the tax that this line was sold with.
    const sold_line_id = lines.find((soldLine) => soldLine.net_total === total)!.id
    expect(await replace(id, { misc: [{ ...line, sold_line_id }], total })).toMatchObject({ total })
  },
)

test('a returned phone that an edit puts back on its bill can be removed by the next edit', async () => {
  const { id: shop, owner } = await startShop()
  const ali = await addParty(owner)
  // Ali is supplier and customer here, so one helper can replace both kinds of bill by their path.
  const replace = (bill: string, request: object) =>
    expectOk<{ id: string }>(
      owner.post(`${bill}/replace`, { party_id: ali.id, paid: 0, ...edit, ...request }),
    )
  const status = async (id: string) => (await owner.get(`/devices/${id}`)).body.status

  const lines = [await phoneLine(), await phoneLine()]
  const bought = await buy(owner, { party_id: ali.id, devices: lines })
  const [, wrong] = bought.lines
  await expectOk(owner.post('/returns/purchase', { purchase_id: bought.id, line_ids: [wrong!.id] }))
  // Listing both phones again puts the returned one back on the bill, although its return was
  // never voided.
  const both = await replace(`/purchases/${bought.id}`, { kind: 'supplier', devices: lines })
  expect(await status(wrong!.device_id!)).toBe('in_stock')
  await replace(`/purchases/${both.id}`, { kind: 'supplier', devices: lines.slice(0, 1) })
  // Leaving the phone out again must bring back the status that the return gave it, not treat it
  // as a phone that was never bought.
  expect(await status(wrong!.device_id!)).toBe('returned_to_supplier')

  const phones = [await enterPhone(owner), await enterPhone(owner)]
  const devices = phones.map((phone) => unitLine(phone, 45_000))
  const sold = await sell(owner, { party_id: ali.id, devices })
  const back = { invoice_id: sold.id, line_ids: [sold.lines[1]!.id], settlement: 'credit' }
  await expectOk(owner.post('/returns/sale', back))
  const again = await replace(`/sales/${sold.id}`, { devices })
  expect(await status(phones[1]!.id)).toBe('sold')
  await replace(`/sales/${again.id}`, { devices: devices.slice(0, 1) })
  // On the sale side the phone came back to the shop, so leaving it out makes it stock again.
  expect(await status(phones[1]!.id)).toBe('in_stock')
  await checkBooks(shop)
})

test('editing a sale after a return doesn’t book its remittance twice', async () => {
  const { id: shop, owner, ali, cable } = await startStockedShop()
  const misc = [itemLine(cable, 1, 3_000), itemLine(cable, 1, 2_000)]
  // 100 at a rate of 50 is 5,000, which pays the two lines of 3,000 and 2,000 exactly.
  const payment = {
    method: 'remittance',
    currency: 'SAR',
    country: 'KSA',
    foreign_amount: 100,
    rate: 50,
    sender_name: 'Umar',
  } as const
  const { id, lines } = await sell(owner, { party_id: ali.id, misc, payment })
  const back = { invoice_id: id, line_ids: [lines[1]!.id], settlement: 'credit' }
  await expectOk(owner.post('/returns/sale', back))
  const previousLedger = await readLedger(shop)
  // Read after the return, because the unchanged edit is built from this state, in which the
  // payment is already split between the kept and the returned line.
  const previousSale = await expectOk<Sale>(owner.get(`/sales/${id}`))
  expect(previousSale).toMatchObject({ paid_for_rest: 3_000, paid_for_returned: 2_000 })
  await expectOk(owner.post(`/sales/${id}/replace`, unchangedEdit(previousSale)))
  // If the edit booked the 5,000 or a part of it again, at least one account would differ.
  expect(await readLedger(shop)).toEqual(previousLedger)
})
