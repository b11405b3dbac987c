import { expect, test } from 'vitest'
import { addDays, shopDay } from '../../../contract/days.ts'
import type { ReminderRow } from '../../../contract/settings/messages.ts'
import type { PublicBill } from '../../../contract/trade/bills.ts'
import { sql } from '../../core/database/database.ts'
import { formatDay } from '../../core/documents/format.ts'
import { checkBooks } from '../../testing/books.ts'
import {
  addParty,
  aSale,
  buy,
  enterItem,
  enterPhone,
  expectOk,
  itemLine,
  phoneLine,
  readLedger,
  sell,
  unitLine,
} from '../../testing/goods.ts'
import { sendRequest, startShop, type TestUser, testApp } from '../../testing/shop.ts'
import { travelTo } from '../../testing/worked-example.ts'

const cable = { description: 'Cable <b>', qty: 2, unit_price: 500 }
const wordsOf = (page: string) =>
  page
    .replace(/<style>.*<\/style>/s, '')
    .replace(/<[^>]*>/g, ' ')
    .replace(/\s+/g, ' ')
const printed = async (user: TestUser, id: string, query = '') =>
  wordsOf(await expectOk(user.get(`/sales/${id}/receipt?${query}`)))

test.each(['thermal', 'a4'])(
  'a bill printed on %s shows goods, tax per rate and payments, but no cost',
  async (format) => {
    const { owner } = await startShop()
    const phone = await enterPhone(owner, { faults: ['speaker'] })
    const item = await enterItem(owner, { tax_rate: 5 })
    const { id, date } = await sell(owner, {
      party_id: (await addParty(owner)).id,
      devices: [
        {
          ...unitLine(phone, 50_000),
          warranty_days: 7,
          accessories_given: ['box'],
          accessories_pending: [{ kind: 'charger', promised_at: '2099-01-31' }],
        },
      ],
      misc: [itemLine(item, 1, 1000), cable],
      tax_rate: 18,
      paid: 20_000,
      cash_tendered: 25_000,
      due_date: '2099-02-01',
    })
    const page = await printed(owner, id, `format=${format}`)
    for (const words of [
      `IMEI ${phone.imei1}`,
      `Warranty 7 days, until ${formatDay(addDays(date, 7))}`,
      'Given with it: Box',
      'Charger ( 31-01-2099 )',
      'Sold as faulty',
      'Cable &lt;b&gt;',
      'Total without tax Rs. 52,000 Sales tax 18% Rs. 9,180 Sales tax 5% Rs. 50 Total Rs. 61,230',
      'Sixty-one thousand two hundred thirty rupees only',
      'Change Rs. 5,000',
      'Left to pay Rs. 41,230 Promised by 01-02-2099',
    ])
      expect(page).toContain(words)
    expect(page).not.toContain('40,000')
  },
)

test('phones of the same model and price are one line, with all IMEIs, on the bill and in the khata export', async () => {
  const { owner } = await startShop()
  const phones = []
  for (let n = 0; n < 5; n++) phones.push(await enterPhone(owner))
  const party_id = (await addParty(owner)).id
  const { id, lines } = await sell(owner, {
    party_id,
    devices: phones.map((phone, at) => unitLine(phone, at === 3 ? 49_000 : 50_000)),
    misc: [cable, cable],
  })
  await expectOk(
    owner.post('/returns/sale', { invoice_id: id, line_ids: [lines[0]!.id], settlement: 'credit' }),
  )
  const numbers = phones.map((phone) => phone.imei1)
  const page = await printed(owner, id)
  expect(page).toContain(`3 50,000 150,000 ${numbers[1]} ${numbers[2]} ${numbers[4]} `)
  expect(page).toMatch(new RegExp(`IMEI ${numbers[0]} .*Returned 1 50,000 50,000`))
  expect(page).toMatch(new RegExp(`IMEI ${numbers[3]} 1 49,000`))
  expect(page.match(/Cable/g)).toHaveLength(2)
  const ledger = await expectOk<string>(owner.get(`/exports/parties/${party_id}/ledger?format=csv`))
  expect(ledger).toMatch(new RegExp(`3 × 50,000 · .* · ${numbers[1]}, ${numbers[2]}, ${numbers[4]}\n`))
})

