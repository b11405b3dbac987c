import { beforeEach, expect, test } from 'vitest'
import { addDays, type Day } from '../../contract/days.ts'
import type { NotificationMessage, ReminderRow } from '../../contract/settings/messages.ts'
import type { SaleRequest } from '../../contract/trade/sales.ts'
import { sql } from '../core/database/database.ts'
import { addParty, buy, enterPhone, expectOk, phoneLine, sell, unitLine } from '../testing/goods.ts'
import { startShop, type TestUser, testApp } from '../testing/shop.ts'
import { travelTo } from '../testing/worked-example.ts'

beforeEach(async () => {
  const { database } = await testApp()
  await database.transaction((tx) => tx.run(sql`delete from later_job`))
})

async function startShopOn(day: Day) {
  await travelTo(day, '09:00')
  const { owner } = await startShop()
  await expectOk(owner.put('/notifications/settings', { customer_reminder_whatsapp: true }))
  return owner
}

/** Sells a phone for 45,000 to a new customer, who pays 15,000 of it unless `sale` says otherwise. */
async function sellOnUdhaar(owner: TestUser, name: string, sale: Partial<SaleRequest>) {
  const { id: party_id } = await addParty(owner, name, {
    phone: `0300${name.length}${name.charCodeAt(0)}0000`.slice(0, 11),
  })
  await sell(owner, { party_id, devices: [unitLine(await enterPhone(owner), 45_000)], paid: 15_000, ...sale })
  return party_id
}

/** Sends the reminders of a day at 11:05. Returns each as its date, the customer's name and the phrases that show its kind. */
async function sendReminders(owner: TestUser, day: Day) {
  await travelTo(day, '11:05')
  await (await testApp()).app.jobs.runDueJobs()
  const waiting = (await expectOk<NotificationMessage[]>(owner.get('/notifications'))).filter(
    ({ status }) => status !== 'sent',
  )
  for (const { id } of waiting) await expectOk(owner.post(`/notifications/${id}/mark-sent`))
  const telling = /(?<=Alaikum )\w+|due on|is late|(your|on your) khata/g
  return waiting.map(({ body }) => [day.slice(5), ...body.match(telling)!].join(' ')).sort()
}

test('reminders to all debtors skip amounts that aren’t due yet, but a selected customer is still reminded', async () => {
  const owner = await startShopOn('2031-01-10')
  const ali = await sellOnUdhaar(owner, 'Ali', { due_date: '2031-02-10' })
  await sellOnUdhaar(owner, 'Sana', { installments: { months: 3, first_due: '2031-01-24' } })
  await sellOnUdhaar(owner, 'Zain', {})

  const rows = await expectOk<ReminderRow[]>(owner.get('/notifications/reminders'))
  expect(Object.fromEntries(rows.map((row) => [row.name, [row.balance, row.due, row.due_on]]))).toEqual({
    Ali: [30_000, 0, '2031-02-10'],
    Sana: [30_000, 0, '2031-01-24'],
    Zain: [30_000, 30_000, null],
  })
  const all = await expectOk<NotificationMessage[]>(
    owner.post('/notifications/reminders', { party_ids: null }),
  )
  expect(all.map(({ body }) => body)).toEqual([expect.stringContaining('Zain')])
  const [chosen] = await expectOk<NotificationMessage[]>(
    owner.post('/notifications/reminders', { party_ids: [ali] }),
  )
  expect(chosen!.body).toContain('stands at Rs. 30,000. The next payment is due on 10-02-2031.')
  await expectOk(owner.post(`/notifications/${chosen!.id}/mark-sent`))

  const letters = []
  for (let day = '2031-01-11'; day <= '2031-02-12'; day = addDays(day, 1))
    letters.push(...(await sendReminders(owner, day)).filter((letter) => !letter.includes('Zain')))
  expect(letters).toEqual([
    '01-23 Sana due on',
    ...['01-26', '01-29', '02-01', '02-04', '02-07', '02-10'].map((day) => `${day} Sana is late`),
    '02-11 Ali your khata',
  ])
})

