import { expect, test } from 'vitest'
import type { Purchase } from '../../../contract/trade/purchases.ts'
import { addParty, aSale, buy, enterPhone, expectOk, phoneLine, sell, unitLine } from '../../testing/goods.ts'
import { createUploadForm, startShop, type TestUser } from '../../testing/shop.ts'

const complete = {
  cnic_no: '35202-1234567-1',
  cnic_front_path: 'front.jpg',
  cnic_back_path: 'back.jpg',
  seller_photo_path: 'face.jpg',
  egadget_result: 'clear',
  declaration_signed: true,
}
const overrideRequest = { reason: 'My neighbour' }

async function buyUsed(user: TestUser) {
  const seller = await addParty(user, 'Kashif <b>', { cnic: '35202-7654321-3' })
  const devices = [await phoneLine(30_000, { condition: 'used' })]
  const { device_id, imei1 } = (await buy(user, { kind: 'walk_in', party_id: seller.id, devices })).lines[0]!
  return {
    id: device_id!,
    imei1,
    check: `/devices/${device_id}/verification`,
    status: async () => (await user.get(`/devices/${device_id}`)).body.verification_status,
  }
}

test.each([
  { rule: 'with all papers is clear', changes: {}, result: 'clear', missing: [] },
  {
    rule: 'with half a CNIC number is pending',
    changes: { cnic_no: '35202-123' },
    result: 'pending',
    missing: ['cnic_no'],
  },
  {
    rule: 'lists all missing details',
    changes: { cnic_back_path: null, egadget_result: 'not_checked', declaration_signed: false },
    result: 'pending',
    missing: ['cnic_back_path', 'egadget', 'declaration'],
  },
  {
    rule: 'of a phone reported stolen is flagged',
    changes: { egadget_result: 'flagged' },
    result: 'flagged',
    missing: [],
  },
])('an ID check $rule', async ({ changes, result, missing }) => {
  const salesman = await (await startShop()).hire('salesman')
  const { check, status } = await buyUsed(salesman)
  expect((await salesman.get(check)).status).toBe(404)

  const sent = { ...complete, device_photos: ['a.jpg', 'b.jpg'], ...changes }
  expect((await salesman.put(check, sent)).body).toEqual({ result, missing, override_reason: null })
  expect((await salesman.get(check)).body).toMatchObject({ ...sent, result, missing })
  expect(await status()).toBe(result)
})

test('a salesman can skip a pending ID check with a reason, and papers added later do not make it pending again', async () => {
  const salesman = await (await startShop()).hire('salesman')
  const { check, status } = await buyUsed(salesman)
  expect((await salesman.post(`${check}/override`, { reason: ' four ' })).code).toBe('validation')

  const skipped = { result: 'pending', override_reason: overrideRequest.reason }
  expect((await salesman.post(`${check}/override`, overrideRequest)).body).toMatchObject(skipped)
  await salesman.post(`${check}/override`, { reason: 'A second tap' })
  expect((await salesman.get(check)).body).toMatchObject(skipped)
  await salesman.put(check, { cnic_no: complete.cnic_no })
  expect(await status()).toBe('clear')
  await salesman.put(check, { egadget_result: 'flagged' })
  expect(await status()).toBe('flagged')
})

test('only an owner can override or clear the flag of a phone', async () => {
  const { owner, hire } = await startShop()
  const manager = await hire('manager')
  const { check, status } = await buyUsed(owner)
  await manager.put(check, { egadget_result: 'flagged' })

  expect((await manager.post(`${check}/override`, overrideRequest)).code).toBe('flag_needs_owner')
  expect((await manager.put(check, complete)).code).toBe('flag_needs_owner')
  expect((await manager.put(check, { ...complete, egadget_result: 'flagged' })).status).toBe(200)
  expect((await owner.post(`${check}/override`, overrideRequest)).body).toMatchObject({
    result: 'flagged',
    override_reason: overrideRequest.reason,
  })
  expect(await status()).toBe('flagged')
  await owner.put(check, complete)
  expect(await status()).toBe('clear')
})

test('two users who start the same ID check do not overwrite each other, and a retried save is recorded once', async () => {
  const salesman = await (await startShop()).hire('salesman')
  const { check } = await buyUsed(salesman)
  const nothingSeen = { check_token: null }
  const first = { cnic_no: complete.cnic_no, cnic_front_path: 'front.jpg', device_photos: ['a.jpg'] }
  for (const _ of ['saved', 'and sent again, as its answer was lost'])
    await expectOk(salesman.put(check, { ...first, ...nothingSeen }, { 'idempotency-key': 'one' }))
  const { body: history } = await salesman.get(check.replace('verification', 'history'))
  expect(history.filter(({ type }: { type: string }) => type === 'verified')).toHaveLength(1)

  const second = { seller_photo_path: 'face.jpg' }
  expect((await salesman.put(check, { ...second, ...nothingSeen })).code).toBe('preview_stale')
  const { check_token, ...seen } = (await salesman.get(check)).body
  expect(seen).toMatchObject(first)
  await expectOk(salesman.put(check, { ...first, ...second, check_token }))
  expect((await salesman.get(check)).body).toMatchObject({ ...first, ...second })
})

