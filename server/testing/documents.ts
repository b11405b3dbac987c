import { randomUUID } from 'node:crypto'
import { type Day, shopDay } from '../../contract/days.ts'
import { toPaisa } from '../../contract/money.ts'
import { credit, debit, postEntry, reverseEntries } from '../books/ledger.ts'
import type { Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'
import { changeDebt, createDebt, deleteDebt, findDebt, moveDebtToParty } from '../money/debts.ts'
import { type TestShop, testApp } from './shop.ts'

export type DocumentType = 'invoice' | 'purchase' | 'repair' | 'lab'

/** Creates a document without its goods: only the amount on the khata, and the debt. */
export async function addDocument(
  shop: TestShop,
  type: DocumentType,
  firstParty: string,
  rupees: number,
  due_date?: Day,
) {
  const { database } = await testApp()
  const inTransaction = (work: (tx: Transaction, asker: Asker) => Promise<void>) => {
    const at = new Date()
    const asker = { shop: shop.id, user: { id: shop.owner.id }, at, day: shopDay(at) } as Asker
    return database.transaction((tx) => work(tx, asker))
  }
  const document = { id: randomUUID(), no: type }
  let party = firstParty
  let amount = 0
  const postToKhata = (tx: Transaction, asker: Asker, paisa: number) => {
    const owed = type === 'invoice' || type === 'repair' ? paisa : -paisa
    amount += paisa
    return postEntry(tx, asker, { type: 'other', document }, [
      debit({ party, movement: 'other' }, owed),
      credit('equity', owed),
    ])
  }
  await inTransaction(async (tx, asker) => {
    await postToKhata(tx, asker, toPaisa(rupees))
    await createDebt(tx, asker, {
      type,
      document,
      party,
      amount_paisa: toPaisa(rupees),
      due_date: due_date ?? null,
    })
  })
  return {
    id: document.id,
    change: (difference: number) =>
      inTransaction(async (tx, asker) => {
        await changeDebt(tx, asker, document.id, { difference_paisa: toPaisa(difference) })
        await postToKhata(tx, asker, toPaisa(difference))
      }),
    move: (to: string) =>
      inTransaction(async (tx, asker) => {
        const movedAmount = amount
        await postToKhata(tx, asker, -movedAmount)
        party = to
        await postToKhata(tx, asker, movedAmount)
        await moveDebtToParty(tx, asker, document.id, to)
      }),
    close: () =>
      inTransaction(async (tx, asker) => {
        await reverseEntries(tx, asker, document.id, { kind: 'void', reason: 'a mistake' })
        await deleteDebt(tx, asker, document.id)
      }),
    /** The amount that is still owed, in rupees. Negative: the other side owes it. */
    async open() {
      const debt = await database.snapshot((tx) => findDebt(tx, shop.id, document.id))
      return (debt!.due_paisa - debt!.credit_paisa) / 100
    },
  }
}
