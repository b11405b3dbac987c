import { expect } from 'vitest'
import type { Day } from '../../../contract/days.ts'
import { type Paisa, sumOf, toRupees } from '../../../contract/money.ts'
import { sql } from '../../core/database/database.ts'
import { listLeftToPay } from '../../money/left-to-pay.ts'
import { dueLendings } from '../../money/lending.ts'
import { isAskedForOn, listOpenDebts, type OpenDebt } from '../../money/open-debts.ts'
import { paisaAskedByReminder } from '../../trade/installments/installments.ts'
import { listRunningPlans } from '../../trade/installments/plans.ts'
import { listDebtors, minReminderPaisa } from '../../trade/reminders.ts'
import { expectOk } from '../goods.ts'
import { type TestUser, testApp } from '../shop.ts'
import { reason } from './till.ts'

/**
 * Checks that nobody is asked for more than he owes, for what he has promised for later, or again for what he has paid. For the
 * last check, each party pays exactly what it is asked for. These payments are then deleted.
 */
export async function checkClaims(shop: string, owner: TestUser, day: Day) {
  const claims = await readClaims(shop, day)
  for (const claim of claims) {
    const { balance, leftToPay, openToday, asked, askedElsewhere } = claim
    const message = JSON.stringify(claim)
    expect(leftToPay.in, message).toBeLessThanOrEqual(Math.max(0, balance))
    expect(leftToPay.out, message).toBeLessThanOrEqual(Math.max(0, -balance))
    expect(asked, message).toBeLessThanOrEqual(Math.max(0, Math.min(balance, openToday)))
    for (const paisa of askedElsewhere) expect(paisa, message).toBeLessThan(asked + minReminderPaisa)
  }
  for (const claim of claims.filter(({ asked }) => asked)) {
    const payment = { party_id: claim.party_id, direction: 'in', amount: toRupees(claim.asked) }
    const { id } = await expectOk<{ id: string }>(owner.post('/payments', payment))
    const latestClaim = (await readClaims(shop, day)).find(({ party_id }) => party_id === claim.party_id)!
    expect(
      Math.max(latestClaim.asked, ...latestClaim.askedElsewhere),
      `still asked for money after paying everything: ${JSON.stringify([claim, latestClaim])}`,
    ).toBeLessThan(minReminderPaisa)
    await expectOk(owner.post(`/payments/${id}/void`, { reason }))
  }
  expect(await readClaims(shop, day)).toEqual(claims)
}

/** Reads what each party of a shop owes, and what it is asked for today. */
async function readClaims(shop: string, day: Day) {
  const { database } = await testApp()
  return database.snapshot(async (tx) => {
    const parties = await tx.list<{ party_id: string; name: string; balance: Paisa; lateLending: Paisa }>(sql`
      select id as party_id, name, balance_paisa as balance, (
        select coalesce(sum(late_paisa), 0)::bigint from ${dueLendings(shop, day)} where party_id = party.id and direction = 'out'
      ) as "lateLending"
      from party where shop_id = ${shop} order by name`)
    const debtors = await listDebtors(tx, { shop, day }, { min_days: 0 })
    const leftToPayByDocument = await listLeftToPay(tx, shop, sql`true`)
    const planSaleIds = (await listRunningPlans(tx, { shop, day })).map((plan) => plan.invoice_id)
    const claims = []
    for (const { lateLending, ...party } of parties) {
      const debts = await listOpenDebts(tx, shop, party.party_id)
      const debtsToday = debts.filter((debt) => debt.direction === 'in' && isAskedForOn(day)(debt))
      const sumLeftToPay = (openDebts: OpenDebt[]) =>
        sumOf([...new Set(openDebts.map(({ id }) => id))], (id) => leftToPayByDocument.get(id) ?? 0)
      const debtor = debtors.find(({ party_id }) => party_id === party.party_id)
      const installments = sumOf(debtor?.plans ?? [], paisaAskedByReminder)
      claims.push({
        ...party,
        /** What the documents show as left to pay, including those that are due later. */
        leftToPay: {
          in: sumLeftToPay(debts.filter(({ direction }) => direction === 'in')),
          out: sumLeftToPay(debts.filter(({ direction }) => direction === 'out')),
        },
        /** The debts that aren't due later. Other money on the khata may cover a part of them. */
        openToday: sumOf(debtsToday, ({ paisa }) => paisa),
        /** What a reminder asks for. */
        asked: debtor ? debtor.khata_paisa + debtor.lending_paisa + installments : 0,
        /** What the documents ask for, and what the list of len-den asks for. */
        askedElsewhere: [
          installments + sumLeftToPay(debtsToday.filter(({ id }) => !planSaleIds.includes(id))),
          installments + lateLending,
        ],
      })
    }
    return claims
  })
}
