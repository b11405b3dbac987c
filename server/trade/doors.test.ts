/*
 * Calls the booking and reversal functions for purchases and sales directly, inside a transaction
 * that `asOwner` opens, and then reads the results over HTTP and from the ledger. An edit is a
 * reversal followed by a new booking that receives what the reversal returned. An exchange is a
 * purchase and a sale that share one exchange row. Both tests end on ledger figures that follow
 * from the amounts typed in them.
 */
import { expect, test } from 'vitest'
import { shopDay } from '../../contract/days.ts'
import { PurchaseRequest } from '../../contract/trade/purchases.ts'
import { SaleRequest } from '../../contract/trade/sales.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'
import { checkBooks } from '../testing/books.ts'
import {
  addParty,
  aSale,
  buy,
  enterItem,
  enterPhone,
  expectOk,
  itemLine,
  phoneLine,
  readLedger,
  sell,
  unitLine,
} from '../testing/goods.ts'
import { startShop, type TestShop, testApp } from '../testing/shop.ts'
import { bookPurchase } from './purchases/book.ts'
import { reversePurchase } from './purchases/void.ts'
import { bookSale } from './sales/book.ts'
import { reverseSale } from './sales/void.ts'

/** Runs `work` in a transaction as the shop's owner, without an HTTP request. */
async function asOwner<Result>(shop: TestShop, work: (tx: Transaction, asker: Asker) => Promise<Result>) {
  return (await testApp()).database.transaction(async (tx) => {
    const { business } = await tx.one<{ business: string }>(
      sql`select business_id as business from shop where id = ${shop.id}`,
    )
    // `at` and `day` come from the same instant, so they can't fall on different sides of
    // midnight.
    const at = new Date()
    return work(tx, {
      shop: shop.id,
      business,
      user: { id: shop.owner.id, role: 'owner' },
      at,
      day: shopDay(at),
    } as Asker)
  })
}

const edit = { kind: 'correction', reason: 'A wrong price' } as const

test('an edited purchase keeps its date, and its phone keeps its record, ID check and box items', async () => {
  const shop = await startShop()
  const { owner } = shop
  const cable = await enterItem(owner, { opening_qty: 0 })
  const phone = await phoneLine(
    9000,
    { imei1: null, condition: 'used', lock_type: 'icloud' },
    { accessories: [{ kind: 'box', came_with: true }] },
  )
  const misc = [itemLine(cable, 2, 100)]
  // The bill is dated three days back so that the date check below means something: the corrected
  // request has no date, so a bill dated today would show that the old date was lost.
  const old = await buy(owner, {
    devices: [phone],
    misc,
    paid: 5000,
    purchased_at: new Date(Date.now() - 3 * 86_400_000).toISOString(),
  })
  // The phone was entered with a null `imei1`, so the number is taken from the saved bill. The
  // corrected request repeats it to name the same phone.
  const { device_id, imei1 } = old.lines[0]!
  await expectOk(owner.put(`/devices/${device_id}/verification`, { egadget_result: 'flagged' }))
  const corrected = await asOwner(shop, async (tx, asker) => {
    const devices = [{ device: { ...phone.device, imei1 }, cost: 8000 }]
    const request = PurchaseRequest.parse({
      kind: 'supplier',
      party_id: old.party_id,
      devices,
      misc,
      paid: 5000,
    })
    // The reversal is awaited while the arguments are built, so it finishes before the new booking
    // starts. Its result ties the new bill to the old one.
    return bookPurchase(tx, asker, request, { replacedBill: await reversePurchase(tx, asker, old.id, edit) })
  })
  // The corrected goods cost 8,000 + 2 × 100 = 8,200. With 5,000 paid, 3,200 stays due.
  expect((await owner.get(`/purchases/${corrected.id}`)).body).toMatchObject({
    date: old.date,
    balance_due: 3200,
  })
  expect((await owner.get(`/devices/imei/${imei1}`)).body).toMatchObject({
    times_bought: 1,
    device: {
      id: device_id,
      cost_price: 8000,
      verification_status: 'flagged',
      accessories: [{ kind: 'box' }],
    },
  })
  // The replaced bill can't be voided again, and the error names the bill that took its place.
  expect(
    (await owner.post(`/purchases/${old.id}/void`, { reason: edit.reason })).body.error.message_en,
  ).toContain(corrected.no)

  // The cable started with no stock, so this sale uses up the two pieces of the corrected
  // purchase.
  const sale = await sell(owner, { misc: [itemLine(cable, 2, 300)] })
  await asOwner(shop, async (tx, asker) => {
    const replaces = await reverseSale(tx, asker, sale.id, edit)
    await bookSale(tx, asker, SaleRequest.parse(aSale({ misc: [itemLine(cable, 2, 250)] })), {
      replacedBill: replaces,
    })
  })
  // Only the corrected bills count: 500 from the second sale less 5,000 paid to the supplier gives
  // cash of -4,500. Both cables are sold at a cost of 200, which leaves the phone at 8,000.
  expect(await readLedger(shop.id)).toEqual({
    cash: -4500,
    people: -3200,
    inventory: 8000,
    sales: -500,
    cogs: 200,
  })
  await checkBooks(shop.id)
})

test('the trade-in of an exchange pays its sale, and its purchase can’t be deleted alone', async () => {
  const shop = await startShop()
  const { owner } = shop
  const party_id = (await addParty(owner)).id
  const devices = [unitLine(await enterPhone(owner), 45_000)]
  const tradeIn = PurchaseRequest.parse({
    kind: 'walk_in',
    party_id,
    devices: [await phoneLine(20_000)],
    paid: 0,
  })
  const [purchase, sale] = await asOwner(shop, async (tx, asker) => {
    const { id } = await tx.one<{ id: string }>(sql`
      insert into exchange (shop_id, no, party_id, day, user_id) values (${shop.id}, 'EX-1', ${party_id}, ${asker.day}, ${owner.id}) returning id`)
    // The trade-in value is in paisa: 20,000 × 100. It must agree with the price of the phone in
    // `tradeIn`.
    const exchange = { id, trade_in_paisa: 2_000_000 }
    return [
      await bookPurchase(tx, asker, { ...tradeIn, kind: 'trade_in' }, { exchange }),
      await bookSale(tx, asker, SaleRequest.parse({ party_id, devices, paid: 21_000 }), { exchange }),
    ]
  })
  // The trade-in counts as payment: 20,000 + 21,000 = 41,000 of the 45,000, so 4,000 stays due.
  expect(await expectOk(owner.get(`/sales/${sale.id}`))).toMatchObject({ paid: 41_000, balance_due: 4000 })
  expect((await owner.get(`/delete-check/purchase/${purchase.id}`)).body.blockers).toMatchObject([
    { code: 'in_exchange', ref: 'EX-1' },
  ])
  await checkBooks(shop.id)
  // Both halves are reversed in one transaction, the sale before the purchase whose trade-in paid
  // for it.
  await asOwner(shop, async (tx, asker) => {
    await reverseSale(tx, asker, sale.id, { kind: 'void', reason: 'A mistake' }, { withItsExchange: true })
    await reversePurchase(
      tx,
      asker,
      purchase.id,
      { kind: 'void', reason: 'A mistake' },
      { withItsExchange: true },
    )
  })
  // What remains is the opening stock: the phone that was sold is back at its cost of 40,000.
  expect(await readLedger(shop.id)).toEqual({ inventory: 40_000, equity: -40_000 })
  await checkBooks(shop.id)
})
