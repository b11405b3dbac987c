import { onTestFinished, vi } from 'vitest'
import type { CashAccount } from '../../contract/money/accounts.ts'
import type { ExpenseCategory } from '../../contract/money/expenses.ts'
import type { Sale } from '../../contract/trade/sales.ts'
import { sql } from '../core/database/database.ts'
import {
  addParty,
  buy,
  enterItem,
  enterPhone,
  expectOk,
  itemLine,
  phoneLine,
  sell,
  unitLine,
} from './goods.ts'
import { startShop, testApp } from './shop.ts'

export const exampleDays = ['2025-03-03', '2025-03-04', '2025-03-05', '2025-03-06'] as const

/** Sets the clock to a time in the shop until the test ends. Users stay signed in. */
export async function travelTo(day: string, time = '10:00') {
  await setClock(day, time)
  onTestFinished(() => void vi.useRealTimers())
}

/** Sets the clock to a day. The caller must reset the clock. */
export async function setClock(day: string, time = '10:00') {
  const { database } = await testApp()
  await database.transaction((tx) => tx.run(sql`update sign_in_token set expires_at = 'infinity'`))
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(`${day}T${time}:00+05:00`) })
}

/**
 * Creates a small shop through the real routes. All its figures were calculated by hand. This function simulates the first day.
 * Call `secondDay`, `thirdDay` and `fourthDay` one after the other, and read the reports in between.
 *
 *                        day 1     day 2     day 3
 *   net sales                0   144,100   -48,000
 *   cost of goods            0   120,450   -40,000
 *   expenses               500    10,000       150
 *   repairs, other income    0         0     3,150
 *   net profit            -500    13,650    -5,000
 *   money in           100,000   158,590     2,200
 *   money out           51,500    63,500    36,100
 *   money at its end    48,500   143,590   109,690
 *   to get               5,000    18,600     8,200
 *   to give             40,500    20,000    20,400
 *   stock              121,500     1,050    40,750
 */
export async function startWorkedExample() {
  await travelTo(exampleDays[0])
  const shop = await startShop()
  const { owner } = shop
  const [galla, bank] = await expectOk<[CashAccount, CashAccount]>(owner.get('/ledger/accounts'))
  const categories = await expectOk<ExpenseCategory[]>(owner.get('/expenses/categories'))
  const spend = (key: string, amount: number) =>
    expectOk<{ id: string }>(
      owner.post('/expenses', {
        category_id: categories.find((category) => category.key === key)?.id,
        amount,
      }),
    )
  const pay = (party: { id: string }, direction: 'in' | 'out', amount: number, options = {}) =>
    expectOk(owner.post('/payments', { party_id: party.id, direction, amount, ...options }))
  const [bilal, hamza, ali, sana] = [
    await addParty(owner, 'Bilal'),
    await addParty(owner, 'Hamza'),
    await addParty(owner, 'Ali'),
    await addParty(owner, 'Sana'),
  ]

  await expectOk(
    owner.patch('/shops/current', { tax_enabled: true, tax_rate: 18, phones_tax_at_import: true }),
  )
  await expectOk(owner.patch(`/ledger/accounts/${galla.id}`, { opening_balance: 100_000 }))
  const a = await enterPhone(owner, { cost_price: 30_000, asking_price: 36_000 })
  await expectOk(
    owner.post(`/ledger/parties/${bilal.id}/opening-balance`, { party_owes: true, amount: 5_000 }),
  )
  const purchase = await buy(owner, {
    party_id: hamza.id,
    devices: [
      await phoneLine(40_000, {}, { asking_price: 48_000 }),
      await phoneLine(50_000, {}, { asking_price: 60_000 }),
    ],
    misc: [{ description: 'Shopping bags', qty: 1, unit_cost: 500 }],
    paid: 50_000,
  })
  const [b, c] = purchase.lines.map((line) => ({ id: line.device_id! })) as [{ id: string }, { id: string }]
  const cable = await enterItem(owner, { opening_qty: 0 })
  await buy(owner, { party_id: hamza.id, misc: [itemLine(cable, 10, 150)], paid: 1_500 })

  const bills = { ali: '', walkIn: '', sana: '' }
  async function secondDay() {
    await travelTo(exampleDays[1])
    const saleToAli = await sell(owner, {
      party_id: ali.id,
      devices: [unitLine(b, 48_000)],
      misc: [itemLine(cable, 2, 300)],
      paid: 30_000,
      payment: { method: 'online', bank: 'Easypaisa' },
    })
    const saleToWalkIn = await sell(owner, {
      devices: [unitLine(a, 36_000)],
      misc: [itemLine(cable, 1, 500)],
      tax_rate: 18,
      paid: 36_590,
    })
    const saleToSana = await sell(owner, {
      party_id: sana.id,
      devices: [unitLine(c, 60_000)],
      discount: 1_000,
    })
    Object.assign(bills, { ali: saleToAli.id, walkIn: saleToWalkIn.id, sana: saleToSana.id })
    await pay(ali, 'in', 8_000)
    await expectOk(
      owner.post('/ledger/transfers', { from_account_id: galla.id, to_account_id: bank.id, amount: 25_000 }),
    )
    await pay(hamza, 'out', 20_500, { payment: { method: 'online', bank: 'Meezan' } })
    await spend('rent', 10_000)
    await spend('owner_drawing', 5_000)
    await pay(bilal, 'out', 3_000, { purpose: 'lending' })
  }

  async function thirdDay() {
    await travelTo(exampleDays[2])
    const { lines } = await expectOk<Sale>(owner.get(`/sales/${bills.ali}`))
    const returnRequest = {
      invoice_id: bills.ali,
      line_ids: [lines.find((line) => line.device_id)?.id],
      settlement: 'refund',
    }
    await expectOk(
      owner.post('/returns/sale', {
        ...returnRequest,
        refund_amount: 35_400,
        kept_amount: 2_000,
        item_condition: 'ok',
      }),
    )

    const zain = await addParty(owner, 'Zain')
    const lab = await addParty(owner, 'Chip Masters', { kinds: ['technician'] })
    const create = (path: string, body: object) => expectOk<{ id: string }>(owner.post(path, body))
    const { id } = await create('/repairs', {
      party_id: zain.id,
      device_desc: 'Oppo A57',
      fault_codes: ['screen'],
      advance: 1_000,
    })
    const repairPath = `/repairs/${id}`
    await expectOk(owner.put(`${repairPath}/parts`, [itemLine(cable, 1, 400)]))
    await expectOk(owner.patch(repairPath, { labour: 1_500 }))
    const labTrip = await create(`${repairPath}/lab`, { lab_party_id: lab.id })
    await create(`${repairPath}/lab/${labTrip.id}/back`, { outcome: 'fixed', final_cost: 600, paid_now: 200 })
    await create(`${repairPath}/deliver`, { paid: 700 })

    await create(`/accessories/${cable.id}/adjust`, { qty_delta: -1, note: 'Lost' })
    await create(`/expenses/${(await spend('tea', 500)).id}/void`, { reason: 'A mistake' })
  }

  async function fourthDay() {
    await travelTo(exampleDays[3])
    await expectOk(owner.post(`/sales/${bills.sana}/void`, { reason: 'Entered twice' }))
  }

  /** Pays the sales tax that was collected so far to the government: 90 rupees. */
  const payTax = () => spend('tax_payable', 90)

  return {
    shop,
    owner,
    galla,
    bank,
    people: { bilal, hamza, ali, sana },
    units: { a, b, c },
    cable,
    bills,
    secondDay,
    thirdDay,
    fourthDay,
    payTax,
  }
}
