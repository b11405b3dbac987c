import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, test } from 'vitest'
import type { NotificationMessage } from '../../contract/settings/messages.ts'
import { sql } from '../core/database/database.ts'
import { saveAvailableChannels } from '../settings/sending.ts'
import { startGateway } from '../testing/gateway.ts'
import { addParty, aSale, buy, enterPhone, expectOk, phoneLine, sell, unitLine } from '../testing/goods.ts'
import { closeTestApp, openTestApp, startShop, type TestUser, testApp } from '../testing/shop.ts'
import { travelTo } from '../testing/worked-example.ts'

const gateway = await startGateway()
const folder = await mkdtemp(join(tmpdir(), 'veltora-messages-'))
const { database } = await openTestApp({ DATA_DIR: folder, MESSAGE_GATEWAY_URL: gateway.url })
afterAll(async () => {
  await closeTestApp()
  await rm(folder, { recursive: true })
})
const run = (statement: ReturnType<typeof sql>) => database.transaction((tx) => tx.run(statement))

beforeEach(async () => {
  Object.assign(gateway, { state: 'well', texts: [], beforeAnswer: undefined })
  await run(sql`delete from later_job`)
  await run(sql`delete from message`)
  await run(sql`update message_channel set last_reported_at = 'infinity'`)
})

/** Sets the clock and runs the due jobs. The dates are years ahead, because a shop's clock never goes back. */
const at = async (day: string, clock: string) => {
  await travelTo(day, clock)
  await (await testApp()).app.jobs.runDueJobs()
}
const waiting = async (user: TestUser) =>
  (await expectOk<NotificationMessage[]>(user.get('/notifications'))).filter(
    ({ status }) => status !== 'sent',
  )

/** Sana owes 30,000 in installments for a phone and 10,000 of len-den. A reminder to her is waiting. */
async function startWithDebtor(path: string) {
  await travelTo('2031-03-03', '12:00')
  const { owner } = await startShop()
  const { id: party_id } = await addParty(owner, 'Sana', { phone: '03214445556' })
  const money = (direction: string, amount: number, more = {}) =>
    expectOk<{ id: string }>(owner.post('/payments', { party_id, direction, amount, ...more }))
  const sale = await sell(owner, {
    party_id,
    devices: [unitLine(await enterPhone(owner), 45_000)],
    paid: 15_000,
    installments: { months: 3, first_due: '2031-03-03' },
  })
  const loan = await money('out', 10_000, { purpose: 'lending', due_date: '2031-03-03' })
  const plan = `/installments/${sale.installment_plan_id}`
  const remind = () =>
    path === '/notifications/reminders'
      ? owner.post(path, { party_ids: [party_id], min_days: 0 })
      : owner.post(path === 'plan' ? `${plan}/remind` : `/payments/lending/${party_id}/remind`)
  await expectOk(remind())
  return { owner, party_id, money, sale, loan, plan, remind }
}
type Debtor = Awaited<ReturnType<typeof startWithDebtor>>

test.each<[string, string, (debtor: Debtor) => Promise<unknown>]>([
  ['a payment that clears the khata', '/notifications/reminders', ({ money }) => money('in', 40_000)],
  [
    'a paid installment',
    'plan',
    ({ owner, plan }) => expectOk(owner.post(`${plan}/collect`, { amount: 10_000 })),
  ],
  ['repaid len-den', 'len-den', ({ money }) => money('in', 10_000, { purpose: 'lending' })],
  [
    'a return of the phone',
    'plan',
    ({ owner, sale }) =>
      expectOk(
        owner.post('/returns/sale', {
          invoice_id: sale.id,
          line_ids: [sale.lines[0]!.id],
          settlement: 'credit',
        }),
      ),
  ],
  [
    'a cancelled installment plan',
    'plan',
    ({ owner, plan }) => expectOk(owner.post(`${plan}/cancel`, { reason: 'mistake' })),
  ],
  [
    'a later due date for the len-den',
    'len-den',
    ({ owner, loan }) => expectOk(owner.patch(`/payments/${loan.id}/due-date`, { due_date: '2031-04-03' })),
  ],
])(
  '%s cancels a waiting reminder, and prevents the retry of a reminder that is being sent',
  async (_, path, settle) => {
    const waitingDebtor = await startWithDebtor(path)
    expect(await waiting(waitingDebtor.owner)).toHaveLength(1)
    await settle(waitingDebtor)
    await at('2031-03-03', '12:01')
    expect([gateway.texts, await waiting(waitingDebtor.owner)]).toEqual([[], []])

    const retriedDebtor = await startWithDebtor(path)
    gateway.state = 'gone'
    gateway.beforeAnswer = () => settle(retriedDebtor)
    await at('2031-03-03', '12:02')
    Object.assign(gateway, { state: 'well', beforeAnswer: undefined })
    await at('2031-03-03', '12:10')
    expect([gateway.texts, await waiting(retriedDebtor.owner)]).toEqual([[], []])
  },
)

