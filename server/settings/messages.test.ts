import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { SMTPServer } from 'smtp-server'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { NotificationMessage, NotificationSettings } from '../../contract/settings/messages.ts'
import { sql } from '../core/database/database.ts'
import { startGateway } from '../testing/gateway.ts'
import { addParty, buy, enterPhone, expectOk, phoneLine, sell, unitLine } from '../testing/goods.ts'
import {
  openSecondServer,
  sendRequest,
  startShop,
  type TestShop,
  type TestUser,
  testApp,
} from '../testing/shop.ts'
import { travelTo } from '../testing/worked-example.ts'
import { scheduleDailyMessagesOfAllShops } from './daily.ts'

let mails: { to: string[]; from: string; letter: string }[]

const gateway = await startGateway()
const mailServer = new SMTPServer({
  allowInsecureAuth: true,
  disabledCommands: ['STARTTLS'],
  disableReverseLookup: true,
  onAuth: ({ username, password }, _, done) =>
    password === 'p@ss:word' ? done(null, { user: username }) : done(new Error('Wrong password')),
  async onData(stream, { envelope }, done) {
    const letter = await text(stream)
    mails.push({
      to: envelope.rcptTo.map((to) => to.address),
      from: envelope.mailFrom ? envelope.mailFrom.address : '',
      letter,
    })
    if (gateway.state === 'bad line') for (const { _socket } of mailServer.connections) _socket.destroy()
    else done()
  },
})

beforeAll(() => once(mailServer.listen(0, '127.0.0.1'), 'listening'))
afterAll(() => mailServer.close())
beforeEach(async () => {
  gateway.texts = []
  gateway.state = 'well'
  mails = []
  await run(sql`delete from later_job`)
  await run(sql`delete from message`)
  await run(sql`delete from message_channel`)
  await run(sql`update shop set notification_settings = '{}'`)
})

const run = async (statement: ReturnType<typeof sql>) =>
  (await testApp()).database.transaction((tx) => tx.run(statement))

/** Schedules the daily messages again, as a running server does every few minutes. */
const repairSchedule = async () =>
  scheduleDailyMessagesOfAllShops((await testApp()).database, async () => true)

/** Starts another server with the same database. */
async function startServer({ isSetUp = true, mailPassword = 'p@ss:word' } = {}) {
  const { port } = mailServer.server.address() as AddressInfo
  const services = {
    MESSAGE_GATEWAY_URL: gateway.url,
    SMTP_URL: `smtp://post%40provider.example:${encodeURIComponent(mailPassword)}@127.0.0.1:${port}`,
  }
  const app = await openSecondServer(isSetUp ? services : {})
  // A running server updates this timestamp every few minutes, but this test skips whole days.
  await run(sql`update message_channel set last_reported_at = 'infinity'`)
  onTestFinished(() => app.close())
  return {
    runDue: () => app.jobs.runDueJobs(),
    sendCode: (phone: string) =>
      sendRequest('/auth/otp/send', { phone, purpose: 'reset', lang: 'en' }, { app }),
    reportNow: ({ id, owner }: TestShop) =>
      sendRequest('/notifications/daily-report', {}, { app, shop: id, token: owner.token }),
  }
}

const ownerContacts = { owner_whatsapp: '03001112223', owner_email: 'bilal@shop.example' }
const saveMessageSettings = (owner: TestUser, wishes: Partial<NotificationSettings>) =>
  expectOk(owner.put('/notifications/settings', { ...ownerContacts, ...wishes }))
const listOf = (user: TestUser) => expectOk<NotificationMessage[]>(user.get('/notifications'))
const sellTo = async (owner: TestUser, phone = '03214445556') =>
  sell(owner, {
    party_id: (await addParty(owner, 'Sana', { phone })).id,
    devices: [unitLine(await enterPhone(owner), 45_000)],
    paid: 40_000,
  })

