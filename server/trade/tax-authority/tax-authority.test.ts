import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import type { Sale } from '../../../contract/trade/sales.ts'
import { buildApp } from '../../app.ts'
import { sql } from '../../core/database/database.ts'
import { readEnvironment } from '../../core/environment.ts'
import { aSale, enterPhone, expectOk, sell, unitLine } from '../../testing/goods.ts'
import { sendRequest, startShop, testApp } from '../../testing/shop.ts'

const token = 'a-very-secret-token'
const number = '7000007DI1747119701593'
const valid = { statusCode: '00', status: 'Valid', error: '' }
const invalid = { statusCode: '01', status: 'Invalid', errorCode: '0052', error: `Bad HS code for ${token}` }
type Reply = (answer: ServerResponse) => unknown
const says =
  (whole: object, item: object | null): Reply =>
  (answer) =>
    answer.end(
      JSON.stringify({
        invoiceNumber: number,
        validationResponse: { ...whole, invoiceStatuses: item && [{ itemSNo: '1', ...item }] },
      }),
    )
const accepts = says(valid, valid)
const inAnHour = () => new Date(Date.now() + 3_600_000)

/** Starts a shop that reports its bills, and a local server that stands in for the tax authority. */
async function startFiling(reply: Reply = accepts) {
  const received: { url?: string; authorization?: string; bill: unknown }[] = []
  const authority = createServer(async (request, answer) => {
    received.push({
      url: request.url,
      authorization: request.headers.authorization,
      bill: await json(request),
    })
    standIn.reply(answer)
  })
  const standIn = {
    reply,
    stop: () => once(authority.close(), 'close'),
    start: (at: number) => once(authority.listen(at, '127.0.0.1'), 'listening'),
  }
  await standIn.start(0)
  const { port } = authority.address() as AddressInfo
  const { database } = await testApp()
  const DATA_DIR = await mkdtemp(join(tmpdir(), 'veltora-fbr-'))
  const app = await buildApp(
    database,
    readEnvironment({ DATA_DIR, FBR_URL: `http://127.0.0.1:${port}/di/`, CHECK_ANSWERS: 'yes' }),
  )
  onTestFinished(async () => {
    authority.close()
    await app.close()
    await rm(DATA_DIR, { recursive: true })
  })
  const shop = await startShop()
  const { owner } = shop
  const ask = (path: string, body?: object, method?: 'GET' | 'PUT') =>
    sendRequest(`/fbr${path}`, body, { app, method, token: owner.token, shop: shop.id })
  const { kinds } = (await ask('/settings', undefined, 'GET')).body
  const set = (more: object) => ask('/settings', { enabled: true, env: 'sandbox', kinds, ...more }, 'PUT')
  expect((await set({ token })).code).toBe('fbr_needs_ntn')
  await expectOk(
    owner.patch('/shops/current', { ntn: '1234567-8', province: 'punjab', default_locale: 'en' }),
  )
  expect((await set({})).code).toBe('fbr_needs_token')
  await expectOk(set({ token }))
  const sellCable = () => sell(owner, { misc: [{ description: 'Cable', qty: 1, unit_price: 500 }] })
  const stateOf = async ({ id }: { id: string }) => (await owner.get(`/fbr/invoice/${id}`)).body
  return { shop, owner, database, jobs: app.jobs, standIn, port, received, ask, set, sellCable, stateOf }
}

test('an accepted bill is sent once, in the tax authority’s format, and prints the authority’s number', async () => {
  const { owner, jobs, received, ask, stateOf } = await startFiling()
  const sale = await sell(owner, {
    devices: [unitLine(await enterPhone(owner), 49_000)],
    misc: [{ description: 'Cable', qty: 2, unit_price: 500 }],
    discount: 1000,
    tax_rate: 18,
    paid: 57_820,
  })
  const printed = async () => (await owner.get(`/sales/${sale.id}/receipt`)).body
  expect([received, await printed()]).toEqual([[], expect.stringContaining('FBR: waiting to be sent')])
  await Promise.all([jobs.runDueJobs(), jobs.runDueJobs()])
  expect((await ask(`/submissions/${(await stateOf(sale)).id}/send`, {})).body).toMatchObject({
    status: 'sent',
    fbr_invoice_no: number,
  })
  expect(await printed()).toContain(number)
  const phone = {
    hsCode: '8517.1300',
    rate: '18%',
    valueSalesExcludingST: 48_020,
    salesTaxApplicable: 8643.6,
    totalValues: 56_663.6,
    discount: 980,
    sroItemSerialNo: '1(A)',
  }
  const items = [phone, { hsCode: '8504.4090', quantity: 2, totalValues: 1156.4, sroScheduleNo: '' }]
  expect(received).toMatchObject([
    {
      url: '/di/postinvoicedata_sb',
      authorization: `Bearer ${token}`,
      bill: {
        invoiceDate: sale.date,
        sellerNTNCNIC: '1234567',
        sellerProvince: 'Punjab',
        buyerAddress: 'Lahore',
        scenarioId: 'SN015',
        items,
      },
    },
  ])
})

