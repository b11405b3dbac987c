import { expect, test } from 'vitest'
import { addParty, enterItem, enterPhone, expectOk, itemLine, sell, unitLine } from '../testing/goods.ts'
import { startShop, type TestUser } from '../testing/shop.ts'
import { receiptCode, repairSlipCode } from '../trade/paper/codes.ts'

test('looking up an unknown barcode returns an empty result instead of an error', async () => {
  const { hire } = await startShop()
  const salesman = await hire('salesman')
  const { status, body } = await salesman.get('/barcodes/lookup?code=VQ000123')
  expect({ status, ...body }).toMatchObject({ status: 200, kind: 'none', code: 'VQ000123', sellable: false })
})

test('an EAN-13 barcode that begins with 0 is found with and without that 0', async () => {
  const { owner } = await startShop()
  const cable = await enterItem(owner, { supplier_skus: [{ sku: '0190199534865' }] })
  const charger = await enterItem(owner, { supplier_skus: [{ sku: '194253494317' }] })
  for (const [item, code] of [
    [cable, '190199534865'],
    [charger, '0194253494317'],
  ] as const) {
    const bill = await sell(owner, { misc: [itemLine(item, 1, 300)] })
    expect((await owner.get(`/barcodes/lookup?code=${code}`)).body).toMatchObject({ item: { id: item.id } })
    expect((await owner.get(`/accessories?q=${code}`)).body).toMatchObject([{ id: item.id }])
    expect((await owner.get(`/returns/sold?q=${code}`)).body).toMatchObject([{ no: bill.no }])
    const count = (await owner.post('/barcodes/count', { codes: [code] })).body
    expect([count.found_items.length, count.unexpected]).toEqual([1, []])
  }
  // If a second item was saved with the other form, the user must choose between both.
  await enterItem(owner, { supplier_skus: [{ sku: '190199534865' }] })
  expect((await owner.get('/barcodes/lookup?code=190199534865')).body.kind).toBe('items')
})

test('of two phones whose barcodes differ by a leading 0, a scan finds the one with exactly this code', async () => {
  const { owner } = await startShop()
  const phones = [
    await enterPhone(owner, { barcode: '0190199534865' }),
    await enterPhone(owner, { barcode: '190199534865' }),
  ]
  for (const { id, barcode } of phones) {
    expect((await owner.get(`/barcodes/lookup?code=${barcode}`)).body.device).toMatchObject({ id })
    const { found_devices } = (await owner.post('/barcodes/count', { codes: [barcode] })).body
    expect(found_devices).toMatchObject([{ id }])
  }
})

test('a box’s barcode identifies no phone if another box has it with or without its leading 0', async () => {
  const { owner } = await startShop()
  const [first] = [
    await enterPhone(owner, { manufacturer_code: '194253494317' }),
    await enterPhone(owner, { manufacturer_code: '0194253494317' }),
  ]
  const lookUp = async () => (await owner.get('/barcodes/lookup?code=194253494317')).body
  expect((await lookUp()).kind).toBe('none')
  await sell(owner, { devices: [unitLine(first, 45_000)] })
  expect((await lookUp()).kind).toBe('device')
})

test("a barcode from another branch isn't mistaken for a local document with the same number", async () => {
  const { owner, openBranch } = await startShop()
  const branch = await openBranch()
  const job = async (user: TestUser) =>
    expectOk<{ id: string; no: string }>(
      user.post('/repairs', {
        party_id: (await addParty(user)).id,
        device_desc: 'A15',
        fault_text: 'Speaker',
      }),
    )
  const bill = async (user: TestUser) => sell(user, { devices: [unitLine(await enterPhone(user), 45_000)] })
  const [ours, theirs] = [await job(owner), await job(branch.owner)]
  const [sold] = [await bill(owner), await bill(branch.owner)]
  expect(ours.no).toBe(theirs.no)
  const phone = await enterPhone(owner)

  const lookUp = async (user: TestUser, code: string) =>
    (await user.get(`/barcodes/lookup?code=${code}`)).body
  expect(await lookUp(owner, `IMEI1: ${phone.imei1}/01`)).toMatchObject({ device: { id: phone.id } })
  const receipt = receiptCode({ ...sold, public_token: '' })
  expect(await lookUp(owner, repairSlipCode(ours))).toMatchObject({ kind: 'repair', repair: { id: ours.id } })
  expect((await owner.get(`/repairs?q=${repairSlipCode(ours)}`)).body).toMatchObject([{ id: ours.id }])
  expect(await lookUp(owner, receipt)).toMatchObject({ kind: 'sale', sale: { id: sold.id } })
  for (const code of [repairSlipCode(ours), receipt, phone.imei1, sold.lines[0]!.imei1!])
    expect(await lookUp(branch.owner, code), code).toMatchObject({ kind: 'none', in_branch: 'Bilal Mobiles' })
  const stranger = await startShop()
  expect((await lookUp(stranger.owner, receipt)).in_branch).toBeUndefined()
})
