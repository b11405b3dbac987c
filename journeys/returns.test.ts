import { expect, test } from 'vitest'
import { atTheCounter } from './counter.ts'
import { openPage, startServer } from './product.ts'

const imei = '356938035643809'
const counters = [
  { language: 'ur', width: 390 },
  { language: 'en', width: 1440 },
] as const

/** A phone was bought from Hamza for 40,000 and paid. Usman is a customer. */
async function openShop(look: (typeof counters)[number]) {
  const visit = await openPage(await startServer(), look)
  const counter = await atTheCounter(visit)
  const { api } = counter
  const [model] = await api('/catalogue/models?q=Galaxy A15')
  const hamza = await api('/parties', { name: 'Hamza Traders', kinds: ['supplier'] })
  const usman = await api('/parties', { name: 'Usman Ghani', kinds: ['customer'] })
  const device = { brand_id: model.brand_id, model_id: model.id, imei1: imei, condition: 'box_pack' }
  const devices = [{ device, cost: 40_000, asking_price: 45_000 }]
  const purchase = await api('/purchases', { kind: 'supplier', party_id: hamza.id, devices, paid: 40_000 })
  const unit = purchase.lines[0].device_id
  return {
    ...visit,
    ...counter,
    purchase,
    unit,
    go: (path: string) => visit.page.goto(`${visit.server.address}${path}`),
    state: async () => ({
      phone: (await api(`/devices/${unit}`)).status,
      cash: (await api('/ledger/accounts'))[0].balance,
      khata: (await api(`/parties/${usman.id}`)).balance,
    }),
  }
}

test.each(counters)(
  'a phone is sold, taken back with a cut, and sent back to its dealer ($language)',
  async (look) => {
    const { page, say, go, tap, write, state, purchase, unit } = await openShop(look)
    await go('/sale/new')
    await page.getByText(imei).click()
    await page.getByText('Usman Ghani').click()
    await tap('sale.complete')
    await tap('confirm.go')
    await page.getByText(say('sale.created')).waitFor()

    async function takeBack(refund: string) {
      await write('counter.giveBack', refund)
      await tap('counter.returnBtn')
      await tap('ret.cf.confirm')
      await page.getByText(say('counter.returnDone')).waitFor()
      await tap('ret.seeAll')
    }
    await go('/return/new')
    await page.getByText(imei).click()
    await tap('ret.reason.fault')
    await takeBack('43000')
    expect(await state()).toEqual({ phone: 'in_stock', cash: -38_000, khata: 0 })

    await page.getByText('SR-000001').click()
    await tap('ret.x.edit')
    await write('ret.fix.why', 'The cut was 1,000')
    await takeBack('44000')
    await page.getByText('SR-000002').waitFor()
    expect(await state()).toEqual({ phone: 'in_stock', cash: -39_000, khata: 0 })

    await go(`/purchases/${purchase.id}?return=${unit}`)
    await write('pret.cut', '500')
    await tap('pret.confirm')
    await tap('ret.cf.confirm')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    expect(await state()).toEqual({ phone: 'returned_to_supplier', cash: 500, khata: 0 })

    await go('/returns')
    await page.getByText(say('ret.toSuppliers')).click()
    await page.getByTestId('bill-delete').click()
    await page.getByTestId('pv-undo-note').waitFor()
    await write('common.reason', 'He did not take it')
    await page.getByTestId('bill-delete-confirm').click()
    await page.getByText(say('ret.after.undone')).waitFor()
    expect(await state()).toEqual({ phone: 'in_stock', cash: -39_000, khata: 0 })
  },
)

test.each(counters)(
  'an old phone is exchanged for a new one, part on udhaar, and the exchange is deleted ($language)',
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
    await write('common.paid', '15000')
    await tap('exchange.confirm')
    await page.getByText(say('exchange.done')).waitFor()
    await page.getByTestId('balance-after').getByText('10,000').waitFor()
    expect(await state()).toEqual({ phone: 'sold', cash: -25_000, khata: 10_000 })

    await tap('exchange.viewBill')
    await tap('del.deleteExchange')
    await write('common.reason', 'Entered twice')
    await page.getByTestId('bill-delete-confirm').click()
    await expect.poll(state).toEqual(before)
  },
)