test.each<[string, Reply, string]>([
  ['the tax authority reports the whole bill as invalid', says(invalid, null), '0052 Bad HS code for …'],
  ['the tax authority reports one item as invalid', says(valid, invalid), 'Item 1: 0052'],
  [
    'an item’s status says Invalid, but its code says success',
    says(valid, { ...invalid, statusCode: '00' }),
    'Item 1: 0052',
  ],
  ['the token is wrong', (answer) => answer.writeHead(401).end(), 'token is wrong'],
  ['the tax authority’s server fails', (answer) => answer.writeHead(502).end(), 'IRIS'],
  ['the tax authority’s answer is unreadable', (answer) => answer.end('<html>'), 'IRIS'],
  ['the connection breaks before the answer arrives', (answer) => answer.destroy(), 'IRIS'],
])('if %s, the owner is told, and the bill is only sent again by hand', async (_, reply, reason) => {
  const { owner, jobs, standIn, received, ask, sellCable, stateOf } = await startFiling(reply)
  const countOnHomeScreen = async () => (await owner.get('/reports/dashboard')).body.rejected_tax_bills
  const sale = await sellCable()
  await jobs.runDueJobs()
  await expectOk(ask('/send-pending', {}))
  await jobs.runDueJobs(inAnHour())
  const state = await stateOf(sale)
  expect(state).toMatchObject({
    status: 'rejected',
    last_error: expect.stringContaining(reason),
    may_be_filed: reason === 'IRIS',
  })
  expect([received.length, await countOnHomeScreen()]).toEqual([1, 1])
  standIn.reply = accepts
  expect((await ask(`/submissions/${state.id}/send`, {})).body.status).toBe('sent')
  expect(await countOnHomeScreen()).toBe(0)
})

test('bills wait while the tax authority is offline, are sent once afterwards, and not at all if deleted', async () => {
  const { owner, jobs, standIn, port, received, ask, sellCable, stateOf } = await startFiling()
  await standIn.stop()
  const [kept, deleted] = [await sellCable(), await sellCable()]
  await jobs.runDueJobs()
  expect((await stateOf(kept)).status).toBe('pending')
  expect((await ask('/test', {})).body).toEqual({ ok: false, error: 'FBR could not be reached.' })
  await expectOk(owner.post(`/sales/${deleted.id}/void`, { reason: 'twice' }))
  await standIn.start(port)
  await jobs.runDueJobs(inAnHour())
  expect(received).toHaveLength(1)
  expect((await owner.get('/fbr/submissions')).body.counts).toEqual({
    sent: 1,
    pending: 0,
    rejected: 0,
  })
})

test('a deleted bill that may have been filed stays on the list, and is not sent again', async () => {
  const { owner, jobs, received, ask, sellCable, stateOf } = await startFiling((answer) => answer.destroy())
  const sale = await sellCable()
  await jobs.runDueJobs()
  await expectOk(owner.post(`/sales/${sale.id}/void`, { reason: 'twice' }))
  const { counts, rows } = (await owner.get('/fbr/submissions')).body
  expect([counts.rejected, rows]).toMatchObject([1, [{ last_error: expect.stringContaining('IRIS') }]])
  expect((await ask(`/submissions/${(await stateOf(sale)).id}/send`, {})).code).toBe('fbr_deleted_bill')
  expect(received).toHaveLength(1)
})

test('bills aren’t sent after an interrupted attempt, while filing is off, or from the sandbox to production', async () => {
  const { owner, database, jobs, received, set, sellCable, stateOf } = await startFiling()
  const [cutOff, waiting] = [await sellCable(), await sellCable()]
  await database.transaction((tx) =>
    tx.run(sql`update fbr_submission set left_at = now() where sale_id = ${cutOff.id}`),
  )
  await expectOk(set({ enabled: false }))
  await jobs.runDueJobs()
  expect([await stateOf(await sellCable()), (await stateOf(waiting)).status]).toEqual([null, 'pending'])
  await expectOk(set({ env: 'production' }))
  await jobs.runDueJobs()
  expect((await stateOf(cutOff)).last_error).toContain('IRIS')
  expect([(await stateOf(waiting)).status, received]).toEqual(['rejected', []])
  expect((await owner.get('/reports/dashboard')).body.rejected_tax_bills).toBe(0)
})

