/*
 * Plays the trade at the counter: ordinary sales, credit, installments, exchanges, returns and a
 * corrected mistake. Most functions take a phone from goods.pickPhone, turn it into a line with
 * unitLine and post it with amounts that must add up to the price. The functions share
 * context.sales: sell appends phone sales that were paid in full, and acceptReturn removes one of
 * them to refund it. Everything else they need to know is read from the server at the time of the
 * call.
 */
import type { ItemRow } from '../../../contract/accessories/items.ts'
import { addDays } from '../../../contract/days.ts'
import { sumOf } from '../../../contract/money.ts'
import type { Party } from '../../../contract/parties.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import type { InstallmentRow } from '../../../contract/trade/installments.ts'
import type { SaleRequest, SavedSale } from '../../../contract/trade/sales.ts'
import { ensureCash } from '../accounts.ts'
import type { ShopDay } from '../days.ts'
import { choosePaymentDetails } from '../payment-ways.ts'
import type { TradeContext } from './trade-context.ts'

/**
 * Hands over all accessories recorded for the phone. Without a price argument, asking_price must
 * not be null.
 */
export const unitLine = ({ id, asking_price, accessories }: Device, price = asking_price!) => ({
  device_id: id,
  price,
  warranty_days: 7,
  accessories_given: accessories.map(({ kind }) => kind),
})

/** Sells a phone with accessories, or only accessories. Customers who bargain are served by the manager, who may lower prices. */
export async function sell(context: TradeContext, day: ShopDay, withPhone: boolean) {
  const { manager, salesmen, goods, regulars, random } = context
  const itemsInStock = (await manager.get<ItemRow[]>('/accessories?sale_only=true')).filter(
    ({ qty }) => qty > 0,
  )
  // One or two different items, or fewer if the stock has no more. The quantity is always 1, which
  // is why the total below can simply add up unit prices.
  const misc = random
    .shuffle(itemsInStock)
    .slice(0, random.wholeNumber(1, 2))
    .map(({ id, name, price }) => ({ description: name, accessory_id: id, qty: 1, unit_price: price }))
  const phone = withPhone ? await goods.pickPhone() : undefined
  const discount = phone && random.chance(0.25) ? 500 : 0
  const devices = phone ? [unitLine(phone, phone.asking_price! - discount)] : []
  const total = sumOf(devices, (line) => line.price) + sumOf(misc, (line) => line.unit_price)
  // Without a phone and with no accessories in stock there is nothing to sell.
  if (!total) return

  const customer = phone && random.chance(0.5) ? random.pick(regulars) : undefined
  // Only a regular who buys a phone can get udhaar, since the debt needs a party to stand against.
  // A phone at 47,500 and a cover at 400 make 47,900; with 5,000 udhaar, 42,900 is paid now.
  const udhaar = customer && random.chance(0.3) ? random.wholeNumber(2_000, 12_000, 500) : 0
  const paid = total - udhaar
  const paymentDetails = random.chance(0.3)
    ? choosePaymentDetails(random, { amount: paid, direction: 'in', day: day.date })
    : undefined
  // The discount decides who sells: the manager if there is one, otherwise a random salesman.
  // Payment details are sent only for the method 'online'; any other choice sends null.
  const sale = await (discount ? manager : random.pick(salesmen)).post<SavedSale>('/sales', {
    party_id: customer?.id ?? null,
    devices,
    misc,
    paid,
    payment: paymentDetails?.method === 'online' ? paymentDetails : null,
    due_date: udhaar ? addDays(day.date, 10) : null,
  } satisfies SaleRequest)
  // acceptReturn pays money back for these sales, so one with an open udhaar must stay out.
  if (phone && !udhaar) context.sales.push(sale)
}

/**
 * According to the old register, the shop owes two customers money. One of them buys a phone and pays only the rest. The money of
 * the other one is still with the shop.
 */
export async function sellToCustomerWithCredit({ manager, goods }: TradeContext) {
  const addCustomer = async (name: string, phone: string, amount: number) => {
    const { id } = await manager.post<Party>('/parties', { name, phone, kinds: ['customer'], city: 'Lahore' })
    // With party_owes false, the amount is what the shop owes the customer.
    await manager.post(`/ledger/parties/${id}/opening-balance`, { party_owes: false, amount })
    return id
  }
  await addCustomer('Master Sharif', '03217700462', 8_000)
  const party_id = await addCustomer('Chaudhry Aslam', '03217700461', 12_000)
  const phone = await goods.pickPhone()
  // The khata part equals the opening balance of 12,000, so the credit is used up: for a phone at
  // 48,000 the customer pays 36,000.
  await manager.post('/sales', {
    party_id,
    devices: [unitLine(phone)],
    paid: phone.asking_price! - 12_000,
    from_khata: 12_000,
  } satisfies SaleRequest)
}