test('a deleted bill is marked as deleted on the receipt and in the export, and no longer as paid', async () => {
  const shop = await startShop()
  const { id } = await sell(shop.owner, { misc: [cable] })
  await sell(shop.owner, { misc: [{ ...cable, qty: 7 }] })
  await expectOk(shop.owner.post(`/sales/${id}/void`, { reason: 'twice' }))
  expect(await printed(shop.owner, id)).toMatch(/DELETED(?!.*Paid in full)/)
  expect(await printed(shop.owner, id, 'lang=ur')).toContain('ڈیلیٹ شدہ')
  expect((await (await startShop()).owner.get(`/sales/${id}/receipt`)).status).toBe(404)

  const csv = async (user: TestUser) => expectOk<string>(user.get('/exports/sales?format=csv'))
  expect(await csv(shop.owner)).toMatch(/Profit.*Deleted,,.*3500/s)
  expect(await csv(await shop.hire('salesman'))).not.toContain('Profit')
})

const checkOf = async (id: string) => {
  const { database } = await testApp()
  const { token } = await database.snapshot((tx) =>
    tx.one<{ token: string }>(sql`select public_token as token from sale where id = ${id}`),
  )
  return (await sendRequest(`/public/bill/${token}`, undefined, { method: 'GET' })).body as PublicBill
}

test.each([
  { way: { settlement: 'refund' }, paid: 50_000, where: { 'Money handed back': 45_000 } },
  { way: { settlement: 'income' }, paid: 50_000, where: { 'Kept by the shop': 45_000 } },
  { way: { settlement: 'credit' }, paid: 50_000, where: { 'Kept for you on your khata': 45_000 } },
  {
    way: { settlement: 'refund', refund_amount: 5_000, kept_amount: 1_000 },
    paid: 30_000,
    where: {
      'Money handed back': 5_000,
      'Kept by the shop': 1_000,
      'Taken off what was left to pay': 20_000,
      'Kept for you on your khata': 19_000,
    },
  },
])(
  'after a return with $way, the bill shows how the returned amount was settled',
  async ({ way, paid, where }) => {
    const { owner } = await startShop()
    const party_id = (await addParty(owner)).id
    const line = { ...unitLine(await enterPhone(owner), 45_000), warranty_days: 30 }
    const misc = [{ description: 'Cover', qty: 1, unit_price: 5_000 }]
    const { id, lines } = await sell(owner, { party_id, devices: [line], misc, paid })
    await expectOk(owner.post('/returns/sale', { invoice_id: id, line_ids: [lines[0]!.id], ...way }))
    const amounts = Object.entries(where).map(
      ([name, amount]) => `${name} Rs. ${amount.toLocaleString('en')}`,
    )
    for (const format of ['thermal', 'a4']) {
      const page = await printed(owner, id, `format=${format}`)
      expect(page).toContain(
        `Paid Rs. ${paid.toLocaleString('en')} Goods returned Rs. 45,000 ${amounts.join(' ')} `,
      )
      expect(page).not.toContain('Warranty')
    }
    const check = await checkOf(id)
    expect(check).toMatchObject({ paid, returned: 45_000, due: 0, state: 'paid' })
    expect(check.lines.map((line) => line.warranty_days)).toEqual([null, null])
  },
)

