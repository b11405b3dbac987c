import { expect, test } from 'vitest'
import type { CatalogueKind } from '../contract/catalogue.ts'
import { addDays, shopDay } from '../contract/days.ts'
import type { CashAccount } from '../contract/money/accounts.ts'
import type { Expense, ExpenseCategory } from '../contract/money/expenses.ts'
import type { SecurityEvent } from '../contract/reports/audit-staff.ts'
import type { SavedReturn } from '../contract/trade/returns.ts'
import { listEndpoints } from './app.ts'
import { sql } from './core/database/database.ts'
import { formatDay } from './core/documents/format.ts'
import { createFileStore } from './core/files.ts'
import { readSecurityEvents } from './reports/audit/staff/security.ts'
import { oneDay } from './reports/figures/periods.ts'
import {
  addParty,
  aPhone,
  aSale,
  buy,
  enterItem,
  enterPhone,
  expectOk,
  findModel,
  itemLine,
  newImei,
  phoneLine,
  sell,
  startStockedShop,
  unitLine,
} from './testing/goods.ts'
import { createUploadForm, newPhoneNumber, signInProvider, type TestUser, testApp } from './testing/shop.ts'
import { traces } from './testing/traces.ts'
import { travelTo } from './testing/worked-example.ts'

test('every route that writes has an entry in traces.ts, which says where the owner can see the write', async () => {
  const { environment } = await testApp()
  const writes = listEndpoints(environment, createFileStore('')).flatMap(({ method, path }) =>
    method === 'GET' ? [] : `${method} ${path}`,
  )
  expect(Object.keys(traces).sort()).toEqual(writes.sort())
})

/** The writes that appear in the security list. */
type Listed = {
  [Write in keyof typeof traces]: (typeof traces)[Write] extends { security: object } ? Write : never
}[keyof typeof traces]

const reason = 'Entered wrongly'
const today = () => shopDay(new Date())

/** Simulates a device that was offline for some days. Returns the headers of a write that was made before these days. */
async function keepOffline(days = 2) {
  const headers = { 'x-made-at': new Date().toISOString() }
  await travelTo(addDays(today(), days))
  return headers
}
const datedBack = () => ({
  kind: 'dated_back' as const,
  before: formatDay(today()),
  after: formatDay(addDays(today(), -2)),
})

async function openShop() {
  const shop = await startStockedShop()
  const { owner, ali, phone, cable } = shop
  const [galla, bank] = await expectOk<[CashAccount, CashAccount]>(owner.get('/ledger/accounts'))
  const [tea, rent] = await expectOk<[ExpenseCategory, ExpenseCategory]>(owner.get('/expenses/categories'))
  return {
    ...shop,
    manager: await shop.hire('manager'),
    salesman: await shop.hire('salesman'),
    technician: await shop.hire('technician'),
    galla,
    tea,
    rent,
    toBank: { from_account_id: galla.id, to_account_id: bank.id, amount: 5_000 },
    spend: () => expectOk<Expense>(owner.post('/expenses', { category_id: tea.id, amount: 9_000 })),
    pay: () =>
      expectOk<{ id: string }>(owner.post('/payments', { party_id: ali.id, direction: 'in', amount: 500 })),
    onUdhaar: () => sell(owner, { party_id: ali.id, devices: [unitLine(phone, 86_500)], paid: 0 }),
    bought: async () => buy(owner, { devices: [await phoneLine(40_000, {}, { asking_price: 65_000 })] }),
    async returned() {
      const sale = await sell(owner, { devices: [unitLine(phone, 45_000)] })
      const terms = { invoice_id: sale.id, line_ids: sale.lines.map(({ id }) => id) }
      const { id } = await expectOk<SavedReturn>(
        owner.post('/returns/sale', { ...terms, settlement: 'refund' }),
      )
      return { id, terms }
    },
    async exchange(price: number) {
      const trade_in = [await phoneLine(10_000)]
      return () => owner.post('/exchanges', { party_id: ali.id, trade_in, devices: [unitLine(phone, price)] })
    },
    /** A finished repair that the customer hasn't collected yet. Its bill is 8,000. */
    async repaired() {
      const job = { party_id: ali.id, device_desc: 'Oppo A57', fault_codes: ['screen'], advance: 500 }
      const path = `/repairs/${(await expectOk<{ id: string }>(owner.post('/repairs', job))).id}`
      await expectOk(owner.put(`${path}/parts`, [{ description: 'Screen', qty: 1, unit_price: 7_000 }]))
      await expectOk(owner.patch(path, { labour: 1_000 }))
      await expectOk(owner.post(`${path}/status`, { status: 'repaired' }))
      return path
    },
    /** A finished repair of the shop's own phone, with a cable as its part. The phone's asking price is 45,000. */
    async ownRepaired() {
      const job = { device_id: phone.id, fault_codes: ['charging'] }
      const path = `/repairs/${(await expectOk<{ id: string }>(owner.post('/repairs', job))).id}`
      const part = { description: 'Cable', accessory_id: cable.id, qty: 1, unit_price: 0 }
      await expectOk(owner.put(`${path}/parts`, [part]))
      await expectOk(owner.post(`${path}/status`, { status: 'repaired' }))
      return path
    },
    /** Gives the cable a lowest price. */
    guard: () => expectOk(owner.patch(`/accessories/${cable.id}`, aCable)),
    async provided(path: string, body: object = {}) {
      const provider = await signInProvider()
      return () => provider.post(`/admin/shops/${shop.id}/${path}`, body)
    },
  }
}
type Shop = Awaited<ReturnType<typeof openShop>>

