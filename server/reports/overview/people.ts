import { type Paisa, sumOf, toRupees } from '../../../contract/money.ts'
import type { BusinessOverview, OverviewPerson } from '../../../contract/reports/overview.ts'
import { listViaJson, rawSql, sql, type Transaction } from '../../core/database/database.ts'
import type { Asker } from '../../core/http/requests.ts'
import { isLiveBillInPeriodSql } from '../figures/by-bill.ts'
import { sumKhatasOn } from '../figures/khatas.ts'
import { countPartiesByKinds } from '../figures/people.ts'
import { dayInPeriodSql, type Period, readInChunks } from '../figures/periods.ts'
import { repairPaymentsSql } from '../figures/repairs.ts'

/** A card lists this many parties. The screen that it opens lists all of them. */
const maxListedParties = 5

/** Sums the money that parties have paid or received. Transfers, opening balances, expenses and refunds are left out. */
export async function readPayments(tx: Transaction, shop: string, period: Period) {
  const chunkPayments = await readInChunks(period, (chunk) =>
    listViaJson<PartyPayments>(
      tx,
      sql`
      select party_id, direction, count(*) filter (where paisa > 0) as count, sum(paisa) as paisa from (
        select party_id, direction, amount_paisa as paisa from payment
        where shop_id = ${shop} and ${dayInPeriodSql(chunk)} and voided_at is null
        union all
        select party_id, 'in', paid_paisa from sale where ${isLiveBillInPeriodSql('sale', shop, chunk)} and paid_paisa > 0
        union all
        select party_id, 'out', paid_paisa from purchase where ${isLiveBillInPeriodSql('purchase', shop, chunk)} and paid_paisa > 0
        union all
        select party_id, direction, paisa from ${repairPaymentsSql(shop)} payment where ${dayInPeriodSql(chunk)}
      ) moved group by party_id, direction`,
    ),
  )
  const paymentsByParty = new Map<string, PartyPayments>()
  for (const chunkPayment of chunkPayments.flat()) {
    const key = `${chunkPayment.direction} ${chunkPayment.party_id}`
    const sum = paymentsByParty.get(key)
    if (!sum) paymentsByParty.set(key, chunkPayment)
    else {
      sum.count += chunkPayment.count
      sum.paisa += chunkPayment.paisa
    }
  }
  const sumDirection = async (direction: PartyPayments['direction']) => {
    const partyPayments = [...paymentsByParty.values()].filter(
      (payment) => payment.direction === direction && payment.paisa !== 0,
    )
    return {
      total: toRupees(sumOf(partyPayments, ({ paisa }) => paisa)),
      people_count: partyPayments.length,
      people: await listPartiesByPayments(tx, shop, partyPayments),
    }
  }
  return { in: await sumDirection('in'), out: await sumDirection('out') }
}

interface PartyPayments {
  /** `null`: a walk-in customer, who has no khata. */
  party_id: string | null
  direction: 'in' | 'out'
  count: number
  paisa: Paisa
}

async function listPartiesByPayments(
  tx: Transaction,
  shop: string,
  partyPayments: PartyPayments[],
): Promise<OverviewPerson[]> {
  const largestPayments = partyPayments
    .sort((a, b) => b.paisa - a.paisa || (String(a.party_id) < String(b.party_id) ? -1 : 1))
    .slice(0, maxListedParties)
  const parties = await tx.list<Pick<OverviewPerson, 'party_id' | 'name' | 'phone'>>(sql`
    select id as party_id, name, phone from party
    where shop_id = ${shop} and id = any(${largestPayments.map(({ party_id }) => party_id)}::uuid[])`)
  return largestPayments.map(({ party_id, count, paisa }) => ({
    party_id,
    name: null,
    phone: null,
    ...parties.find((party) => party.party_id === party_id),
    count,
    amount: toRupees(paisa),
  }))
}

/** Counts the shop's customers, dealers and other parties. Other shops count as dealers, too. */
export async function countPeople(
  tx: Transaction,
  shop: string,
  period: Period,
): Promise<BusinessOverview['people']> {
  const groups = await countPartiesByKinds(tx, shop, period)
  const customers = groups.filter(({ kinds }) => kinds.includes('customer'))
  const dealers = groups.filter(({ kinds }) => kinds.includes('supplier') || kinds.includes('shop'))
  return {
    customers: sumOf(customers, ({ current_count }) => current_count),
    new_customers: sumOf(customers, ({ added_count }) => added_count),
    dealers: sumOf(dealers, ({ current_count }) => current_count),
    new_dealers: sumOf(dealers, ({ added_count }) => added_count),
  }
}

export async function readDues(tx: Transaction, { shop, day }: Asker): Promise<BusinessOverview['dues']> {
  const { now: khataSums } = await sumKhatasOn(tx, shop, { now: day })
  const listLargest = (comparisonSign: '>' | '<') =>
    tx.list<OverviewPerson>(sql`
      select id as party_id, name, phone, 0 as count, rupees(abs(balance_paisa)) as amount
      from party where shop_id = ${shop} and balance_paisa ${rawSql(comparisonSign)} 0 order by abs(balance_paisa) desc, id limit ${maxListedParties}`)
  return {
    to_get: toRupees(khataSums.receivable_paisa),
    to_get_count: khataSums.receivable_parties,
    to_give: toRupees(khataSums.payable_paisa),
    to_give_count: khataSums.payable_parties,
    to_get_list: await listLargest('>'),
    to_give_list: await listLargest('<'),
  }
}