test('a returned bill still shows its credit after the credit has paid another bill', async () => {
  const { owner } = await startShop()
  const party_id = (await addParty(owner)).id
  const { id, lines } = await sell(owner, { party_id, misc: [cable] })
  await expectOk(
    owner.post('/returns/sale', { invoice_id: id, line_ids: [lines[0]!.id], settlement: 'credit' }),
  )
  const next = await sell(owner, { party_id, misc: [{ ...cable, qty: 3 }], paid: 0 })
  expect(await checkOf(id)).toMatchObject({ paid: 1000, returned: 1000, state: 'returned' })
  expect((await owner.get(`/sales/${id}`)).body).toMatchObject({ paid: 1000, returned_total: 1000 })
  expect(await printed(owner, id)).toContain('Set against your other bills Rs. 1,000')
  expect(await checkOf(next.id)).toMatchObject({ paid: 1000, due: 500 })
})

test('receipt, public bill page, message and sale subtract the customer’s money with the shop from the amount due', async () => {
  const { owner } = await startShop()
  await expectOk(owner.put('/notifications/settings', { customer_on_sale_whatsapp: true }))
  const ali = await addParty(owner, 'Ali', { phone: '03214445556' })
  await expectOk(owner.post('/payments', { party_id: ali.id, direction: 'in', amount: 10_000 }))
  const plan = await sell(owner, {
    party_id: ali.id,
    devices: [unitLine(await enterPhone(owner), 45_000)],
    paid: 15_000,
    installments: { months: 3, first_due: '2099-02-01' },
  })
  for (const format of ['thermal', 'a4']) {
    const page = await printed(owner, plan.id, `format=${format}`)
    expect(page).toContain('From your advance Rs. 10,000 Left to pay Rs. 20,000')
    expect(page).toContain('Rs. 20,000 is to be paid in installments.')
    expect(page).toMatch(/1 01-02-2099 10,000 10,000 .*2 01-03-2099 10,000 /)
  }
  expect(await checkOf(plan.id)).toMatchObject({ held: 0, due: 20_000, state: 'partial' })
  expect(await expectOk(owner.get(`/sales/${plan.id}`))).toMatchObject({ balance_due: 20_000, held: 0 })
  expect((await owner.get('/notifications')).body[0].body).toContain(
    'Total: Rs. 45,000\nLeft to pay: Rs. 20,000\nThank you.',
  )

  const kamran = await addParty(owner, 'Kamran', { phone: '03214445557' })
  await expectOk(owner.post('/payments', { party_id: kamran.id, direction: 'in', amount: 700 }))
  const paid = await sell(owner, { party_id: kamran.id, misc: [cable], paid: 300 })
  expect(await printed(owner, paid.id)).toContain('Paid Rs. 300 From your advance Rs. 700 Paid in full.')
  expect(await checkOf(paid.id)).toMatchObject({ paid: 1000, due: 0 })
  expect((await owner.get('/notifications')).body[0].body).toContain(
    'Total: Rs. 1,000\nLeft to pay: Rs. 0\nThank you.',
  )

  const sana = await addParty(owner, 'Sana')
  const old = await sell(owner, { party_id: sana.id, misc: [cable], paid: 200, due_date: '2099-02-01' })
  const line = { description: 'Old phone', qty: 1, unit_cost: 800 }
  const bought = await buy(owner, { party_id: sana.id, misc: [line] })
  const page = await printed(owner, old.id)
  expect(page).toContain('Your money with the shop Rs. 800 Nothing is left to pay.')
  expect(await checkOf(old.id)).toMatchObject({ paid: 200, held: 800, due: 0, state: 'paid' })
  expect(await expectOk(owner.get(`/purchases/${bought.id}`))).toMatchObject({ balance_due: 800, held: 800 })
})

