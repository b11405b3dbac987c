import { expect, test } from 'vitest'
import { sumOf } from '../../../contract/money.ts'
import type {
  OpenBalances,
  PartyJourney,
  PartyUnitDue,
  PartyUnitRow,
  PartyUnits,
} from '../../../contract/reports/parties.ts'
import {
  addParty,
  buy,
  enterItem,
  enterPhone,
  expectOk,
  itemLine,
  newImei,
  phoneLine,
  sell,
  unitLine,
} from '../../testing/goods.ts'
import { startShop, type TestUser } from '../../testing/shop.ts'
import { exampleDays, travelTo } from '../../testing/worked-example.ts'

type Named = { id: string }
const balances = (user: TestUser, query = '') => expectOk<OpenBalances>(user.get(`/balances?${query}`))
const pay = (user: TestUser, { id }: Named, direction: string, amount: number, more = {}) =>
  expectOk<Named & { no: string }>(user.post('/payments', { party_id: id, direction, amount, ...more }))
const returnFirstLine = (user: TestUser, bill: Named & { lines: Named[] }, settlement: string) =>
  expectOk<Named>(
    user.post('/returns/sale', { invoice_id: bill.id, line_ids: [bill.lines[0]!.id], settlement }),
  )

/** Returns the open amounts of a party by kind. Also checks that they add up to the balance of his khata. */
async function readOpenAmounts(user: TestUser, { id }: Named) {
  const items = (await balances(user)).groups
    .flatMap((group) => group.items)
    .filter((item) => item.party_id === id)
  const signed = items.map(
    (item) =>
      [item.other_kind ?? item.source, item.direction === 'get' ? item.amount : -item.amount] as const,
  )
  expect(sumOf(signed, ([, amount]) => amount)).toBe((await user.get(`/parties/${id}`)).body.balance)
  return Object.fromEntries(signed)
}

/** Ali both buys and sells: he owes 60,000 on two phones, and the shop owes him 25,000 on a third one. */
async function tradeBothWays() {
  const shop = await startShop()
  const { owner } = shop
  const ali = await addParty(owner)
  const [imei, phones] = [newImei(), [await enterPhone(owner), await enterPhone(owner)]]
  const sale = await sell(owner, {
    party_id: ali.id,
    devices: phones.map((phone) => unitLine(phone, 50_000)),
    paid: 40_000,
  })
  const purchase = await buy(owner, {
    party_id: ali.id,
    devices: [await phoneLine(31_111, { imei1: imei })],
    paid: 6_111,
  })
  return { ...shop, ali, imei, phones, sale, purchase }
}

test('each open amount is listed once: under its phone, a bill with several phones, or the party', async () => {
  const { owner, hire, ali, imei, phones, sale } = await tradeBothWays()
  const payment = await pay(owner, ali, 'in', 5_000)
  await pay(owner, ali, 'out', 3_000, { purpose: 'lending' })

  expect(await balances(owner)).toMatchObject({
    totals: { get: 58_000, give: 25_000 },
    groups: [
      {
        key: 'unallocated',
        items: [
          {
            no: sale.no,
            amount: 55_000,
            total: 100_000,
            paid: 45_000,
            payments: [{ no: payment.no, amount: 5_000 }],
          },
        ],
      },
      {
        key: imei,
        sub: expect.stringContaining('Galaxy A15'),
        parties: [{ name: 'Ali' }],
        get: 0,
        give: 25_000,
      },
      { key: ali.id, items: [{ source: 'other', other_kind: 'lending', amount: 3_000 }] },
    ],
  })
  const narrowed = {
    'view=dealer': [58_000, 25_000, 1],
    'view=technician': [0, 0, 0],
    'direction=give': [0, 25_000, 1],
    [`q=${phones[1]!.imei1}`]: [55_000, 0, 1],
    'q=a15+ALI': [55_000, 25_000, 2],
    'q=%25': [0, 0, 0],
  }
  for (const [query, expected] of Object.entries(narrowed)) {
    const { totals, groups } = await balances(owner, query)
    expect([totals.get, totals.give, groups.length], query).toEqual(expected)
  }
  expect((await (await hire('salesman')).get('/balances')).status).toBe(403)
  expect((await balances((await startShop()).owner)).groups).toEqual([])
})

