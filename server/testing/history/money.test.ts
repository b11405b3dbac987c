import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { addDays, shopDay } from '../../../contract/days.ts'
import { checkBooks } from '../books.ts'
import { createSeededRandom } from '../random.ts'
import { startShop, type TestUser } from '../shop.ts'

const eventCount = 1500

/** Two users do random things with a shop's money at the same time. Afterwards, the books must be correct. */
test('after random payments and expenses of two users at the same time, all balances are correct', {
  timeout: 180_000,
}, async () => {
  const { random, pick } = createSeededRandom()
  const amount = () => Math.ceil(random() * 50_000) + pick([0, 0, 0.5, 0.25])
  const today = shopDay(new Date())
  const someDay = () => addDays(today, -Math.floor(random() * 30))

  const shop = await startShop()
  const users = [shop.owner, await shop.hire('manager')]
  const people: string[] = []
  for (const name of ['Ali', 'Bilal', 'Hamza', 'Sana', 'Zain', 'Noor']) {
    people.push((await shop.owner.post('/parties', { name, kinds: ['customer'] })).body.id)
  }
  const categories = (await shop.owner.get('/expenses/categories')).body

  // The expected balances, which the test calculates itself.
  const khatas = new Map(people.map((id) => [id, 0]))
  let money = 0
  interface Paid {
    id: string
    party: string
    amount: number
    out: boolean
  }
  const payments: Paid[] = []
  const oldBalances: { id: string; party: string; amount: number }[] = []
  const expenses: { id: string; amount: number }[] = []
  const transferIds: string[] = []
  const addToKhata = (party: string, change: number) => khatas.set(party, khatas.get(party)! + change)
  const removeFrom = <Item>(items: Item[], item: Item) => void items.splice(items.indexOf(item), 1)

  const pay = async (user: TestUser, lending: boolean) => {
    const party = pick(people)
    const out = random() < 0.5
    const sum = amount()
    const payment = pick([
      undefined,
      undefined,
      { method: 'online', bank: pick(['HBL', 'JazzCash']) },
      { method: 'cheque', bank: 'UBL' },
    ])
    const allocations = pick([
      undefined,
      undefined,
      [],
      oldBalances
        .slice(-2)
        .map(({ id }) => ({ document_type: 'opening_balance', document_id: id, amount: amount() })),
    ])
    const purpose = lending
      ? { purpose: 'lending', due_date: pick([null, today, addDays(today, 9)]) }
      : { allocations }
    const madeAt = new Date(Date.now() - Math.floor(random() * 5) * 86_400_000).toISOString()
    const answer = await user.post(
      '/payments',
      { party_id: party, direction: out ? 'out' : 'in', amount: sum, payment, ...purpose },
      { 'idempotency-key': randomUUID(), 'x-made-at': madeAt },
    )
    expect(answer.status).toBe(200)
    payments.push({ id: answer.body.id, party, amount: sum, out })
    addToKhata(party, out ? sum : -sum)
    money += out ? -sum : sum
  }

  /** Whether the request has changed something. It may be refused only if the other user has just changed the same record. */
  const hasChanged = ({ status, code }: { status: number; code?: string | undefined }) => {
    if (status >= 400) expect(code).toMatch(/^already_(voided|replaced)$/)
    return status < 300
  }

  const actions: [weight: number, act: (user: TestUser) => Promise<void>][] = [
    [30, (user) => pay(user, false)],
    [15, (user) => pay(user, true)],
    [
      10,
      async (user) => {
        const payment = pick(payments)
        if (!payment || !hasChanged(await user.post(`/payments/${payment.id}/void`, { reason: 'a mistake' })))
          return
        removeFrom(payments, payment)
        addToKhata(payment.party, payment.out ? -payment.amount : payment.amount)
        money += payment.out ? payment.amount : -payment.amount
      },
    ],
    [
      10,
      async (user) => {
        const payment = pick(payments)
        const sum = amount()
        if (!payment) return
        const answer = await user.put(`/payments/${payment.id}`, {
          amount: sum,
          date: someDay(),
          notes: '',
          reason: 'a slip',
        })
        if (!hasChanged(answer)) return
        const more = payment.out ? sum - payment.amount : payment.amount - sum
        removeFrom(payments, payment)
        payments.push({ ...payment, id: answer.body.id, amount: sum })
        addToKhata(payment.party, more)
        money -= more
      },
    ],
    [
      8,
      async (user) => {
        const party = pick(people)
        const partyOwes = random() < 0.5
        const sum = amount()
        const answer = await user.post(`/ledger/parties/${party}/opening-balance`, {
          party_owes: partyOwes,
          amount: sum,
          as_of: someDay(),
        })
        oldBalances.push({ id: answer.body.group_id, party, amount: partyOwes ? sum : -sum })
        addToKhata(party, partyOwes ? sum : -sum)
      },
    ],
    [
      4,
      async (user) => {
        const oldBalance = pick(oldBalances)
        if (
          !oldBalance ||
          !hasChanged(await user.post(`/ledger/opening-balances/${oldBalance.id}/undo`, { reason: 'twice' }))
        )
          return
        removeFrom(oldBalances, oldBalance)
        addToKhata(oldBalance.party, -oldBalance.amount)
      },
    ],
    [
      8,
      async (user) => void expect((await user.post(`/payments/settle/${pick(people)}`, {})).status).toBe(200),
    ],
    [
      8,
      async (user) => {
        const sum = amount()
        const answer = await user.post('/expenses', {
          category_id: pick<{ id: string }>(categories).id,
          amount: sum,
        })
        expenses.push({ id: answer.body.id, amount: sum })
        money -= sum
      },
    ],
    [
      4,
      async (user) => {
        const expense = pick(expenses)
        if (!expense) return
        if (random() < 0.5) {
          if (!hasChanged(await user.post(`/expenses/${expense.id}/void`, { reason: 'not ours' }))) return
          removeFrom(expenses, expense)
          money += expense.amount
        } else {
          const sum = amount()
          const category = pick<{ id: string }>(categories).id
          const answer = await user.put(`/expenses/${expense.id}`, {
            category_id: category,
            amount: sum,
            date: someDay(),
          })
          if (!hasChanged(answer)) return
          // Read the old amount only now: the other user may have corrected the expense meanwhile.
          money += expense.amount - sum
          expense.amount = sum
        }
      },
    ],
    [
      5,
      async (user) => {
        const accounts = (await user.get('/ledger/accounts')).body
        const [from, to] = [pick<{ id: string }>(accounts).id, pick<{ id: string }>(accounts).id]
        const answer = await user.post('/ledger/transfers', {
          from_account_id: from,
          to_account_id: to,
          amount: amount(),
        })
        if (from === to) expect(answer.code).toBe('same_account')
        else transferIds.push(answer.body.id)
      },
    ],
    [
      2,
      async (user) => {
        const transferId = pick(transferIds)
        if (
          transferId &&
          hasChanged(await user.post(`/ledger/groups/${transferId}/reverse`, { reason: 'wrong way' }))
        )
          removeFrom(transferIds, transferId)
      },
    ],
  ]
  const weightedActions = actions.flatMap(([weight, act]) => Array.from({ length: weight }, () => act))

  for (let event = 0; event < eventCount; event += 2)
    await Promise.all(users.map((user) => pick(weightedActions)(user)))

  await checkBooks(shop.id)
  const round = (rupees: number) => Math.round(rupees * 100) / 100
  const read = (await shop.owner.get('/parties')).body as { id: string; balance: number }[]
  expect(new Map(read.map(({ id, balance }) => [id, balance]))).toEqual(
    new Map([...khatas].map(([id, sum]) => [id, round(sum)])),
  )
  const figures = (await shop.owner.get('/reports/dashboard')).body
  expect(figures.cash_in_hand).toBe(round(money))
  expect(round(figures.receivable - figures.payable)).toBe(
    round([...khatas.values()].reduce((sum, khata) => sum + khata, 0)),
  )
})
