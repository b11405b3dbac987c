import { expect, test } from 'vitest'
import { addDays, shopDay } from '../../contract/days.ts'
import { addParty, aSale, enterPhone, unitLine } from '../testing/goods.ts'
import { startShop } from '../testing/shop.ts'

test('a unit can be reserved only once, and is not sold to anybody else until it is released', async () => {
  const { owner, hire } = await startShop()
  const phone = await enterPhone(owner)
  const path = `/devices/${phone.id}`
  const { id: party_id } = await addParty(owner)
  const tills = [owner, await hire('technician')]
  const until = addDays(shopDay(new Date()), 3)
  const tries = await Promise.all(
    tills.map((till) => till.post(`${path}/reserve`, { party_id, until, note: 'advance' })),
  )
  expect(tries.map(({ code }) => code).sort()).toEqual(['unit_not_free', undefined])
  expect((await owner.get(path)).body).toMatchObject({
    reserved_party_name: 'Ali',
    reserved_until: until,
    reserved_note: 'advance',
  })

  const sellToAnybody = () => owner.post('/sales', aSale({ devices: [unitLine(phone, 45_000)] }))
  expect((await sellToAnybody()).body.error.message_en).toContain('reserved for Ali')
  const release = () => owner.post(`${path}/release`, {})
  expect([(await release()).code, (await release()).code]).toEqual([undefined, 'not_reserved'])
  expect((await sellToAnybody()).code).toBeUndefined()
  expect((await owner.post(`${path}/reserve`, { party_id })).code).toBe('unit_not_free')
})