test('money that the shop owes a customer is set against his oldest bill, even if that bill is due later', async () => {
  const { owner } = await startShop()
  const { id: party_id } = await addParty(owner, 'Ali')
  const promised = await sell(owner, { party_id, misc: [cable], paid: 0, due_date: '2099-02-01' })
  const due = await sell(owner, { party_id, misc: [cable], paid: 0 })
  await buy(owner, { party_id, misc: [{ description: 'Old phone', qty: 1, unit_cost: 800 }] })
  const readHeldAndDue = async () =>
    Promise.all([promised, due].map(async ({ id }) => [(await checkOf(id)).held, (await checkOf(id)).due]))
  expect(await readHeldAndDue()).toEqual([
    [800, 200],
    [0, 1000],
  ])
  const [row] = await expectOk<ReminderRow[]>(owner.get('/notifications/reminders'))
  expect(row).toMatchObject({ balance: 1200, due: 1000 })
  // The payment pays the bill that is due now, not the older bill that is due in 2099.
  await expectOk(owner.post('/payments', { party_id, direction: 'in', amount: 1000 }))
  expect(await readHeldAndDue()).toEqual([
    [800, 200],
    [0, 0],
  ])
  expect(await expectOk<ReminderRow[]>(owner.get('/notifications/reminders'))).toMatchObject([
    { balance: 200, due: 0 },
  ])
})

test('after a phone is returned, its bill shows no installment plan, until the return is deleted', async () => {
  const { owner } = await startShop()
  const sale = {
    party_id: (await addParty(owner)).id,
    devices: [unitLine(await enterPhone(owner), 45_000)],
    misc: [cable],
    paid: 16_000,
    installments: { months: 3, first_due: '2099-02-01' },
  }
  const { id, lines, installment_plan_id: plan } = await sell(owner, sale)
  await expectOk(owner.post(`/installments/${plan}/collect`, { amount: 12_000 }))
  const read = async () => [await printed(owner, id), await checkOf(id)] as const
  const [paper, check] = await read()
  expect(paper).toContain('Installment plan')

  for (const line_ids of [[lines[0]!.id], lines.map((line) => line.id)]) {
    const back = { invoice_id: id, line_ids, settlement: 'refund' }
    const { id: returned } = await expectOk<{ id: string }>(owner.post('/returns/sale', back))
    const [without, now] = await read()
    expect([without.includes('Installment plan'), now.due]).toEqual([false, 0])
    expect(without).toContain('Money handed back')
    await expectOk(owner.post(`/returns/${returned}/void`, { reason: 'Kept after all' }))
    expect(await read()).toEqual([paper, check])
  }
})

test('the QR code on an old receipt opens the edited bill, with the warranty of its goods', async () => {
  const { owner } = await startShop()
  const item = await enterItem(owner, { warranty_days: 90, warranty_terms: 'Bring the box.' })
  const old = await sell(owner, { misc: [itemLine(item, 1, 1000)] })
  const corrected = { ...aSale({ misc: [itemLine(item, 1, 900)] }), reason: 'Wrong price' }
  const { id, no } = await expectOk<{ id: string; no: string }>(
    owner.post(`/sales/${old.id}/replace`, corrected),
  )
  expect(await checkOf(old.id)).toMatchObject({
    no,
    corrects: [old.no],
    state: 'paid',
    total: 900,
    lines: [{ warranty_days: 90 }],
  })
  expect(await printed(owner, id)).toMatch(new RegExp(`Corrects bill ${old.no} .* Bring the box\\.`))
  await expectOk(owner.post(`/sales/${id}/void`, { reason: 'Not sold' }))
  expect(await checkOf(old.id)).toMatchObject({ no, state: 'void' })
})

