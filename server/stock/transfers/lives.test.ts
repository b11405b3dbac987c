import { expect, test } from 'vitest'
import { sumOf, toPaisa } from '../../../contract/money.ts'
import { checkBooks } from '../../testing/books.ts'
import { addParty, enterItem, expectOk, itemLine, readLedger } from '../../testing/goods.ts'
import { createSeededRandom } from '../../testing/random.ts'
import { startShop } from '../../testing/shop.ts'

interface Step {
  shop: number
  /** Above 0 bought, or back from a customer. Below 0 sold, or sent to another shop. */
  qty: number
  price?: number
  to?: number
  back?: Step
}

interface Paper {
  id: string
  kind: string
  by: number
  steps: Step[]
  /** Of a sale. */
  lines: string[]
}

interface Piece {
  /** The older one leaves first. */
  age: number
  cost: number
}

/** What the shops have and what their sales have cost, in plain code: each step once, and as it reads now. */
function liveInPlainCode(steps: Step[], valuations: string[]) {
  const shelves = valuations.map(() => ({ value: 0, sold: 0, pieces: [] as Piece[] }))
  const gone = new Map<Step, { pieces: Piece[]; value: number }>()
  for (const [age, step] of steps.entries()) {
    const shelf = shelves[step.shop]!
    if (step.back) {
      const { pieces, value } = gone.get(step.back)!
      shelf.pieces = [...shelf.pieces, ...pieces].sort((one, other) => one.age - other.age)
      shelf.value += value
      shelf.sold -= value
    } else if (step.qty > 0) {
      shelf.pieces.push(...Array<Piece>(step.qty).fill({ age, cost: step.price! }))
      shelf.value += step.qty * step.price!
    } else {
      const average = shelf.value / shelf.pieces.length
      const pieces = shelf.pieces.splice(0, -step.qty)
      // An edited sale took more than was there then.
      if (pieces.length < -step.qty) return null
      const value =
        valuations[step.shop] === 'fifo' ? sumOf(pieces, ({ cost }) => cost) : average * pieces.length
      gone.set(step, { pieces, value })
      shelf.value -= value
      if (step.to === undefined) shelf.sold += value
      else {
        const there = shelves[step.to]!
        there.pieces.push(...Array<Piece>(pieces.length).fill({ age, cost: value / pieces.length }))
        there.value += value
      }
    }
  }
  return shelves
}

test.each([8, 11, 12])(
  'three branches stand as if all had been typed so from the start (life %s)',
  {
    timeout: 120_000,
  },
  async (seed) => {
    const { pick } = createSeededRandom(seed)
    const valuations = ['avg', pick(['avg', 'fifo']), 'fifo']
    const home = await startShop()
    const users = [home, await home.openBranch(), await home.openBranch('Third')]
    const first = await enterItem(home.owner, { opening_qty: 30, opening_cost: 150 })
    const shops = []
    for (const [at, { id, owner }] of users.entries()) {
      await owner.patch('/shops/current', { item_prefs: { valuation: valuations[at] } })
      if (at)
        await expectOk(home.owner.post('/transfers', { to_shop_id: id, items: [{ id: first.id, qty: 5 }] }))
      const [item] = (await owner.get('/accessories')).body
      shops.push({ id, owner, item, party_id: (await addParty(owner)).id })
    }
    let steps: Step[] = [
      { shop: 0, qty: 30, price: 150 },
      { shop: 0, qty: -5, to: 1 },
      { shop: 0, qty: -5, to: 2 },
    ]
    let papers: Paper[] = []
    const reason = 'Wrong'

    for (let turn = 0; turn < 80; turn++) {
      const deed = pick([
        'purchase',
        'sale',
        'sale',
        'transfer',
        'transfer',
        'edit',
        'edit',
        'return',
        'delete',
        'delete',
      ])
      const chosen = pick([0, 0, 1, 2])
      const to = pick([0, 1, 2].filter((one) => one !== chosen))
      const [qty, price] = [pick([1, 2, 3, 5, 8]), pick([100, 150, 160, 1600])]
      const isNew = deed === 'purchase' || deed === 'sale' || deed === 'transfer'
      const old = isNew ? null : pick<Paper | undefined>(papers)
      const { kind, by } = old ?? { kind: deed, by: chosen }
      if (!isNew && !old) continue
      if ((deed === 'edit' && kind === 'transfer') || (deed === 'return' && kind !== 'sale')) continue

      const { owner, item, party_id } = shops[by]!
      const lines = qty > 3 ? [2, qty - 2] : [qty]
      const paper =
        kind === 'transfer'
          ? { to_shop_id: shops[to]!.id, items: lines.map((pieces) => ({ id: item.id, qty: pieces })) }
          : {
              ...(kind === 'sale' ? { below_cost_ok: true } : { kind: 'supplier' }),
              ...{ party_id, paid: 0, misc: [itemLine(item, qty, price)] },
            }
      const asked: Record<string, () => ReturnType<typeof owner.post>> = {
        edit: () =>
          owner.post(`/${kind}s/${old!.id}/replace`, {
            ...paper,
            reason,
            ...(kind === 'sale' && { total: qty * price }),
          }),
        delete: () => owner.post(`/${kind}s/${old!.id}/${kind === 'transfer' ? 'undo' : 'void'}`, { reason }),
        return: () =>
          owner.post('/returns/sale', { invoice_id: old!.id, line_ids: old!.lines, settlement: 'credit' }),
      }
      const answer = await (asked[deed]?.() ?? owner.post(`/${kind}s`, paper))
      const what = `${turn}: ${deed}, ${kind} of shop ${by}`
      expect(answer.status, what).toBeLessThan(500)
      if (answer.status >= 400) continue

      const { id, lines: saved } = answer.body ?? {}
      const named = { id, lines: saved?.map((line: { id: string }) => line.id) }
      if (isNew) {
        const moved: Step[] =
          kind === 'transfer'
            ? lines.map((pieces) => ({ shop: by, qty: -pieces, to }))
            : [{ shop: by, qty: kind === 'sale' ? -qty : qty, price }]
        steps.push(...moved)
        papers.push({ ...named, kind, by, steps: moved })
      } else if (deed === 'edit') {
        Object.assign(old!, named)
        Object.assign(old!.steps[0]!, { qty: kind === 'sale' ? -qty : qty, price })
      } else {
        papers = papers.filter((one) => one !== old)
        const [sold] = old!.steps
        if (deed === 'return') steps.push({ shop: by, qty: -sold!.qty, back: sold! })
        else steps = steps.filter((step) => !old!.steps.includes(step))
      }

      const shelves = liveInPlainCode(steps, valuations)
      for (const [at, shelf] of shelves?.entries() ?? []) {
        const { inventory = 0, cogs = 0 } = (await readLedger(shops[at]!.id)) as Record<string, number>
        // Each division may round by half a paisa.
        const off = [toPaisa(inventory) - 100 * shelf.value, toPaisa(cogs) - 100 * shelf.sold]
        expect(Math.max(...off.map(Math.abs)), `${what}: shop ${at} is off by ${off}`).toBeLessThan(70)
      }
    }
    for (const { id } of shops) await checkBooks(id)
  },
)