test('messages about a sale and a payment are sent to the owner and the customer exactly once', async () => {
  const server = await startServer()
  const { owner, hire } = await startShop()
  await saveMessageSettings(owner, {
    owner_on_sale_whatsapp: true,
    owner_on_sale_email: true,
    customer_on_sale_whatsapp: true,
    customer_on_payment_whatsapp: true,
  })
  const { no } = await sellTo(owner)
  const [sana] = (await owner.get('/parties')).body
  await expectOk(owner.post('/payments', { party_id: sana.id, direction: 'in', amount: 2_000 }))
  expect((await owner.get('/notifications/provider')).body).toEqual({ whatsapp_api: true, email: true })
  // There is no link, so nobody sends the message a second time by hand.
  expect(await listOf(owner)).toMatchObject(Array(4).fill({ status: 'queued', link: null }))

  await server.runDue()
  await server.runDue()
  const to = (phone: string) => gateway.texts.filter((sent) => sent.phone === phone).map((sent) => sent.text)
  expect(to('923001112223')).toEqual([
    expect.stringMatching(
      `sale ${no}\n.*Galaxy A15.*\nTotal: Rs. 45,000\nLeft to pay: Rs. 5,000\nCustomer: Sana`,
    ),
  ])
  expect(to('923214445556')).toEqual([
    expect.stringContaining(`your bill ${no}`),
    expect.stringContaining('stands at Rs. 3,000'),
  ])
  expect(mails).toEqual([
    {
      to: [ownerContacts.owner_email],
      from: 'post@provider.example',
      letter: expect.stringContaining(`Subject: Bilal Mobiles: sale ${no}`),
    },
  ])
  expect(await listOf(owner)).toMatchObject(Array(4).fill({ status: 'sent', link: null }))
  expect((await listOf(await hire('manager'))).map(({ recipient }) => recipient)).toEqual([
    '03214445556',
    '03214445556',
  ])
})

test("without a gateway, messages wait to be sent by hand, and other salesmen can't read a purchase price", async () => {
  const server = await startServer({ isSetUp: false })
  const shop = await startShop()
  const [buyer, other] = [await shop.hire('salesman'), await shop.hire('salesman')]
  await saveMessageSettings(shop.owner, {
    seller_on_purchase_whatsapp: true,
    owner_on_purchase_email: true,
    language: 'ur',
  })
  await buy(buyer, {
    party_id: (await addParty(buyer, 'Hamza', { phone: '03337778889' })).id,
    devices: [await phoneLine(31_000)],
  })
  await server.runDue()

  expect(await listOf(buyer)).toMatchObject([
    {
      status: 'queued',
      body: expect.stringContaining('کل: Rs. 31,000'),
      link: expect.stringMatching('^https://wa.me/923337778889'),
    },
  ])
  expect(await listOf(other)).toEqual([])
  expect(await listOf(shop.owner)).toContainEqual(
    expect.objectContaining({ channel: 'email', status: 'queued', link: null }),
  )
  expect((await server.reportNow(shop)).body).toMatchObject({
    status: 'queued',
    link: expect.stringMatching('^https://wa.me/923001112223'),
  })
})

test('the message about a bill lists equal phones as one line with their count', async () => {
  const { owner } = await startShop()
  await saveMessageSettings(owner, { customer_on_sale_whatsapp: true, seller_on_purchase_whatsapp: true })
  const lot = await buy(owner, {
    party_id: (await addParty(owner, 'Karachi Impex', { phone: '03214401000', kinds: ['supplier'] })).id,
    devices: await Promise.all(Array.from({ length: 12 }, () => phoneLine())),
  })
  await sell(owner, {
    party_id: (await addParty(owner, 'Ali Mobiles', { phone: '03005501000', kinds: ['shop'] })).id,
    devices: lot.lines.map((line) => ({ device_id: line.device_id!, price: 50_000 })),
    misc: [{ description: 'Cable', qty: 2, unit_price: 500 }],
  })
  const bodies = (await listOf(owner)).map(({ body }) => body).sort()
  expect(bodies).toEqual([
    expect.stringMatching(/^Assalam o Alaikum Ali Mobiles,\n.*:\n12 × .*Galaxy.*\n2 × Cable\nTotal/),
    expect.stringMatching(/^Assalam o Alaikum Karachi Impex,\n.*:\n12 × .*Galaxy.*\nTotal/),
  ])
})