test('the tax authority’s token is stored encrypted, and the connection test only validates a bill', async () => {
  const { shop, database, received, ask, set } = await startFiling()
  const { body } = await set({ env: 'production' })
  const stored = await database.snapshot((tx) => tx.list(sql`select * from fbr_setting`))
  expect(body.token_set).toBe(true)
  expect(JSON.stringify([body, stored])).not.toContain(token)
  expect((await ask('/test', {})).body.ok).toBe(true)
  expect(received).toMatchObject([{ url: '/di/validateinvoicedata_sb', authorization: `Bearer ${token}` }])
  // A server with another data folder has another key, so it can't decrypt the token.
  expect((await shop.owner.get('/fbr/settings')).body.token_set).toBe(false)
  expect((await (await shop.hire('manager')).get('/fbr/settings')).status).toBe(403)
})

test('bills go on under the owner’s CNIC when the NTN is removed, but sending can be switched on only with an NTN', async () => {
  const { owner, set, jobs, received, sellCable } = await startFiling()
  const save = async (settings: object) => (await owner.patch('/shops/current', settings)).code
  const refused = [await save({ ntn: ' ' }), await save({ ntn: '-' })]
  expect(refused).toEqual(['ntn_in_use', 'ntn_in_use'])
  expect([await save({ ntn: '7654321-0' }), await save({ strn: '' })]).toEqual([undefined, undefined])
  expect(await save({ owner_cnic: '35202-1234567-1' })).toBeUndefined()
  expect([await save({ ntn: 'none' }), await save({ owner_cnic: null })]).toEqual([undefined, 'ntn_in_use'])
  await sellCable()
  await jobs.runDueJobs()
  expect(received).toMatchObject([{ bill: { sellerNTNCNIC: '3520212345671' } }])
  await expectOk(set({ token }))
  await expectOk(set({ enabled: false }))
  expect((await set({})).code).toBe('fbr_needs_ntn')
  expect(await save({ owner_cnic: null })).toBeUndefined()
})

test('only goods that weren’t returned are reported to the tax authority', async () => {
  const { owner, jobs, received, stateOf } = await startFiling()
  const goods = [
    { description: 'Charger', qty: 1, unit_price: 2000 },
    { description: 'Cable', qty: 1, unit_price: 500 },
  ]
  const make = () => sell(owner, { misc: goods, tax_rate: 18, paid: 2950 })
  const takeBack = async ({ id, lines }: Sale, count: number) =>
    expectOk<{ id: string }>(
      owner.post('/returns/sale', {
        invoice_id: id,
        line_ids: lines.slice(0, count).map((line) => line.id),
        settlement: 'refund',
        refund_amount: count === 1 ? 2360 : 2950,
        item_condition: 'ok',
      }),
    )
  const filed = await make()
  await jobs.runDueJobs()
  expect((await stateOf(filed)).has_changed).toBe(false)
  await takeBack(filed, 1)
  expect((await stateOf(filed)).has_changed).toBe(true)

  // The edited bill keeps the returned charger as a line of its own.
  const edited = { ...aSale({ misc: goods.slice(1), tax_rate: 18, paid: 590 }), reason: 'Wrong' }
  await expectOk(owner.post(`/sales/${filed.id}/replace`, edited))
  const whole = await make()
  const back = await takeBack(whole, 2)
  await jobs.runDueJobs()
  expect(received.slice(1)).toMatchObject([{ bill: { items: [{ productDescription: 'Cable' }] } }])
  expect(await stateOf(whole)).toBeNull()
  await expectOk(owner.post(`/returns/${back.id}/void`, { reason: 'Not his' }))
  await jobs.runDueJobs()
  expect(received).toHaveLength(3)
})

test('a bill filed without its returned goods is marked as changed after the return is deleted', async () => {
  const { owner, jobs, received, stateOf } = await startFiling()
  const misc = [
    { description: 'Phone', qty: 1, unit_price: 50_000 },
    { description: 'Cable', qty: 1, unit_price: 500 },
  ]
  const sale = await sell(owner, { misc, tax_rate: 18, paid: 59_590 })
  const back = await expectOk<{ id: string }>(
    owner.post('/returns/sale', { invoice_id: sale.id, line_ids: [sale.lines[0]!.id], settlement: 'refund' }),
  )
  await jobs.runDueJobs()
  expect([received.length, (await stateOf(sale)).has_changed]).toEqual([1, false])
  await expectOk(owner.post(`/returns/${back.id}/void`, { reason: 'Not his' }))
  expect(await stateOf(sale)).toMatchObject({ status: 'sent', has_changed: true })
})

test('a rejected bill is listed before newer bills that were accepted', async () => {
  const { jobs, standIn, ask, sellCable } = await startFiling(says(invalid, null))
  const refused = await sellCable()
  await jobs.runDueJobs()
  standIn.reply = accepts
  await sellCable()
  await jobs.runDueJobs()
  const { rows } = (await ask('/submissions?limit=1', undefined, 'GET')).body
  expect(rows).toMatchObject([{ invoice_id: refused.id }])
})
