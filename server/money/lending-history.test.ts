import { isDeepStrictEqual } from 'node:util'
import { expect, test } from 'vitest'
import { addDays, shopDay } from '../../contract/days.ts'
import { sql } from '../core/database/database.ts'
import { checkBooks } from '../testing/books.ts'
import { addDocument, type DocumentType } from '../testing/documents.ts'
import { createSeededRandom } from '../testing/random.ts'
import { startShop, testApp } from '../testing/shop.ts'
import { laterPayments } from './debts.ts'

/*
 * The model is a shopkeeper with a table: he lays down each rupee by itself and puts it on what it pays. It shares no code
 * with the server, and asks it only where the adjust button has put the money.
 */
interface Money {
  id: string
  way: 'in' | 'out'
  isLending: boolean
  /** Promised for so many days from now. */
  due: number
  /** Whoever took it said that it is for no bill. */
  isForNone?: boolean
  /** The adjust button has put some of it on bills. */
  isAdjusted?: boolean
  /** One place a rupee: the bill that it lies on, or none. */
  rupees: (Paper | null)[]
}
interface Paper {
  id: string
  way: 'in' | 'out'
  type: DocumentType | 'old'
  amount: number
  due: number
  /** One paper a rupee: the adjust button has set this one against them. */
  against: string[]
  close: () => Promise<unknown>
  /** To another khata. */
  move?: (to: string) => Promise<unknown>
}
type Thing = Money | Paper

const isMoney = (thing: Thing): thing is Money => 'rupees' in thing
const isCharge = ({ type }: Paper) => type === 'repair' || type === 'lab'
const times = <Item>(count: number, item: Item) => Array.from({ length: count }, () => item)

const lyingOn = (table: Thing[], paper: Paper) =>
  table.filter(isMoney).flatMap(({ rupees }) => rupees.filter((on) => on === paper)).length +
  paper.against.length

const promisedIn = (days: number) => (days ? { due_date: addDays(shopDay(new Date()), days) } : {})

/** One place for each rupee that the bills still want: old balances first, and last what is promised for later. */
const wanted = (table: Thing[], way: Money['way'], papers = table) =>
  papers
    .filter((thing): thing is Paper => !isMoney(thing) && thing.way === way && !isCharge(thing))
    .sort((a, b) => a.due - b.due || Number(b.type === 'old') - Number(a.type === 'old'))
    .flatMap((paper) => times(paper.amount - lyingOn(table, paper), paper))

/** The rupees of len-den, of charges and of advances that nothing has answered. */
function leftOpen(table: Thing[]) {
  const [lendings, charges, advances] = [[], [], []] as [Thing[], Thing[], Thing[]]
  const take = (heap: Thing[], way: Money['way']) => {
    const [next] = heap.filter((thing) => thing.way === way).sort((a, b) => a.due - b.due)
    return next && heap.splice(heap.indexOf(next), 1)
  }
  for (const [at, thing] of table.entries()) {
    const { way } = thing
    const back = way === 'in' ? 'out' : 'in'
    if (!isMoney(thing)) {
      if (isCharge(thing))
        for (const _ of times(thing.amount - thing.against.length, 1))
          take(advances, way) || charges.push(thing)
      continue
    }
    const earlier = table.filter((other, place) => place < at || (!isMoney(other) && other.type === 'old'))
    const billed = wanted(table, way, earlier).filter(({ due }) => !due).length
    for (const _ of thing.rupees.filter((on) => !on)) {
      if (thing.isLending) take(lendings, back) || lendings.push(thing)
      else if (take(charges, way)) continue
      else if (advances.filter((other) => other.way === way).length < billed) advances.push(thing)
      else take(lendings, back) || take(advances, back) || advances.push(thing)
    }
  }
  return { lendings, charges, advances }
}

/** Where a rupee without a word goes, one after the other: on a bill, or on none where free money does its work by itself. */
function placesFor(table: Thing[], way: Money['way']) {
  const { lendings, charges, advances } = leftOpen(table)
  const byItself = [
    ...charges.filter((charge) => charge.way === way),
    ...[...advances, ...lendings].filter((money) => money.way !== way),
  ]
  return [...wanted(table, way), ...byItself]
    .sort((a, b) => a.due - b.due)
    .map((thing) => (isMoney(thing) || isCharge(thing) ? null : thing))
}