test('a failed message is reported and retried, unless it was sent by hand or its bill was deleted', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => logged.mockRestore())
  const server = await startServer({ mailPassword: 'a wrong one' })
  const { owner } = await startShop()
  await travelTo('2025-03-03', '12:00')
  await saveMessageSettings(owner, { customer_on_sale_whatsapp: true, owner_on_sale_email: true })
  const [, , deleted] = [
    await sellTo(owner, '03210000001'),
    await sellTo(owner, '03210000002'),
    await sellTo(owner, '03210000003'),
  ]
  gateway.state = 'gone'
  await server.runDue()
  const failed = await listOf(owner)
  expect(failed).toMatchObject(
    Array(6).fill({ status: 'failed', error: expect.stringContaining('did not take') }),
  )
  expect(JSON.stringify(logged.mock.calls)).not.toContain('a wrong one')
  const countFailedOnDashboard = async () => (await owner.get('/reports/dashboard')).body.failed_messages
  expect([await countFailedOnDashboard(), (await owner.get('/notifications?failed=true')).body]).toEqual([
    6,
    failed,
  ])

  const byHand = failed.find(({ recipient, link }) => link && recipient === '03210000002')!
  await expectOk(owner.post(`/notifications/${byHand.id}/mark-sent`))
  await expectOk(owner.post(`/sales/${deleted!.id}/void`, { reason: 'A mistake' }))
  gateway.state = 'well'
  await travelTo('2025-03-03', '12:05')
  await server.runDue()
  expect([gateway.texts.map(({ phone }) => phone), mails]).toEqual([['923210000001'], []])
  // Only the e-mails about the two remaining bills are left.
  expect(await countFailedOnDashboard()).toBe(2)
})

test("messages above a shop's daily limit must be sent by hand, without affecting other shops and sign-in codes", async () => {
  const server = await startServer()
  const [busy, other] = [await startShop(), await startShop()]
  for (const { owner } of [busy, other]) await saveMessageSettings(owner, { customer_on_sale_whatsapp: true })
  const sellAndSend = async (shop: TestShop, phone: string) => {
    await sellTo(shop.owner, phone)
    await server.runDue()
    return (await listOf(shop.owner)).find(({ recipient }) => recipient === phone)
  }
  await travelTo('2025-03-03', '12:00')
  await sellAndSend(busy, '03210000001')
  await run(sql`update message_tally set sent = sent + 1998 where shop_id = ${busy.id}`)
  expect(await sellAndSend(busy, '03210000002')).toMatchObject({ status: 'sent' })
  expect(await sellAndSend(busy, '03210000003')).toMatchObject({
    status: 'failed',
    error: expect.stringContaining('send it yourself'),
    link: expect.stringMatching('^https://wa.me/923210000003'),
  })
  expect(await sellAndSend(other, '03210000004')).toMatchObject({ status: 'sent' })
  expect(await server.sendCode((await busy.owner.get('/me')).body.user.phone)).toMatchObject({
    body: { delivery: 'sent' },
  })

  await travelTo('2025-03-04', '12:05')
  expect(await sellAndSend(busy, '03210000005')).toMatchObject({ status: 'sent' })
  expect(gateway.texts.map(({ phone }) => phone)).not.toContain('923210000003')
})

