import { expect, test } from 'vitest'
import type { CashAccount } from '../../contract/money/accounts.ts'
import { checkBooks } from '../testing/books.ts'
import { addParty, expectOk } from '../testing/goods.ts'
import { startShop } from '../testing/shop.ts'

test.each([
  { method: undefined, kind: 'cash', name: 'Cash (galla)' },
  { method: { method: 'online', bank: 'JazzCash' }, kind: 'jazzcash', name: 'JazzCash' },
  { method: { method: 'online', bank: 'Meezan Bank' }, kind: 'bank', name: 'Meezan 0123' },
  { method: { method: 'online', bank: 'HBL' }, kind: 'bank', name: 'Bank' },
  { method: { method: 'cheque', bank: 'HBL', reference: '0012' }, kind: 'cheque', name: 'Cheques' },
])(
  'a payment is booked to the account $name (method: $method.method, bank: $method.bank)',
  async ({ method, kind, name }) => {
    const { id, owner } = await startShop()
    const open = (account: object) => expectOk<CashAccount>(owner.post('/ledger/accounts', account))
    await open({ kind: 'bank', name: 'Meezan 0123' })
    // A deleted account stays in the database if it was used. It must get no new payment.
    const old = await open({ kind: 'jazzcash', name: 'Old wallet', opening_balance: 5 })
    await expectOk(owner.patch(`/ledger/accounts/${old.id}`, { opening_balance: 0 }))
    await expectOk(owner.delete(`/ledger/accounts/${old.id}`))

    const party_id = (await addParty(owner)).id
    await expectOk(owner.post('/payments', { party_id, direction: 'in', amount: 700, payment: method }))
    const accounts = (await owner.get('/ledger/accounts')).body
    expect(accounts.filter((account: CashAccount) => account.balance)).toMatchObject([
      { kind, name, balance: 700 },
    ])
    await checkBooks(id)
  },
)
