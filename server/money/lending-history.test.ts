import { expect, test } from 'vitest'
import { addDays, shopDay } from '../../contract/days.ts'
import { emptySql, sql } from '../core/database/database.ts'
import { checkBooks } from '../testing/books.ts'
import { addDocument, type DocumentType } from '../testing/documents.ts'
import { createSeededRandom } from '../testing/random.ts'
import { startShop, testApp } from '../testing/shop.ts'
import { laterPayments } from './debts.ts'

/*
 * The model is a shopkeeper with a table: he lays down each rupee by itself and puts it on what it pays. It shares no code
 * with the server, and asks it only where the adjust button has put the money.
 */
interface TablePayment {
  id: string
  direction: 'in' | 'out'
  isLending: boolean
  /** Promised for so many days from now. */
  dueInDays: number
  /** Whoever took it said that it is for no bill. */
  isForNoBill?: boolean
  /** One place a rupee: the bill that it lies on, or none. */
  billPerRupee: (TableDocument | null)[]
}
interface TableDocument {
  id: string
  direction: 'in' | 'out'
  type: DocumentType | 'old'
  amount: number
  dueInDays: number
  /** One paper a rupee: the adjust button has set this one against them. */
  setOffIds: string[]
  close: () => Promise<unknown>
  /** To another khata. */
  move?: (to: string) => Promise<unknown>
}
type TableEntry = TablePayment | TableDocument

const isPayment = (entry: TableEntry): entry is TablePayment => 'billPerRupee' in entry
const isCharge = ({ type }: TableDocument) => type === 'repair' || type === 'lab'
const repeat = <Item>(count: number, item: Item) => Array.from({ length: count }, () => item)

const countPaidRupees = (table: TableEntry[], document: TableDocument) =>
  table.filter(isPayment).flatMap(({ billPerRupee }) => billPerRupee.filter((bill) => bill === document))
    .length + document.setOffIds.length

const dueDateIn = (days: number) => (days ? { due_date: addDays(shopDay(new Date()), days) } : {})

/** One place for each rupee that the bills still want: old balances first, and last what is promised for later. */
const listUnpaidRupees = (table: TableEntry[], direction: TablePayment['direction'], entries = table) =>
  entries
    .filter(
      (entry): entry is TableDocument =>
        !isPayment(entry) && entry.direction === direction && !isCharge(entry),
    )
    .sort((a, b) => a.dueInDays - b.dueInDays || Number(b.type === 'old') - Number(a.type === 'old'))
    .flatMap((document) => repeat(document.amount - countPaidRupees(table, document), document))

/** The rupees of len-den, of charges and of advances that nothing has answered. */
function listOpenRupees(table: TableEntry[]) {
  const [lendings, charges, advances] = [[], [], []] as [TableEntry[], TableEntry[], TableEntry[]]
  const takeFirst = (entries: TableEntry[], direction: TablePayment['direction']) => {
    const [first] = entries
      .filter((entry) => entry.direction === direction)
      .sort((a, b) => a.dueInDays - b.dueInDays)
    return first && entries.splice(entries.indexOf(first), 1)
  }
  for (const [index, entry] of table.entries()) {
    const { direction } = entry
    const opposite = direction === 'in' ? 'out' : 'in'
    if (!isPayment(entry)) {
      if (isCharge(entry))
        for (const _ of repeat(entry.amount - entry.setOffIds.length, 1))
          takeFirst(advances, direction) || charges.push(entry)
      continue
    }
    const earlierEntries = table.filter(
      (other, otherIndex) => otherIndex < index || (!isPayment(other) && other.type === 'old'),
    )
    const neededForBills = listUnpaidRupees(table, direction, earlierEntries).filter(
      ({ dueInDays }) => !dueInDays,
    ).length
    for (const _ of entry.billPerRupee.filter((bill) => !bill)) {
      if (entry.isLending) takeFirst(lendings, opposite) || lendings.push(entry)
      else if (takeFirst(charges, direction)) continue
      else if (advances.filter((other) => other.direction === direction).length < neededForBills)
        advances.push(entry)
      else takeFirst(lendings, opposite) || takeFirst(advances, opposite) || advances.push(entry)
    }
  }
  return { lendings, charges, advances }
}

