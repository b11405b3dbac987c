import { expect, test } from 'vitest'
import type { Verification } from '../../../contract/stock/id-check.ts'
import type { UnitTimelineEntry } from '../../../contract/stock/unit-page.ts'
import { sql } from '../../core/database/database.ts'
import { addParty, aSale, buy, expectOk, newImei, phoneLine, sell, unitLine } from '../../testing/goods.ts'
import { createUploadForm, startShop, type TestUser, testApp } from '../../testing/shop.ts'

const kashifsCard = '35202-7654321-3'
const flagged = { egadget_result: 'flagged' }

/**
 * Starts a shop with a branch, and buys a used phone from Kashif with his ID papers. `send` transfers the phone to the branch.
 */
async function boughtFromKashif(more: Partial<Verification> = {}) {
  const shop = await startShop()
  const branch = await shop.openBranch()
  const { owner } = shop
  const kashif = await addParty(owner, 'Kashif', { cnic: kashifsCard })
  const line = await phoneLine(30_000, { condition: 'used' }, { asking_price: 36_000 })
  const bill = await buy(owner, { kind: 'walk_in', party_id: kashif.id, devices: [line] })
  const { device_id, imei1 } = bill.lines[0]!
  const uploadPicture = async (name: string) =>
    expectOk<{ path: string }>(
      owner.post('/files', ...(await createUploadForm(pictureOf(name), `${name}.png`))),
    )
  const papers = {
    seller_party_id: kashif.id,
    cnic_no: kashifsCard,
    cnic_front_path: (await uploadPicture('card')).path,
    cnic_back_path: (await uploadPicture('back')).path,
    seller_photo_path: (await uploadPicture('face')).path,
    declaration_path: (await uploadPicture('signature')).path,
    declaration_signed: true,
    egadget_result: 'clear',
    ...more,
  }
  const phone = `/devices/${device_id}`
  await expectOk(owner.put(`${phone}/verification`, papers))
  const send = async () => {
    const { id } = await expectOk<{ id: string }>(
      owner.post('/transfers', { to_shop_id: branch.id, devices: [device_id] }),
    )
    const there: string = (await branch.owner.get(`/transfers/${id}`)).body.lines[0].device_id
    return { id, there, phone: `/devices/${there}` }
  }
  return { shop, branch, owner, kashif, line, bill, phone, id: device_id!, imei1: imei1!, papers, send }
}

const pictureOf = (name: string) => Buffer.from(`\x89PNG\r\n\x1a\n${name}`, 'latin1')
const statusOf = async (user: TestUser, phone: string) => (await user.get(phone)).body.verification_status

test('a branch that receives a phone can see and complete the ID papers of its seller', async () => {
  const { branch, owner, papers, send, phone } = await boughtFromKashif({ egadget_result: 'not_checked' })
  const there = await send()
  const { body } = await branch.owner.get(`${there.phone}/verification`)
  expect(body).toMatchObject({
    ...papers,
    seller_party_id: null,
    seller: { name: 'Kashif', cnic: kashifsCard },
    bought_in: 'Bilal Mobiles',
  })
  expect((await branch.owner.get(`/files/${papers.seller_photo_path}`)).status).toBe(200)
  expect((await (await startShop()).owner.get(`/files/${papers.seller_photo_path}`)).status).toBe(404)
  const declaration = (await branch.owner.get(`${there.phone}/verification/declaration`)).body
  for (const fact of ['Kashif', kashifsCard, pictureOf('signature').toString('base64')])
    expect(declaration).toContain(fact)

  // The owner completes the ID check in the branch, and adds a picture. Both shops then have the complete check.
  const picture = await createUploadForm(pictureOf('thumb'), 'thumb.png')
  const { path: thumb_path } = await expectOk<{ path: string }>(branch.owner.post('/files', ...picture))
  await expectOk(
    branch.owner.put(`${there.phone}/verification`, { ...papers, egadget_result: 'clear', thumb_path }),
  )
  for (const [user, at] of [
    [owner, phone],
    [branch.owner, there.phone],
  ] as const) {
    expect(await statusOf(user, at)).toBe('clear')
    expect((await user.get(`/files/${thumb_path}`)).status).toBe(200)
  }
  expect((await owner.get(`${phone}/verification`)).body).toMatchObject({
    seller: { name: 'Kashif' },
    thumb_path,
  })
})