type Write = () => Promise<{ status: number }>

/**
 * Each function prepares the shop. It returns a write, and rows that this write must add to the security list. Other new rows are
 * allowed if they are of an expected kind.
 */
const writes: Record<Listed, (at: Shop) => Promise<[Write, ...Partial<SecurityEvent>[]]>> = {
  // Money
  'POST /payments': async ({ salesman, ali }) => {
    const headers = await keepOffline()
    return [
      () => salesman.post('/payments', { party_id: ali.id, direction: 'in', amount: 500 }, headers),
      { ...datedBack(), amount: 500 },
    ]
  },
  'PUT /payments/:id': async ({ owner, pay }) => {
    const { id } = await pay()
    const change = { amount: 50, date: addDays(today(), -1), reason }
    return [
      () => owner.put(`/payments/${id}`, change),
      {
        before: `${formatDay(today())} · 500`,
        after: `${formatDay(change.date)} · 50`,
        amount: -450,
      },
    ]
  },
  'POST /payments/:id/void': async ({ owner, pay }) => {
    const { id } = await pay()
    return [() => owner.post(`/payments/${id}/void`, { reason })]
  },
  'POST /expenses': async ({ salesman, tea }) => {
    const headers = await keepOffline()
    return [
      () => salesman.post('/expenses', { category_id: tea.id, amount: 900 }, headers),
      { ...datedBack(), amount: 900 },
    ]
  },
  'PUT /expenses/:id': async ({ manager, spend, rent }) => {
    const { id, category_name } = await spend()
    return [
      () =>
        manager.put(`/expenses/${id}`, { category_id: rent.id, amount: 8_000, staff_user_id: manager.id }),
      {
        before: `${category_name} · — · 9,000`,
        after: `${rent.name} · manager · 8,000`,
        amount: 1_000,
      },
    ]
  },
  'POST /expenses/:id/void': async ({ owner, spend }) => {
    const { id } = await spend()
    return [() => owner.post(`/expenses/${id}/void`, { reason })]
  },
  'DELETE /expenses/categories/:id': async ({ id, owner }) => {
    // The app can't create categories, but shops from an earlier release may have some of their own.
    const { database } = await testApp()
    const kind = await database.transaction((tx) =>
      tx.one<{ id: string }>(
        sql`insert into expense_category (shop_id, key, name) values (${id}, 'parking', 'Parking') returning id`,
      ),
    )
    return [() => owner.delete(`/expenses/categories/${kind.id}`)]
  },
  'POST /expenses/day-close': async ({ owner, galla, salesman }) => {
    await expectOk(owner.patch(`/ledger/accounts/${galla.id}`, { opening_balance: 50_000 }))
    return [
      () => salesman.post('/expenses/day-close', { counted: 30_000 }),
      { before: 50_000, after: 30_000, amount: -20_000, user_name: 'salesman' },
    ]
  },
  'POST /ledger/accounts': async ({ owner }) => [
    () => owner.post('/ledger/accounts', { kind: 'bank', name: 'Meezan', opening_balance: 5_000 }),
  ],
  'PATCH /ledger/accounts/:id': async ({ owner, galla }) => [
    () => owner.patch(`/ledger/accounts/${galla.id}`, { opening_balance: 5_000 }),
  ],
  'DELETE /ledger/accounts/:id': async ({ owner }) => {
    const { id } = await expectOk<CashAccount>(
      owner.post('/ledger/accounts', { kind: 'bank', name: 'Meezan' }),
    )
    return [() => owner.delete(`/ledger/accounts/${id}`)]
  },
  'POST /ledger/transfers': async ({ manager, toBank }) => [() => manager.post('/ledger/transfers', toBank)],
  'POST /ledger/groups/:id/reverse': async ({ manager, toBank }) => {
    const note = 'Deposited'
    const { id } = await expectOk<{ id: string }>(manager.post('/ledger/transfers', { ...toBank, note }))
    return [() => manager.post(`/ledger/groups/${id}/reverse`, { reason }), { label: note, amount: 5_000 }]
  },
  'POST /ledger/parties/:id/opening-balance': async ({ manager, ali }) => [
    () => manager.post(`/ledger/parties/${ali.id}/opening-balance`, { party_owes: false, amount: 12_000 }),
  ],
  'POST /ledger/opening-balances/:id/undo': async ({ manager, ali }) => {
    const path = `/ledger/parties/${ali.id}/opening-balance`
    const { group_id } = await expectOk<{ group_id: string }>(
      manager.post(path, { party_owes: true, amount: 900 }),
    )
    return [() => manager.post(`/ledger/opening-balances/${group_id}/undo`, { reason })]
  },

  // Sales, exchanges, returns
  'POST /sales': async ({ manager, phone }) => {
    const sale = aSale({ devices: [unitLine(phone, 38_000)], discount: 500, below_cost_ok: true })
    const headers = await keepOffline()
    return [
      () => manager.post('/sales', sale, headers),
      { kind: 'below_cost', amount: -2_500 },
      { ...datedBack(), amount: 37_500 },
    ]
  },
  'POST /sales/:id/replace': async ({ manager, phone, onUdhaar }) => {
    const { id } = await onUdhaar()
    return [
      () =>
        manager.post(`/sales/${id}/replace`, { ...aSale({ devices: [unitLine(phone, 50_000)] }), reason }),
      { label: 'Ali', before: 'Ali · 86,500', after: '— · 50,000', amount: -36_500 },
    ]
  },
  'POST /sales/:id/void': async ({ manager, onUdhaar }) => {
    const { id } = await onUdhaar()
    return [() => manager.post(`/sales/${id}/void`, { reason })]
  },
  'POST /sales/:id/customer': async ({ manager, onUdhaar }) => {
    const { id, no } = await onUdhaar()
    const other = await addParty(manager, 'Somebody else')
    return [
      () => manager.post(`/sales/${id}/customer`, { party_id: other.id, reason }),
      { label: no, before: 'Ali', after: 'Somebody else', amount: 86_500, link: { type: 'invoice', id } },
    ]
  },
  'POST /loans/:id/sell': async ({ manager, ali, phone }) => {
    const { id } = await expectOk<{ id: string }>(
      manager.post('/loans', { party_id: ali.id, device_id: phone.id }),
    )
    return [() => manager.post(`/loans/${id}/sell`, { price: 39_000, paid: 39_000 })]
  },
  'POST /repairs/:id/deliver': async ({ manager, cable, ali, guard, ownRepaired }) => {
    await guard()
    const job = { party_id: ali.id, device_desc: 'Oppo A57', fault_codes: ['screen'] }
    const path = `/repairs/${(await expectOk<{ id: string }>(manager.post('/repairs', job))).id}`
    const part = { description: 'Cable', accessory_id: cable.id, qty: 1, unit_price: 100 }
    await expectOk(manager.put(`${path}/parts`, [part]))
    await expectOk(manager.post(`${path}/status`, { status: 'repaired' }))
    const own = await ownRepaired()
    return [
      async () => {
        await expectOk(manager.post(`${own}/deliver`, { outside_cost: 5_000 }))
        return manager.post(`${path}/deliver`, { paid: 100 })
      },
      { kind: 'stock_adjust', before: 40_000, after: 45_150, amount: -150, user_name: 'manager' },
      { kind: 'below_asking', before: 250, after: 100, amount: -150, user_name: 'manager' },
      { kind: 'below_cost', before: 150, after: 100, amount: -50, user_name: 'manager' },
    ]
  },
  'POST /exchanges': async ({ exchange }) => [await exchange(41_000)],
  'POST /exchanges/:id/void': async ({ manager, exchange }) => {
    const { id } = await expectOk<{ id: string }>((await exchange(45_000))())
    return [() => manager.post(`/exchanges/${id}/void`, { reason })]
  },
  'POST /returns/purchase': async ({ manager, ali }) => {
    const devices = [await phoneLine(30_000)]
    const { id, lines } = await buy(manager, { party_id: ali.id, kind: 'walk_in', paid: 30_000, devices })
    const back = { purchase_id: id, line_ids: [lines[0]!.id], refund_amount: 9_000, cut_amount: 1_000 }
    return [
      () => manager.post('/returns/purchase', back),
      { label: 'Ali', before: 30_000, after: 9_000, amount: -21_000, link: { type: 'purchase', id } },
    ]
  },
  'POST /returns/:id/replace': async ({ manager, returned }) => {
    const { id, terms } = await returned()
    const sale = { ...terms, settlement: 'refund', refund_amount: 40_000, kept_amount: 5_000 }
    return [
      () => manager.post(`/returns/${id}/replace`, { reason, sale }),
      { before: 45_000, after: 40_000, amount: 5_000, reason },
    ]
  },
  'POST /returns/:id/void': async ({ manager, returned }) => {
    const { id } = await returned()
    return [() => manager.post(`/returns/${id}/void`, { reason })]
  },

  // Purchases
  'POST /purchases': async ({ salesman, ali }) => {
    const bill = { party_id: ali.id, kind: 'walk_in', paid: 0, devices: [await phoneLine(30_000)] }
    const purchased_at = `${addDays(today(), -2)}T10:00:00+05:00`
    return [
      () => salesman.post('/purchases', { ...bill, purchased_at }),
      { ...datedBack(), amount: 30_000, user_name: 'salesman' },
    ]
  },
  'POST /purchases/:id/replace': async ({ manager, bought }) => {
    const bill = await bought()
    const device = { ...(await aPhone({ imei1: bill.lines[0]!.imei1 })), ...(await findModel('Galaxy A05')) }
    const changed = { kind: 'supplier', party_id: bill.party_id, paid: 0, reason }
    const devices = [{ device, cost: 40_000, asking_price: 50_000 }]
    return [
      () => manager.post(`/purchases/${bill.id}/replace`, { ...changed, devices }),
      { kind: 'asking_changed', before: 65_000, after: 50_000, amount: -15_000, user_name: 'manager' },
      { kind: 'stock_adjust', before: 'Samsung Galaxy A15', after: 'Samsung Galaxy A05' },
    ]
  },
  'POST /purchases/:id/void': async ({ manager, bought }) => {
    const { id } = await bought()
    return [() => manager.post(`/purchases/${id}/void`, { reason })]
  },
  'POST /purchases/:id/party': async ({ manager, bought }) => {
    const { id, no } = await bought()
    const friend = await addParty(manager, 'A friend')
    return [
      () => manager.post(`/purchases/${id}/party`, { party_id: friend.id, reason }),
      { label: no, before: 'Hamza', after: 'A friend', amount: 40_000, link: { type: 'purchase', id } },
    ]
  },
  'POST /purchases/:id/paid': async ({ manager, bought }) => {
    const { id } = await bought()
    return [
      () => manager.post(`/purchases/${id}/paid`, { paid_now: 9_000, reason }),
      { before: 0, after: 9_000 },
    ]
  },
  'POST /purchases/cost': async ({ manager, bought }) => {
    const device_id = (await bought()).lines[0]!.device_id
    return [() => manager.post('/purchases/cost', { device_id, cost: 44_000, mode: 'khata', reason })]
  },

  // Phones and other units
  'PATCH /devices/:id': async ({ manager, phone }) => {
    const { model_id } = await findModel('Galaxy A05')
    return [
      () => manager.patch(`/devices/${phone.id}`, { model_id, asking_price: 46_000 }),
      { kind: 'stock_adjust', before: 'Samsung Galaxy A15', after: 'Samsung Galaxy A05', amount: 45_000 },
    ]
  },
  'POST /devices/:id/correct-imei': async ({ manager, phone }) => {
    const imei1 = newImei()
    return [
      () => manager.post(`/devices/${phone.id}/correct-imei`, { imei1, reason }),
      { before: phone.imei1, after: imei1, amount: 45_000 },
    ]
  },
  'POST /devices/opening-stock': async ({ manager }) => {
    const phone = { ...(await aPhone()), cost_price: 400 }
    return [() => manager.post('/devices/opening-stock', phone), { before: 0, after: 1, amount: 400 }]
  },
  'POST /devices/:id/cancel-opening': async ({ manager, phone }) => [
    () => manager.post(`/devices/${phone.id}/cancel-opening`, { reason }),
  ],
  'POST /devices/:id/use-for-parts': async ({ owner, manager }) => {
    const { id } = await enterPhone(owner, { lock_type: 'icloud' })
    return [() => manager.post(`/devices/${id}/use-for-parts`, { parts: [] })]
  },
  'POST /devices/:id/turned-up': async ({ manager, phone }) => {
    await expectOk(
      manager.post(`/devices/${phone.id}/use-for-parts`, { parts: [], note: 'Stolen', missing: true }),
    )
    return [() => manager.post(`/devices/${phone.id}/turned-up`)]
  },
  'POST /devices/from-item/:id': async ({ owner, manager }) => {
    const watch = await enterItem(owner, { name: 'Watch', category: 'watch', opening_cost: 30_000 })
    const identity = {
      ...(await aPhone({ category: 'watch', imei1: null, serial: 'W-1234' })),
      cost_price: 0,
    }
    return [
      () => manager.post(`/devices/from-item/${watch.id}`, { identity, cost: 400 }),
      { before: 30_000, after: 400, amount: -29_600, reason: 'Watch' },
    ]
  },
  'POST /devices/:id/events': async ({ owner, salesman, phone, ownRepaired }) => {
    await ownRepaired()
    await expectOk(owner.patch(`/devices/${phone.id}`, { asking_price: 40_100 }))
    return [
      () => salesman.post(`/devices/${phone.id}/events`, { type: 'repair_returned' }),
      { before: 40_000, after: 40_150, amount: -50, user_name: 'salesman' },
    ]
  },
  'POST /devices/:id/verification/override': async ({ salesman, ali }) => {
    const bill = await buy(salesman, { party_id: ali.id, kind: 'walk_in', devices: [await phoneLine()] })
    return [() => salesman.post(`/devices/${bill.lines[0]!.device_id}/verification/override`, { reason })]
  },

  // Items
  'POST /accessories': async ({ salesman }) => [
    () => salesman.post('/accessories', aWatch),
    { label: 'Watch', before: 0, after: 5, amount: 2_000, user_name: 'salesman' },
  ],
  'POST /accessories/with-variants': async ({ salesman }) => [
    () => salesman.post('/accessories/with-variants', { ...aWatch, ...colours }),
    { label: 'Watch · Black', before: 0, after: 3, amount: 1_200 },
    { label: 'Watch · White', before: 0, after: 2, amount: 800 },
  ],
  'POST /accessories/:id/variants': async ({ salesman, cable }) => [
    () => salesman.post(`/accessories/${cable.id}/variants`, colours),
  ],
  'PATCH /accessories/:id': async ({ manager, cable, guard }) => {
    await guard()
    return [
      () => manager.patch(`/accessories/${cable.id}`, { ...aCable, name: 'Wire', min_price: 50 }),
      { label: 'Wire', before: 250, after: 50, amount: -200, user_name: 'manager' },
    ]
  },
  'POST /accessories/bulk-price': async ({ manager, guard }) => {
    await guard()
    await enterItem(manager, { name: 'Watch', price: 2_000, min_price: 1_800 })
    return [
      () => manager.post('/accessories/bulk-price', { field: 'min_price', amount: -100 }),
      { label: 'Cable … Watch', before: 2_050, after: 1_850, amount: -200 },
    ]
  },
  'POST /accessories/:id/adjust': async ({ manager, cable }) => [
    () => manager.post(`/accessories/${cable.id}/adjust`, { qty_delta: -2, note: 'Lost' }),
  ],
  'POST /accessories/:id/movements/:movement_id/undo': async ({ manager, cable }) => {
    await expectOk(manager.post(`/accessories/${cable.id}/adjust`, { qty_delta: -2, note: 'Lost' }))
    const [{ id }] = await expectOk<[{ id: string }]>(manager.get(`/accessories/${cable.id}/timeline`))
    return [() => manager.post(`/accessories/${cable.id}/movements/${id}/undo`, { reason })]
  },
  'DELETE /accessories/:id': async ({ manager }) => {
    const { id } = await enterItem(manager, { opening_qty: 0 })
    return [() => manager.delete(`/accessories/${id}`)]
  },

  // Repairs
  'PATCH /repairs/:id': async ({ technician, repaired }) => {
    const job = await repaired()
    // A lower bill must also be listed if the technician has reopened the finished repair first.
    await expectOk(technician.post(`${job}/status`, { status: 'in_progress' }))
    return [() => technician.patch(job, { labour: 0 }), { before: 8_000, after: 7_000, amount: -1_000 }]
  },
  'PUT /repairs/:id/parts': async ({ technician, repaired }) => {
    const job = await repaired()
    return [() => technician.put(`${job}/parts`, []), { before: 8_000, after: 1_000, amount: -7_000 }]
  },
  'POST /repairs/:id/status': async ({ technician, repaired }) => {
    const job = await repaired()
    return [
      () => technician.post(`${job}/status`, { status: 'returned_unrepaired' }),
      { label: 'Oppo A57', before: 8_000, after: 0, amount: -8_000, user_name: 'technician' },
    ]
  },
  'POST /repairs/:id/reopen': async ({ manager, repaired }) => {
    const job = await repaired()
    await expectOk(manager.post(`${job}/deliver`, { paid: 7_500 }))
    return [() => manager.post(`${job}/reopen`, { reason })]
  },
  'POST /repairs/:id/cancel': async ({ manager, repaired }) => {
    const job = await repaired()
    return [() => manager.post(`${job}/cancel`, { reason }), { before: 8_000, after: 0, amount: -8_000 }]
  },

  // People, sheets
  'PATCH /parties/:id': async ({ salesman }) => {
    const { id } = await addParty(salesman, 'Rashid', { phone: newPhoneNumber() })
    const { phone } = await expectOk<{ phone: string }>(salesman.get(`/parties/${id}`))
    const number = newPhoneNumber()
    await expectOk(salesman.post('/payments', { party_id: id, direction: 'out', amount: 900 }))
    return [
      () => salesman.patch(`/parties/${id}`, { phone: number }),
      { label: 'Rashid', before: phone, after: number, amount: 900, link: { type: 'party', id } },
    ]
  },
  'DELETE /parties/:id': async ({ manager }) => {
    const { id } = await addParty(manager, 'Nobody')
    return [() => manager.delete(`/parties/${id}`)]
  },
  'POST /bulk/imports/:id/undo': async ({ manager }) => {
    const sheet = Buffer.from('name,type,opening,direction\r\nHamid,Customer,900,Owes me')
    const [form, headers] = await createUploadForm(sheet, 'udhaar.csv')
    await expectOk(manager.post('/bulk/import/people', form, headers))
    const [{ id }] = await expectOk<[{ id: string }]>(manager.get('/bulk/imports'))
    return [() => manager.post(`/bulk/imports/${id}/undo`), { amount: 900, user_name: 'manager' }]
  },
  'POST /bulk/import/:kind': async ({ manager, phone }) => {
    const sheet = Buffer.from(`imei1,price,date\r\n${phone.imei1},13333,${addDays(today(), -60)}`)
    const [form, headers] = await createUploadForm(sheet, 'old bills.csv', { allow_below_cost: true })
    return [
      () => manager.post('/bulk/import/sales', form, headers),
      { kind: 'below_cost', before: 40_000, after: 13_333, amount: -26_667, user_name: 'manager' },
    ]
  },

  // The provider
  'POST /admin/shops/:id/branches': async ({ provided }) => [
    await provided('branches', { name: 'Township' }),
  ],
  'POST /admin/shops/:id/delete': async ({ provided }) => {
    const remove = await provided('delete', { confirm_name: 'Bilal Mobiles' })
    const restore = await provided('restore')
    return [() => remove().then(restore)]
  },
  'POST /admin/shops/:id/restore': async ({ provided }) => {
    await expectOk((await provided('delete', { confirm_name: 'Bilal Mobiles' }))())
    return [await provided('restore')]
  },
  'POST /admin/shops/:id/enter': async ({ provided }) => [await provided('enter')],
  'POST /admin/shops/:id/owner-password': async ({ provided }) => [
    await provided('owner-password', { password: 'another word 7' }),
  ],
  'POST /admin/shops/:id/owner-pin': async ({ provided }) => [await provided('owner-pin', { pin: '4711' })],
  'PATCH /staff/:id': async ({ owner, salesman }) => [
    () => owner.patch(`/staff/${salesman.id}`, { password: 'another word 7' }),
  ],

  // Catalogue
  'DELETE /catalogue/brands/:id': async (at) => [await prepareDeletion(at, 'brands')],
  'DELETE /catalogue/models/:id': async (at) => [await prepareDeletion(at, 'models')],
  'DELETE /catalogue/storages/:id': async (at) => [await prepareDeletion(at, 'storages')],
  'DELETE /catalogue/colours/:id': async (at) => [await prepareDeletion(at, 'colours')],
}