test.each([
  { way: 'was set to box-packed and back to used', later: ['box_pack', 'used'] },
  { way: 'was set to box-packed', later: ['box_pack'] },
] as const)(
  'a used phone from a dealer cannot be sold before its ID check is complete, even if it $way',
  async ({ later }) => {
    const { owner, hire } = await startShop()
    const salesman = await hire('salesman')
    const devices = [await phoneLine(30_000, { condition: 'used' })]
    const id = (await buy(owner, { devices })).lines[0]!.device_id!
    const [unit, check] = [`/devices/${id}`, `/devices/${id}/verification`]
    for (const condition of later) {
      await expectOk(salesman.patch(unit, { condition }))
      await expectOk(salesman.put(check, { physical_notes: 'Fine' }))
    }
    const sale = aSale({ devices: [unitLine({ id }, 36_000)] })
    expect((await salesman.post('/sales', sale)).code).toBe('not_sellable')

    // The phone can't be sold either if its ID check was complete once, but its papers were removed again.
    await expectOk(salesman.put(check, complete))
    await expectOk(salesman.patch(unit, { condition: 'box_pack' }))
    await expectOk(salesman.put(check, {}))
    expect((await salesman.post('/sales', sale)).code).toBe('not_sellable')
  },
)

test('a phone that was bought sealed needs no ID check after its box is opened', async () => {
  const { owner } = await startShop()
  const id = (await buy(owner, { devices: [await phoneLine()] })).lines[0]!.device_id
  await expectOk(owner.patch(`/devices/${id}`, { condition: 'open_box' }))
  await expectOk(owner.put(`/devices/${id}/verification`, { physical_notes: 'Fine' }))
  expect((await owner.get(`/devices/${id}`)).body.verification_status).toBe('not_required')
})

test.each([
  { boughtAs: 'used', who: 'salesman', now: 'box_pack', stands: 'pending' },
  { boughtAs: 'box_pack', who: 'manager', now: 'open_box', stands: 'not_required' },
] as const)(
  'the ID check of a $boughtAs phone that a $who changed to $now is $stands after its purchase is edited',
  async ({ boughtAs, who, now, stands }) => {
    const { owner, hire } = await startShop()
    const line = await phoneLine(30_000, { condition: boughtAs })
    const bill = await buy(owner, { devices: [line] })
    const phone = `/devices/${bill.lines[0]!.device_id}`
    await expectOk((await hire(who)).patch(phone, { condition: now }))
    const edit = async (id: string, condition: typeof now | typeof boughtAs) => {
      const devices = [{ ...line, cost: 29_000, device: { ...line.device, condition } }]
      const replacement = {
        kind: 'supplier',
        party_id: bill.party_id,
        paid: 0,
        devices,
        reason: 'Wrong price',
      }
      const { id: next } = await expectOk<Purchase>(owner.post(`/purchases/${id}/replace`, replacement))
      return [next, (await owner.get(phone)).body.verification_status] as const
    }
    const [edited, status] = await edit(bill.id, now)
    expect(status).toBe(stands)
    // If an edit of the bill itself changes the condition, the new condition counts.
    expect((await edit(edited, boughtAs))[1]).toBe(boughtAs === 'used' ? 'pending' : 'not_required')
  },
)

test('a phone that needs no ID check needs none after its flag is cleared, either', async () => {
  const { owner } = await startShop()
  const sealed = (await buy(owner, { devices: [await phoneLine()] })).lines[0]!.device_id
  const statuses = []
  for (const id of [sealed, (await enterPhone(owner)).id])
    for (const egadget_result of ['flagged', 'not_checked']) {
      await expectOk(owner.put(`/devices/${id}/verification`, { egadget_result }))
      statuses.push((await owner.get(`/devices/${id}`)).body.verification_status)
    }
  expect(statuses).toEqual(['flagged', 'not_required', 'flagged', 'not_required'])
})

test('the ID papers of a sold phone can be added and replaced, but not removed', async () => {
  const { owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const { id, check } = await buyUsed(salesman)
  await expectOk(salesman.put(check, { ...complete, thumb_path: 'wrong.jpg', declaration_signed: false }))
  await expectOk(salesman.put(check, { ...complete, device_photos: ['a.jpg'] }))
  await sell(salesman, { devices: [unitLine({ id }, 36_000)] })
  for (const emptied of [{}, { ...complete, cnic_front_path: null }, complete])
    expect((await salesman.put(check, emptied)).code).toBe('papers_stay')
  const papers = { ...complete, device_photos: ['clear.jpg'], thumb_path: 'thumb.jpg' }
  await expectOk(salesman.put(check, papers))
  expect((await owner.get(check)).body).toMatchObject(papers)
})

test('an incomplete ID check does not block old stock, and cannot use parties or phones of another shop', async () => {
  const { owner } = await startShop()
  const other = (await startShop()).owner
  const { id } = await enterPhone(owner)
  const check = `/devices/${id}/verification`

  expect((await owner.put(check, { seller_party_id: (await addParty(other)).id })).status).toBe(404)
  await owner.put(check, { physical_notes: 'Scratched' })
  expect((await owner.get(`/devices/${id}`)).body.verification_status).toBe('not_required')
  for (const asked of [other.get(check), other.put(check, {}), other.get(`${check}/declaration`)])
    expect((await asked).status).toBe(404)
})

test('the seller’s declaration shows the details on the bill, then those of a saved ID check, but not the price', async () => {
  const { owner } = await startShop()
  const { check, imei1 } = await buyUsed(owner)
  const before = (await owner.get(`${check}/declaration`)).body
  for (const fact of ['Kashif &lt;b&gt;', '35202-7654321-3', imei1]) expect(before).toContain(fact)
  expect(before).not.toContain('30,000')

  const signature = Buffer.from('\x89PNG\r\n\x1a\nsigned', 'latin1')
  const { path } = (await owner.post('/files', ...(await createUploadForm(signature, 'signature.png')))).body
  await owner.put(check, { ...complete, declaration_path: path })
  const after = (await owner.get(`${check}/declaration?lang=ur`)).body
  for (const fact of ['اقرار نامہ', complete.cnic_no, signature.toString('base64')])
    expect(after).toContain(fact)
})