test('a phone flagged in one branch is flagged in both, and transfers and edits do not remove the flag', async () => {
  const { shop, branch, owner, bill, line, phone, papers, send } = await boughtFromKashif()
  const there = await send()
  const salesman = await shop.hire('salesman')
  const { check_token } = (await branch.owner.get(`${there.phone}/verification`)).body
  await expectOk(salesman.put(`${phone}/verification`, { ...papers, ...flagged }))
  expect(await statusOf(branch.owner, there.phone)).toBe('flagged')
  const sale = aSale({ devices: [unitLine({ id: there.there }, 36_000)], override_reason: 'I know him' })
  const { database } = await testApp()
  await database.transaction((tx) =>
    tx.run(sql`insert into shop_member (shop_id, user_id) values (${branch.id}, ${salesman.id})`),
  )
  const inBranch = { 'x-shop-id': branch.id }
  expect((await salesman.post('/sales', sale, inBranch)).code).toBe('device_flagged')
  const note = { ...papers, physical_notes: 'Scratched' }
  expect((await salesman.put(`${there.phone}/verification`, note, inBranch)).code).toBe('flag_needs_owner')
  // An owner may clear the flag, but this request comes from a screen that doesn't show the flag yet.
  expect((await branch.owner.put(`${there.phone}/verification`, { ...note, check_token })).code).toBe(
    'preview_stale',
  )
  await expectOk(owner.post(`/transfers/${there.id}/undo`, { reason: 'Stolen' }))
  expect(await statusOf(owner, phone)).toBe('flagged')

  await expectOk(owner.put(`${phone}/verification`, papers))
  const again = await send()
  await expectOk(branch.owner.put(`${again.phone}/verification`, { ...papers, ...flagged }))
  await expectOk(branch.owner.post('/transfers', { to_shop_id: shop.id, devices: [again.there] }))
  const corrected = {
    kind: 'walk_in',
    party_id: bill.party_id,
    devices: [{ ...line, cost: 29_000 }],
    paid: 0,
  }
  await expectOk(owner.post(`/purchases/${bill.id}/replace`, { ...corrected, reason: 'Wrong price' }))
  expect(await statusOf(owner, phone)).toBe('flagged')
  expect((await owner.get(`${phone}/verification`)).body).toMatchObject({ ...papers, ...flagged })
})

test('a phone that returns from a branch has the changes of both branches', async () => {
  const { shop, branch, owner, phone, send } = await boughtFromKashif()
  const there = await send()
  const imei1 = newImei()
  await expectOk(owner.post(`${phone}/correct-imei`, { imei1, reason: 'One digit' }))
  await expectOk(owner.patch(phone, { asking_price: 39_000, battery_health: 81 }))
  await expectOk(branch.owner.patch(there.phone, { grade: 'b' }))
  const back = await expectOk<{ id: string }>(
    branch.owner.post('/transfers', { to_shop_id: shop.id, devices: [there.there] }),
  )
  const mergedPhone = {
    imei1,
    asking_price: 39_000,
    battery_health: 81,
    grade: 'b',
    verification_status: 'clear',
  }
  expect((await owner.get(phone)).body).toMatchObject(mergedPhone)
  // The branch also has the corrected IMEI when it gets the phone back.
  await expectOk(branch.owner.post(`/transfers/${back.id}/undo`, { reason: 'Ours' }))
  expect((await branch.owner.get(there.phone)).body).toMatchObject(mergedPhone)
})