const aWatch = { name: 'Watch', category: 'watch', price: 900, opening_qty: 5, opening_cost: 400 }
const aCable = { name: 'Cable', category: 'cable', price: 300, min_price: 250 }
const colours = {
  variant_by: 'color',
  variants: [
    { label: 'Black', opening_qty: 3 },
    { label: 'White', opening_qty: 2 },
  ],
}

async function addCatalogueRow({ manager }: Shop, list: CatalogueKind) {
  const row = {
    name: list === 'storages' ? '96GB' : 'Mine',
    ...(list === 'storages' && { gigabytes: 96 }),
    ...(list === 'models' && { brand_id: (await findModel()).brand_id }),
  }
  return `/catalogue/${list}/${(await expectOk<{ id: string }>(manager.post(`/catalogue/${list}`, row))).id}`
}
async function prepareDeletion(at: Shop, list: CatalogueKind): Promise<Write> {
  const path = await addCatalogueRow(at, list)
  return () => at.manager.delete(path)
}

test.each(Object.entries(writes))('the owner’s security list shows %s', async (route, prepare) => {
  // Set a time during the day, because the business day only changes at 06:00.
  await travelTo(shopDay(new Date()))
  const shop = await openShop()
  const { database } = await testApp()
  // Read the list from the database, not as the owner: some of these writes sign him out.
  const listSecurityRows = async () =>
    (await database.snapshot((tx) => readSecurityEvents(tx, shop.id, oneDay(today()), {}))).rows
  const [write, ...expectedRows] = await prepare(shop)
  // Compare the rows without their labels, because an older row shows the phone's latest name.
  const keyOf = (row: SecurityEvent) => JSON.stringify({ ...row, label: '' })
  const before = (await listSecurityRows()).map(keyOf)
  await expectOk(write() as ReturnType<TestUser['post']>)
  const rows = (await listSecurityRows()).filter((row) => !before.includes(keyOf(row)))
  const { security } = traces[route as Listed]
  expect([...new Set(rows.map(({ kind }) => kind))].sort()).toEqual([...security].sort())
  for (const row of expectedRows) expect(rows).toContainEqual(expect.objectContaining(row))
})