test('repairs, lab costs, return credits, old balances and len-den are listed as separate open amounts', async () => {
  const { owner } = await startShop()
  const [zain, lab] = [
    await addParty(owner, 'Zain'),
    await addParty(owner, 'Chip Masters', { kinds: ['technician'] }),
  ]
  const imei = newImei()
  const job = await expectOk<Named>(
    owner.post('/repairs', {
      party_id: zain.id,
      device_desc: 'Oppo A57',
      imei,
      fault_codes: ['screen'],
      advance: 500,
    }),
  )
  const trip = await expectOk<Named>(owner.post(`/repairs/${job.id}/lab`, { lab_party_id: lab.id }))
  await expectOk(
    owner.post(`/repairs/${job.id}/lab/${trip.id}/back`, {
      outcome: 'fixed',
      final_cost: 600,
      paid_now: 200,
    }),
  )
  await expectOk(owner.patch(`/repairs/${job.id}`, { labour: 3_000 }))
  await expectOk(owner.post(`/repairs/${job.id}/deliver`, { paid: 1_000 }))
  await pay(owner, zain, 'in', 700, { allocations: [] })
  expect((await balances(owner)).groups).toMatchObject([
    {
      key: imei,
      items: expect.arrayContaining([
        expect.objectContaining({ source: 'lab', direction: 'give', amount: 400, total: 600, paid: 200 }),
        expect.objectContaining({
          source_id: job.id,
          amount: 800,
          paid: 2_200,
          payments: [expect.objectContaining({ no: expect.any(String) })],
        }),
      ]),
    },
  ])

  await expectOk(
    owner.post(`/ledger/parties/${zain.id}/opening-balance`, { party_owes: true, amount: 5_400 }),
  )
  await pay(owner, zain, 'out', 3_800, { purpose: 'lending' })
  await pay(owner, zain, 'in', 200)
  expect(await readOpenAmounts(owner, zain)).toEqual({ repair: 800, lending: 3_800, old_balance: 5_200 })

  const phone = await enterPhone(owner)
  await returnFirstLine(
    owner,
    await sell(owner, { party_id: zain.id, devices: [unitLine(phone, 45_000)], paid: 9_800 }),
    'credit',
  )
  // What Zain had paid for the phone now pays his repair and his old balance. His khata is 0, but two amounts are still open.
  expect(await readOpenAmounts(owner, zain)).toEqual({ invoice: -3_800, lending: 3_800 })
  expect((await balances(owner, 'direction=give')).groups[0]?.key).toBe(phone.imei1)

  await pay(owner, zain, 'in', 3_800, { purpose: 'lending' })
  await pay(owner, zain, 'out', 3_800, { allocations: [] })
  expect(await readOpenAmounts(owner, zain)).toEqual({})
  await pay(owner, lab, 'out', 500, { allocations: [] })
  expect(await readOpenAmounts(owner, lab)).toEqual({ advance: 100 })

  // Hina owes an old balance of 500 and pays 800 without naming a bill. The other 300 are an advance.
  const hina = await addParty(owner, 'Hina')
  const old = { party_owes: true, amount: 500 }
  await expectOk(owner.post(`/ledger/parties/${hina.id}/opening-balance`, old))
  await pay(owner, hina, 'in', 800, { allocations: [] })
  expect(await readOpenAmounts(owner, hina)).toEqual({ advance: -300 })
})

test('len-den set against a bill counts as a payment for its phone, and prevents the bill from being deleted', async () => {
  const { owner } = await startShop()
  const ali = await addParty(owner)
  const lend = () => pay(owner, ali, 'in', 5_000, { purpose: 'lending' })
  const adjust = () => expectOk(owner.post(`/payments/settle/${ali.id}`, {}))
  const loan = await lend()
  const bill = await sell(owner, {
    party_id: ali.id,
    devices: [unitLine(await enterPhone(owner), 48_000)],
    paid: 40_000,
  })
  expect(await readOpenAmounts(owner, ali)).toEqual({ invoice: 8_000, lending: -5_000 })
  expect(await adjust()).toEqual({ total: 5_000 })
  expect(await readOpenAmounts(owner, ali)).toEqual({ invoice: 3_000 })
  expect((await owner.get(`/parties/${ali.id}/units/rows`)).body).toMatchObject([
    { paid: 45_000, remaining: 3_000 },
  ])
  expect((await owner.get(`/delete-check/sale/${bill.id}`)).body.blockers).toMatchObject([
    { code: 'khata_adjusted' },
  ])

  await expectOk(owner.post(`/payments/${loan.id}/void`, { reason: 'a mistake' }))
  expect(await readOpenAmounts(owner, ali)).toEqual({ invoice: 8_000 })
  await lend()
  await expectOk(owner.post(`/sales/${bill.id}/void`, { reason: 'a mistake' }))
  expect(await readOpenAmounts(owner, ali)).toEqual({ lending: -5_000 })
})

