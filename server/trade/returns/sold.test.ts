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

test('what a customer brings back is found by him, the end of its IMEI, or the receipt in his hand', async () => {
  const { owner, ali, phone, cable } = await startStockedShop()
  const seller = await addParty(owner, 'Ali the dealer')
  const [bought] = (await buy(owner, { party_id: seller.id, devices: [await phoneLine()] })).lines
  const his = await sell(owner, { party_id: ali.id, devices: [unitLine(phone, 45_000)] })
  const other = await sell(owner, { devices: [unitLine({ id: bought!.device_id! }, 45_000)] })
  const cables = await sell(owner, { party_id: ali.id, misc: [itemLine(cable, 2, 300)] })
  const { database } = await testApp()
  const { public_token } = await database.transaction((tx) =>
    tx.one<{ public_token: string }>(sql`select public_token from sale where id = ${other.id}`),
  )
  const codes = ['https://shop.example', undefined].map((address) =>
    receiptCode({ ...other, public_token }, address),
  )
  // The scanner would press a button with it.
  expect(codes.join()).not.toContain(' ')
  const find = async (q: string) =>
    (await expectOk<SoldGoods[]>(owner.get(`/returns/sold?q=${encodeURIComponent(q)}`))).map(({ no }) => no)

  // Not the phone that was bought from an Ali.
  for (const name of ['ali', 'علی']) expect(await find(name)).toEqual([cables.no, his.no])
  expect(await find(phone.imei1.slice(-4))).toEqual([his.no])
  await owner.patch(`/parties/${ali.id}`, { phone: '03001234567' })
  for (const number of ['0300 1234567', '+92 300 1234567', '\u202a+92 300-1234567\u202c'])
    expect(await find(number), number).toEqual([cables.no, his.no])
  // His town tells him from his namesakes, and names nobody by itself.
  await owner.patch(`/parties/${ali.id}`, { city: 'Kasur' })
  expect(await find('ali kasur')).toEqual([cables.no, his.no])
  expect(await find('kasur')).toEqual([])
  // No phone has these digits: they are the end of his number.
  expect(await find('4567')).toEqual([cables.no])
  for (const code of [other.no, ...codes]) expect(await find(code), code).toEqual([other.no])
  // The receipt of another branch, which has a bill of the same number.
  const elsewhere = receiptCode({ ...his, public_token, no: other.no })
  expect(await find(elsewhere)).toEqual([])
  expect((await owner.get(`/barcodes/lookup?code=${elsewhere}`)).body.kind).toBe('none')
  expect((await expectOk<SoldGoods[]>(owner.get('/returns/sold'))).map(({ no }) => no)).toEqual([
    other.no,
    his.no,
  ])

  // A repair's number, however it is typed: no r of a name and a 12 of somebody's mobile number.
  const rana = await addParty(owner, 'Rana', { phone: '03211212345' })
  const ofRana = await sell(owner, { party_id: rana.id, misc: [itemLine(cable, 1, 300)] })
  const typed = ['rana', 'R 12', 'R-12', 'r12']
  expect(await Promise.all(typed.map(find))).toEqual([[ofRana.no], [], [], []])

  // The customer holds the paper of before the edit.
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

  // The phone came back, and its cable may still come.
  const [another] = (await buy(owner, { devices: [await phoneLine()] })).lines
  const both = await sell(owner, {
    party_id: ali.id,
    devices: [unitLine({ id: another!.device_id! }, 45_000)],
    misc: [itemLine(cable, 1, 300)],
  })
  await expectOk(
    owner.post('/returns/sale', { invoice_id: both.id, line_ids: [both.lines[0]!.id], settlement: 'refund' }),
  )
  expect(await find('ali')).toEqual([both.no, edited.no, his.no])

  // These digits end the bill's number and the buyer's: it stands there once.
  await database.transaction((tx) => tx.run(sql`update sale set no = 'INV-004567' where id = ${edited.id}`))
  expect(await find('4567')).toEqual(['INV-004567', both.no])

  for (const code of [other.no.toLowerCase(), ...codes])
    expect((await owner.get(`/barcodes/lookup?code=${encodeURIComponent(code)}`)).body, code).toMatchObject({
      kind: 'sale',
      sale: { id: other.id },
    })
  expect((await owner.get(`/barcodes/lookup?code=${Number(his.no.slice(4))}000`)).body.kind).toBe('none')
})

test('without a bill, the name or a code of the goods finds the latest bills with them', async () => {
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

  // Who looks for a phone doesn't get the covers for it, so that Enter opens the phone.
  const ofPhone = await sell(owner, { devices: [unitLine(phone, 45_000)] })
  await owner.patch(`/accessories/${cable.id}`, { name: `Cover ${phone.imei1.slice(-4)}` })
  const found = await expectOk<SoldGoods[]>(owner.get(`/returns/sold?q=${phone.imei1.slice(-4)}`))
  expect(found.map(({ no }) => no)).toEqual([ofPhone.no])
})
