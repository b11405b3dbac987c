import { expect, test } from 'vitest'
import { sql } from '../core/database/database.ts'
import { checkBooks } from '../testing/books.ts'
import { startShop, testApp } from '../testing/shop.ts'

// The embedded database runs one transaction at a time, so these tests need a PostgreSQL server.
const onPostgres = test.runIf(process.env.TEST_DATABASE_URL)

const repeat = async (times: number, work: (round: number) => Promise<unknown>) => {
  for (let round = 0; round < times; round++) await work(round)
}

onPostgres('the cash and the khatas on the dashboard agree while other tills take payments', async () => {
  const { owner } = await startShop()
  const party_id = (await owner.post('/parties', { name: 'Ali', kinds: ['customer'] })).body.id
  const take = () => repeat(40, () => owner.post('/payments', { party_id, direction: 'in', amount: 100 }))
  let areBusy = true
  const tills = Promise.all([take(), take(), take()]).finally(() => (areBusy = false))
  const seen = new Set<number>()
  const differences = new Set<number>()
  while (areBusy) {
    const { cash_in_hand, payable } = (await owner.get('/reports/dashboard')).body
    seen.add(cash_in_hand)
    differences.add(cash_in_hand - payable)
  }
  await tills
  expect(seen.size).toBeGreaterThan(5)
  expect([...differences]).toEqual([0])
})

onPostgres(
  'transfers and expenses that are moved between the same accounts never cause a deadlock',
  async () => {
    const shop = await startShop()
    const { owner } = shop
    const accounts = (await owner.get('/ledger/accounts')).body.map(({ id }: { id: string }) => id)
    const [category] = (await owner.get('/expenses/categories')).body
    const expense = { category_id: category.id, amount: 250 }
    const succeed = async (answer: Promise<{ status: number }>) => expect((await answer).status).toBe(200)
    const transfer = (from: number) =>
      repeat(20, () =>
        succeed(
          owner.post('/ledger/transfers', {
            from_account_id: accounts[from],
            to_account_id: accounts[1 - from],
            amount: 10,
          }),
        ),
      )
    const moveExpense = async (first: number) => {
      const { id } = (await owner.post('/expenses', expense)).body
      await repeat(20, (round) =>
        succeed(owner.put(`/expenses/${id}`, { ...expense, cash_account_id: accounts[(first + round) % 2] })),
      )
    }

    // The server retries after a deadlock, so no response shows it. The test therefore looks in the database for transactions
    // that wait for each other. PostgreSQL ends a deadlock after a second.
    const { database } = await testApp()
    let areBusy = true
    const tills = Promise.all([transfer(0), transfer(1), moveExpense(0), moveExpense(1)]).finally(
      () => (areBusy = false),
    )
    let circles = 0
    while (areBusy) {
      const { is_circle } = await database.snapshot((tx) =>
        tx.one<{ is_circle: boolean }>(sql`
        with recursive waits as (select pid, unnest(pg_blocking_pids(pid)) as holder from pg_stat_activity),
        chain as (select * from waits union select chain.pid, waits.holder from chain join waits on waits.pid = chain.holder)
        select exists (select from chain where pid = holder) as is_circle`),
      )
      // The query doesn't read all locks at the same moment, so only a circle that several queries in a row find is a deadlock.
      circles = is_circle ? circles + 1 : 0
      expect(circles).toBeLessThan(5)
      await new Promise((later) => setTimeout(later, 20))
    }
    await tills
    await checkBooks(shop.id)
  },
)