test('whatever is entered, edited and deleted, what is open is what a count by hand finds', {
  timeout: 180_000,
}, async () => {
  const { random, pick } = createSeededRandom()
  const shop = await startShop()
  const { owner } = shop
  const { database } = await testApp()
  const reason = 'a mistake'
  const meet = async (name: string): Promise<string> =>
    (await owner.post('/parties', { name, kinds: ['customer'] })).body.id
  const sana = await meet('Sana')

  // Many short khatas: on a long one all len-den is soon closed, rightly or not.
  for (let people = 0; people < 30; people++) {
    const party_id = await meet('Ali')
    const table: Thing[] = []
    const story: string[] = []
    const readLending = async () => (await owner.get(`/payments/lending/${party_id}`)).body

    for (let step = 0; step < 16; step++) {
      const way = pick(['in', 'out'] as const)
      const amount = Math.ceil(random() * 9)
      const due = pick([0, 0, 1, 2, 3])
      const thing = pick(table) as Thing | undefined
      const act = pick([
        'pay',
        'pay',
        'free',
        'lending',
        'lending',
        'old',
        'bill',
        'charge',
        'edit',
        'edit',
        'void',
        'wrong person',
        'adjust',
      ])
      story.push(`${act} ${way} ${amount} (${thing && table.indexOf(thing)})`)
      const onBills = (count: number, places: (Paper | null)[]) =>
        times(count, null).map((_, at) => places[at] ?? null)

      if (act === 'pay' || act === 'free' || act === 'lending') {
        const more = {
          pay: {},
          free: { allocations: [] },
          lending: { purpose: 'lending', ...promisedIn(due) },
        }[act]
        const { id } = (await owner.post('/payments', { party_id, direction: way, amount, ...more })).body
        table.push({
          id,
          way,
          isLending: act === 'lending',
          isForNone: act === 'free',
          due: act === 'lending' ? due : 0,
          rupees: onBills(amount, act === 'pay' ? placesFor(table, way) : []),
        })
      } else if (act === 'old') {
        const request = { party_owes: way === 'in', amount }
        const id = (await owner.post(`/ledger/parties/${party_id}/opening-balance`, request)).body.group_id
        const close = () => owner.post(`/ledger/opening-balances/${id}/undo`, { reason })
        table.push({ id, way, type: 'old', amount, due: 0, against: [], close })
      } else if (act === 'bill' || act === 'charge') {
        const type = (
          { bill: { in: 'invoice', out: 'purchase' }, charge: { in: 'repair', out: 'lab' } } as const
        )[act][way]
        const its = { way, type, amount, due: act === 'bill' ? due : 0, against: [] }
        const { due_date } = promisedIn(its.due)
        table.push({ ...its, ...(await addDocument(shop, type, party_id, amount, due_date)) })
      } else if (act === 'edit' && thing && isMoney(thing)) {
        thing.id = (
          await owner.put(`/payments/${thing.id}`, { amount, reason, ...promisedIn(thing.due) })
        ).body.id
        const others = table.filter((other) => other !== thing)
        const planned = (count: number) => onBills(count, placesFor(others, thing.way))
        const places = (rupees: (Paper | null)[]) => rupees.map((on) => on?.id).sort()
        if (
          !thing.isLending &&
          !thing.isForNone &&
          !thing.isAdjusted &&
          isDeepStrictEqual(places(planned(thing.rupees.length)), places(thing.rupees))
        ) {
          thing.rupees = planned(amount)
        } else if (thing.rupees.every((on) => !on)) {
          thing.rupees = onBills(amount, [])
        } else {
          const kept = thing.rupees.filter((on) => on !== null)
          const open = wanted(table, thing.way)
          const ofBefore = [...new Set(kept)].flatMap((paper) => open.filter((other) => other === paper))
          const added = thing.isLending ? 0 : Math.max(0, amount - thing.rupees.length)
          thing.rupees = [...kept, ...ofBefore.slice(0, added)].slice(0, amount)
          const more = placesFor(table, thing.way).slice(0, Math.max(0, added - ofBefore.length))
          thing.rupees = onBills(amount, [...thing.rupees, ...more])
        }
      } else if (thing && (act === 'void' || (act === 'wrong person' && !isMoney(thing) && thing.move))) {
        if (isMoney(thing)) await owner.post(`/payments/${thing.id}/void`, { reason })
        else await (act === 'void' ? thing.close() : thing.move!(sana))
        table.splice(table.indexOf(thing), 1)
        for (const money of table.filter(isMoney))
          money.rupees = money.rupees.map((on) => (on === thing ? null : on))
        for (const paper of table)
          if (!isMoney(paper)) paper.against = paper.against.filter((id) => id !== thing.id)
      } else if (act === 'adjust') {
        const { settle } = await readLending()
        const press = async () => (await owner.post(`/payments/settle/${party_id}`, {})).body.total
        expect([await press(), await press()], story.join('\n')).toEqual([
          settle.in.amount + settle.out.amount + settle.both.amount,
          0,
        ])
        for (const money of table.filter(isMoney)) {
          const parts = await database.snapshot((tx) =>
            tx.list<{ document_id: string; rupees: number; adjusted: boolean }>(sql`
              select document_id, rupees(amount_paisa) as rupees, adjusted from allocation
              where shop_id = ${shop.id} and payment_id = ${money.id} order by id`),
          )
          const places = parts.flatMap((part) =>
            times(part.rupees, table.find(({ id }) => id === part.document_id) as Paper),
          )
          money.rupees = onBills(money.rupees.length, places)
          money.isAdjusted = parts.some(({ adjusted }) => adjusted)
        }
        const setOffs = await database.snapshot((tx) =>
          tx.list<{ document_id: string; other: string; rupees: number }>(sql`
            select document_id, payment_id as other, rupees(amount_paisa) as rupees from ${laterPayments} part
            where shop_id = ${shop.id} and is_document`),
        )
        for (const paper of table)
          if (!isMoney(paper))
            paper.against = setOffs.flatMap(({ document_id, other, rupees }) =>
              document_id === paper.id ? times(rupees, other) : [],
            )
      }

      const debts = await database.snapshot((tx) =>
        tx.list<{ id: string; open: number }>(sql`
          select document_id as id, rupees(due_paisa) as open from debt where shop_id = ${shop.id} and party_id = ${party_id}`),
      )
      const told = [...(await readLending()).entries, ...debts].flatMap(({ id, open }) => times(open, id))
      const billed = [...wanted(table, 'in'), ...wanted(table, 'out')].map(({ id }) => id)
      const { lendings, charges } = leftOpen(table)
      const open = [...lendings, ...charges].map(({ id }) => id)
      expect(told.sort(), story.join('\n')).toEqual([...open, ...billed].sort())
    }
  }
  await checkBooks(shop.id)
})