/** Where a rupee without a word goes, one after the other: on a bill, or on none where free money does its work by itself. */
function chooseBills(table: TableEntry[], direction: TablePayment['direction']) {
  const { lendings, charges, advances } = listOpenRupees(table)
  const opposite = direction === 'in' ? 'out' : 'in'
  const paidAutomatically = [
    ...charges.filter((charge) => charge.direction === direction),
    ...[...advances, ...lendings].filter((money) => money.direction === opposite),
  ]
  // The oldest bills have their rupees on the khata already, so they come last.
  const onKhata = [
    ...[...advances, ...lendings].filter((money) => money.direction === direction),
    ...charges.filter((charge) => charge.direction === opposite),
    ...listUnpaidRupees(table, opposite),
  ]
  const bills = listUnpaidRupees(table, direction).sort(
    (a, b) => Number(b.type === 'old') - Number(a.type === 'old') || table.indexOf(a) - table.indexOf(b),
  )
  const coveredBills = bills.splice(0, onKhata.length)
  return [[...bills, ...paidAutomatically], coveredBills].flatMap((entries) =>
    entries
      .sort((a, b) => a.dueInDays - b.dueInDays)
      .map((entry) => (isPayment(entry) || isCharge(entry) ? null : entry)),
  )
}

test('whatever is entered, edited and deleted, what is open is what a count by hand finds', {
  timeout: 180_000,
}, async () => {
  const { random, pick } = createSeededRandom()
  const shop = await startShop()
  const { owner } = shop
  const { database } = await testApp()
  const reason = 'a mistake'
  const addCustomer = async (name: string): Promise<string> =>
    (await owner.post('/parties', { name, kinds: ['customer'] })).body.id
  const sana = await addCustomer('Sana')

  // Many short khatas: on a long one all len-den is soon closed, rightly or not.
  for (let people = 0; people < 30; people++) {
    const party_id = await addCustomer('Ali')
    const table: TableEntry[] = []
    const story: string[] = []
    /** The bills on which the server has put a payment, rupee by rupee. */
    const readPaidBills = async ({ id }: TablePayment, filter = emptySql) => {
      const parts = await database.snapshot((tx) =>
        tx.list<{ document_id: string; rupees: number }>(sql`
          select document_id, rupees(amount_paisa) as rupees from allocation
          where shop_id = ${shop.id} and payment_id = ${id} ${filter} order by id`),
      )
      return parts.flatMap((part) =>
        repeat(part.rupees, table.find((document) => document.id === part.document_id) as TableDocument),
      )
    }
    const readLending = async () => (await owner.get(`/payments/lending/${party_id}`)).body

    for (let step = 0; step < 16; step++) {
      const direction = pick(['in', 'out'] as const)
      const amount = Math.ceil(random() * 9)
      const dueInDays = pick([0, 0, 1, 2, 3])
      const entry = pick(table) as TableEntry | undefined
      const action = pick([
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
      story.push(`${action} ${direction} ${amount} (${entry && table.indexOf(entry)})`)
      const fillRupees = (count: number, places: (TableDocument | null)[]) =>
        repeat(count, null).map((_, at) => places[at] ?? null)

      if (action === 'pay' || action === 'free' || action === 'lending') {
        const more = {
          pay: {},
          free: { allocations: [] },
          lending: { purpose: 'lending', ...dueDateIn(dueInDays) },
        }[action]
        const { id } = (await owner.post('/payments', { party_id, direction, amount, ...more })).body
        table.push({
          id,
          direction,
          isLending: action === 'lending',
          isForNoBill: action === 'free',
          dueInDays: action === 'lending' ? dueInDays : 0,
          billPerRupee: fillRupees(amount, action === 'pay' ? chooseBills(table, direction) : []),
        })
      } else if (action === 'old') {
        const request = { party_owes: direction === 'in', amount }
        const id = (await owner.post(`/ledger/parties/${party_id}/opening-balance`, request)).body.group_id
        const close = () => owner.post(`/ledger/opening-balances/${id}/undo`, { reason })
        table.push({ id, direction, type: 'old', amount, dueInDays: 0, setOffIds: [], close })
      } else if (action === 'bill' || action === 'charge') {
        const type = (
          { bill: { in: 'invoice', out: 'purchase' }, charge: { in: 'repair', out: 'lab' } } as const
        )[action][direction]
        const fields = {
          direction,
          type,
          amount,
          dueInDays: action === 'bill' ? dueInDays : 0,
          setOffIds: [],
        }
        const { due_date } = dueDateIn(fields.dueInDays)
        table.push({ ...fields, ...(await addDocument(shop, type, party_id, amount, due_date)) })
      } else if (action === 'edit' && entry && isPayment(entry)) {
        entry.id = (
          await owner.put(`/payments/${entry.id}`, { amount, reason, ...dueDateIn(entry.dueInDays) })
        ).body.id
        if (entry.isLending || entry.isForNoBill) {
          const paidBills = entry.billPerRupee.filter((bill) => bill !== null)
          entry.billPerRupee = paidBills.slice(0, amount)
          const open = listUnpaidRupees(table, entry.direction)
          const unpaidOnSameBills = [...new Set(paidBills)].flatMap((document) =>
            open.filter((other) => other === document),
          )
          entry.billPerRupee = fillRupees(amount, [...entry.billPerRupee, ...unpaidOnSameBills])
        } else {
          if (amount < entry.billPerRupee.length) entry.billPerRupee = []
          const added = chooseBills(table, entry.direction).slice(0, amount - entry.billPerRupee.length)
          entry.billPerRupee = fillRupees(amount, [...entry.billPerRupee, ...added])
        }
      } else if (
        entry &&
        (action === 'void' || (action === 'wrong person' && !isPayment(entry) && entry.move))
      ) {
        if (isPayment(entry)) await owner.post(`/payments/${entry.id}/void`, { reason })
        else await (action === 'void' ? entry.close() : entry.move!(sana))
        table.splice(table.indexOf(entry), 1)
        for (const money of table.filter(isPayment))
          money.billPerRupee = money.billPerRupee.map((bill) => (bill === entry ? null : bill))
        for (const document of table)
          if (!isPayment(document)) document.setOffIds = document.setOffIds.filter((id) => id !== entry.id)
      } else if (action === 'adjust') {
        const { settle } = await readLending()
        const adjust = async () => (await owner.post(`/payments/settle/${party_id}`, {})).body.total
        expect([await adjust(), await adjust()], story.join('\n')).toEqual([
          settle.in.amount + settle.out.amount + settle.both.amount,
          0,
        ])
        for (const money of table.filter(isPayment))
          money.billPerRupee = fillRupees(money.billPerRupee.length, await readPaidBills(money))
        const setOffs = await database.snapshot((tx) =>
          tx.list<{ document_id: string; other: string; rupees: number }>(sql`
            select document_id, payment_id as other, rupees(amount_paisa) as rupees from ${laterPayments} part
            where shop_id = ${shop.id} and is_document`),
        )
        for (const document of table)
          if (!isPayment(document))
            document.setOffIds = setOffs.flatMap(({ document_id, other, rupees }) =>
              document_id === document.id ? repeat(rupees, other) : [],
            )
      }

      const debts = await database.snapshot((tx) =>
        tx.list<{ id: string; open: number }>(sql`
          select document_id as id, rupees(due_paisa) as open from debt where shop_id = ${shop.id} and party_id = ${party_id}`),
      )
      const reportedIds = [...(await readLending()).entries, ...debts].flatMap(({ id, open }) =>
        repeat(open, id),
      )
      const unpaidBillIds = [...listUnpaidRupees(table, 'in'), ...listUnpaidRupees(table, 'out')].map(
        ({ id }) => id,
      )
      const { lendings, charges } = listOpenRupees(table)
      const open = [...lendings, ...charges].map(({ id }) => id)
      expect(reportedIds.sort(), story.join('\n')).toEqual([...open, ...unpaidBillIds].sort())
    }
  }
  await checkBooks(shop.id)
})