test("a party's khata is split by phones, and a salesman sees no buying prices there or in the ledger", async () => {
  const { owner, hire, ali, imei, sale } = await tradeBothWays()
  await pay(owner, ali, 'out', 3_000, { purpose: 'lending' })
  await returnFirstLine(owner, sale, 'credit')
  const units = (user: TestUser) => expectOk<PartyUnits>(user.get(`/parties/${ali.id}/units`))
  const rows = (user: TestUser) => expectOk<PartyUnitRow[]>(user.get(`/parties/${ali.id}/units/rows`))
  const { models, ...split } = await units(owner)
  expect(split).toEqual({ receivable: 10_000, payable: 25_000, other: 3_000 })
  expect((await rows(owner)).filter((row) => row.returned_at)).toMatchObject([
    { role: 'sold_to', remaining: 0 },
  ])
  expect(models.map(({ role, count, agreed, open }) => [role, count, agreed, open]).sort()).toEqual([
    ['bought_from', 1, 31_111, 25_000],
    ['sold_to', 2, 100_000, 10_000],
  ])

  const salesman = await hire('salesman')
  const his = await units(salesman)
  expect(his).toMatchObject({ receivable: 10_000, payable: null, other: null })
  expect((await rows(salesman)).map((row) => row.agreed)).toEqual([50_000, 50_000, undefined])
  const due = (user: TestUser, role = 'bought_from') =>
    expectOk(user.get(`/parties/${ali.id}/units/due?role=${role}`))
  expect([await due(owner), await due(salesman)]).toMatchObject([[{ remaining: 25_000, held: 13_000 }], []])
  // Nothing is due on the phone that was returned.
  expect(await due(salesman, 'sold_to')).toMatchObject([{ document_id: sale.id, remaining: 10_000 }])

  for (const [party_owes, description, rate] of [
    [true, 'Old sale', 7_300],
    [false, 'Old purchase', 6_100],
  ])
    await expectOk(
      owner.post(`/ledger/parties/${ali.id}/opening-balance`, {
        party_owes,
        items: [{ description, qty: 2, rate }],
      }),
    )
  const ledger = async (user: TestUser) =>
    String((await user.get(`/exports/parties/${ali.id}/ledger?format=csv`)).body)
  expect(await ledger(owner)).toMatch(new RegExp(`1 × 31,111 · Samsung Galaxy A15.* · ${imei}`))
  expect(await ledger(owner)).toContain('2 × 6,100 · Old purchase')
  await buy(owner, { party_id: ali.id, devices: [await phoneLine(20_000), await phoneLine(21_000)] })
  const shown = await ledger(salesman)
  expect(shown).toMatch(new RegExp(`1 × Samsung Galaxy A15.* · ${imei}`))
  expect(shown).not.toContain('× 31,111')
  // The salesman can't see that the two phones had different prices: they are shown as one lot.
  expect(shown).toContain('2 × Samsung Galaxy A15')
  expect(shown.match(/1 × 50,000/g)).toHaveLength(2)
  expect(shown).toContain('2 × 7,300 · Old sale')
  expect(shown).toContain('2 × Old purchase')
})

test("the amounts due on a party's phones are listed by bill, oldest first, or for one chosen phone", async () => {
  const { owner } = await startShop()
  const ali = await addParty(owner)
  const sellTwo = async () => {
    const phones = [await enterPhone(owner), await enterPhone(owner)]
    return sell(owner, { party_id: ali.id, devices: phones.map((phone) => unitLine(phone, 45_000)), paid: 0 })
  }
  const [first, second] = [await sellTwo(), await sellTwo()]
  const due = (query = '') => expectOk(owner.get(`/parties/${ali.id}/units/due?role=sold_to${query}`))
  const unpaidBill = (id: string) => ({
    document_type: 'invoice',
    document_id: id,
    document_no: expect.any(String),
    remaining: 90_000,
    held: 0,
  })
  expect(await due()).toEqual([unpaidBill(first.id), unpaidBill(second.id)])
  const [, line] = second.lines
  expect(await due(`&line_id=${line!.id}`)).toEqual([
    { ...unpaidBill(second.id), device_id: line!.device_id, remaining: 45_000 },
  ])

  // Bills on which something is still due come first, even if others are newer.
  await expectOk(
    owner.post('/payments', {
      party_id: ali.id,
      direction: 'in',
      amount: 90_000,
      allocations: [{ document_type: 'invoice', document_id: second.id, amount: 90_000 }],
    }),
  )
  const rows = await expectOk<PartyUnitRow[]>(owner.get(`/parties/${ali.id}/units/rows`))
  expect(rows.map(({ doc_id }) => doc_id)).toEqual([first.id, first.id, second.id, second.id])
  const rest = await expectOk<PartyUnitRow[]>(
    owner.get(`/parties/${ali.id}/units/rows?before=${rows[1]!.id}`),
  )
  expect(rest).toEqual(rows.slice(2))
})