test('a server without a gateway leaves the messages to a server that has one', async () => {
  const [other, server] = [await startServer({ isSetUp: false }), await startServer()]
  const another = await startServer({ isSetUp: false })
  const { owner } = await startShop()
  await saveMessageSettings(owner, { customer_on_sale_whatsapp: true })
  await sellTo(owner)
  await Promise.all([other.runDue(), another.runDue()])
  expect([gateway.texts, await listOf(owner)]).toMatchObject([[], [{ status: 'queued', link: null }]])
  await server.runDue()
  expect([gateway.texts.length, await listOf(owner)]).toMatchObject([1, [{ status: 'sent' }]])
})

test("a message isn't retried if the connection broke after it was sent", async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => logged.mockRestore())
  const server = await startServer()
  const { owner, id } = await startShop()
  await travelTo('2025-03-03', '12:00')
  await saveMessageSettings(owner, { customer_on_sale_whatsapp: true, owner_on_sale_email: true })
  await sellTo(owner)
  gateway.state = 'bad line'
  await server.runDue()
  gateway.state = 'well'
  await travelTo('2025-03-03', '14:00')
  await server.runDue()
  expect([gateway.texts.length, mails.length]).toEqual([1, 1])
  expect(await listOf(owner)).toMatchObject(
    Array(2).fill({ status: 'failed', error: expect.stringContaining('may have arrived') }),
  )
  expect(logged.mock.calls).toEqual(Array(2).fill([expect.stringMatching(`^2025-03-03T.* shop ${id}: .+`)]))
})

test("if the gateway is down, a bill's message is retried and then given up, and a reminder is sent the next day", async () => {
  const server = await startServer()
  const { owner } = await startShop()
  await travelTo('2025-03-01', '12:00')
  await saveMessageSettings(owner, {
    customer_on_sale_whatsapp: true,
    customer_reminder_whatsapp: true,
    reminder_after_days: 3,
  })
  const at = async (day: number, ...clocks: string[]) => {
    for (const clock of clocks) {
      await travelTo(`2025-03-0${day}`, clock)
      await server.runDue()
    }
    return gateway.texts.map(({ text }) => (text.includes('your bill') ? 'bill' : 'reminder'))
  }
  gateway.state = 'gone'
  await sellTo(owner)
  expect(await at(1, '12:00', '12:01', '12:03', '12:07', '12:15', '12:31')).toEqual([])
  gateway.state = 'well'
  expect(await at(1, '13:05')).toEqual(['bill'])

  gateway.state = 'gone'
  await sellTo(owner, '03219999999')
  await at(1, '13:10')
  await at(4, '11:05')
  expect(await listOf(owner)).toContainEqual(
    expect.objectContaining({ status: 'failed', error: expect.stringContaining('not tried again') }),
  )
  gateway.state = 'well'
  expect(await at(4, '20:00')).toEqual(['bill'])
  expect(await at(5, '11:05')).toEqual(['bill', 'reminder', 'reminder'])
})

test('a message whose server stopped while sending it is not sent again', async () => {
  const server = await startServer()
  const { owner } = await startShop()
  await saveMessageSettings(owner, { customer_on_sale_whatsapp: true })
  await sellTo(owner)
  await run(sql`update later_job set claim_id = gen_random_uuid()`)
  await server.runDue()
  expect([gateway.texts, await listOf(owner)]).toMatchObject([
    [],
    [{ status: 'failed', link: expect.any(String) }],
  ])
})

