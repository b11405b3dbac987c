/*
 * Plays out chains of bills, returns, loans and transfers through the app's routes and compares
 * the resulting ledger, error codes or balances with amounts worked out by hand. Every test opens
 * its own shop, so no test depends on goods or money left by another. Within a test the order of
 * calls matters, because a later document decides whether an earlier one can still be changed. The
 * expected ledgers leave out accounts that stand at zero, so an empty object means that everything
 * cancelled out. `checkBooks` usually runs last, and sometimes also between steps.
 */
import { expect, test } from 'vitest'
import type { Sale } from '../../contract/trade/sales.ts'
import { sql } from '../core/database/database.ts'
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
  startStockedShop,
  unchangedEdit,
  unitLine,
} from '../testing/goods.ts'
import { startShop, testApp } from '../testing/shop.ts'
import { exampleDays, travelTo } from '../testing/worked-example.ts'

/* Tests of documents that affect each other: sales, purchases, returns, exchanges, transfers. */

const reason = 'Typed wrong'
/**
 * Bills without a payment method count as cash in `paymentMethodKey`, so paying with this constant
 * moves the money to a different account than the first payment.
 */
const easypaisa = { method: 'online', bank: 'Easypaisa' } as const

/** Lists by how much each money account changed on each day, in rupees. */
async function moneyByDay(shop: string) {
  const { database } = await testApp()
  // The sum is taken per day and kind of account, and a pair that nets to zero is dropped. An
  // amount that is posted and reversed on the same day therefore leaves no line, while a reversal
  // on another day shows up on both days. The rows are sorted as text, so the expected arrays must
  // be in that order too.
  const rows = await database.snapshot((tx) =>
    tx.list<{ line: string }>(sql`
      select concat_ws(' ', day, kind, sum(debit_paisa - credit_paisa)::bigint / 100) as line
      from journal_line join cash_account on cash_account.id = cash_account_id where journal_line.shop_id = ${shop}
      group by day, kind having sum(debit_paisa - credit_paisa) <> 0 order by 1`),
  )
  return rows.map(({ line }) => line)
}

// The 10,000 paid in cash on the first day must stay there, so the second day carries only the
// difference. For 25,000 that is 15,000 more from the online account. For 4,000 the online payment
// cancels out completely and 6,000 comes back as cash, since 10,000 - 6,000 = 4,000.
test.each([
  { paid: 30_000, money: [`${exampleDays[0]} cash -10000`, `${exampleDays[1]} easypaisa -20000`] },
  { paid: 25_000, money: [`${exampleDays[0]} cash -10000`, `${exampleDays[1]} easypaisa -15000`] },
  { paid: 4_000, money: [`${exampleDays[0]} cash -10000`, `${exampleDays[1]} cash 6000`] },
])(
  'an edit that sets the paid amount of a purchase to $paid leaves the cash of a closed day unchanged',
  async (edit) => {
    await travelTo(exampleDays[0])
    const { id, owner } = await startShop()
    const devices = [await phoneLine(40_000)]
    const bill = await buy(owner, { devices, paid: 10_000 })
    await expectOk(owner.post('/expenses/day-close', { counted: 0 }))
    await travelTo(exampleDays[1])
    // `paid_now` is the whole amount paid for the bill, not an addition: 30,000 after 10,000 in
    // cash takes 20,000 from the online account.
    await expectOk(owner.post(`/purchases/${bill.id}/paid`, { paid_now: 30_000, payment: easypaisa, reason }))
    const again = { kind: 'supplier', party_id: bill.party_id, devices, paid: edit.paid, reason }
    await expectOk(owner.post(`/purchases/${bill.id}/replace`, again))
    expect(await moneyByDay(id)).toEqual(edit.money)
    await checkBooks(id)
  },
)

