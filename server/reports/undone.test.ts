import { expect, test } from 'vitest'
import { addDays, type Day } from '../../contract/days.ts'
import type { ExpenseCategory } from '../../contract/money/expenses.ts'
import type { AuditInventory } from '../../contract/reports/audit-goods.ts'
import { checkBooks } from '../testing/books.ts'
import {
  addParty,
  aPhone,
  aSale,
  buy,
  enterItem,
  enterPhone,
  expectOk,
  itemLine,
  phoneLine,
  sell,
  unitLine,
} from '../testing/goods.ts'
import { checkClosedDays } from '../testing/history/branch-checks.ts'
import { expectSameReports, readReports } from '../testing/reports.ts'
import { csv, uploadSheet } from '../testing/sheets.ts'
import { startShop } from '../testing/shop.ts'
import { exampleDays, travelTo } from '../testing/worked-example.ts'

const reason = 'Typed twice'

/** Creates a shop that has traded for three days. On the fourth day, a test enters records and dates them back to the second. */
async function startLate({ isClosed = false } = {}) {
  await travelTo(exampleDays[0])
  const shop = await startShop()
  const { owner } = shop
  const [ali, cable] = [await addParty(owner, 'Ali'), await enterItem(owner)]
  const phones = [await enterPhone(owner), await enterPhone(owner)] as const
  await sell(owner, { party_id: ali.id, devices: [unitLine(await enterPhone(owner), 45_000)], paid: 5_000 })
  await travelTo(exampleDays[2])
  if (isClosed) await expectOk(owner.post('/expenses/day-close', { counted: 5_000 }))
  await travelTo(exampleDays[3])
  return {
    ...shop,
    ali,
    cable,
    phones,
    category: (await expectOk<ExpenseCategory[]>(owner.get('/expenses/categories')))[0]!,
  }
}
type Late = Awaited<ReturnType<typeof startLate>>

/** Each function enters a record with an old date, and returns the URL that voids it. */
const entries: [string, (late: Late) => Promise<string>][] = [
  [
    'an expense',
    async ({ owner, category }) => {
      const spent = { category_id: category.id, amount: 900 }
      const { id } = await expectOk<{ id: string }>(owner.post('/expenses', spent))
      await expectOk(owner.put(`/expenses/${id}`, { ...spent, date: exampleDays[1] }))
      return `/expenses/${id}/void`
    },
  ],
  [
    'a payment',
    async ({ owner, ali }) => {
      const money = { party_id: ali.id, direction: 'in', amount: 700 }
      const { id } = await expectOk<{ id: string }>(owner.post('/payments', money))
      const dated = await expectOk<{ id: string }>(
        owner.put(`/payments/${id}`, { amount: 800, date: exampleDays[1], reason }),
      )
      return `/payments/${dated.id}/void`
    },
  ],
  [
    'an old balance',
    async ({ owner, ali }) => {
      const old = { party_owes: true, amount: 3_000, as_of: exampleDays[1] }
      const { group_id } = await expectOk<{ group_id: string }>(
        owner.post(`/ledger/parties/${ali.id}/opening-balance`, old),
      )
      return `/ledger/opening-balances/${group_id}/undo`
    },
  ],
  [
    'a purchase, edited since',
    async ({ owner, ali, cable }) => {
      const bill = {
        kind: 'supplier',
        party_id: ali.id,
        paid: 20_000,
        purchased_at: `${exampleDays[1]}T10:00:00+05:00`,
      } as const
      const devices = [await phoneLine(38_000)]
      const bought = await buy(owner, { ...bill, devices, misc: [itemLine(cable, 5, 170)] })
      const edited = await expectOk<{ id: string }>(
        owner.post(`/purchases/${bought.id}/replace`, { ...bill, devices, reason }),
      )
      return `/purchases/${edited.id}/void`
    },
  ],
  [
    'an import',
    async (late) => {
      const rows = late.phones.map(({ imei1 }) => `${imei1},46000,46000,${exampleDays[1]}`)
      const { body } = await uploadSheet(late, 'import/sales', csv('IMEI,Sale price,Paid,Date', ...rows))
      expect(body.created, JSON.stringify(body)).toMatchObject({ invoices: 2 })
      const [made] = (await late.owner.get('/bulk/imports')).body
      return `/bulk/imports/${made.id}/undo`
    },
  ],
]