test('the security list names the goods that an edit has removed from a bill, even if the total is the same', async () => {
  const { owner, manager, phone, cable, ali } = await openShop()
  const [stays, goes, comes] = [await phoneLine(), await phoneLine(), await phoneLine()]
  const bill = { party_id: ali.id, kind: 'supplier', paid: 0 } as const
  const bought = await buy(owner, { ...bill, devices: [stays, goes], misc: [itemLine(cable, 10, 100)] })
  const changed = { ...bill, devices: [stays, comes], misc: [itemLine(cable, 10, 100)], reason }
  await expectOk(manager.post(`/purchases/${bought.id}/replace`, changed))

  const sold = await sell(owner, { devices: [unitLine(phone, 45_000)], misc: [itemLine(cable, 1, 1_200)] })
  const [returned] = sold.lines
  const back = { invoice_id: sold.id, line_ids: [returned!.id], settlement: 'refund' }
  await expectOk(owner.post('/returns/sale', back))
  const dearer = aSale({ misc: [itemLine(cable, 4, 300)] })
  await expectOk(manager.post(`/sales/${sold.id}/replace`, { ...dearer, reason }))

  const { rows } = await expectOk<{ rows: SecurityEvent[] }>(
    owner.get('/shop-audit/security?preset=today&kind=void'),
  )
  const nameOf = ({ device }: typeof goes) => `Samsung Galaxy A15 (${device.imei1})`
  expect(rows.map(({ ref, before, after, amount }) => [ref, before, after, amount])).toEqual([
    [sold.no, '1 × Cable', '4 × Cable', 0],
    [bought.no, nameOf(goes), nameOf(comes), 0],
  ])
})