test('pieces reserved for a customer are reserved again if his bill is deleted or edited to fewer pieces', async () => {
  const { id, owner, ali, cable } = await startStockedShop()
  await expectOk(owner.post(`/accessories/${cable.id}/reserve`, { party_id: ali.id, qty: 4 }))
  // Asks for more pieces than are free, so that the sale is refused, and takes the first number
  // from the error message. Because of the refusal, asking doesn't change the stock. If 11 pieces
  // were ever free, the sale would go through and there would be no message to read.
  const readFreePieces = async () =>
    /\b(\d+)\b/.exec(
      (await owner.post('/sales', aSale({ misc: [itemLine(cable, 11, 300)] }))).body.error.message_en,
    )?.[1]
  const saleToAli = (qty: number) => aSale({ party_id: ali.id, misc: [itemLine(cable, qty, 300)] })
  const sale = await sell(owner, saleToAli(5))
  // Of 10 pieces, 4 are reserved for Ali. His sale of 5 uses up the reservation and one free
  // piece, which leaves 5.
  expect(await readFreePieces()).toBe('5')
  const edited = await expectOk<Sale>(owner.post(`/sales/${sale.id}/replace`, { ...saleToAli(1), reason }))
  // With only 1 piece sold, 9 are in stock and 3 of them are reserved again, so 6 are free.
  // Deleting the bill gives 10 in stock and 4 reserved, which is 6 once more.
  expect(await readFreePieces()).toBe('6')
  await expectOk(owner.post(`/sales/${edited.id}/void`, { reason }))
  expect(await readFreePieces()).toBe('6')
  await checkBooks(id)
})

/** The phone was sold, bought back, sold again and returned by its second buyer, so it is on the shelf. */
test.each(['first sale', 'purchase', 'second sale', 'return'])(
  'the delete check predicts whether deleting or editing a phone’s %s succeeds',
  async (name) => {
    // Each round builds the whole history in a new shop, because a delete or an edit that succeeds
    // would change what the next round finds.
    for (const isEdit of [false, true]) {
      const { id, owner, phone, cable } = await startStockedShop()
      const sold = await sell(owner, { devices: [unitLine(phone, 45_000)] })
      // The same IMEI makes this purchase bring back the phone that was sold, so the second sale
      // can use the same unit id.
      const line = await phoneLine(30_000, { imei1: phone.imei1 })
      const bought = await buy(owner, { devices: [line] })
      // The cable keeps a line on the second sale that isn't returned, so an edit of that bill
      // still has goods of its own.
      const misc = [itemLine(cable, 1, 300)]
      const again = await sell(owner, { devices: [unitLine(phone, 46_000)], misc })
      const terms = { invoice_id: again.id, line_ids: [again.lines[0]!.id], settlement: 'refund' }
      const back = await expectOk<{ id: string }>(owner.post('/returns/sale', terms))
      const { party_id, kind } = bought
      // Each entry holds the document type for the delete check, the path of the document, and the
      // body that an edit sends. The second sale is read again for its edit, since the return was
      // made after `sell` had answered.
      const papers = {
        'first sale': ['sale', `/sales/${sold.id}`, unchangedEdit(sold)],
        purchase: [
          'purchase',
          `/purchases/${bought.id}`,
          { party_id, kind, devices: [line], paid: 0, reason },
        ],
        'second sale': [
          'sale',
          `/sales/${again.id}`,
          unchangedEdit(await expectOk<Sale>(owner.get(`/sales/${again.id}`))),
        ],
        return: ['saleReturn', `/returns/${back.id}`, { reason, sale: terms }],
      } as const
      const [type, path, edit] = papers[name as keyof typeof papers]
      const check = await expectOk<{ ok: boolean }>(
        owner.get(`/delete-check/${type}/${path.split('/')[2]}?to_edit=${isEdit}`),
      )
      const { status, body } = await owner.post(
        `${path}/${isEdit ? 'replace' : 'void'}`,
        isEdit ? edit : { reason },
      )
      // No outcome is fixed here: the prediction only has to agree with what the real request did.
      // `isEdit` stands on both sides so that a failure shows which round it was, and the answer's
      // body is printed with it.
      expect([isEdit, check.ok], JSON.stringify(body)).toEqual([isEdit, status < 300])
      await checkBooks(id)
    }
  },
)