test('a bill paid immediately, then edited and deleted, leaves a waiting reminder unchanged', async () => {
  const { owner, party_id } = await startWithDebtor('/notifications/reminders')
  const before = await waiting(owner)
  const goods = { party_id, misc: [{ description: 'Cable', qty: 1, unit_price: 500 }] }
  const bill = await sell(owner, goods)
  const edited = { ...aSale({ ...goods, discount: 50 }), reason: 'Wrong' }
  const { id } = await expectOk<{ id: string }>(owner.post(`/sales/${bill.id}/replace`, edited))
  await expectOk(owner.post(`/sales/${id}/void`, { reason: 'Not his' }))
  expect(before).toHaveLength(1)
  expect(await waiting(owner)).toEqual(before)
})

test('a delayed bill or receipt message leaves out a khata balance that has changed since', async () => {
  await travelTo('2031-03-04', '12:00')
  const { owner } = await startShop()
  await expectOk(
    owner.put('/notifications/settings', {
      customer_on_sale_whatsapp: true,
      customer_on_payment_whatsapp: true,
    }),
  )
  const { id: party_id } = await addParty(owner, 'Sana', { phone: '03214445556' })
  await sell(owner, { party_id, devices: [unitLine(await enterPhone(owner), 45_000)], paid: 15_000 })
  const [bill] = await waiting(owner)
  expect(bill!.body).toContain('Total: Rs. 45,000\nLeft to pay: Rs. 30,000\n')
  for (const amount of [10_000, 20_000])
    await expectOk(owner.post('/payments', { party_id, direction: 'in', amount }))
  await at('2031-03-04', '12:01')
  expect(gateway.texts.map(({ text }) => text.split('\n').slice(-3, -1).join(' ')).sort()).toEqual([
    expect.stringMatching(/received Rs. 10,000 from you \(PAY-\d+\)\. Thank you\.$/),
    expect.stringMatching(/received Rs. 20,000 from you \(PAY-\d+\)\. Your khata is clear\. Thank you\.$/),
    'Total: Rs. 45,000 Thank you.',
  ])
})

test('a waiting message about a corrected bill is sent with the new amounts, to the new customer', async () => {
  await travelTo('2031-03-03', '12:00')
  const { owner } = await startShop()
  await expectOk(
    owner.put('/notifications/settings', {
      customer_on_sale_whatsapp: true,
      seller_on_purchase_whatsapp: true,
    }),
  )
  const sana = await addParty(owner, 'Sana', { phone: '03214445556' })
  const ali = await addParty(owner, 'Ali', { phone: '03214445557' })
  const goods = { party_id: sana.id, misc: [{ description: 'Charger', qty: 1, unit_price: 500 }] }
  const sale = await sell(owner, goods)
  const bought = await buy(owner, {
    party_id: sana.id,
    misc: [{ description: 'Cable', qty: 1, unit_cost: 300 }],
    paid: 300,
  })
  const toAli = { party_id: ali.id, reason: 'Not hers' }
  await expectOk(owner.post(`/sales/${sale.id}/customer`, toAli))
  await expectOk(owner.post(`/purchases/${bought.id}/party`, toAli))
  await expectOk(owner.post(`/purchases/${bought.id}/paid`, { paid_now: 100, reason: 'Typed wrong' }))
  await at('2031-03-03', '12:01')
  expect(gateway.texts.map(({ phone, text }) => [phone, text.replaceAll('\n', ' ')]).sort()).toEqual([
    ['923214445557', expect.stringMatching(/Ali, .*bought from you.* Left to pay: Rs. 200 Thank you/)],
    ['923214445557', expect.stringMatching(/Ali, your bill .*Total: Rs. 500/)],
  ])

  await expectOk(owner.post(`/sales/${sale.id}/customer`, { party_id: sana.id, reason: 'Hers after all' }))
  await at('2031-03-03', '12:02')
  expect(gateway.texts).toHaveLength(2)
})

