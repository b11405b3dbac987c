import { randomUUID } from 'node:crypto'
import { strFromU8, unzipSync } from 'fflate'
import { expect, test } from 'vitest'
import { z } from 'zod'
import type { RouteContract } from '../../contract/answers.ts'
import { api } from '../../contract/api.ts'
import { BulkKind } from '../../contract/bulk.ts'
import { shopDay } from '../../contract/days.ts'
import type { Method } from '../../contract/paths.ts'
import type { AuditOverview } from '../../contract/reports/audit-overview.ts'
import { stockColumnKeys } from '../../contract/stock/lists.ts'
import { deviceEventTypes } from '../../contract/stock/values.ts'
import { sql } from '../core/database/database.ts'
import { checkBooks } from './books.ts'
import {
  addParty,
  buy,
  enterItem,
  enterPhone,
  expectOk,
  findModel,
  itemLine,
  newImei,
  phoneLine,
  readLedger,
  sell,
  unitLine,
} from './goods.ts'
import { newPhoneNumber, startShop, type TestShop, type TestUser, testApp } from './shop.ts'

/** These routes need another kind of sign-in, or their answers don't depend on a shop. */
const routesWithoutShop = /^\/(admin|documents|files)\//

test('another business on the same server can’t read, count or undo any record of a shop', {
  timeout: 300_000,
}, async () => {
  const listsWhenAlone = await readLists(await startShop('Hall Road'))
  const { shop, placeholders, query } = await startShopWithCosts()
  const neighbour = await startShop('Hall Road')
  expect.soft(await readLists(neighbour)).toEqual(listsWhenAlone)

  const unknown: Record<string, string> = {
    id: randomUUID(),
    party_id: randomUUID(),
    phone: newPhoneNumber(),
    number: newImei(),
  }
  const seen: string[] = []
  for (const [route, { body }] of Object.entries<RouteContract>(api)) {
    const [method, pattern] = route.split(' ') as [Method, string]
    const [, placeholder = ''] = /:(\w+)/.exec(pattern) ?? []
    const payload = { reason: 'A mistake' }
    if (!unknown[placeholder] || (body && !body.safeParse(payload).success)) continue
    const ask = async (value: string) => {
      const path = pattern.replace(`:${placeholder}`, value)
      const { status, text } = await read(
        neighbour.id,
        neighbour.owner,
        path,
        method === 'GET' ? {} : { method, payload },
      )
      return `${status} ${text.replaceAll(value, '')}`
    }
    const answerForUnknown = await ask(unknown[placeholder])
    for (const value of placeholders[placeholder]!)
      if (value !== query.model_id && (await ask(value)) !== answerForUnknown) seen.push(`${route}: ${value}`)
  }
  expect.soft(seen).toEqual([])
  await checkBooks(shop.id)
})

// This test must come second, because the first one needs a database that contains no other shop with the same bill numbers yet.
test('no GET route shows a cost or profit to a salesman or technician, whatever options he sends', {
  timeout: 300_000,
}, async () => {
  const { shop, figures, placeholders, query, labelled } = await startShopWithCosts()
  const staff = { salesman: await shop.hire('salesman'), technician: await shop.hire('technician') }
  const findFigures = (text: string) => figures.filter((figure) => figurePattern(figure).test(text))
  const shownToOwner = new Set<number>()
  const neverAnswered: string[] = []
  const leaks: string[] = []

  for (const [route, { query: querySchema }] of Object.entries<RouteContract>(api)) {
    const pattern = route.slice('GET '.length)
    if (!route.startsWith('GET ')) continue
    const [plain, ...others] = listQueries(querySchema, { ...query, ids: labelled[pattern] ?? '' })
    const paths = (placeholders[/:(\w+)/.exec(pattern)?.[1] ?? ''] ?? ['']).map((placeholder) =>
      pattern.replace(/:\w+/, placeholder),
    )
    let isAnswered = false
    for (const path of paths) {
      const ownerAnswer = await read(shop.id, shop.owner, `${path}?${plain}`)
      if (ownerAnswer.status === 404) continue
      isAnswered ||= ownerAnswer.status === 200
      for (const figure of findFigures(ownerAnswer.text)) shownToOwner.add(figure)
      for (const [role, user] of Object.entries(staff))
        for (const asked of [plain, ...others]) {
          const { status, text } = await read(shop.id, user, `${path}?${asked}`)
          expect(status, `${path}?${asked}`).toBeLessThan(500)
          if (findFigures(text).length) leaks.push(`${role} ${pattern}?${asked}: ${findFigures(text)}`)
        }
    }
    if (!isAnswered && !routesWithoutShop.test(pattern)) neverAnswered.push(pattern)
  }

  expect.soft(leaks).toEqual([])
  // If the owner can't see the figures either, the search above would prove nothing.
  expect.soft(neverAnswered).toEqual([])
  expect(figures.filter((figure) => !shownToOwner.has(figure))).toEqual([])
})