test('the security list shows a loss if an edit makes the shop pay more, and names a changed money account', async () => {
  const { owner, manager, ali, phone } = await openShop()
  const paidOut = await expectOk<{ id: string }>(
    manager.post('/payments', { party_id: ali.id, direction: 'out', amount: 5_000 }),
  )
  await expectOk(manager.put(`/payments/${paidOut.id}`, { amount: 50_000, reason }))
  const line = await phoneLine(40_000)
  const bill = { party_id: ali.id, kind: 'walk_in', paid: 0 } as const
  const bought = await buy(manager, { ...bill, devices: [line] })
  const dearer = { ...bill, devices: [{ ...line, cost: 60_000 }], reason }
  const raised = await expectOk<{ id: string }>(manager.post(`/purchases/${bought.id}/replace`, dearer))
  // Nothing was paid for this bill before or after the edit, so the list compares the prices.
  const cheaper = { ...bill, devices: [line], reason }
  await expectOk(manager.post(`/purchases/${raised.id}/replace`, cheaper))
  const sale = { devices: [unitLine(phone, 45_000)] }
  const sold = await sell(manager, sale)
  const payment = { method: 'online', bank: 'Meezan Bank' }
  const edited = await expectOk<{ id: string }>(
    manager.post(`/sales/${sold.id}/replace`, { ...aSale(sale), payment, reason }),
  )
  // A slightly higher price must not hide that the sale is no longer paid.
  const unpaid = { ...aSale({ devices: [unitLine(phone, 45_100)] }), party_id: ali.id, paid: 0, reason }
  await expectOk(manager.post(`/sales/${edited.id}/replace`, unpaid))

  const { rows } = await expectOk<{ rows: SecurityEvent[] }>(
    owner.get('/shop-audit/security?preset=today&kind=void'),
  )
  expect(rows.map(({ before, after, amount }) => [before, after, amount])).toEqual([
    ['— · 45,000', 'Ali · 0', -45_000],
    ['Cash (galla)', 'Bank', 0],
    [60_000, 40_000, 20_000],
    [40_000, 60_000, -20_000],
    [5_000, 50_000, -45_000],
  ])
})

