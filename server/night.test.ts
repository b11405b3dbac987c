import { mkdtemp, readFile, rename, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import { backUp } from './core/backups.ts'
import { sql } from './core/database/database.ts'
import { checkBooks } from './testing/books.ts'
import { startGateway } from './testing/gateway.ts'
import { addParty, enterPhone, expectOk, sell, unitLine } from './testing/goods.ts'
import { closeTestApp, createUploadForm, openTestApp, startShop, testApp } from './testing/shop.ts'
import { travelTo } from './testing/worked-example.ts'

const gateway = await startGateway()
const folder = await mkdtemp(join(tmpdir(), 'veltora-night-'))
const data = join(folder, 'data')
afterAll(async () => {
  await closeTestApp()
  await rm(folder, { recursive: true })
})

async function openServer() {
  const { database } = await openTestApp({ DATA_DIR: data, MESSAGE_GATEWAY_URL: gateway.url })
  // A running server reports every few minutes that it can send messages. This test skips hours, so make the last report valid
  // forever.
  await database.transaction((tx) => tx.run(sql`update message_channel set last_reported_at = 'infinity'`))
}

/** Runs the jobs that are due at this time. Returns a few words of each text message that the gateway got. */
async function sendMessagesAt(day: string, clock: string) {
  await travelTo(day, clock)
  gateway.texts = []
  await (await testApp()).app.jobs.runDueJobs()
  const words = /hisaab of \S+|your bill|Sana|Ali|due on|that you took|your khata/g
  return gateway.texts.map(({ text }) => text.match(words)!.join(', ')).sort()
}

test('after a backup was restored, each customer is reminded once, and no message is sent twice if the gateway fails', {
  timeout: 300_000,
}, async () => {
  const errorLog = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => errorLog.mockRestore())
  await openServer()
  const { id, owner } = await startShop()
  const phone = async () => [unitLine(await enterPhone(owner), 45_000)]
  const customer = async (name: string) =>
    (await addParty(owner, name, { phone: `0321000000${name.length}` })).id
  const listFailed = () => expectOk<{ error: string }[]>(owner.get('/notifications?failed=true'))

  // Use dates in the future: the timers of the embedded database fail if its clock goes back.
  await travelTo('2031-02-20', '12:00')
  await sell(owner, { party_id: await customer('Ali'), devices: await phone(), paid: 40_000 })
  await travelTo('2031-03-03', '12:00')
  const sana = await customer('Sana')
  const installments = { months: 3, first_due: '2031-03-05' }
  await sell(owner, { party_id: sana, devices: await phone(), paid: 15_000, installments })
  const loan = {
    party_id: sana,
    direction: 'out',
    amount: 10_000,
    purpose: 'lending',
    due_date: '2031-03-03',
  }
  await expectOk(owner.post('/payments', loan))
  const picture = await createUploadForm(Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), 'receipt.png')
  const { path } = await expectOk<{ path: string }>(owner.post('/files', ...picture))
  await expectOk(
    owner.put('/notifications/settings', {
      owner_whatsapp: '03001112223',
      owner_daily_report_whatsapp: true,
      customer_on_sale_whatsapp: true,
      customer_reminder_whatsapp: true,
    }),
  )

  // The gateway fails while the last bill of the day is saved.
  gateway.state = 'gone'
  await sell(owner, { party_id: await customer('Bilal'), devices: await phone(), paid: 45_000 })
  expect(await sendMessagesAt('2031-03-03', '21:31')).toEqual([])
  expect(await listFailed()).toHaveLength(2)

  await travelTo('2031-03-04', '04:05')
  const { database, environment } = await testApp()
  expect(await backUp(database, environment)).toBe(true)
  await closeTestApp()
  await rename(data, join(folder, 'data-before'))
  await rename(join(folder, 'data-backups/2031-03-04'), data)
  await openServer()
  await checkBooks(id)
  expect((await owner.get('/reports/dashboard')).body).toMatchObject({
    failed_messages: 2,
    missing_backups: 0,
  })
  expect((await owner.get(`/files/${path}`)).headers['content-type']).toBe('image/png')
  expect(await readFile(join(data, 'secret.key'))).toEqual(
    await readFile(join(folder, 'data-before/secret.key')),
  )

  gateway.state = 'well'
  expect(await sendMessagesAt('2031-03-04', '08:00')).toEqual(['hisaab of 03-03-2031', 'your bill'])
  expect(await listFailed()).toEqual([])

  // The gateway accepts the reminders, but never confirms them.
  gateway.state = 'slow'
  const reminders = ['Ali, your khata', 'Sana, due on, that you took']
  expect(await sendMessagesAt('2031-03-04', '11:01')).toEqual(reminders)
  const unclear = { error: expect.stringContaining('may have arrived') }
  expect(await listFailed()).toEqual([expect.objectContaining(unclear), expect.objectContaining(unclear)])

  gateway.state = 'well'
  const { database: restored } = await testApp()
  // Simulate a server that was stopped before it could record that it had created the day's reminders.
  await restored.transaction((tx) =>
    tx.run(sql`update later_job set due_at = now() where kind = 'khata_reminders' and key = '2031-03-04'`),
  )
  expect(await sendMessagesAt('2031-03-04', '12:30')).toEqual([])
  expect(await sendMessagesAt('2031-03-04', '21:31')).toEqual(['hisaab of 04-03-2031'])
  expect(await sendMessagesAt('2031-03-05', '11:01')).toEqual([])
  await checkBooks(id)
})