test('the daily report is sent once a day, despite two servers, a restart or a new time, and not to a deleted shop', async () => {
  const shop = await startShop()
  const { owner } = shop
  const servers = [await startServer(), await startServer()]
  const daysReportedBy = async (day: string, clock: string) => {
    await travelTo(day, clock)
    await repairSchedule()
    await Promise.all(servers.map((server) => server.runDue()))
    return gateway.texts.map((sent) => sent.text.match(/hisaab of (\d\d)/)![1])
  }
  await travelTo('2025-03-03', '12:00')
  await saveMessageSettings(owner, { owner_daily_report_whatsapp: true })
  await sellTo(owner)
  expect(await daysReportedBy('2025-03-03', '21:28')).toEqual([])
  expect(await daysReportedBy('2025-03-03', '21:31')).toEqual(['03'])
  for (const line of [
    'Phones sold: 1',
    'Sales: Rs. 45,000',
    'Profit: Rs. 5,000',
    'Cash in hand: Rs. 40,000',
    'To get: Rs. 5,000',
  ])
    expect(gateway.texts[0]!.text).toContain(line)
  expect(await listOf(await shop.hire('manager'))).toEqual([])

  // Simulates a server that stopped before it could mark the job as finished.
  await run(
    sql`update later_job set due_at = '2025-03-03', claim_id = gen_random_uuid() where key = '2025-03-03'`,
  )
  await saveMessageSettings(owner, { owner_daily_report_whatsapp: true, daily_report_time: '23:00' })
  servers.splice(0, 2, await startServer())
  expect(await daysReportedBy('2025-03-03', '23:01')).toEqual(['03'])
  expect(await daysReportedBy('2025-03-04', '22:00')).toEqual(['03'])
  expect(await daysReportedBy('2025-03-04', '23:01')).toEqual(['03', '04'])

  const setDeletedAt = (at: Date | null) =>
    run(
      sql`update business set deleted_at = ${at} where id = (select business_id from shop where id = ${shop.id})`,
    )
  await setDeletedAt(new Date())
  expect(await daysReportedBy('2025-03-05', '23:01')).toEqual(['03', '04'])
  await setDeletedAt(null)
  expect(await daysReportedBy('2025-03-06', '23:01')).toEqual(['03', '04', '06'])

  // A report that is sent after midnight covers the day before.
  await saveMessageSettings(owner, { owner_daily_report_whatsapp: true, daily_report_time: '01:00' })
  await daysReportedBy('2025-03-07', '01:01')
  expect(await daysReportedBy('2025-03-08', '01:01')).toEqual(['03', '04', '06', '07'])
  await saveMessageSettings(owner, {})
  expect(await daysReportedBy('2025-03-09', '23:30')).toHaveLength(4)
})

test('a server that starts with its clock in 2015 sends no daily report for that year', async () => {
  const warning = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => warning.mockRestore())
  const { owner } = await startShop()
  await travelTo('2025-03-20', '12:00')
  await saveMessageSettings(owner, { owner_daily_report_whatsapp: true })
  await sellTo(owner)

  await travelTo('2015-01-01', '05:00')
  const server = await startServer()
  await travelTo('2015-01-01', '21:31')
  await server.runDue()
  await travelTo('2025-03-20', '21:31')
  await server.runDue()
  expect(gateway.texts.map(({ text }) => text.match(/hisaab of \S+/)![0])).toEqual(['hisaab of 20-03-2025'])
})

test('a reminder is sent when a khata has been unpaid for the set number of days, and again after as many days', async () => {
  const servers = [await startServer(), await startServer()]
  const { owner } = await startShop()
  await travelTo('2025-03-01', '12:00')
  await sellTo(owner)
  await saveMessageSettings(owner, { customer_reminder_whatsapp: true, reminder_after_days: 3 })
  const sentUpTo = []
  for (const day of [2, 3, 4, 4, 5, 6, 7]) {
    await travelTo(`2025-03-0${day}`, '11:05')
    await Promise.all(servers.map((server) => server.runDue()))
    sentUpTo.push(gateway.texts.length)
  }
  expect(sentUpTo).toEqual([0, 0, 1, 1, 1, 1, 2])
  expect(gateway.texts[0]).toEqual({ phone: '923214445556', text: expect.stringContaining('Rs. 5,000') })
})