test('an installment reminder includes other udhaar, and is sent on the due day if the server was off the day before', async () => {
  const owner = await startShopOn('2031-03-01')
  const party_id = await sellOnUdhaar(owner, 'Sana', { installments: { months: 3, first_due: '2031-03-20' } })
  await sell(owner, { party_id, devices: [unitLine(await enterPhone(owner), 60_000)], paid: 0 })
  expect(await sendReminders(owner, '2031-03-08')).toEqual(['03-08 Sana on your khata'])
  expect(await sendReminders(owner, '2031-03-20')).toEqual(['03-20 Sana due on on your khata'])
  expect(await sendReminders(owner, '2031-03-23')).toEqual(['03-23 Sana is late on your khata'])
})

const cover = { misc: [{ description: 'Cover', qty: 1, unit_price: 2_000 }], paid: 0 }

test.each<{ story: string; phone: Partial<SaleRequest> }>([
  { story: 'on installments', phone: { installments: { months: 3, first_due: '2031-05-10' } } },
  { story: 'with a later due date', phone: { due_date: '2031-05-10' } },
])(
  'a customer isn’t reminded of a debt that he has paid, even if he still owes for a phone $story',
  async ({ phone }) => {
    const owner = await startShopOn('2031-01-10')
    const party_id = await sellOnUdhaar(owner, 'Ali', phone)
    const pay = (amount: number, more = {}) =>
      expectOk(owner.post('/payments', { party_id, direction: 'in', amount, ...more }))
    await travelTo('2031-03-01', '12:00')
    const { id } = await sell(owner, { party_id, ...cover })
    await travelTo('2031-03-02', '12:00')
    await pay(2_000)
    expect((await owner.get(`/sales/${id}`)).body).toMatchObject({ status: 'paid', balance_due: 0 })
    expect(await sendReminders(owner, '2031-03-10')).toEqual([])

    const loan = { purpose: 'lending', due_date: '2031-03-15' }
    await expectOk(owner.post('/payments', { party_id, direction: 'out', amount: 5_000, ...loan }))
    await travelTo('2031-03-15', '12:00')
    await pay(5_000)
    expect((await owner.get(`/payments/lending/${party_id}`)).body).toMatchObject({ lending: 0, due: null })
    expect(await sendReminders(owner, '2031-03-17')).toEqual([])
    // Nothing else is due, so this payment goes to the phone.
    await pay(1_000)
    expect((await expectOk<ReminderRow[]>(owner.get('/notifications/reminders')))[0]).toMatchObject({
      balance: 29_000,
      due: 0,
      due_on: '2031-05-10',
    })
  },
)

test('a customer isn’t reminded of a debt that he has paid, even if an advance has covered an older bill', async () => {
  const owner = await startShopOn('2031-01-10')
  const party_id = await sellOnUdhaar(owner, 'Ali', {})
  await sell(owner, { party_id, ...cover, due_date: '2031-05-10' })
  const { id } = await sell(owner, { party_id, ...cover })
  const pay = (amount: number, more = {}) =>
    expectOk(owner.post('/payments', { party_id, direction: 'in', amount, ...more }))
  await pay(30_000, { allocations: [] })
  await pay(2_000)
  expect((await owner.get(`/sales/${id}`)).body).toMatchObject({ status: 'paid', balance_due: 0 })
  const [row] = await expectOk<ReminderRow[]>(owner.get('/notifications/reminders'))
  expect(row).toMatchObject({ balance: 2_000, due: 0, due_on: '2031-05-10' })
})

test('a customer isn’t reminded of a debt that he has paid, even if the shop owed him more at that time', async () => {
  const owner = await startShopOn('2031-01-10')
  const party_id = await sellOnUdhaar(owner, 'Ali', { due_date: '2031-05-10' })
  await sell(owner, { party_id, ...cover })
  await buy(owner, { party_id, devices: [await phoneLine(40_000)] })
  await expectOk(owner.post('/payments', { party_id, direction: 'in', amount: 2_000 }))
  await expectOk(owner.post('/payments', { party_id, direction: 'out', amount: 40_000 }))
  const [row] = await expectOk<ReminderRow[]>(owner.get('/notifications/reminders'))
  expect(row).toMatchObject({ balance: 30_000, due: 0, due_on: '2031-05-10' })
})

