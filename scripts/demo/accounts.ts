/*
 * Moves the demo shop's money between the drawer, the banks and the wallets with ledger requests.
 * No balance is kept here: an action reads the accounts when it runs, because other demo parts
 * move money in between. The function returned at the end only plans these actions for their
 * hours. `ensureCash` is shared with the expenses, khatas and lending, which call it before they
 * pay out cash.
 */
import type { CashAccount, CashAccountRequest, TransferRequest } from '../../contract/money/accounts.ts'
import type { DayClosePreview } from '../../contract/money/expenses.ts'
import type { DemoPart } from './days.ts'
import { createSeededRandom } from './seeded-random.ts'
import type { Colleague } from './staff.ts'

type MoneyAccounts = Record<'drawer' | 'bank' | CashAccount['kind'], CashAccount>

/**
 * The list is reversed because `Object.fromEntries` keeps the last entry of a repeated key. So the
 * first listed account of a kind wins, and a second bank account doesn't replace the first one. A
 * kind without an account is undefined here, despite the cast.
 */
async function readMoneyAccounts(colleague: Colleague): Promise<MoneyAccounts> {
  const accounts = await colleague.get<CashAccount[]>('/ledger/accounts')
  const accountByKind = Object.fromEntries([...accounts].reverse().map((account) => [account.kind, account]))
  return { ...accountByKind, drawer: accountByKind.cash } as MoneyAccounts
}

const transfer = (colleague: Colleague, from: CashAccount, to: CashAccount, amount: number, note: string) =>
  colleague.post<{ id: string }>('/ledger/transfers', {
    from_account_id: from.id,
    to_account_id: to.id,
    amount,
    note,
  } satisfies TransferRequest)

/** Makes sure that the drawer has enough cash for a payment, if necessary with money from the bank. */
export async function ensureCash(colleague: Colleague, amount: number) {
  const { drawer, bank } = await readMoneyAccounts(colleague)
  // 10,000 rupees should remain after the payment. For 95,000 with 60,000 in the drawer, 45,000
  // are missing; rounded up to full 10,000s, 50,000 come from the bank, and 15,000 are left after
  // paying.
  const missingCash = amount + 10_000 - drawer.balance
  if (missingCash > 0)
    await transfer(colleague, bank, drawer, Math.ceil(missingCash / 10_000) * 10_000, 'Bank se nikale')
}

/** The shop's money accounts. Surplus cash goes from the drawer to the bank, and the cash is counted every evening. */
export const accounts: DemoPart = async ({ owner, manager }) => {
  const random = createSeededRandom('accounts')
  const { drawer, bank } = await readMoneyAccounts(owner)
  await owner.patch(`/ledger/accounts/${drawer.id}`, { opening_balance: 86_500 })
  await owner.patch(`/ledger/accounts/${bank.id}`, { name: 'Meezan Bank', opening_balance: 742_300 })
  const otherAccounts: CashAccountRequest[] = [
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
  for (const account of otherAccounts) await owner.post('/ledger/accounts', account)

  const depositAtBank = async () => {
    const moneyAccounts = await readMoneyAccounts(manager)
    // Leaves at least 40,000 in the drawer. From 93,700, the surplus of 53,700 is rounded down to
    // 50,000. Below a balance of 80,000, nothing is taken to the bank.
    const surplus = Math.floor((moneyAccounts.drawer.balance - 40_000) / 5_000) * 5_000
    if (surplus >= 40_000)
      await transfer(manager, moneyAccounts.drawer, moneyAccounts.bank, surplus, 'Bank mein jama')
    for (const [kind, note] of [
      ['cheque', 'Cheque clear ho gaye'],
      ['remittance', 'Bahar se paise aa gaye'],
    ] as const) {
      const pendingAccount = moneyAccounts[kind]
      // A shop may have no account of this kind yet. Then the comparison with undefined is false,
      // and nothing is transferred.
      if (pendingAccount?.balance > 0)
        await transfer(manager, pendingAccount, moneyAccounts.bank, pendingAccount.balance, note)
    }
  }
  const transferFromWallets = async () => {
    const moneyAccounts = await readMoneyAccounts(owner)
    for (const wallet of [moneyAccounts.easypaisa, moneyAccounts.jazzcash]) {
      // Keeps at least 5,000 in the wallet: 31,400 gives a transfer of 26,000. Wallets with less
      // than 25,000 are left alone.
      const surplus = Math.floor((wallet.balance - 5_000) / 1_000) * 1_000
      if (surplus >= 20_000)
        await transfer(owner, wallet, moneyAccounts.bank, surplus, `${wallet.name} se bank mein`)
    }
  }
  const transferAndReverse = async () => {
    // Picks the accounts by position, so the list must start with the drawer, followed by the two
    // banks.
    const [, bank, otherBank] = await owner.get<CashAccount[]>('/ledger/accounts')
    const { id } = await transfer(owner, bank!, otherBank!, 25_000, 'HBL mein dalne hain')
    await owner.post(`/ledger/groups/${id}/reverse`, { reason: 'Bank ne wapas kar diye' })
  }
  const closeDay = async () => {
    const { expected } = await manager.get<DayClosePreview>('/expenses/day-close/preview')
    // On every other evening, the counted cash differs by some rupees. Rarely, 500 rupees are missing.
    const difference = random.chance(0.5) ? 0 : random.chance(0.9) ? random.wholeNumber(-80, 60, 10) : -500
    // A negative difference could exceed a nearly empty drawer, and a count can't be below zero.
    await manager.post('/expenses/day-close', { counted: Math.max(0, expected + difference) })
  }

  return (day) => {
    if (day.weekday === 'Tue' || day.weekday === 'Fri') day.planAt(random.between(11.2, 12.5), depositAtBank)
    if (day.weekday === 'Sat') day.planAt(20, transferFromWallets)
    if (day.coversDayOfMonth(17)) day.planAt(17, transferAndReverse)
    // Comes before the bank deposit, which starts at 11.2 at the earliest, and before the day's
    // first expenses. It brings the drawer to at least 20,000.
    day.planAt(11.1, () => ensureCash(manager, 10_000))
    // On some evenings, nobody counts the cash.
    if (!day.isToday && random.chance(0.96)) day.planAt(21.8, closeDay)
  }
}