test('two sales of the same pieces can both be deleted after the return between them was deleted', async () => {
  const { id, owner } = await startShop()
  const cable = await enterItem(owner, { opening_qty: 2 })
  await buy(owner, { misc: [itemLine(cable, 2, 150)] })
  const before = await readLedger(id)
  const first = await sell(owner, { misc: [itemLine(cable, 2, 300)] })
  const back = await expectOk<{ id: string }>(
    owner.post('/returns/sale', {
      invoice_id: first.id,
      line_ids: [first.lines[0]!.id],
      settlement: 'refund',
    }),
  )
  const second = await sell(owner, { misc: [itemLine(cable, 2, 300)] })
  // The return must go first, because a sale with a live return is blocked by `has_return`. There
  // are 4 pieces at the start and 2 after the second sale, so deleting the return can still take
  // its 2 pieces out of stock.
  for (const path of [`/returns/${back.id}`, `/sales/${first.id}`, `/sales/${second.id}`])
    await expectOk(owner.post(`${path}/void`, { reason }))
  expect(await readLedger(id)).toEqual(before)
  await checkBooks(id)
})

test('a sale can’t be deleted, edited or returned while another branch has bought or resold its phone', async () => {
  const shop = await startShop()
  const { owner } = shop
  const branch = await shop.openBranch()
  const phone = await enterPhone(owner)
  const sale = await sell(owner, { devices: [unitLine(phone, 45_000)] })
  const bought = await buy(branch.owner, { devices: [await phoneLine(38_000, { imei1: phone.imei1 })] })
  const again = await sell(branch.owner, { devices: [unitLine({ id: bought.lines[0]!.device_id! }, 44_000)] })
  const deleteSale = () => owner.post(`/sales/${sale.id}/void`, { reason })
  // Holds a different phone, so the edit would take the first phone off the bill and would need it
  // back from the branch.
  const otherSale = aSale({ devices: [unitLine(await enterPhone(owner), 45_000)] })
  const back = { invoice_id: sale.id, line_ids: [sale.lines[0]!.id], settlement: 'refund' }
  // The three requests run one after another, and each must be refused, or the next one would meet
  // a changed sale. The set must then hold a single code, so one differing answer fails the test.
  const tryEveryChange = async () => [
    (await deleteSale()).code,
    (await owner.post(`/sales/${sale.id}/replace`, { ...otherSale, reason })).code,
    (await owner.post('/returns/sale', back)).code,
  ]
  expect(new Set(await tryEveryChange())).toEqual(new Set(['sold_by_branch']))
  // The branch's documents are undone from the newest back. Without its resale the phone still
  // stands in the branch, so the code changes, and only deleting the branch's purchase frees the
  // original sale.
  await expectOk(branch.owner.post(`/sales/${again.id}/void`, { reason }))
  expect(new Set(await tryEveryChange())).toEqual(new Set(['stands_in_branch']))
  await expectOk(branch.owner.post(`/purchases/${bought.id}/void`, { reason }))
  await expectOk(deleteSale())
})

test('the bill of a phone sold from amanat can be edited', async () => {
  const { id, owner, ali, phone } = await startStockedShop()
  const loan = await expectOk<{ id: string }>(owner.post('/loans', { device_id: phone.id, party_id: ali.id }))
  const { invoice_id } = await expectOk<{ invoice_id: string }>(
    owner.post(`/loans/${loan.id}/sell`, { price: 45_000, paid: 0 }),
  )
  const sale = aSale({ party_id: ali.id, devices: [unitLine(phone, 46_000)], paid: 0 })
  const edited = await expectOk<Sale>(owner.post(`/sales/${invoice_id}/replace`, { ...sale, reason }))
  // The sold loan must point to the new version of the bill. `moveReturnsToNewBill` contains the
  // update that changes `invoice_id` from the old id to the new one.
  expect((await owner.get('/loans?status=sold')).body).toMatchObject([{ invoice_id: edited.id }])
  // Only the new price may remain as Ali's debt, not 45,000 + 46,000, and the phone's cost is
  // counted once.
  expect(await readLedger(id)).toMatchObject({ people: 46_000, cogs: 40_000 })
  await checkBooks(id)
})

