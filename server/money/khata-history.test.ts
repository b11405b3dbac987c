import { expect, test } from 'vitest'
import { addDays, shopDay } from '../../contract/days.ts'
import { sql } from '../core/database/database.ts'
import { checkBooks } from '../testing/books.ts'
import { addDocument } from '../testing/documents.ts'
import { createSeededRandom } from '../testing/random.ts'
import { startShop, testApp } from '../testing/shop.ts'

/*
 * Tests khatas with random entries. The server decides which bill a payment pays, so the test checks only what a party owes and
 * what a reminder asks for, before and after each deed.
 */

interface Deed {
  undo: () => Promise<unknown>
  /** How the deed changes what the party owes, in rupees. */
  change: number
  /** The bill or the lent money has a due date in the future. */
  isForLater?: boolean
  /** Money from the party for which nobody has chosen a bill. */
  isPayment?: boolean
}

test('after random entries and deletions, a reminder never asks for money that is not owed or not due yet', {
  timeout: 180_000,
}, async () => {
  const { random, pick } = createSeededRandom()
  const shop = await startShop()
  const { owner } = shop
  const { database } = await testApp()
  const reason = 'a mistake'
  const later = addDays(shopDay(new Date()), 5)
  const addCustomer = async (name: string): Promise<string> =>
    (await owner.post('/parties', { name, kinds: ['customer'] })).body.id
  const sana = await addCustomer('Sana')

  for (let khataIndex = 0; khataIndex < 30; khataIndex++) {
    const party_id = await addCustomer('Ali')
    const story: string[] = []
    const deeds: Deed[] = []
    const read = async () => {
      const reminders = (await owner.get('/notifications/reminders')).body
      return {
        balance: (await owner.get(`/parties/${party_id}`)).body.balance as number,
        lending: (await owner.get(`/payments/lending/${party_id}`)).body.lending as number,
        due: (reminders.find((row: { party_id: string }) => row.party_id === party_id)?.due ?? 0) as number,
        open: await database.snapshot((tx) =>
          tx.list(sql`
            select document_id, rupees(due_paisa - credit_paisa) as open from debt
            where shop_id = ${shop.id} and party_id = ${party_id} and settled_paisa <> amount_paisa order by document_id`),
        ),
      }
    }

    const addRandomDeed = async (): Promise<Deed> => {
      const action = pick([
        'pay',
        'pay',
        'pay',
        'due',
        'free',
        'lending',
        'lending',
        'old',
        'bill',
        'bill',
        'charge',
        'return',
      ])
      const direction = pick(['in', 'in', 'out'] as const)
      const amount = action === 'due' ? (await read()).due || 1 : Math.ceil(random() * 9)
      const due_date = pick([undefined, later])
      story.push(`${action} ${direction} ${amount} ${due_date ?? ''}`)
      if (['pay', 'due', 'free', 'lending'].includes(action)) {
        const more = { free: { allocations: [] }, lending: { purpose: 'lending', due_date } }[action] ?? {}
        const side = action === 'due' ? 'in' : direction
        const { id } = (await owner.post('/payments', { party_id, direction: side, amount, ...more })).body
        return {
          undo: () => owner.post(`/payments/${id}/void`, { reason }),
          change: side === 'in' ? -amount : amount,
          isForLater: action === 'lending' && Boolean(due_date),
          isPayment: side === 'in' && (action === 'pay' || action === 'due'),
        }
      }
      const change = direction === 'in' ? amount : -amount
      if (action === 'old') {
        const request = { party_owes: direction === 'in', amount }
        const id = (await owner.post(`/ledger/parties/${party_id}/opening-balance`, request)).body.group_id
        return { undo: () => owner.post(`/ledger/opening-balances/${id}/undo`, { reason }), change }
      }
      if (action === 'return') {
        const type = direction === 'in' ? 'purchase' : 'invoice'
        const paidBill = await addDocument(shop, type, party_id, 0)
        await paidBill.change(-amount)
        return { undo: paidBill.close, change }
      }
      const type = (
        { bill: { in: 'invoice', out: 'purchase' }, charge: { in: 'repair', out: 'lab' } } as const
      )[action as 'bill' | 'charge'][direction]
      const isForLater = action === 'bill' && Boolean(due_date)
      const document = await addDocument(shop, type, party_id, amount, isForLater ? due_date : undefined)
      const undo = pick([document.close, () => document.move(sana)])
      return { undo, change, isForLater }
    }

    for (let step = 0; step < 14; step++) {
      const before = await read()
      const deed = await addRandomDeed()
      const after = await read()
      // If the shop owed the party len-den before, the deed pays it back, and nothing is due later.
      const isForLater = deed.isForLater && before.lending >= 0
      // Free money covers a new bill first. It then no longer covers the lent money, which can become due.
      const coveredLoan = Math.max(0, before.lending - before.due)
      const failureDetails = `${story.join('\n')}\n${JSON.stringify({ before, after }, null, 1)}`
      expect(after.balance, failureDetails).toBe(before.balance + deed.change)
      expect(after.due, failureDetails).toBeLessThanOrEqual(Math.max(0, after.balance))
      if (deed.isPayment) expect(after.due, failureDetails).toBe(Math.max(0, before.due + deed.change))
      else
        expect(after.due, failureDetails).toBeLessThanOrEqual(
          before.due + Math.max(0, isForLater ? Math.min(deed.change, coveredLoan) : deed.change),
        )
      const undoneDeed = random() < 0.3 ? deed : random() < 0.2 && deeds.length ? pick(deeds) : undefined
      if (!undoneDeed) {
        deeds.push(deed)
        continue
      }
      story.push(undoneDeed === deed ? 'undone' : 'an earlier deed undone')
      await undoneDeed.undo()
      if (undoneDeed === deed) expect(await read(), failureDetails).toEqual(before)
      else deeds.splice(deeds.indexOf(undoneDeed), 1, deed)
    }
  }
  await checkBooks(shop.id)
})
