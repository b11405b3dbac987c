import { expect, test } from 'vitest'
import type { AccessoryItem } from '../../../contract/accessories/items.ts'
import type { SoldGoods } from '../../../contract/trade/returns.ts'
import { sql } from '../../core/database/database.ts'
import {
  addParty,
  aSale,
  buy,
  expectOk,
  itemLine,
  phoneLine,
  sell,
  startStockedShop,
  unitLine,
} from '../../testing/goods.ts'
import { testApp } from '../../testing/shop.ts'
import { receiptCode } from '../paper/codes.ts'

test('sold goods are found by the customer’s name or number, the end of the IMEI, or the receipt’s code', async () => {
  const { owner, ali, phone, cable } = await startStockedShop()
  const seller = await addParty(owner, 'Ali the dealer')
  const [bought] = (await buy(owner, { party_id: seller.id, devices: [await phoneLine()] })).lines
  const phoneSale = await sell(owner, { party_id: ali.id, devices: [unitLine(phone, 45_000)] })
  const walkInSale = await sell(owner, { devices: [unitLine({ id: bought!.device_id! }, 45_000)] })
  const cables = await sell(owner, { party_id: ali.id, misc: [itemLine(cable, 2, 300)] })
  const { database } = await testApp()
  const { public_token } = await database.transaction((tx) =>
    tx.one<{ public_token: string }>(sql`select public_token from sale where id = ${walkInSale.id}`),
  )
  const codes = ['https://shop.example', undefined].map((address) =>
    receiptCode({ ...walkInSale, public_token }, address),
  )
  // A scanner types the code like a keyboard: a space would press the focused button.
  expect(codes.join()).not.toContain(' ')
  const find = async (q: string) =>
    (await expectOk<SoldGoods[]>(owner.get(`/returns/sold?q=${encodeURIComponent(q)}`))).map(({ no }) => no)

  // The bill of the phone that the shop bought from "Ali the dealer" isn't found.
  for (const name of ['ali', 'علی']) expect(await find(name)).toEqual([cables.no, phoneSale.no])
  expect(await find(phone.imei1.slice(-4))).toEqual([phoneSale.no])
  await owner.patch(`/parties/${ali.id}`, { phone: '03001234567' })
  for (const number of ['0300 1234567', '+92 300 1234567', '\u202a+92 300-1234567\u202c'])
    expect(await find(number), number).toEqual([cables.no, phoneSale.no])
  // A town narrows down the search for a name, but finds nobody by itself.
  await owner.patch(`/parties/${ali.id}`, { city: 'Kasur' })
  expect(await find('ali kasur')).toEqual([cables.no, phoneSale.no])
  expect(await find('kasur')).toEqual([])
  // No IMEI ends with these digits, but Ali's phone number does.
  expect(await find('4567')).toEqual([cables.no])
  for (const code of [walkInSale.no, ...codes]) expect(await find(code), code).toEqual([walkInSale.no])
  // A receipt of another branch, where a bill has the same number, finds nothing.
  const otherBranchCode = receiptCode({ ...phoneSale, public_token, no: walkInSale.no })
  expect(await find(otherBranchCode)).toEqual([])
  expect((await owner.get(`/barcodes/lookup?code=${otherBranchCode}`)).body.kind).toBe('none')
  expect((await expectOk<SoldGoods[]>(owner.get('/returns/sold'))).map(({ no }) => no)).toEqual([
    walkInSale.no,
    phoneSale.no,
  ])

  // `R 12` is the number of a repair. The search must not take it for a name with an R and a phone number with a 12.
  const rana = await addParty(owner, 'Rana', { phone: '03211212345' })
  const ofRana = await sell(owner, { party_id: rana.id, misc: [itemLine(cable, 1, 300)] })
  const typed = ['rana', 'R 12', 'R-12', 'r12']
  expect(await Promise.all(typed.map(find))).toEqual([[ofRana.no], [], [], []])

  // The customer brings the receipt that was printed before the edit.
  const edited = await expectOk<{ id: string; no: string }>(
    owner.post(`/sales/${cables.id}/replace`, {
      ...aSale({ party_id: ali.id, misc: [itemLine(cable, 2, 250)] }),
      reason: 'Wrong price',
    }),
  )
  expect(await find(cables.no)).toEqual([edited.no])
  expect((await owner.get(`/barcodes/lookup?code=${cables.no}`)).body.sale).toEqual({
    id: edited.id,
    no: edited.no,
  })

  // Only the phone of this bill was returned. The bill is still found, because its cable can be returned.
  const [another] = (await buy(owner, { devices: [await phoneLine()] })).lines
  const both = await sell(owner, {
    party_id: ali.id,
    devices: [unitLine({ id: another!.device_id! }, 45_000)],
    misc: [itemLine(cable, 1, 300)],
  })
  await expectOk(
    owner.post('/returns/sale', { invoice_id: both.id, line_ids: [both.lines[0]!.id], settlement: 'refund' }),
  )
  expect(await find('ali')).toEqual([both.no, edited.no, phoneSale.no])

  // The bill's number and the buyer's phone number both end with these digits, but the bill is listed once.
  await database.transaction((tx) => tx.run(sql`update sale set no = 'INV-004567' where id = ${edited.id}`))
  expect(await find('4567')).toEqual(['INV-004567', both.no])

  for (const code of [walkInSale.no.toLowerCase(), ...codes])
    expect((await owner.get(`/barcodes/lookup?code=${encodeURIComponent(code)}`)).body, code).toMatchObject({
      kind: 'sale',
      sale: { id: walkInSale.id },
    })
  expect((await owner.get(`/barcodes/lookup?code=${Number(phoneSale.no.slice(4))}000`)).body.kind).toBe(
    'none',
  )
})

test('an item’s name, SKU or barcode finds the latest bills with this item', async () => {
  const { owner, ali, phone, cable } = await startStockedShop()
  await owner.patch(`/accessories/${cable.id}`, { supplier_skus: [{ sku: '8964000111222' }] })
  const returned = await sell(owner, { misc: [itemLine(cable, 1, 300)] })
  const ofAli = await sell(owner, { party_id: ali.id, misc: [itemLine(cable, 2, 300)] })
  const ofWalkIn = await sell(owner, { misc: [itemLine(cable, 1, 300)] })
  await expectOk(
    owner.post('/returns/sale', {
      invoice_id: returned.id,
      line_ids: [returned.lines[0]!.id],
      settlement: 'refund',
    }),
  )
  const { sku, barcode } = await expectOk<AccessoryItem>(owner.get(`/accessories/${cable.id}`))
  for (const q of [cable.name, sku, barcode, '8964000111222'])
    expect(
      (await expectOk<SoldGoods[]>(owner.get(`/returns/sold?q=${encodeURIComponent(q)}`))).map(
        ({ no }) => no,
      ),
      q,
    ).toEqual([ofWalkIn.no, ofAli.no])

  // A search by the end of an IMEI doesn't find items with these digits in their name, so that Enter opens the phone.
  const ofPhone = await sell(owner, { devices: [unitLine(phone, 45_000)] })
  await owner.patch(`/accessories/${cable.id}`, { name: `Cover ${phone.imei1.slice(-4)}` })
  const found = await expectOk<SoldGoods[]>(owner.get(`/returns/sold?q=${phone.imei1.slice(-4)}`))
  expect(found.map(({ no }) => no)).toEqual([ofPhone.no])
})