test.each([{ isClosed: false }, { isClosed: true }])(
  'all reports are unchanged after backdated entries are undone, with the day closed: $isClosed',
  { timeout: 120_000 },
  async (how) => {
    const late = await startLate(how)
    const { id, owner } = late
    const undo = (path: string) => expectOk(owner.post(path, path.startsWith('/bulk') ? {} : { reason }))
    const look = async (...asked: Day[]) => {
      await checkClosedDays(id)
      await checkBooks(id)
      return readReports(owner, asked)
    }
    const before = await look(exampleDays[1], exampleDays[3])
    const sheet = async () => (await owner.get(`/reports/balance-sheet?as_of=${exampleDays[1]}`)).body
    const thatDay = await sheet()
    for (const [name, enter] of entries) {
      await undo(await enter(late))
      expectSameReports(await look(exampleDays[1], exampleDays[3]), before, name)
    }
    const made: string[] = []
    for (const [, enter] of entries) made.push(await enter(late))
    if (how.isClosed) await expectOk(owner.post('/expenses/day-close', { counted: 0 }))
    await travelTo(addDays(exampleDays[3], 1))
    for (const way of made.toReversed()) await undo(way)
    expect(await sheet(), 'the balance sheet after the entries are undone a day later').toEqual(thatDay)
    await checkClosedDays(id)
    await checkBooks(id)
  },
)

test("the balance sheet of a past day doesn't change if a bill of that day is edited and deleted later", async () => {
  await travelTo(exampleDays[0])
  const { owner } = await startShop()
  const [ali, phone] = [await addParty(owner), await enterPhone(owner)]
  const goods = { party_id: ali.id, devices: [unitLine(phone, 45_000)], paid: 45_000 }
  const sale = await sell(owner, goods)
  const look = async () => (await owner.get(`/reports/balance-sheet?as_of=${exampleDays[0]}`)).body
  const originalBalanceSheet = await look()
  await travelTo(exampleDays[1])
  const edited = await expectOk<{ id: string }>(owner.post(`/sales/${sale.id}/replace`, { ...goods, reason }))
  await travelTo(exampleDays[2])
  await expectOk(owner.post(`/sales/${edited.id}/void`, { reason }))
  expect(await look()).toEqual(originalBalanceSheet)
})

test("the stock report of a past day keeps a phone's earlier seller after backdated entries are deleted", async () => {
  await travelTo(exampleDays[0])
  const { owner } = await startShop()
  const [device, ali] = [await aPhone(), await addParty(owner)]
  const bought = await buy(owner, { party_id: ali.id, devices: [{ device, cost: 40_000 }] })
  await travelTo(exampleDays[2])
  const line_ids = bought.lines.map(({ id }) => id)
  await expectOk(owner.post('/returns/purchase', { purchase_id: bought.id, line_ids }))
  const phone = await enterPhone(owner, device)
  const sellers = async () =>
    (await expectOk<AuditInventory>(owner.get(`/shop-audit/inventory?as_of=${exampleDays[1]}`))).by_supplier
  expect(await sellers()).toMatchObject([{ name: 'Ali', count: 1 }])

  const sale = aSale({ devices: [unitLine(phone, 45_000)] })
  const late = { 'idempotency-key': 'late', 'x-made-at': `${exampleDays[1]}T10:00:00+05:00` }
  const sold = await expectOk<{ id: string }>(owner.post('/sales', sale, late))
  await expectOk(owner.post(`/sales/${sold.id}/void`, { reason }))
  expect(await sellers(), 'after a backdated sale is deleted').toMatchObject([{ name: 'Ali', count: 1 }])

  await sell(owner, sale)
  const purchased_at = `${exampleDays[1]}T10:00:00+05:00`
  const again = await buy(owner, { devices: [{ device, cost: 38_000 }], purchased_at })
  await expectOk(owner.post(`/purchases/${again.id}/void`, { reason }))
  expect(await sellers(), 'after a backdated purchase is deleted').toMatchObject([{ name: 'Ali', count: 1 }])
})