/**
 * Reads every list and report of a shop in which nothing has happened yet. Ids and times are left out. The words are sorted,
 * because the order of some rows depends on their ids.
 */
async function readLists({ id, owner }: TestShop) {
  const today = shopDay(new Date())
  const query = {
    date_from: today,
    date_to: today,
    user_id: owner.id,
    account: 'inventory',
    code: 'X',
    q: 'cable',
    name: 'Watch',
  }
  const lists: Record<string, string> = {}
  for (const [route, { query: querySchema }] of Object.entries<RouteContract>(api)) {
    if (!/^GET (?!.*:|\/admin)/.test(route)) continue
    const path = route.slice('GET '.length)
    const { status, text } = await read(id, owner, `${path}?${listQueries(querySchema, query)[0]}`)
    const words = text.replace(/\d+:\d\d(:[\d.]+)?|03\d{9}/g, '').split(/[{}[\],\s]+/)
    lists[path] = `${status} ${words.sort().join(' ')}`
  }
  return lists
}

/** Finds a figure in rupees, with or without commas, or in paisa. */
const figurePattern = (figure: number) =>
  new RegExp(`(?<![\\w.])${String(figure).split('').join(',?')}(00)?(?!\\w)`)

/** Returns the text of an answer. Workbooks are unpacked. Ids and pictures are removed, because they can contain any digits. */
async function read(
  shop: string,
  user: TestUser,
  path: string,
  write: { method?: Method; payload?: object } = {},
) {
  const { app } = await testApp()
  const headers = { authorization: `Bearer ${user.token}`, 'x-shop-id': shop }
  const {
    statusCode: status,
    body,
    rawPayload,
  } = await app.inject({ url: `/api/v1${path}`, headers, ...write })
  const parts = body.startsWith('PK')
    ? Object.values(unzipSync(rawPayload)).map((part) => strFromU8(part))
    : [body]
  return { status, text: parts.join(' ').replace(/[\da-f-]{36}|base64,[\w+/]+| d="[^"]*"/g, ' ') }
}

/** Returns the simplest query for a route, and then one query for each value of each option. */
function listQueries(querySchema: z.ZodType | undefined, knownValues: Record<string, string>) {
  const schema = querySchema && z.toJSONSchema(querySchema, { io: 'input', unrepresentable: 'any' })
  const fields = Object.entries(schema?.properties ?? {}) as [string, { enum?: string[] }][]
  const neededParameters = Object.fromEntries(
    fields.flatMap(([name, field]) => {
      const isNeeded = schema?.required?.includes(name) || /^(date_|cols|fields)/.test(name)
      const value = isNeeded && (knownValues[name] ?? field.enum?.[0])
      return value ? [[name, value]] : []
    }),
  )
  const choices = fields
    .filter(([name]) => !['lang', 'size', 'preset'].includes(name))
    .flatMap(([name, field]) => (field.enum ?? []).map((value) => ({ [name]: value })))
  return [{}, ...choices].map((choice) => String(new URLSearchParams({ ...neededParameters, ...choice })))
}

/** Creates every kind of event that a phone can have, except buying and selling. */
async function createAllEvents(shop: TestShop, branch: Pick<TestShop, 'id' | 'owner'>, party_id: string) {
  const { owner } = shop
  const { brand_id } = await findModel()
  const model = await expectOk<{ id: string }>(owner.post('/catalogue/models', { brand_id, name: 'Own Tab' }))
  const phone = await enterPhone(owner, {
    model_id: model.id,
    condition: 'used',
    cost_price: 33_829,
  })
  const postEvent = (step: string, body = {}) => expectOk(owner.post(`/devices/${phone.id}/${step}`, body))
  await postEvent('reserve', { party_id, until: shopDay(new Date()), note: 'Comes tonight' })
  await postEvent('release')
  await postEvent('events', { type: 'marked_faulty', data: { faults: ['speaker'] } })
  await postEvent('events', { type: 'faulty_cleared' })
  await postEvent('events', { type: 'note', note: 'Box is torn' })
  await expectOk(owner.patch(`/devices/${phone.id}`, { asking_price: 44_000 }))
  await postEvent('pta-check', { result: 'pta_approved', via: 'sms' })
  await postEvent('lock-check', { checks: { frp: 'cleared' } })
  await postEvent('correct-imei', { imei1: newImei(), reason: 'Misread' })
  const loan = await expectOk<{ id: string }>(owner.post('/loans', { device_id: phone.id, party_id }))
  await expectOk(owner.post(`/loans/${loan.id}/return`))
  await expectOk(owner.post('/repairs', { device_id: phone.id, fault_text: 'dead' }))
  await postEvent('events', { type: 'repair_returned' })
  await expectOk(owner.post('/devices/reclassify/apply', { device_ids: [phone.id], to_category: 'tablet' }))

  await expectOk(owner.post('/transfers', { to_shop_id: branch.id, devices: [phone.id] }))
  const branchUnits = await expectOk<{ id: string; imei1: string }[]>(branch.owner.get('/devices'))
  const { imei1 } = await expectOk<{ imei1: string }>(owner.get(`/devices/${phone.id}`))
  const returnedIds = branchUnits.filter((unit) => unit.imei1 === imei1).map(({ id }) => id)
  await expectOk(branch.owner.post('/transfers', { to_shop_id: shop.id, devices: returnedIds }))

  const locked = await enterPhone(owner, { cost_price: 32_717, lock_type: 'icloud' })
  await expectOk(owner.post(`/devices/${locked.id}/use-for-parts`, { parts: ['Camera'] }))

  const { database } = await testApp()
  const { types } = await database.snapshot((tx) =>
    tx.one<{ types: string[] }>(
      sql`select array_agg(distinct type) as types from device_event where shop_id = ${shop.id}`,
    ),
  )
  // Only old data contains these three types.
  const historicTypes = ['approval_out', 'approval_returned', 'label_printed']
  expect([...types, ...historicTypes].sort()).toEqual([...deviceEventTypes].sort())
  return [phone, locked]
}

/**
 * Creates a shop in which the owner has done everything that involves a cost. One purchase has a single phone, so its total is the
 * phone's cost.
 */
async function startShopWithCosts() {
  const shop = await startShop()
  const { owner } = shop
  const create = (path: string, body: object) => expectOk<{ id: string }>(owner.post(path, body))
  const reason = 'Typed wrong'
  const ali = await addParty(owner, 'Ali', { phone: '03001234567' })
  const lab = await addParty(owner, 'Chip Masters', { kinds: ['technician'] })
  const old = await enterPhone(owner, { cost_price: 31_337 })
  const watch = await enterItem(owner, { name: 'Watch', opening_qty: 0, price: 20_000 })
  const costs = [41_771, 42_883, 43_319, 44_657, 38_461, 37_243, 36_529, 35_117, 34_693]
  const purchase = await buy(owner, {
    devices: await Promise.all(costs.map((cost) => phoneLine(cost, {}, { asking_price: 60_000 }))),
    misc: [itemLine(watch, 9, 12_347)],
    paid: 100_000,
  })
  const onePhone = await buy(owner, { devices: [await phoneLine(47_119)], paid: 20_000 })
  const unpaid = await buy(owner, {
    party_id: purchase.party_id,
    devices: [await phoneLine(48_221)],
    paid: 0,
  })
  const unit = (index: number) => ({ id: purchase.lines[index]!.device_id! })
  await create('/purchases/cost', { device_id: unit(0).id, cost: 45_913, mode: 'khata', reason })
  const sale = await sell(owner, {
    party_id: ali.id,
    devices: [unitLine(unit(1), 60_000)],
    misc: [itemLine(watch, 2, 20_000)],
    paid: 10_000,
    installments: { months: 3, first_due: shopDay(new Date()) },
  })
  const returnedSale = await sell(owner, { party_id: ali.id, devices: [unitLine(unit(2), 60_000)] })
  const saleReturn = await create('/returns/sale', {
    invoice_id: returnedSale.id,
    line_ids: [returnedSale.lines[0]!.id],
    settlement: 'refund',
  })
  const purchaseReturn = await create('/returns/purchase', {
    purchase_id: purchase.id,
    line_ids: [purchase.lines[3]!.id, purchase.lines[4]!.id],
  })
  const exchange = await create('/exchanges', {
    party_id: ali.id,
    trade_in: [await phoneLine(20_000)],
    devices: [unitLine(unit(5), 60_000)],
    paid: 40_000,
  })
  await create('/loans', { device_id: unit(6).id, party_id: ali.id })
  const branch = await shop.openBranch()
  const transfer = await create('/transfers', {
    to_shop_id: branch.id,
    devices: [unit(7).id],
    items: [{ id: watch.id, qty: 1 }],
  })
  await sell(owner, { devices: [unitLine(unit(8), 24_000)], below_cost_ok: true })
  await create(`/accessories/${watch.id}/adjust`, { qty_delta: -1, note: 'Lost' })
  await create(`/accessories/${watch.id}/reserve`, { party_id: ali.id, qty: 1 })
  await expectOk(owner.put(`/devices/${old.id}/verification`, { cnic_no: '3520212345671' }))
  const ownRepair = await create('/repairs', { device_id: old.id, fault_text: 'dead' })
  await create(`/repairs/${ownRepair.id}/lab`, { lab_party_id: lab.id })
  const customerRepair = await create('/repairs', {
    party_id: ali.id,
    device_desc: 'Oppo A57',
    fault_text: 'dead',
  })
  await expectOk(owner.put(`/repairs/${customerRepair.id}/parts`, [itemLine(watch, 1, 30_000)]))
  await create(`/repairs/${customerRepair.id}/status`, { status: 'repaired' })
  await create(`/repairs/${customerRepair.id}/deliver`, { paid: 30_000 })
  await create('/sales/held', { total: 45_000, items: 1, cart: { lines: [{ device: old }] } })
  const unitsWithEvents = await createAllEvents(shop, branch, ali.id)
  const payment = await create('/payments', { party_id: ali.id, direction: 'in', amount: 1000 })
  const loan = await create('/payments', {
    party_id: lab.id,
    direction: 'out',
    amount: 500,
    purpose: 'lending',
  })
  const dealerPayment = await create('/payments', {
    party_id: unpaid.party_id,
    direction: 'out',
    amount: 50_000,
    allocations: [{ document_type: 'purchase', document_id: unpaid.id, amount: 48_221 }],
  })
  const [category] = await expectOk<{ id: string }[]>(owner.get('/expenses/categories'))
  const expense = await create('/expenses', { category_id: category!.id, amount: 300 })
  await expectOk(owner.put(`/expenses/${expense.id}`, { category_id: category!.id, amount: 310 }))

  await create('/notifications/reminders', { party_ids: [ali.id], min_days: 0 })

  const { database } = await testApp()
  const { ids, tokens } = await database.snapshot((tx) =>
    tx.one<{ ids: string[]; tokens: string[] }>(sql`
      select
        array(
          select id::text from installment_plan union all select id::text from cash_account where shop_id = ${shop.id}
          union all select id::text from message where shop_id = ${shop.id}
        ) as ids,
        array(select public_token from sale union all select status_token from repair_job where party_id is not null) as tokens`),
  )
  const { model_id } = await findModel()
  const documents = [
    purchase,
    onePhone,
    unpaid,
    sale,
    returnedSale,
    saleReturn,
    purchaseReturn,
    exchange,
    transfer,
    ownRepair,
    customerRepair,
    payment,
    dealerPayment,
    loan,
    expense,
  ]
  const otherRecords = [
    old,
    ...unitsWithEvents,
    watch,
    ali,
    lab,
    { id: purchase.party_id },
    { id: onePhone.party_id },
    ...[0, 1, 2, 3, 7].map(unit),
  ]
  const ledger = await readLedger(shop.id)
  const today = shopDay(new Date())
  const { gross_profit, net_profit, total_expenses } = await expectOk<
    Record<`${'gross' | 'net'}_profit` | 'total_expenses', number>
  >(owner.get(`/reports/profit-loss?date_from=${today}&date_to=${today}`))
  const { purchases } = await expectOk<AuditOverview>(owner.get('/shop-audit/overview?preset=today'))
  const profits = [17_117, 15_306, 32_423, 16_681, 22_757, 10_693, 17_653, gross_profit, net_profit]
  return {
    shop,
    figures: [
      31_337,
      33_829,
      32_717,
      ...costs,
      47_119,
      48_221,
      45_913,
      12_347,
      ...profits,
      ledger.inventory!,
      ledger.cogs!,
      total_expenses,
      purchases.purchases_net!,
    ],
    placeholders: {
      id: [...[...documents, ...otherRecords].map(({ id }) => id), ...ids, model_id],
      party_id: [ali.id, lab.id],
      user_id: [owner.id],
      phone: ['03001234567'],
      number: [old.imei1],
      token: tokens,
      kind: BulkKind.options,
    } as Record<string, string[]>,
    labelled: {
      '/labels/devices': unit(0).id,
      '/labels/items': watch.id,
      '/labels/repairs': customerRepair.id,
    } as Record<string, string>,
    query: {
      date_from: today,
      date_to: today,
      model_id,
      user_id: owner.id,
      account: 'inventory',
      code: old.imei1,
      q: 'cable',
      name: 'Watch',
      cols: stockColumnKeys.join(),
      fields: 'name,code',
    },
  }
}