test('money for the phones of a bill pays them in full, and nothing else on the bill', async () => {
  const { owner } = await startShop()
  const ali = await addParty(owner)
  const phone = await enterPhone(owner)
  const { lines } = await sell(owner, {
    party_id: ali.id,
    devices: [unitLine(phone, 50_000)],
    misc: [{ description: 'Cover', qty: 1, unit_price: 1_500 }],
    paid: 0,
  })
  for (const phones of [`line_id=${lines[0]!.id}`, `model_id=${phone.model_id}`]) {
    const [due] = await expectOk<PartyUnitDue[]>(
      owner.get(`/parties/${ali.id}/units/due?role=sold_to&${phones}`),
    )
    await pay(owner, ali, 'in', 25_000, { allocations: [{ ...due, amount: 25_000 }] })
  }
  expect((await owner.get(`/parties/${ali.id}/units`)).body).toMatchObject({ receivable: 0, other: 1_500 })
})

test('what the shop owes a customer lowers his bill by the same amount on the pages of the bill, phone and party', async () => {
  const { owner } = await startShop()
  const ali = await addParty(owner)
  const sellPhones = async (...phones: Named[]) =>
    sell(owner, { party_id: ali.id, devices: phones.map((phone) => unitLine(phone, 50_000)), paid: 0 })
  const bills = [
    await sellPhones(await enterPhone(owner)),
    await sellPhones(await enterPhone(owner)),
    await sellPhones(await enterPhone(owner), await enterPhone(owner)),
  ]
  const buyOnCredit = (unit_cost: number) =>
    buy(owner, { party_id: ali.id, misc: [{ description: 'Old phones', qty: 1, unit_cost }], paid: 0 })
  const due = async (query = '') =>
    (await expectOk<PartyUnitDue[]>(owner.get(`/parties/${ali.id}/units/due?role=sold_to${query}`))).map(
      ({ held }) => held,
    )
  /** Returns how much of each bill, and of each phone's price, is covered by money that the shop owes Ali. */
  const held = async () => {
    const ofBills = await Promise.all(
      bills.map(async ({ id }) => (await owner.get(`/sales/${id}`)).body.held),
    )
    expect(await due()).toEqual(ofBills)
    const ofPhones = await Promise.all(
      bills.flatMap(({ lines }) =>
        lines.map(async ({ id, device_id }) => {
          const { sale } = (await owner.get(`/devices/${device_id}/money`)).body
          expect(await due(`&line_id=${id}`)).toEqual([sale.held])
          return sale.held
        }),
      ),
    )
    return [ofBills, ofPhones]
  }

  expect(await held()).toEqual([
    [0, 0, 0],
    [0, 0, 0, 0],
  ])
  await buyOnCredit(8_000)
  expect(await held()).toEqual([
    [8_000, 0, 0],
    [8_000, 0, 0, 0],
  ])
  // After this purchase, Ali owes only 25,000 in total. All of it is for the last bill, so 75,000 of that bill are covered.
  await buyOnCredit(167_000)
  expect(await held()).toEqual([
    [50_000, 50_000, 75_000],
    [50_000, 50_000, 25_000, 25_000],
  ])
})

