import { expect, test } from 'vitest'
import { addParty, aSale, buy, enterPhone, expectOk, phoneLine, sell, unitLine } from '../../testing/goods.ts'
import { startShop, type TestUser } from '../../testing/shop.ts'

const reason = 'A mistake'
const statusOf = async (user: TestUser, id: string) =>
  (await user.get(`/devices/${id}`)).body.verification_status
const saveTheftCheck = (user: TestUser, id: string, egadget_result: string) =>
  expectOk(user.put(`/devices/${id}/verification`, { egadget_result }))

async function usedPhone() {
  const shop = await startShop()
  const { owner } = shop
  const branch = await shop.openBranch()
  const line = await phoneLine(30_000, { condition: 'used' })
  const take = async (user: TestUser = owner) => {
    const bill = await buy(user, {
      kind: 'walk_in',
      party_id: (await addParty(user)).id,
      devices: [line],
    })
    return { id: bill.id, line: bill.lines[0]!.id, phone: bill.lines[0]!.device_id! }
  }
  const giveBack = ({ id, line }: { id: string; line: string }) =>
    expectOk(owner.post('/returns/purchase', { purchase_id: id, line_ids: [line] }))
  const remove = ({ id }: { id: string }, user = owner) =>
    expectOk(user.post(`/purchases/${id}/void`, { reason }))
  const sellIt = (phone: string) =>
    sell(owner, { devices: [unitLine({ id: phone }, 36_000)], override_reason: 'I know him' })
  return { shop, owner, branch, imei1: line.device.imei1!, take, giveBack, remove, sellIt }
}
type Shop = Awaited<ReturnType<typeof usedPhone>>

test.each<{ way: string; comeIn: (shop: Shop) => Promise<string> }>([
  {
    way: 'was returned and bought again',
    comeIn: async ({ owner, take, giveBack }) => {
      const bought = await take()
      await saveTheftCheck(owner, bought.phone, 'flagged')
      await giveBack(bought)
      return (await take()).phone
    },
  },
  {
    way: 'was deleted and entered again',
    comeIn: async ({ owner, take, remove }) => {
      const bought = await take()
      await saveTheftCheck(owner, bought.phone, 'flagged')
      await remove(bought)
      return (await take()).phone
    },
  },
  {
    way: 'was flagged on a deleted buy-back',
    comeIn: async ({ owner, take, remove, sellIt }) => {
      const { phone } = await take()
      const sale = await sellIt(phone)
      const again = await take()
      await saveTheftCheck(owner, phone, 'flagged')
      await remove(again)
      const back = { invoice_id: sale.id, line_ids: [sale.lines[0]!.id], settlement: 'refund' }
      await expectOk(owner.post('/returns/sale', back))
      return phone
    },
  },
  {
    way: 'was flagged in another branch',
    comeIn: async ({ branch, take, remove }) => {
      const there = await take(branch.owner)
      await saveTheftCheck(branch.owner, there.phone, 'flagged')
      await remove(there, branch.owner)
      return (await take()).phone
    },
  },
  {
    way: 'was entered again with a wrong IMEI',
    comeIn: async ({ owner, take, remove, imei1 }) => {
      const bought = await take()
      await saveTheftCheck(owner, bought.phone, 'flagged')
      await remove(bought)
      const { id } = await enterPhone(owner, { cost_price: 30_000, asking_price: 36_000 })
      await expectOk(owner.post(`/devices/${id}/correct-imei`, { imei1, reason }))
      return id
    },
  },
])('a stolen phone that $way stays flagged until an owner clears the flag', async ({ comeIn }) => {
  const setup = await usedPhone()
  const { owner, shop, branch, remove } = setup
  const phone = await comeIn(setup)
  const salesman = await shop.hire('salesman')
  const sale = aSale({ devices: [unitLine({ id: phone }, 36_000)], override_reason: 'I know him' })
  expect((await salesman.post('/sales', sale)).code).toBe('device_flagged')
  expect((await salesman.put(`/devices/${phone}/verification`, {})).code).toBe('flag_needs_owner')
  expect((await owner.get(`/devices/${phone}/verification`)).body).toMatchObject({ result: 'flagged' })

  await saveTheftCheck(owner, phone, 'not_checked')
  expect(await statusOf(owner, phone)).not.toBe('flagged')
  await expectOk(salesman.post('/sales', sale))
  const there = await setup.take(branch.owner)
  expect(await statusOf(branch.owner, there.phone), 'the flag is not cleared in all branches').toBe('pending')
  await remove(there, branch.owner)
})

test.each<{ way: string; becomes: string; comeIn: (shop: Shop) => Promise<string> }>([
  {
    way: 'then sold and bought back',
    becomes: 'flagged',
    comeIn: async ({ owner, take, sellIt }) => {
      const { phone } = await take()
      await saveTheftCheck(owner, phone, 'flagged')
      await sellIt(phone)
      return (await take()).phone
    },
  },
  {
    way: 'then returned and bought again',
    becomes: 'flagged',
    comeIn: async ({ owner, take, giveBack }) => {
      const bought = await take()
      await saveTheftCheck(owner, bought.phone, 'flagged')
      await giveBack(bought)
      return (await take()).phone
    },
  },
  {
    way: 'then sold by another branch',
    becomes: 'flagged',
    comeIn: async ({ branch, take }) => {
      const there = await take(branch.owner)
      await saveTheftCheck(branch.owner, there.phone, 'flagged')
      const devices = [unitLine({ id: there.phone }, 36_000)]
      await sell(branch.owner, { devices, override_reason: 'I know him' })
      return (await take()).phone
    },
  },
  {
    way: 'then cleared after a buy-back',
    becomes: 'pending',
    comeIn: async ({ owner, take, sellIt }) => {
      const { phone } = await take()
      await saveTheftCheck(owner, phone, 'flagged')
      await sellIt(phone)
      await take()
      await saveTheftCheck(owner, phone, 'not_checked')
      return phone
    },
  },
])('the ID check of a phone that was flagged and $way is $becomes', async ({ comeIn, becomes }) => {
  const setup = await usedPhone()
  const phone = await comeIn(setup)
  expect(await statusOf(setup.owner, phone)).toBe(becomes)
})

test('old stock that is deleted and entered again keeps its flag', async () => {
  const { owner } = await startShop()
  const { id, imei1 } = await enterPhone(owner)
  await saveTheftCheck(owner, id, 'flagged')
  await expectOk(owner.post(`/devices/${id}/cancel-opening`, { reason }))
  expect((await enterPhone(owner, { imei1 })).verification_status).toBe('flagged')
})