test('a unit’s cost can be corrected, and its purchase returned, after a transfer to a branch was undone', async () => {
  const shop = await startShop()
  const { owner } = shop
  const branch = await shop.openBranch()
  const cable = await enterItem(owner, { opening_qty: 0 })
  const bill = await buy(owner, { devices: [await phoneLine(40_000)], misc: [itemLine(cable, 5, 200)] })
  const device_id = bill.lines[0]!.device_id
  const sent = await expectOk<{ id: string }>(
    owner.post('/transfers', {
      to_shop_id: branch.id,
      devices: [device_id],
      items: [{ id: cable.id, qty: 3 }],
    }),
  )
  await expectOk(owner.post(`/transfers/${sent.id}/undo`, { reason }))
  await expectOk(owner.post('/purchases/cost', { device_id, cost: 41_000, mode: 'khata', reason }))
  // The purchase was 40,000 + 5 × 200 = 41,000, all unpaid. Raising the phone's cost by 1,000 on
  // khata raises both the stock and the debt to 42,000, and returning every line then brings both
  // to zero.
  expect(await readLedger(shop.id)).toEqual({ inventory: 42_000, people: -42_000 })
  await expectOk(
    owner.post('/returns/purchase', { purchase_id: bill.id, line_ids: bill.lines.map(({ id }) => id) }),
  )
  for (const { id } of [shop, branch]) {
    expect(await readLedger(id)).toEqual({})
    await checkBooks(id)
  }
})

test('after a partial return, cost and payment of a purchase can only be corrected for the remaining goods', async () => {
  const { id, owner } = await startShop()
  const bill = await buy(owner, { devices: [await phoneLine(40_000), await phoneLine(30_000)], paid: 10_000 })
  const [remainingLine, returnedLine] = bill.lines
  const back = await expectOk<{ id: string }>(
    owner.post('/returns/purchase', { purchase_id: bill.id, line_ids: [returnedLine!.id] }),
  )
  const price = (device_id: unknown, cost: number) =>
    owner.post('/purchases/cost', { device_id, cost, mode: 'khata', reason })
  const pay = (paid_now: number) => owner.post(`/purchases/${bill.id}/paid`, { paid_now, reason })
  expect((await price(returnedLine!.device_id, 31_000)).code).toBe('unit_not_free')
  await expectOk(price(remainingLine!.device_id, 38_000))
  // After the return and the correction, the goods left are worth 38,000. One rupee more is 100
  // paisa, far above the 5 paisa that `isNearlySameAmount` lets pass.
  expect((await pay(38_001)).code).toBe('paid_above_total')
  await expectOk(pay(38_000))
  expect(await readLedger(id)).toEqual({ inventory: 38_000, cash: -38_000 })
  await expectOk(owner.post(`/returns/${back.id}/void`, { reason }))
  // Deleting the return brings the 30,000 phone back beside the corrected 38,000 one. The total is
  // 68,000, and with 38,000 paid, 30,000 is open again.
  expect((await owner.get(`/purchases/${bill.id}`)).body).toMatchObject({
    total: 68_000,
    balance_due: 30_000,
  })
  await checkBooks(id)
})

test('lowering the paid amount of a purchase after a seller’s refund makes the shop owe the difference', async () => {
  const { id, owner } = await startShop()
  const bill = await buy(owner, { devices: [await phoneLine(40_000), await phoneLine(30_000)], paid: 70_000 })
  const back = { purchase_id: bill.id, line_ids: [bill.lines[1]!.id], refund_amount: 30_000 }
  await expectOk(owner.post('/returns/purchase', back))
  await expectOk(owner.post(`/purchases/${bill.id}/paid`, { paid_now: 50_000, reason }))
  // `paid_now` replaces the 70,000 paid with the bill and leaves the refund alone. Cash is -50,000
  // + 30,000 = -20,000, so 20,000 of the remaining 40,000 phone is still owed.
  expect(await readLedger(id)).toEqual({ inventory: 40_000, cash: -20_000, people: -20_000 })
  expect((await owner.get(`/purchases/${bill.id}`)).body.balance_due).toBe(20_000)
  await checkBooks(id)
})