test('the public bill page hides the customer and the full IMEI, and is rate-limited', async () => {
  const { owner } = await startShop()
  const phone = await enterPhone(owner)
  const { id } = await sell(owner, {
    party_id: (await addParty(owner, 'Usman')).id,
    devices: [unitLine(phone, 45_000)],
    paid: 5000,
  })
  const { database } = await testApp()
  const { token } = await database.snapshot((tx) =>
    tx.one<{ token: string }>(sql`select public_token as token from sale where id = ${id}`),
  )
  const check = (billToken: string, address?: string) =>
    sendRequest(`/public/bill/${billToken}`, undefined, { method: 'GET', address })

  const { body } = await check(token)
  expect(body).toMatchObject({
    state: 'partial',
    paid: 5000,
    due: 40_000,
    lines: [{ imei_last4: phone.imei1.slice(-4) }],
  })
  expect(JSON.stringify(body)).not.toMatch(new RegExp(`Usman|${phone.imei1}`))
  for (const wrong of [id, '%00']) expect((await check(wrong)).status).toBe(404)
  for (let i = 0; i < 120; i++) await check('guess', '10.0.0.9')
  expect((await check(token, '10.0.0.9')).code).toBe('slow_down')
})

test.each([
  { was: 'Ali', paid: 5000 },
  { was: 'Walk-in', paid: 45_000 },
])(
  'changing the customer of a bill of $was moves the bill to the new khata, but no cash',
  async ({ was, paid }) => {
    await travelTo('2026-03-01')
    const { id: shop, owner } = await startShop()
    const [ali, usman, phone] = [
      await addParty(owner),
      await addParty(owner, 'Usman'),
      await enterPhone(owner),
    ]
    const empty = await readLedger(shop)
    const { id } = await sell(owner, {
      party_id: was === 'Ali' ? ali.id : null,
      devices: [unitLine(phone, 45_000)],
      paid,
    })
    const sold = await readLedger(shop)
    await travelTo('2026-03-02')
    const change = () => owner.post(`/sales/${id}/customer`, { party_id: usman.id, reason: 'ok' })
    const balances = () =>
      Promise.all([ali, usman].map(async ({ id }) => (await owner.get(`/parties/${id}`)).body.balance))

    await expectOk(change())
    expect(await balances()).toEqual([0, 45_000 - paid])
    expect(await readLedger(shop)).toEqual(sold)
    const { rows } = (await owner.get(`/ledger/parties/${usman.id}/statement`)).body
    expect(shopDay(new Date(rows[0].at)), 'the bill keeps its original date on the new khata').toBe(
      '2026-03-01',
    )
    expect(JSON.stringify((await owner.get(`/devices/${phone.id}/history`)).body)).toContain(
      `"from":"${was}"`,
    )
    expect((await change()).code).toBe('same_customer')
    await checkBooks(shop)

    await expectOk(owner.post(`/sales/${id}/void`, { reason: 'twice' }))
    expect([await balances(), await readLedger(shop)]).toEqual([[0, 0], empty])
    await checkBooks(shop)
  },
)

test('item history, cash book and general ledger show the new party after a bill’s party was changed', async () => {
  const { owner } = await startShop()
  const [ali, usman, item] = [
    await addParty(owner),
    await addParty(owner, 'Usman'),
    await enterItem(owner, { opening_qty: 0 }),
  ]
  const bought = await buy(owner, { party_id: ali.id, misc: [itemLine(item, 2, 100)], paid: 200 })
  const sale = await sell(owner, { party_id: ali.id, misc: [itemLine(item, 1, 300)] })
  await expectOk(owner.post(`/sales/${sale.id}/customer`, { party_id: usman.id, reason: 'ok' }))
  await expectOk(owner.post(`/purchases/${bought.id}/party`, { party_id: usman.id, reason: 'ok' }))
  const [cash] = (await owner.get('/ledger/accounts')).body
  const answers = await Promise.all([
    owner.get(`/accessories/${item.id}/timeline`),
    owner.get(`/ledger/accounts/${cash.id}/book`),
    owner.get(`/reports/general-ledger?account=cash:${cash.id}`),
  ])
  for (const { body } of answers) {
    expect(JSON.stringify(body).match(/Usman/g)?.length).toBeGreaterThan(1)
    expect(JSON.stringify(body)).not.toContain('Ali')
  }
})

