import { expect, test } from 'vitest'
import { addParty, enterItem, enterPhone, expectOk, sell, unitLine } from '../testing/goods.ts'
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
  const codes = ['190199534865', '0194253494317']
  const found = await Promise.all(codes.map((code) => owner.get(`/barcodes/lookup?code=${code}`)))
  expect(found.map(({ body }) => body.item?.id)).toEqual([cable.id, charger.id])
  const count = (await owner.post('/barcodes/count', { codes })).body
  expect([count.found_items.length, count.unexpected]).toEqual([2, []])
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