/** Sells a phone on installments, at a higher price. Only the first four regular customers buy on installments. */
export async function sellOnInstallments({ manager, goods, regulars, random }: TradeContext) {
  const phone = await goods.pickPhone()
  // At an asking price of 50,000 the installment price lies between 57,500 and 60,000. The down
  // payment is a quarter to about a third of that higher price.
  const price = random.wholeNumber(phone.asking_price! * 1.15, phone.asking_price! * 1.2, 500)
  await manager.post('/sales', {
    party_id: random.pick(regulars.slice(0, 4)).id,
    devices: [unitLine(phone, price)],
    paid: random.wholeNumber(price * 0.25, price * 0.35, 1_000),
    installments: {
      months: random.pick([3, 6, 6, 12]),
      due_day: 10,
      guarantor_name: 'Haji Sharif',
      guarantor_phone: '03004400311',
    },
  } satisfies SaleRequest)
}

/** Customers pay some of the installments that are due, and one customer settles his udhaar. */
export async function collectDues({ salesmen, regulars, random }: TradeContext) {
  const salesman = random.pick(salesmen)
  for (const plan of await salesman.get<InstallmentRow[]>('/installments?view=today'))
    if (random.chance(0.5))
      await salesman.post(`/installments/${plan.id}/collect`, { amount: plan.next_amount })
  // Skip the first four customers, who pay in installments.
  const { id, balance } = await salesman.get<Party>(`/parties/${random.pick(regulars.slice(4)).id}`)
  // A positive balance is what the customer owes. At zero or below there is nothing to collect.
  if (balance > 0) await salesman.post('/payments', { party_id: id, direction: 'in', amount: balance })
}

export async function exchange({ manager, goods, regulars, random }: TradeContext) {
  const phone = await goods.pickPhone()
  // The old phone is always the first model in the table. It exists only in memory until the
  // exchange is posted.
  const oldPhone = goods.newPhone(goods.models[0]!, { fromCustomer: true })
  // A phone at 48,000 against an old one at 15,500 leaves 32,500 to pay. If the old one is worth
  // more, the sign is turned and the shop refunds the rest.
  const difference = phone.asking_price! - oldPhone.cost
  await manager.post('/exchanges', {
    party_id: random.pick(regulars).id,
    trade_in: [oldPhone],
    devices: [{ device_id: phone.id, price: phone.asking_price }],
    ...(difference > 0 ? { paid: difference } : { refund: -difference }),
  })
  // The override needs the id that the server gave the old phone, so it is looked up by its new
  // IMEI.
  const [tradedInPhone] = await manager.get<Device[]>(`/devices?q=${oldPhone.device.imei1}`)
  await manager.post(`/devices/${tradedInPhone!.id}/verification/override`, { reason: 'Purana gahak hai' })
}

/** A customer returns one of the phones that were sold last. If he only changed his mind, the shop keeps a part of the price. */
export async function acceptReturn({ manager, sales, random }: TradeContext) {
  // Takes the third newest sale, or the oldest if there are fewer than three: with five sales,
  // index 2. Removing it from the list prevents a second return of the same sale.
  const [sale] = sales.splice(Math.max(0, sales.length - 3), 1)
  if (!sale) return
  const line = sale.lines[0]!
  // Refund and kept amount always add up to the line's net total: 48,000 splits into 46,500 and
  // 1,500.
  const cut = random.chance(0.6) ? 1_500 : 0
  // Comes before the refund and asks for the full net total, which covers the case without a cut
  // too.
  await ensureCash(manager, line.net_total)
  await manager.post('/returns/sale', {
    invoice_id: sale.id,
    line_ids: [line.id],
    settlement: 'refund',
    refund_amount: line.net_total - cut,
    kept_amount: cut,
    ...(cut
      ? { reason_code: 'changed_mind' }
      : { reason_code: 'not_as_told', reason: 'Rang doosra chahiye tha' }),
  })
}

/**
 * The first salesman enters 5,000 instead of 500, the manager voids that sale, and the same
 * salesman enters it again with the right price.
 */
export async function correctWrongSale({ manager, salesmen }: TradeContext) {
  const misc = [{ description: 'Software aur data transfer', qty: 1, unit_price: 5_000 }]
  const wrongSale = await salesmen[0]!.post<SavedSale>('/sales', { misc, paid: 5_000 } satisfies SaleRequest)
  await manager.post(`/sales/${wrongSale.id}/void`, { reason: 'Ek sifar zyada lag gaya' })
  await salesmen[0]!.post('/sales', {
    misc: [{ ...misc[0]!, unit_price: 500 }],
    paid: 500,
  } satisfies SaleRequest)
}