test('a bill’s customer can’t be changed after a later payment, or by a salesman', async () => {
  const shop = await startShop()
  const [ali, usman] = [await addParty(shop.owner), await addParty(shop.owner, 'Usman')]
  const { id } = await sell(shop.owner, { party_id: ali.id, misc: [cable], paid: 0 })
  await expectOk(shop.owner.post('/payments', { party_id: ali.id, direction: 'in', amount: 100 }))
  const change = async (user: TestUser) =>
    (await user.post(`/sales/${id}/customer`, { party_id: usman.id, reason: 'ok' })).code
  expect([await change(shop.owner), await change(await shop.hire('salesman'))]).toEqual([
    'blocked',
    'forbidden',
  ])
})

test('the list of all documents filters by kind, state and search text, and hides purchases from a salesman', async () => {
  const shop = await startShop()
  const { owner } = shop
  const ali = await addParty(owner, 'Ali', { phone: '03001234567' })
  const [line] = (await buy(owner, { devices: [await phoneLine(40_000, { serial: '5CG8340XYZ' })] })).lines
  const sale = await sell(owner, {
    party_id: ali.id,
    devices: [unitLine({ id: line!.device_id! }, 45_000)],
    paid: 5000,
  })
  const small = await sell(owner, { misc: [cable] })
  const { database } = await testApp()
  await database.transaction(async (tx) => {
    await tx.run(sql`
      insert into repair_job (shop_id, no, status, party_id, device_desc, day, user_id)
      values (${shop.id}, 'R-1', 'received', ${ali.id}, 'Nokia 105', ${sale.date}, ${owner.id})`)
    await tx.run(sql`
      with back as (
        insert into bill_return (shop_id, no, kind, sale_id, day, at, amount_paisa, refund_paisa, cut_paisa, to_khata_paisa, cost_paisa, user_id)
        values (${shop.id}, 'RET-1', 'sale', ${small.id}, ${sale.date}, now(), 1000, 0, 1000, 0, 0, ${owner.id}) returning id
      )
      insert into bill_return_line (shop_id, return_id, position, sale_line_id, amount_paisa, cost_paisa)
      select ${shop.id}, id, 0, ${small.lines[0]!.id}, 1000, 0 from back`)
  })
  const salesman = await shop.hire('salesman')
  // The customer's phone number also contains a 1, but a match of the bill's number must come first.
  for (const q of ['1', '%231', `${sale.no.slice(0, 3)}-1`, '۱'])
    expect((await owner.get(`/invoices?kind=sale&limit=1&q=${q}`)).body.rows, q).toMatchObject([
      { no: sale.no },
    ])
  const cases: [string, string[], TestUser?][] = [
    ['', ['purchase', 'repair', 'sale', 'sale', 'sale_return']],
    ['', ['repair', 'sale', 'sale', 'sale_return'], salesman],
    ['kind=purchase', [], salesman],
    ['kind=return', ['sale_return']],
    ['state=due', ['purchase', 'sale']],
    ['state=open', ['repair']],
    ['date_to=2020-01-01', []],
    [`q=${line!.imei1}&date_to=2020-01-01`, ['purchase', 'sale']],
    ['q=0300-1234567', ['repair', 'sale']],
    [`q=${line!.imei1!.replace(/(.{6})/, '$1-')}&kind=sale`, ['sale']],
    ['q=5cg-8340-XYZ&kind=sale', ['sale']],
    ['q=%25', []],
  ]
  for (const [query, kinds, user = owner] of cases) {
    const { rows } = await expectOk<{ rows: { kind: string }[] }>(user.get(`/invoices?${query}`))
    expect(rows.map(({ kind }) => kind).sort(), query).toEqual(kinds)
  }
  expect((await owner.get('/invoices?limit=1')).body).toMatchObject({
    rows: [{}],
    to_get: 40_000,
    to_give: 40_000,
  })
  expect((await owner.get('/invoices?q=ret-1')).body.rows).toMatchObject([
    { ref_no: small.no, items: '2 × Cable <b>' },
  ])
})
