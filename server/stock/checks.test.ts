/*
 * Checks what can be learned about a unit after it is in stock: the PTA's answer, a lock check,
 * and the details suggested from earlier units of the same model. The tests start their own shops,
 * enter phones through the testing helpers, and then post a check or read the suggestions as the
 * owner. Effects are read back through the routes, so the history and the stock filter are covered
 * together with the checks.
 */
import { expect, test } from 'vitest'
import { enterPhone, expectOk, findModel } from '../testing/goods.ts'
import { startShop } from '../testing/shop.ts'

test.each([
  { result: 'pta_approved', pta_status: 'pta_approved', sim_time_months: null },
  { result: 'non_pta', pta_status: 'non_pta', sim_time_months: 3 },
  { result: 'blocked', pta_status: 'jv', sim_time_months: 3 },
])(
  'a PTA check with the result $result sets a JV phone to $pta_status, and is added to its history',
  async ({ result, ...after }) => {
    const { owner } = await startShop()
    const { id } = await enterPhone(owner, { pta_status: 'jv', sim_time_months: 3 })
    // A blocked result must leave the phone as it was, jv with its 3 months, because that answer
    // changes no column.
    expect(await expectOk(owner.post(`/devices/${id}/pta-check`, { result, via: 'sms' }))).toMatchObject(
      after,
    )
    const { body: history } = await owner.get(`/devices/${id}/history`)
    expect(history.at(-1)).toMatchObject({ type: 'pta_checked', data: { result, via: 'sms' } })
  },
)

test('a phone with an active lock is not for sale until a later check clears the lock', async () => {
  const { owner } = await startShop()
  const { id } = await enterPhone(owner, { condition: 'used' })
  const check = (checks: object) => owner.post(`/devices/${id}/lock-check`, { checks, note: null })
  const forSale = async () => (await owner.get('/devices?sellable=true')).body.length

  // The bios answer is expected to vanish: it is not a question for phones, so it is filtered out
  // before saving.
  expect((await check({ frp: 'not_cleared', bios: 'cleared' })).body.lock_checks).toEqual({
    frp: 'not_cleared',
  })
  // The refused check leaves frp at not_cleared, which is why nothing is for sale yet.
  expect((await check({})).body.error.code).toBe('lock_check_empty')
  expect(await forSale()).toBe(0)
  await expectOk(check({ frp: 'cleared' }))
  expect(await forSale()).toBe(1)
})

// The first unit relies on the helper's default condition being box_pack. The second can be
// entered without an IMEI because it has a lock_type.
test.each([
  { code: 'box_pack_has_no_lock', unit: {}, path: 'lock-check', check: { checks: { frp: 'na' } } },
  {
    code: 'pta_needs_imei',
    unit: { imei1: null, lock_type: 'icloud', condition: 'used' },
    path: 'pta-check',
    check: { result: 'non_pta', via: 'sms' },
  },
] as const)('a check that does not fit the unit is refused: $code', async ({ code, unit, path, check }) => {
  const { owner } = await startShop()
  const { id } = await enterPhone(owner, unit)
  const { body } = await owner.post(`/devices/${id}/${path}`, check)
  expect(body.error).toMatchObject({ code, message_en: expect.stringContaining('Galaxy A15') })
})

test('the suggested details of a model are the latest values from the shop’s own units', async () => {
  const [{ owner }, other] = [await startShop(), await startShop()]
  const path = `/devices/model-specs/${(await findModel()).model_id}`
  await enterPhone(owner, { model_number: 'SM-A155F', ram_gb: 4, specs: { nfc: false, battery_mah: 5000 } })
  await enterPhone(owner, { ram_gb: 8, specs: { nfc: true, battery_hours: 3 } })
  await enterPhone(owner)
  // Values are picked one by one, not from the newest unit as a whole. The third phone was entered
  // without them, so ram_gb and nfc come from the second and battery_mah from the first, while
  // battery_hours is not suggested.
  expect((await owner.get(path)).body).toEqual({
    model_number: 'SM-A155F',
    ram_gb: 8,
    specs: { nfc: true, battery_mah: 5000 },
  })
  expect((await other.owner.get(path)).body).toEqual({ model_number: null, ram_gb: null, specs: null })
})

test.each([
  { model: 'Legion 5', specs: { gaming: true } },
  { model: 'G580', specs: null },
  { model: 'Prestige 14', specs: null },
  { model: 'Katana 15', specs: { gaming: true } },
])('the suggested details of a $model are $specs', async ({ model, specs }) => {
  // No unit is entered, so gaming can come only from the brand and model name.
  const { owner } = await startShop()
  const { body: models } = await owner.get(`/catalogue/models?category=laptop&q=${model}`)
  const { id } = models.find(({ name }: { name: string }) => name === model)
  expect((await owner.get(`/devices/model-specs/${id}`)).body.specs).toEqual(specs)
})