test('a waiting bill message leaves out returned phones, and isn’t sent to the customer if all are returned', async () => {
  await travelTo('2031-03-03', '12:00')
  const { owner, hire } = await startShop()
  await expectOk(
    owner.put('/notifications/settings', {
      customer_on_sale_whatsapp: true,
      owner_on_sale_whatsapp: true,
      owner_whatsapp: '03001112223',
    }),
  )
  const { id: party_id } = await addParty(owner, 'Sana', { phone: '03214445556' })
  const devices = [unitLine(await enterPhone(owner), 46_000), unitLine(await enterPhone(owner), 47_000)]
  const { id, lines } = await sell(await hire('salesman'), { party_id, devices, paid: 0 })
  const takeBack = (line: { id: string }) =>
    expectOk<{ id: string }>(
      owner.post('/returns/sale', { invoice_id: id, line_ids: [line.id], settlement: 'credit' }),
    )
  const readMessageEnds = async () =>
    (await waiting(owner)).map(({ body }) => body.match(/Total.*/s)?.[0]).sort()
  const toOwner = 'Total: Rs. 93,000\nLeft to pay: Rs. 93,000\nCustomer: Sana\nBy: salesman'
  const back = await takeBack(lines[0]!)
  expect(await readMessageEnds()).toEqual([
    expect.stringMatching(/^Total: Rs. 47,000\nLeft to pay: Rs. 47,000\nThank you/),
    toOwner,
  ])
  await expectOk(owner.post(`/returns/${back.id}/void`, { reason: 'Kept' }))
  expect(await readMessageEnds()).toEqual([
    toOwner,
    expect.stringMatching(/^Total: Rs. 93,000\nLeft to pay: Rs. 93,000\nThank you/),
  ])
  for (const line of lines) await takeBack(line)
  expect(await readMessageEnds()).toEqual([toOwner])
})

test('correcting a party’s phone number redirects its waiting messages, but not those of other parties', async () => {
  await travelTo('2031-03-03', '12:00')
  const { owner } = await startShop()
  const settings = { customer_on_sale_whatsapp: true, owner_on_sale_whatsapp: true }
  const setOwner = (owner_whatsapp: string) =>
    expectOk(owner.put('/notifications/settings', { ...settings, owner_whatsapp }))
  await setOwner('03001112223')
  const wrong = '03214445556'
  const sana = await addParty(owner, 'Sana', { phone: wrong })
  // Ali gets his messages on the same number, so his must still go there after Sana's number is corrected.
  const ali = await addParty(owner, 'Ali', { phone: '03214445557', whatsapp: wrong })
  const job = { party_id: sana.id, device_desc: 'Oppo A57', fault_codes: ['screen'] }
  const { id } = await expectOk<{ id: string }>(owner.post('/repairs', job))
  await expectOk(owner.post(`/repairs/${id}/status`, { status: 'repaired' }))
  const misc = [{ description: 'Cable', qty: 1, unit_price: 500 }]
  await sell(owner, { party_id: sana.id, misc })
  await sell(owner, { party_id: ali.id, misc })
  const hira = await addParty(owner, 'Hira', { phone: '03214445550', whatsapp: '03214445551' })
  await sell(owner, { party_id: hira.id, misc })
  await expectOk(owner.patch(`/parties/${hira.id}`, { whatsapp: '03214445552' }))
  // Sana's khata changes while her messages are waiting.
  await expectOk(owner.post('/payments', { party_id: sana.id, direction: 'in', amount: 100 }))
  await expectOk(owner.patch(`/parties/${sana.id}`, { phone: '03214445558' }))
  await setOwner('03001112224')
  await at('2031-03-03', '12:01')
  expect(gateway.texts.map(({ phone, text }) => [phone, text.split('\n')[0]]).sort()).toEqual([
    ['923001112224', expect.stringContaining('sale INV')],
    ['923001112224', expect.stringContaining('sale INV')],
    ['923001112224', expect.stringContaining('sale INV')],
    ['923214445552', 'Assalam o Alaikum Hira,'],
    ['923214445556', 'Assalam o Alaikum Ali,'],
    ['923214445558', 'Assalam o Alaikum Sana,'],
    ['923214445558', 'Assalam o Alaikum Sana,'],
  ])
})