test('a branch can complete the ID papers of a phone until its home shop buys the phone from another seller', async () => {
  const { shop, branch, owner, bill, line, phone, papers, send } = await boughtFromKashif()
  // The bill names Kashif, but his brother Asif brought the phone, so the ID check names Asif.
  const brother = await addParty(owner, 'Asif', { cnic: '35202-3333333-3' })
  const his = { ...papers, seller_party_id: brother.id, cnic_no: brother.cnic }
  await expectOk(owner.put(`${phone}/verification`, his))
  const there = await send()
  const { check_token, seller } = (await branch.owner.get(`${there.phone}/verification`)).body
  expect(seller.name).toBe('Asif')
  const completed = { ...his, seller_party_id: null, physical_notes: 'Scratched' }
  await expectOk(branch.owner.put(`${there.phone}/verification`, { ...completed, check_token }))
  const completePapers = { ...his, physical_notes: 'Scratched', seller: { name: 'Asif' } }
  expect((await owner.get(`${phone}/verification`)).body).toMatchObject(completePapers)

  await expectOk(branch.owner.post('/transfers', { to_shop_id: shop.id, devices: [there.there] }))
  await sell(owner, { devices: [unitLine({ id: bill.lines[0]!.device_id! }, 36_000)] })
  const nasir = await addParty(owner, 'Nasir')
  await buy(owner, { kind: 'walk_in', party_id: nasir.id, devices: [line] })
  const old = (await branch.owner.get(`${there.phone}/verification`)).body
  expect(old.seller.name).toBe('Asif')
  const written = { ...completed, cnic_front_path: 'nasir.jpg', check_token: old.check_token }
  expect((await branch.owner.put(`${there.phone}/verification`, written)).code).toBe('papers_stay')

  // A transfer brings the ID check of the latest seller.
  const again = await send()
  expect((await branch.owner.get(`${again.phone}/verification`)).body.seller.name).toBe('Nasir')
  await expectOk(branch.owner.put(`${again.phone}/verification`, { cnic_front_path: 'nasir.jpg' }))
})

test('the history of a phone links to the ID papers of all its sellers', async () => {
  const { branch, imei1, send } = await boughtFromKashif()
  const there = await send()
  await sell(branch.owner, { devices: [unitLine({ id: there.there }, 36_000)] })
  const nasir = await addParty(branch.owner, 'Nasir')
  const line = await phoneLine(28_000, { condition: 'used', imei1 })
  await buy(branch.owner, { kind: 'walk_in', party_id: nasir.id, devices: [line] })
  await expectOk(branch.owner.put(`${there.phone}/verification`, { cnic_no: '35202-1111111-1' }))
  const papersInHistory = async () => {
    const { timeline } = (await branch.owner.get(`${there.phone}/money`)).body as {
      timeline: UnitTimelineEntry[]
    }
    const papers = []
    for (const { event, check } of timeline.filter((entry) => entry.check)) {
      const { body } = await branch.owner.get(`${there.phone}/verification?at=${check}`)
      const declaration = await branch.owner.get(`${there.phone}/verification/declaration?at=${check}`)
      expect(declaration.body).toContain(body.seller.name)
      papers.push([event, body.seller.name, body.cnic_no, body.is_past])
    }
    return papers
  }
  expect(await papersInHistory()).toEqual([
    ['transferred_in', 'Kashif', kashifsCard, true],
    ['verified', 'Nasir', '35202-1111111-1', false],
  ])
})

test.each([
  ['corrected', {}],
  // An ID check that was saved in a branch has no `seller_party_id`.
  ['edited', { seller_party_id: null }],
])('the ID papers stay with the phone when the seller on its purchase is %s', async (how, saved) => {
  const { shop, branch, owner, bill, line, phone, papers, send } = await boughtFromKashif(saved)
  const omarsCard = '35202-2222222-2'
  const { id: party_id } = await addParty(owner, 'Omar', { cnic: omarsCard })
  const there = await send()
  await expectOk(branch.owner.post('/transfers', { to_shop_id: shop.id, devices: [there.there] }))
  const reason = 'It was the other'
  await expectOk(
    how === 'corrected'
      ? owner.post(`/purchases/${bill.id}/party`, { party_id, reason })
      : owner.post(`/purchases/${bill.id}/replace`, {
          ...{ kind: 'walk_in', party_id, devices: [line], paid: 0, reason },
        }),
  )
  for (const [user, at, seller_party_id] of [
    [owner, phone, party_id],
    [branch.owner, there.phone, null],
  ] as const) {
    expect(await statusOf(user, at)).toBe('clear')
    expect((await user.get(`${at}/verification`)).body).toMatchObject({
      ...papers,
      seller_party_id,
      // The declaration must not show Kashif's CNIC next to Omar's name.
      cnic_no: omarsCard,
      seller: { name: 'Omar' },
    })
  }
})