test('the security list shows goods returned to a dealer without a refund only if they came with his first bill', async () => {
  const { owner, salesman, ali } = await openShop()
  const sendBack = async () => {
    const { id, lines } = await buy(salesman, {
      party_id: ali.id,
      paid: 40_000,
      devices: [await phoneLine()],
    })
    await expectOk(
      salesman.post('/returns/purchase', { purchase_id: id, line_ids: lines.map((line) => line.id) }),
    )
    return (await owner.get('/shop-audit/security?preset=today&kind=reversal')).body.rows
  }
  expect(await sendBack()).toMatchObject([{ label: 'Ali', before: 40_000, after: 0, user_name: 'salesman' }])
  expect(await sendBack(), 'a return to a dealer whom the shop already knows is listed').toHaveLength(1)
})

test('everyday changes and payments do not appear in the security list', async () => {
  await travelTo(today())
  const { owner, manager, salesman, ali, onUdhaar, bought } = await openShop()
  await onUdhaar()
  const fromDealer = await bought()
  const countRows = async () =>
    (await expectOk<{ total: number }>(owner.get('/shop-audit/security?preset=all_time'))).total
  const before = await countRows()

  // A customer gets his first phone number, and goods are returned to a dealer, who deducts them on his khata.
  await expectOk(salesman.patch(`/parties/${ali.id}`, { phone: newPhoneNumber(), city: 'Lahore' }))
  const line_ids = fromDealer.lines.map(({ id }) => id)
  await expectOk(manager.post('/returns/purchase', { purchase_id: fromDealer.id, line_ids }))
  const paid = await expectOk<{ id: string }>(
    salesman.post('/payments', { party_id: ali.id, direction: 'in', amount: 500 }),
  )
  await expectOk(manager.put(`/payments/${paid.id}`, { amount: 500, notes: 'His son brought it', reason }))
  // This changes nothing, because no item has a lowest price.
  await expectOk(manager.post('/accessories/bulk-price', { field: 'min_price', amount: -100 }))
  // A payment that was made offline on the previous day.
  const headers = await keepOffline(1)
  await expectOk(salesman.post('/payments', { party_id: ali.id, direction: 'in', amount: 500 }, headers))

  expect(await countRows()).toBe(before)
})