test('the message of an edited bill leaves out returned goods, and names the amount left to pay', async () => {
  await travelTo('2031-03-03', '12:00')
  const { owner } = await startShop()
  await expectOk(
    owner.put('/notifications/settings', {
      customer_on_sale_whatsapp: true,
      seller_on_purchase_whatsapp: true,
    }),
  )
  const { id: party_id } = await addParty(owner, 'Sana', { phone: '03214445556' })
  const phones = [await enterPhone(owner), await enterPhone(owner)]
  const [back, kept] = phones.map((phone, at) => unitLine(phone, 46_000 - at * 3_000))
  const sale = await sell(owner, { party_id, devices: [back!, kept!], paid: 46_000 })
  const ofSale = { invoice_id: sale.id, line_ids: [sale.lines[0]!.id], settlement: 'credit' }
  await expectOk(owner.post('/returns/sale', ofSale))
  const edited = { ...aSale({ party_id, devices: [kept!], paid: 0 }), reason: 'Wrong' }
  await expectOk(owner.post(`/sales/${sale.id}/replace`, edited))

  const { id: dealer } = await addParty(owner, 'Hamza', { phone: '03214445557' })
  const [sentBack, stays] = [await phoneLine(40_000), await phoneLine(30_000)]
  const bought = await buy(owner, { party_id: dealer, devices: [sentBack, stays] })
  const ofPurchase = { purchase_id: bought.id, line_ids: [bought.lines[0]!.id] }
  await expectOk(owner.post('/returns/purchase', ofPurchase))
  const correction = { kind: 'supplier', party_id: dealer, devices: [stays], paid: 0, reason: 'Wrong' }
  await expectOk(owner.post(`/purchases/${bought.id}/replace`, correction))

  const bodies = (await waiting(owner)).map(({ body }) => body.split('\n').slice(3).join(' ')).sort()
  expect(bodies).toEqual([
    expect.stringContaining('A15 Total: Rs. 30,000 Left to pay: Rs. 30,000 Thank you.'),
    expect.stringContaining('A15 Total: Rs. 43,000 Left to pay: Rs. 40,000 Thank you.'),
  ])
})

test('an unsent reminder expires the next day, and other messages are sent once the server can send again', async () => {
  const { owner } = await startWithDebtor('plan')
  const { environment } = await testApp()
  await run(sql`delete from later_job`)
  await expectOk(owner.put('/notifications/settings', { customer_on_sale_whatsapp: true }))
  // The clock has jumped, so the server's last report that it can send messages looks years old.
  await run(sql`update message_channel set last_reported_at = '2015-01-01'`)
  const { id: party_id } = await addParty(owner, 'Ali', { phone: '03214445557' })
  await sell(owner, { party_id, devices: [unitLine(await enterPhone(owner), 45_000)], paid: 45_000 })
  await at('2031-03-04', '09:00')
  expect([gateway.texts.length, (await waiting(owner)).length]).toEqual([0, 2])

  await saveAvailableChannels(database, environment)
  await at('2031-03-04', '09:01')
  expect([gateway.texts.map(({ phone }) => phone), await waiting(owner)]).toEqual([['923214445557'], []])
})