test('a customer isn’t reminded of a debt that he has paid, even if he had len-den and the shop owed him for goods', async () => {
  const owner = await startShopOn('2031-01-10')
  const party_id = await sellOnUdhaar(owner, 'Ali', { installments: { months: 3, first_due: '2031-01-10' } })
  await expectOk(owner.post('/payments', { party_id, direction: 'out', amount: 5_000, purpose: 'lending' }))
  await buy(owner, { party_id, devices: [await phoneLine(3_000)] })
  const readDue = async () => (await expectOk<ReminderRow[]>(owner.get('/notifications/reminders')))[0]!.due
  // An installment of 10,000 and 5,000 of len-den, less the 3,000 that the shop owes Ali for his phone.
  expect(await readDue()).toBe(12_000)
  await expectOk(owner.post('/payments', { party_id, direction: 'in', amount: 12_000 }))
  await sell(owner, { party_id, ...cover, due_date: '2031-02-01' })
  expect(await readDue()).toBe(0)
  expect((await owner.get(`/payments/lending/${party_id}`)).body).toMatchObject({ lending: 0, due: null })
})

test('a reminder asks for the late and the due installment together, and for nothing after both are paid', async () => {
  const owner = await startShopOn('2031-02-10')
  const party_id = await sellOnUdhaar(owner, 'Ali', { installments: { months: 3, first_due: '2031-01-10' } })
  const readDue = async () => (await expectOk<ReminderRow[]>(owner.get('/notifications/reminders')))[0]!.due
  expect(await readDue()).toBe(20_000)
  const [message] = await expectOk<NotificationMessage[]>(
    owner.post('/notifications/reminders', { party_ids: [party_id] }),
  )
  expect(message!.body).toContain(
    'Rs. 10,000 is late, since 10-01-2031. Rs. 10,000 is due on 10-02-2031. In all Rs. 30,000 is left.',
  )
  await expectOk(owner.post('/payments', { party_id, direction: 'in', amount: 20_000 }))
  expect(await readDue()).toBe(0)
})

test('no reminder asks a supplier for an advance that the shop paid him, or anybody for less than a rupee', async () => {
  const owner = await startShopOn('2031-01-10')
  const { id: party_id } = await addParty(owner, 'Hamza', { kinds: ['supplier'] })
  const readRow = async () => (await expectOk<ReminderRow[]>(owner.get('/notifications/reminders')))[0]
  const pay = (direction: string, amount: number) =>
    expectOk(owner.post('/payments', { party_id, direction, amount }))
  await pay('out', 30_000)
  expect(await readRow()).toBeUndefined()
  await sell(owner, { party_id, misc: [{ description: 'Cover', qty: 1, unit_price: 2_000.12 }], paid: 0 })
  expect(await readRow()).toMatchObject({ due: 2_000.12 })
  await pay('in', 2_000)
  expect(await readRow()).toBeUndefined()
  await sell(owner, { party_id, ...cover, due_date: '2031-05-10' })
  expect(await readRow()).toMatchObject({ due: 0, due_on: '2031-05-10' })
})

test('a reminder asks a customer for money that the shop gave him, even if he is also a supplier', async () => {
  const owner = await startShopOn('2031-01-10')
  const { id: party_id } = await addParty(owner, 'Ali', { kinds: ['customer', 'supplier'] })
  const pay = (direction: string) => expectOk(owner.post('/payments', { party_id, direction, amount: 5_000 }))
  const readDue = async () =>
    (await expectOk<ReminderRow[]>(owner.get('/notifications/reminders'))).map(({ due }) => due)
  await pay('out')
  expect(await readDue()).toEqual([5_000])
  await sell(owner, { party_id, ...cover, due_date: '2031-05-10' })
  await pay('in')
  expect(await readDue()).toEqual([0])
})

