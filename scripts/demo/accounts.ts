import type { CashAccount, CashAccountRequest, TransferRequest } from '../../contract/ledger/accounts.ts'
import type { DayClosePreview } from '../../contract/ledger/expenses.ts'
import type { Subject } from './days.ts'
import { createSeededRandom } from './seeded-random.ts'
import type { Colleague } from './staff.ts'

type Money = Record<'drawer' | 'bank' | CashAccount['kind'], CashAccount>

async function readMoney(colleague: Colleague): Promise<Money> {
  const accounts = await colleague.get<CashAccount[]>('/ledger/accounts')
  const known = Object.fromEntries([...accounts].reverse().map((account) => [account.kind, account]))
  return { ...known, drawer: known.cash } as Money
}

const move = (colleague: Colleague, from: CashAccount, to: CashAccount, amount: number, note: string) =>
  colleague.post<{ id: string }>('/ledger/transfers', {
    from_account_id: from.id,
    to_account_id: to.id,
    amount,
    note,
  } satisfies TransferRequest)

/** Makes sure that the drawer has enough cash for a payment, if necessary with money from the bank. */
export async function ensureCash(colleague: Colleague, amount: number) {
  const { drawer, bank } = await readMoney(colleague)
  const missing = amount + 10_000 - drawer.balance
  if (missing > 0) await move(colleague, bank, drawer, Math.ceil(missing / 10_000) * 10_000, 'Bank se nikale')
}

/** The shop's money accounts. Surplus cash goes from the drawer to the bank, and the cash is counted every evening. */
export const accounts: Subject = async ({ owner, manager }) => {
  const random = createSeededRandom('accounts')
  const { drawer, bank } = await readMoney(owner)
  await owner.patch(`/ledger/accounts/${drawer.id}`, { opening_balance: 86_500 })
  await owner.patch(`/ledger/accounts/${bank.id}`, { name: 'Meezan Bank', opening_balance: 742_300 })
  const others: CashAccountRequest[] = [
    {
      kind: 'bank',
      name: 'HBL',
      name_ur: 'ایچ بی ایل',
      account_no: '0042-79912345',
      opening_balance: 215_000,
    },
    {
      kind: 'easypaisa',
      name: 'Easypaisa',
      name_ur: 'ایزی پیسہ',
      account_no: owner.phone,
      opening_balance: 12_400,
    },
    {
      kind: 'jazzcash',
      name: 'JazzCash',
      name_ur: 'جاز کیش',
      account_no: manager.phone,
      opening_balance: 6_850,
    },
  ]
  for (const account of others) await owner.post('/ledger/accounts', account)

  const goToBank = async () => {
    const money = await readMoney(manager)
    const spare = Math.floor((money.drawer.balance - 40_000) / 5_000) * 5_000
    if (spare >= 40_000) await move(manager, money.drawer, money.bank, spare, 'Bank mein jama')
    for (const [kind, note] of [
      ['cheque', 'Cheque clear ho gaye'],
      ['remittance', 'Bahar se paise aa gaye'],
    ] as const) {
      const waiting = money[kind]
      if (waiting?.balance > 0) await move(manager, waiting, money.bank, waiting.balance, note)
    }
  }
  const emptyWallets = async () => {
    const money = await readMoney(owner)
    for (const wallet of [money.easypaisa, money.jazzcash]) {
      const spare = Math.floor((wallet.balance - 5_000) / 1_000) * 1_000
      if (spare >= 20_000) await move(owner, wallet, money.bank, spare, `${wallet.name} se bank mein`)
    }
  }
  const undoMove = async () => {
    const [, bank, other] = await owner.get<CashAccount[]>('/ledger/accounts')
    const { id } = await move(owner, bank!, other!, 25_000, 'HBL mein dalne hain')
    await owner.post(`/ledger/groups/${id}/reverse`, { reason: 'Bank ne wapas kar diye' })
  }
  const closeDay = async () => {
    const { expected } = await manager.get<DayClosePreview>('/expenses/day-close/preview')
    // On every other evening, the counted cash differs by some rupees. Rarely, 500 rupees are missing.
    const difference = random.chance(0.5) ? 0 : random.chance(0.9) ? random.round(-80, 60, 10) : -500
    await manager.post('/expenses/day-close', { counted: Math.max(0, expected + difference) })
  }

  return (day) => {
    if (day.weekday === 'Tue' || day.weekday === 'Fri') day.at(random.between(11.2, 12.5), goToBank)
    if (day.weekday === 'Sat') day.at(20, emptyWallets)
    if (day.isDue(17)) day.at(17, undoMove)
    day.at(11.1, () => ensureCash(manager, 10_000))
    // On some evenings, nobody counts the cash.
    if (!day.isToday && random.chance(0.96)) day.at(21.8, closeDay)
  }
}
