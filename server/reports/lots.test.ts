/*
 * Both tests fill a shop through the helpers and then read the same goods back through several
 * reports. The first follows one bill of three equal phones and a bag, and checks where the phones
 * are merged into one line and where each keeps its own. The second follows one supplier's phones
 * by model, comparing the amount owed after every change to the bills. The steps build on each
 * other, so each expected number depends on all the steps before it.
 */
import { expect, test } from 'vitest'
import type { PartyJourney, PartyUnits } from '../../contract/reports/parties.ts'
import { checkBooks } from '../testing/books.ts'
import { addParty, buy, enterPhone, expectOk, phoneLine, sell, unitLine } from '../testing/goods.ts'
import { startShop, type TestUser } from '../testing/shop.ts'

const read = <Answer>(user: TestUser, path: string) => expectOk<Answer>(user.get(path))

test('equal phones on one bill are shown as one line in the list of bills, the day’s report and on paper', async () => {
  const { owner } = await startShop()
  const shop = await addParty(owner, 'Madina Mobiles')
  const phones = [await enterPhone(owner), await enterPhone(owner), await enterPhone(owner)]
  // The bill comes to 3 × 44,000 + 100 = 132,100 and nothing is paid, so that whole sum stays due.
  // Each phone goes for 1,000 less than 45,000, which makes the -3,000 on the security list.
  const sale = await sell(owner, {
    party_id: shop.id,
    devices: phones.map((phone) => unitLine(phone, 44_000)),
    misc: [{ description: 'Bag', qty: 1, unit_price: 100 }],
    paid: 0,
  })
  const label = sale.lines[0]!.device_label!

  // `toMatchObject` wants arrays of equal length, so these two items also prove that no phone is
  // listed a second time.
  expect(await read(owner, '/reports/day')).toMatchObject({
    items: [
      { name: label, qty: 3, amount: 132_000, returned: false },
      { name: 'Bag', qty: 1, amount: 100 },
    ],
  })
  expect(await read(owner, '/sales')).toMatchObject([
    {
      lines: [
        { device_label: label, description: null },
        { device_label: null, description: 'Bag' },
      ],
    },
  ])
  const { timeline } = await read<PartyJourney>(owner, `/shop-audit/parties/${shop.id}/journey`)
  // The journey's data keeps one entry for each phone. Only the exported sheet below joins them,
  // and the commas around the text show that it fills a whole cell.
  expect(timeline[0]!.devices).toEqual([{ label }, { label }, { label }])
  expect(await read(owner, `/exports/parties/${shop.id}/journey?format=csv`)).toContain(`,3 × ${label},`)
  // A lot that is sold below its asking price is one record on the security list, not one for each phone.
  expect(await read(owner, '/shop-audit/security?kind=below_asking')).toMatchObject({
    rows: [{ label: `3 × ${label}`, before: 45_000, after: 44_000, amount: -3_000, ref: sale.no }],
  })

  // Each phone carries what is left of the whole bill, not a third of it.
  expect(await read(owner, '/shop-audit/udhaar')).toMatchObject({
    phones: phones.map(({ id }) => ({ device_id: id, label, doc_remaining: 132_100 })),
  })

  // The returned phone has a line of its own.
  await expectOk(
    owner.post('/returns/sale', { invoice_id: sale.id, line_ids: [sale.lines[0]!.id], settlement: 'credit' }),
  )
  expect(await read(owner, '/reports/day')).toMatchObject({
    items: [{ qty: 1, returned: true }, { qty: 2, returned: false }, { name: 'Bag' }],
  })
})

test("a party's phones are grouped by model, also after returns, changed models and edited or deleted bills", async () => {
  const { id: shop, owner } = await startShop()
  const importer = await addParty(owner, 'Karachi Importers')
  const lot = async (count: number, cost: number, more = {}) =>
    buy(owner, {
      party_id: importer.id,
      devices: await Promise.all(Array.from({ length: count }, () => phoneLine(cost))),
      ...more,
    })
  // Puts the total owed first and one row for each model after it, so one comparison covers both.
  const open = async () => {
    const { models, payable } = await read<PartyUnits>(owner, `/parties/${importer.id}/units`)
    return [
      payable,
      ...models.map(({ model_name, count, agreed, open }) => [model_name, count, agreed, open]),
    ]
  }
  const [a05] = await read<{ id: string; brand_id: string }[]>(owner, '/catalogue/models?q=Galaxy%20A05')
  // 3 × 20,000 less the 15,000 paid leaves 45,000 owed.
  const first = await lot(3, 20_000, { paid: 15_000 })
  // These phones are entered as another model, and then corrected together.
  const typed = await Promise.all([1, 2].map(() => phoneLine(99_000)))
  // Only the model and brand change. The same typed lines are used again for the replacement, so
  // both bills hold the same phones.
  const asA05 = typed.map(({ device, ...line }) => ({
    ...line,
    device: { ...device, model_id: a05!.id, brand_id: a05!.brand_id },
  }))
  const mistake = await buy(owner, { party_id: importer.id, devices: asA05 })
  const corrected = await expectOk<{ id: string }>(
    owner.post(`/purchases/${mistake.id}/replace`, {
      ...{ kind: 'supplier', party_id: importer.id, devices: typed, paid: 0, reason: 'Other model' },
    }),
  )
  await checkBooks(shop)
  await expectOk(owner.post(`/purchases/${corrected.id}/void`, { reason: 'Typed twice' }))
  await checkBooks(shop)
  // The two phones of 99,000 have left no trace: no A05 row, and nothing added to the A15 row.
  expect(await open()).toEqual([45_000, ['Galaxy A15', 3, 60_000, 45_000]])

  await expectOk(owner.post('/returns/purchase', { purchase_id: first.id, line_ids: [first.lines[0]!.id] }))
  // The returned phone takes 20,000 off what is owed, but it still counts in the 3 phones and the
  // 60,000 agreed.
  expect(await open()).toEqual([25_000, ['Galaxy A15', 3, 60_000, 25_000]])

  // If a bill has two models, what is still owed on it is divided among its phones.
  await expectOk(
    owner.patch(`/devices/${first.lines[1]!.device_id}`, { model_id: a05!.id, brand_id: a05!.brand_id }),
  )
  // The two phones that were kept cost the same, so each bears half of the 25,000. The A15 row
  // still includes the returned phone, hence 2 phones and 40,000. Sorting makes the check
  // independent of the order of the models.
  expect((await open()).slice(1).sort()).toEqual([
    [expect.stringContaining('A05'), 1, 20_000, 12_500],
    ['Galaxy A15', 2, 40_000, 12_500],
  ])
})
