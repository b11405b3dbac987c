import { expect, test } from 'vitest'
import type { CashAccount } from '../contract/money/accounts.ts'
import { openPage, startServer } from './harness.ts'
import { createShop } from './page-actions.ts'

const imei = '356938035643809'
const counters = [
  { language: 'ur', width: 390 },
  { language: 'en', width: 1440 },
] as const

/** A phone was bought from Hamza for 40,000 and paid. Usman is a customer. */
async function openShop(look: (typeof counters)[number]) {
  const visit = await openPage(await startServer(), look)
  const counter = await createShop(visit)
  const { api } = counter
  const [model] = await api('/catalogue/models?q=Galaxy A15')
  const hamza = await api('/parties', { name: 'Hamza Traders', kinds: ['supplier'] })
  const bank = await api('/ledger/accounts', { kind: 'bank', name: 'Bank' })
  const usman = await api('/parties', { name: 'Usman Ghani', kinds: ['customer'] })
  const device = { brand_id: model.brand_id, model_id: model.id, imei1: imei, condition: 'box_pack' }
  const devices = [{ device, cost: 40_000, asking_price: 45_000 }]
  const purchase = await api('/purchases', { kind: 'supplier', party_id: hamza.id, devices, paid: 40_000 })
  const unit = purchase.lines[0].device_id
  async function balances() {
    const accounts: CashAccount[] = await api('/ledger/accounts')
    const inBank = accounts.find(({ id }) => id === bank.id)
    return { cash: accounts[0]!.balance, bank: inBank!.balance }
  }
  return {
    ...visit,
    ...counter,
    purchase,
    unit,
    usman,
    bank,
    go: (path: string) => visit.page.goto(`${visit.server.baseUrl}${path}`),
    state: async () => ({
      phone: (await api(`/devices/${unit}`)).status,
      ...(await balances()),
      khata: (await api(`/parties/${usman.id}`)).balance,
    }),
  }
}

test.each(counters)(
  'a phone that a customer returned with a cut can go back to its dealer, and that return can be undone ($language)',
  async (look) => {
    const { page, say, go, tap, write, state, purchase, unit } = await openShop(look)
    await go('/sale/new')
    await page.getByText(imei).click()
    await page.getByText('Usman Ghani').click()
    await tap('sale.complete')
    await tap('confirm.go')
    await page.getByText(say('sale.created')).waitFor()

    await go('/return/new')
    await page.getByText(imei).click()
    await tap('ret.reason.fault')
    await write('counter.giveBack', '43000')
    await tap('counter.returnBtn')
    await tap('ret.cf.confirm')
    await page.getByText(say('counter.returnDone')).waitFor()
    expect(await state()).toEqual({ phone: 'in_stock', cash: -38_000, bank: 0, khata: 0 })

    await go(`/purchases/${purchase.id}?return=${unit}`)
    await write('pret.cut', '500')
    await tap('pret.confirm')
    await tap('ret.cf.confirm')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    expect(await state()).toEqual({ phone: 'returned_to_supplier', cash: 1500, bank: 0, khata: 0 })

    await go('/returns')
    await page.getByText(say('ret.toSuppliers')).click()
    await page.getByTestId('bill-delete').click()
    await page.getByTestId('pv-undo-note').waitFor()
    await write('common.reason', 'He did not take it')
    await page.getByTestId('bill-delete-confirm').click()
    await page.getByText(say('ret.after.undone')).waitFor()
    expect(await state()).toEqual({ phone: 'in_stock', cash: -38_000, bank: 0, khata: 0 })
  },
)

test.each(counters)(
  'editing a return keeps the account of its refund, and pays out only the difference ($language)',
  async (look) => {
    const { page, say, go, tap, write, api, state, unit, usman, bank } = await openShop(look)
    const devices = [{ device_id: unit, price: 45_000 }]
    const sale = await api('/sales', { party_id: usman.id, devices, paid: 45_000 })
    const money = { settlement: 'refund', refund_amount: 43_000, kept_amount: 2000, cash_account_id: bank.id }
    const { id } = await api('/returns/sale', { invoice_id: sale.id, line_ids: [sale.lines[0].id], ...money })
    const before = { phone: 'in_stock', cash: 5000, bank: -43_000, khata: 0 }
    expect(await state()).toEqual(before)

    const successNotice = page.getByRole('alert').filter({ hasText: say('counter.returnDone') })
    async function correct() {
      await write('ret.fix.why', 'Looked at it again')
      await tap('counter.returnBtn')
      await tap('ret.cf.confirm')
      return successNotice.innerText()
    }
    await go(`/return/new?replace=${id}`)
    await tap('ret.cond.damaged')
    expect(await correct()).not.toMatch(/,000/)
    expect(await state()).toEqual({ ...before, phone: 'faulty' })

    await tap('ret.seeAll')
    await page.getByText('SR-000002').click()
    await tap('ret.x.edit')
    await write('counter.giveBack', '44500')
    expect(await correct()).toContain('1,500')
    expect(await state()).toEqual({ ...before, phone: 'faulty', bank: -44_500 })
  },
)

test.each(counters)(
  'deleting an exchange that was partly on udhaar restores the stock, the cash and the khata ($language)',
  async (look) => {
    const { page, say, go, tap, write, addPhone, state } = await openShop(look)
    const before = await state()
    await go('/exchange/new')
    await page.getByText('Usman Ghani').click()
    await tap('common.next')
    await addPhone('490154203237518', '20000', 'exchange.addOld')
    await tap('common.next')
    await tap('exchange.pickNew')
    await page.getByText(imei).click()
    await tap('common.next')
    await write('sale.paidNow', '15000')
    await tap('exchange.confirm')
    await page.getByText(say('exchange.done')).waitFor()
    await page.getByText('Rs. 10,000', { exact: true }).waitFor()
    expect(await state()).toEqual({ phone: 'sold', cash: -25_000, bank: 0, khata: 10_000 })

    await tap('exchange.viewBill')
    await tap('del.deleteExchange')
    await write('common.reason', 'Entered twice')
    await page.getByTestId('bill-delete-confirm').click()
    await expect.poll(state).toEqual(before)
  },
)