test('a reminder subtracts what the shop owes the customer, and asks only for due amounts', async () => {
  const owner = await startShopOn('2031-01-10')
  const installments = { months: 3, first_due: '2031-02-10' }
  const party_id = await sellOnUdhaar(owner, 'Ali', { installments })
  const loan = { purpose: 'lending', due_date: '2031-01-20' }
  await expectOk(owner.post('/payments', { party_id, direction: 'out', amount: 5_000, ...loan }))
  await buy(owner, { party_id, devices: [await phoneLine(8_000)] })
  await travelTo('2031-02-12', '12:00')
  const remind = async () =>
    (
      await expectOk<NotificationMessage[]>(owner.post('/notifications/reminders', { party_ids: [party_id] }))
    )[0]!.body
  // Ali owes 30,000 for the phone and 5,000 of len-den. The shop owes him 8,000, so 27,000 remain.
  expect(await remind()).toMatch(
    /Rs\. 2,000 is late, since 10-02-2031. In all Rs\. 22,000 is left.*Rs\. 5,000/s,
  )

  const sana = await sellOnUdhaar(owner, 'Sana', {
    installments: { ...installments, first_due: '2031-05-10' },
  })
  await sell(owner, { party_id: sana, ...cover })
  await buy(owner, { party_id: sana, devices: [await phoneLine(8_000)] })
  const rows = await expectOk<ReminderRow[]>(owner.get('/notifications/reminders'))
  expect(rows.find(({ name }) => name === 'Sana')).toMatchObject({ balance: 24_000, due: 2_000 })
})

test('a customer whose bills are covered by the shop’s debt to him is still reminded of len-den', async () => {
  const owner = await startShopOn('2031-01-10')
  const installments = { months: 3, first_due: '2031-02-10' }
  const look = async (party_id: string) => {
    const rows = await expectOk<ReminderRow[]>(owner.get('/notifications/reminders'))
    return rows.find((row) => row.party_id === party_id)
  }
  const remind = (party_id: string) => owner.post('/notifications/reminders', { party_ids: [party_id] })

  for (const [name, phone] of Object.entries({ Ali: { installments }, Zain: { due_date: '2031-02-10' } })) {
    const party_id = await sellOnUdhaar(owner, name, phone)
    await expectOk(
      owner.post('/payments', { party_id, direction: 'out', amount: 10_000, purpose: 'lending' }),
    )
    await buy(owner, { party_id, devices: [await phoneLine(30_000)] })
    expect(await look(party_id)).toMatchObject({ balance: 10_000, due: 10_000 })
    expect((await remind(party_id)).body[0].body).toContain('Rs. 10,000')
  }

  // Sana owes 30,000 in installments and 24,000 on udhaar. Her phone pays 30,000 of the older debt: the installments.
  const sana = await sellOnUdhaar(owner, 'Sana', { installments })
  await travelTo('2031-01-11')
  const phone = await enterPhone(owner)
  const { id } = await sell(owner, { party_id: sana, devices: [unitLine(phone, 45_000)], paid: 21_000 })
  await buy(owner, { party_id: sana, devices: [await phoneLine(30_000)] })
  expect(await look(sana)).toMatchObject({ balance: 24_000, due: 24_000 })
  expect((await owner.get(`/sales/${id}`)).body).toMatchObject({ balance_due: 24_000, held: 0 })
  expect((await owner.get('/installments')).body).toEqual([])

  const omar = await sellOnUdhaar(owner, 'Omar', { due_date: '2031-01-20' })
  await sell(owner, { party_id: omar, ...cover, due_date: '2031-03-10' })
  await buy(owner, { party_id: omar, devices: [await phoneLine(30_000)] })
  expect(await look(omar)).toMatchObject({ due: 0, due_on: '2031-03-10' })
})