test.each(['khata', 'paid'])(
  'deleting an exchange restores the ledger, also after the price of the trade-in was corrected (%s)',
  async (mode) => {
    const { id, owner, ali, phone } = await startStockedShop()
    const before = await readLedger(id)
    const exchange = await expectOk<{ id: string }>(
      owner.post('/exchanges', {
        party_id: ali.id,
        trade_in: [await phoneLine(20_000)],
        devices: [unitLine(phone, 45_000)],
        paid: 25_000,
      }),
    )
    // The shop's own phone left with the exchange, so the first unit in stock is the trade-in.
    const [taken] = (await owner.get('/devices?status=in_stock')).body
    await expectOk(owner.post('/purchases/cost', { device_id: taken.id, cost: 22_000, mode, reason }))
    // The trade-in costs 2,000 more than agreed. On khata the shop owes Ali that amount, while
    // `paid` settles it with money at once. Deleting the exchange must undo this correction as
    // well as both bills.
    expect((await owner.get(`/parties/${ali.id}`)).body.balance).toBe(mode === 'khata' ? -2_000 : 0)
    await checkBooks(id)
    await expectOk(owner.post(`/exchanges/${exchange.id}/void`, { reason }))
    expect(await readLedger(id)).toEqual(before)
    await checkBooks(id)
  },
)

test('if two tills sell, lend, reserve or transfer the same goods at the same time, exactly one succeeds', {
  timeout: 120_000,
}, async () => {
  const shop = await startShop()
  const { owner } = shop
  const branch = await shop.openBranch()
  const people = [await addParty(owner, 'Ali'), await addParty(owner, 'Sana')]
  type Action = (goods: { id: string; name: string }, party_id: string) => ReturnType<typeof owner.post>
  const send = (goods: object) => owner.post('/transfers', { to_shop_id: branch.id, ...goods })
  const unitActions: Action[] = [
    (unit, party_id) => owner.post('/sales', aSale({ party_id, devices: [unitLine(unit, 45_000)] })),
    ({ id }, party_id) => owner.post('/loans', { device_id: id, party_id }),
    ({ id }, party_id) => owner.post(`/devices/${id}/reserve`, { party_id }),
    ({ id }) => send({ devices: [id] }),
  ]
  const itemActions: Action[] = [
    (item, party_id) => owner.post('/sales', aSale({ party_id, misc: [itemLine(item, 1, 300)] })),
    ({ id }, party_id) => owner.post(`/accessories/${id}/reserve`, { party_id, qty: 1 }),
    ({ id }) => send({ items: [{ id, qty: 1 }] }),
  ]
  // Tries every ordered pair, also an action against itself: 16 for units and 9 for items, hence
  // the long timeout.
  for (const actions of [unitActions, itemActions])
    for (const first of actions)
      for (const second of actions) {
        const name = `Cable ${actions.indexOf(first)}${actions.indexOf(second)}`
        // Each pair gets new goods, a single phone or an item with one piece, so that there is
        // enough for only one of the two actions.
        const { id } = await (actions === unitActions
          ? enterPhone(owner)
          : enterItem(owner, { name, opening_qty: 1 }))
        // Both requests are sent before either is awaited, and each till acts for a different
        // person, so a reservation or loan of one can't serve the other.
        const answers = await Promise.all(
          [first, second].map((action, till) => action({ id, name }, people[till]!.id)),
        )
        const refused = answers.filter(({ status }) => status >= 300)
        // `toMatchObject` also compares the array's length, so exactly one answer must be a
        // refusal. Its message must name the goods, and the source text of both actions is printed
        // if the check fails.
        expect(refused, `${first} ${second}`).toMatchObject([
          {
            status: expect.toBeOneOf([409, 422]),
            body: { error: { message_en: expect.stringMatching(/Galaxy|Cable/) } },
          },
        ])
      }
  for (const { id } of [shop, branch]) await checkBooks(id)
})