test("a party's journey report for a past day leaves out later returns and sales", async () => {
  await travelTo(exampleDays[0], '10:00')
  const { owner, hire, ali, imei, sale, purchase } = await tradeBothWays()
  await pay(owner, ali, 'in', 5_000)
  const mistake = await pay(owner, ali, 'out', 999)
  await expectOk(owner.post(`/payments/${mistake.id}/void`, { reason: 'a mistake' }))
  await travelTo(exampleDays[1], '10:00')
  await returnFirstLine(owner, sale, 'credit')
  await sell(owner, { devices: [unitLine((await owner.get(`/devices/imei/${imei}`)).body.device, 35_111)] })

  const path = `/parties/${ali.id}/journey`
  expect(await expectOk(owner.get(`/shop-audit${path}?as_of=${exampleDays[0]}`))).toMatchObject({
    last_transaction: exampleDays[0],
    sold: { phones: 2, bills: 1, value: 100_000, profit: 20_000 },
    bought: { phones: 1, value: 31_111, sourced_sold: 0 },
    money: { received_total: 45_000, received_later: 5_000, paid_total: 6_111, paid_later: 0 },
    balance_as_of: 30_000,
  })
  const now = await expectOk<PartyJourney>(owner.get(`/shop-audit${path}`))
  expect(now).toMatchObject({
    first_transaction: exampleDays[0],
    sold: { phones: 1, value: 50_000, profit: 10_000 },
    bought: { sourced_sold: 1, sourced_profit: 4_000 },
    returns: { sale: { count: 1, amount: 50_000 } },
    balance_as_of: -20_000,
  })
  expect(now.timeline[0]).toMatchObject({
    kind: 'sale_return',
    ref_id: sale.id,
    devices: [expect.anything()],
  })
  expect(now.timeline).toHaveLength(4)
  expect(String((await owner.get(`/exports${path}?format=csv`)).body)).toContain(purchase.no)
  // The Urdu export has its own label for the money that the shop paid Ali for his phone, 6,111.
  const urdu = String((await owner.get(`/exports${path}?format=csv&lang=ur`)).body)
  expect(urdu).toMatch(/کاؤنٹر پر ادا.*6,?111/)
  const salesman = await hire('salesman')
  for (const root of ['/shop-audit', '/exports']) expect((await salesman.get(root + path)).status).toBe(403)
})

test("a party's profit includes items such as covers, but his phone count doesn't", async () => {
  const { owner } = await startShop()
  const cover = await enterItem(owner, { opening_cost: 200 })
  const ali = await addParty(owner)
  await sell(owner, { party_id: ali.id, misc: [itemLine(cover, 2, 500)] })
  expect(await expectOk(owner.get(`/shop-audit/parties/${ali.id}/journey`))).toMatchObject({
    sold: { phones: 0, bills: 1, value: 1_000, profit: 600 },
  })
})

test("a repair customer's journey starts with his first repair, and his payments count as paid at the counter", async () => {
  await travelTo(exampleDays[0], '10:00')
  const { owner } = await startShop()
  const ali = await addParty(owner)
  const take = (advance: number) =>
    expectOk<{ id: string }>(
      owner.post('/repairs', { party_id: ali.id, device_desc: 'Vivo', fault_text: 'dead', advance }),
    )
  await take(0)
  await travelTo(exampleDays[1], '10:00')
  const { id } = await take(1_500)
  await expectOk(owner.patch(`/repairs/${id}`, { labour: 4_500, status: 'repaired' }))
  await expectOk(owner.post(`/repairs/${id}/deliver`, { paid: 3_000 }))
  expect(await expectOk(owner.get(`/shop-audit/parties/${ali.id}/journey`))).toMatchObject({
    first_transaction: exampleDays[0],
    last_transaction: exampleDays[1],
    money: { received_total: 4_500, received_at_counter: 4_500, received_later: 0 },
  })
})

test('the amount asked for two of the three phones on a bill is limited to what is left to pay on the bill', async () => {
  const { owner } = await startShop()
  const ali = await addParty(owner)
  const [a05] = (await owner.get('/catalogue/models?q=Galaxy%20A05')).body
  const [one, two] = [await enterPhone(owner), await enterPhone(owner)]
  const other = await enterPhone(owner, { model_id: a05.id, brand_id: a05.brand_id })
  const devices = [one, two, other].map((phone) => unitLine(phone, 50_000))
  await sell(owner, { party_id: ali.id, devices, paid: 0 })
  await sell(owner, { party_id: ali.id, devices: [unitLine(await enterPhone(owner), 45_000)], paid: 0 })
  await pay(owner, ali, 'in', 100_000, { allocations: [] })
  const due = await expectOk<PartyUnitDue[]>(
    owner.get(`/parties/${ali.id}/units/due?role=sold_to&model_id=${one.model_id}`),
  )
  expect(due.map(({ held }) => held)).toEqual([0, 50_000, 0])
})