test('a customer gets one reminder for all his due len-den, installments and udhaar', async () => {
  const server = await startServer()
  const { owner } = await startShop()
  await travelTo('2025-03-01', '12:00')
  await saveMessageSettings(owner, { customer_reminder_whatsapp: true, reminder_after_days: 3 })
  const { id: party_id } = await addParty(owner, 'Sana', { phone: '03214445556' })
  const money = { party_id, direction: 'out', amount: 10_000, purpose: 'lending' }
  await expectOk(owner.post('/payments', { ...money, due_date: '2025-03-04' }))
  const { installment_plan_id: plan } = await sell(owner, {
    party_id,
    devices: [unitLine(await enterPhone(owner), 45_000)],
    paid: 15_000,
    installments: { months: 3, first_due: '2025-03-06' },
  })
  const told: string[] = []
  for (let day = 2; day <= 17; day++) {
    gateway.texts = []
    await travelTo(`2025-03-${String(day).padStart(2, '0')}`, '11:05')
    await server.runDue()
    told.push(
      ...gateway.texts.map(({ text }) =>
        [day, ...text.matchAll(/that you took|due on|late|khata/g)].join(' '),
      ),
    )
    if (day === 9) await expectOk(owner.post('/payments', { ...money, amount: 2_000 }))
    if (day === 12) await expectOk(owner.post(`/installments/${plan}/collect`, { amount: 10_000 }))
  }
  expect(told).toEqual([
    '5 due on that you took',
    '8 late that you took',
    '11 late that you took',
    '14 that you took',
    '17 that you took khata',
  ])
})

test("the owner can send today's report immediately, and a second request sends no copy", async () => {
  const server = await startServer()
  const shop = await startShop()
  expect((await server.reportNow(shop)).code).toBe('no_owner_address')
  expect(
    (await shop.owner.put('/notifications/settings', { owner_email: 'a@b.example, c@d.example' })).status,
  ).toBe(422)
  await saveMessageSettings(shop.owner, { owner_daily_report_email: true })
  const [first, second] = [await server.reportNow(shop), await server.reportNow(shop)]
  expect(first.body).toMatchObject({ channel: 'whatsapp', status: 'sent', link: null })
  expect([second.body.id, gateway.texts.length, mails.length]).toEqual([first.body.id, 1, 1])
})

// This test must be the last: its entries are in the future of the other tests.
test("reports, reminders and retries aren't delayed after the server's clock was 40 days ahead for a moment", async () => {
  const { owner } = await startShop()
  await travelTo('2027-03-01', '12:00')
  await sellTo(owner)
  await saveMessageSettings(owner, {
    customer_on_sale_whatsapp: true,
    customer_reminder_whatsapp: true,
    owner_daily_report_whatsapp: true,
    reminder_after_days: 3,
  })
  const server = await startServer()
  const runDueAt = async (day: string, clock: string) => {
    await travelTo(day, clock)
    gateway.texts = []
    await server.runDue()
    return gateway.texts.map(({ text }) => text.match(/hisaab of \S+|your bill|your khata/)![0]).sort()
  }
  gateway.state = 'gone'
  await travelTo('2027-04-10', '12:00')
  await sellTo(owner, '03219999999')
  await server.runDue()
  gateway.state = 'well'

  // The clock is right again: the server repairs its schedule within minutes, and at every start.
  await travelTo('2027-03-01', '12:01')
  await expectOk(owner.post('/shops/current/clock'))
  await repairSchedule()
  expect(await runDueAt('2027-03-01', '12:02')).toContain('your bill')
  expect(await runDueAt('2027-03-01', '21:31')).toEqual(['hisaab of 01-03-2027'])
  expect(await runDueAt('2027-03-02', '21:31')).toEqual(['hisaab of 02-03-2027'])
  expect(await runDueAt('2027-03-04', '11:01')).toEqual(['hisaab of 03-03-2027', 'your khata'])

  // If the clock was only a few hours ahead, the report of half a day must not replace that of the whole day.
  const halfADay = 'hisaab of 12-04-2027'
  expect(await runDueAt('2027-04-12', '22:00')).toContain(halfADay)
  await travelTo('2027-04-12', '17:00')
  await repairSchedule()
  expect(await runDueAt('2027-04-12', '17:01')).not.toContain(halfADay)
  expect(await runDueAt('2027-04-12', '21:31')).toContain(halfADay)
})
