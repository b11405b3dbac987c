import type { Day } from '../../../contract/days.ts'
import { type Paisa, toRupees } from '../../../contract/money.ts'
import type { PartyKind } from '../../../contract/parties.ts'
import type { BalanceItem, BalanceSource } from '../../../contract/reports/parties.ts'
import { listViaJson, rawSql, sql, type Transaction } from '../../core/database/database.ts'
import { laterPayments } from '../../money/debts.ts'
import { phoneOrCitySql } from '../../parties/parties.ts'
import type { BillKind } from '../../trade/bill-kinds.ts'

/* Splits every khata into its open amounts: documents, len-den, and the rest. Their sum is the balance of the khata. */

export interface OpenAmount {
  party: Person
  /** Positive: the party owes it. Negative: the shop owes it. */
  paisa: Paisa
  units: Unit[]
  answerRow: BalanceItem
}

interface Person {
  id: string
  name: string
  /** Distinguishes the party from others with the same name. */
  phone_or_city: string | null
  kinds: PartyKind[]
  /** The party's names and numbers, normalized for the search. */
  searched_text: string
}

type Unit = [imei1: string | null, imei2: string | null, label: string]

interface OpenDebt {
  type: Exclude<BalanceSource, 'other'> | 'opening_balance'
  id: string
  no: string
  party_id: string
  day: Day
  paisa: Paisa
  /** What was paid after the document was made. */
  paid_later_paisa: Paisa
  amounts: [total: Paisa, paidWithIt: Paisa] | null
  units: Unit[] | null
  payments: [no: string | null, day: Day, paisa: Paisa][] | null
}

/**
 * Lists what each party owes the shop or the shop owes him: his documents, the oldest first, then open len-den, and then the rest
 * of his balance.
 */
export async function listOpenAmounts(tx: Transaction, shop: string): Promise<OpenAmount[]> {
  const debtsByParty = groupByParty(await listOpenDebts(tx, shop))
  const lendingsByParty = groupByParty(
    await listViaJson<{ party_id: string; paisa: Paisa; day: Day }>(
      tx,
      sql`
      select party_id, sum(case direction when 'in' then due_paisa else -due_paisa end)::bigint as paisa, min(day) as day
      from debt where shop_id = ${shop} and document_type = 'lending' and due_paisa > 0 group by party_id`,
    ),
  )
  // Include khatas with the balance 0: they can have open amounts in both directions that add up to 0.
  const people = await listViaJson<Person & { balance_paisa: Paisa }>(
    tx,
    sql`
    select id, name, ${phoneOrCitySql} as phone_or_city, kinds, names || ' ' || digits as searched_text, balance_paisa from party
    where shop_id = ${shop} and (balance_paisa <> 0 or id in (select unnest(${[...debtsByParty.keys(), ...lendingsByParty.keys()]}::uuid[])))`,
  )

  return people.flatMap((party) => {
    const partyDebts = debtsByParty.get(party.id) ?? []
    const openAmounts = partyDebts.flatMap((debt) =>
      debt.type === 'opening_balance' ? [] : createDocumentAmount(party, debt, debt.type),
    )
    const [lending] = lendingsByParty.get(party.id) ?? []
    if (lending?.paisa)
      openAmounts.push(createOpenAmount(party, lending.paisa, { other_kind: 'lending', date: lending.day }))

    const remainingBalance = openAmounts.reduce((balance, { paisa }) => balance - paisa, party.balance_paisa)
    // The rest is a part of the old balance if both have the same sign. Otherwise it is an advance.
    const oldBalance = partyDebts.find(
      ({ type, paisa }) => type === 'opening_balance' && paisa * remainingBalance > 0,
    )
    if (remainingBalance)
      openAmounts.push(
        createOpenAmount(party, remainingBalance, {
          other_kind: oldBalance ? 'old_balance' : 'advance',
          date: oldBalance?.day ?? null,
        }),
      )
    return openAmounts
  })
}

const createOpenAmount = (
  party: Person,
  paisa: Paisa,
  fields: Partial<BalanceItem>,
  units: Unit[] = [],
): OpenAmount => ({
  party,
  paisa,
  units,
  answerRow: {
    party_id: party.id,
    party_name: party.name,
    source: 'other',
    source_id: null,
    no: null,
    date: null,
    imeis: units.flatMap(([imei]) => imei || []),
    direction: paisa > 0 ? 'get' : 'give',
    amount: toRupees(Math.abs(paisa)),
    total: null,
    paid: null,
    payments: [],
    ...fields,
  },
})

const createDocumentAmount = (
  party: Person,
  { amounts: totalAndPaid, ...debt }: OpenDebt,
  source: BalanceSource,
) =>
  createOpenAmount(
    party,
    debt.paisa,
    {
      source,
      source_id: debt.id,
      no: debt.no,
      date: debt.day,
      total: totalAndPaid && toRupees(totalAndPaid[0]),
      paid: totalAndPaid && toRupees(totalAndPaid[1] + debt.paid_later_paisa),
      payments: debt.payments?.map(([no, date, paisa]) => ({ no, date, amount: toRupees(paisa) })) ?? [],
    },
    debt.units ?? [],
  )

function groupByParty<Row extends { party_id: string }>(rows: Row[]) {
  const groups = new Map<string, Row[]>()
  for (const row of rows) groups.get(row.party_id)?.push(row) ?? groups.set(row.party_id, [row])
  return groups
}

const totalAndPaidSql = (table: string, total: string, paid: string) =>
  rawSql(
    `(select array[${total}, ${paid}] from ${table} where shop_id = debt.shop_id and id = debt.document_id)`,
  )

/**
 * The units that an open amount is about: those that weren't returned if money is due, and the returned ones if there is a
 * credit.
 */
const unitsOfBillSql = (kind: BillKind) =>
  rawSql(`(
    select json_agg(array[device.imei1, device.imei2, line.label] order by line.position)
    from ${kind}_line line join device on device.shop_id = line.shop_id and device.id = line.device_id
    where line.shop_id = debt.shop_id and line.${kind}_id = debt.document_id and (line.return_id is null) = (debt.due_paisa > 0)
  )`)

const repairedUnitSql = (repairIdSql: string) =>
  rawSql(`(
    select json_build_array(array[coalesce(device.imei1, job.imei), device.imei2, job.device_desc])
    from repair_job job left join device on device.shop_id = job.shop_id and device.id = job.device_id
    where job.shop_id = debt.shop_id and job.id = ${repairIdSql}
  )`)

const listOpenDebts = (tx: Transaction, shop: string) =>
  listViaJson<OpenDebt>(
    tx,
    sql`
    select document_type as type, document_id as id, document_no as no, party_id, day,
      case direction when 'in' then due_paisa - credit_paisa else credit_paisa - due_paisa end as paisa,
      settled_paisa as paid_later_paisa,
      case document_type
        when 'invoice' then ${totalAndPaidSql('sale', 'total_paisa', 'paid_paisa + trade_in_paisa')}
        when 'purchase' then ${totalAndPaidSql('purchase', 'total_paisa', 'paid_paisa + trade_in_paisa')}
        when 'repair' then ${totalAndPaidSql('repair_job', 'total_paisa', 'advance_paisa + paid_paisa')}
        when 'lab' then ${totalAndPaidSql('lab_trip', 'final_cost_paisa', 'paid_now_paisa')}
      end as amounts,
      case document_type
        when 'invoice' then ${unitsOfBillSql('sale')}
        when 'purchase' then ${unitsOfBillSql('purchase')}
        when 'repair' then ${repairedUnitSql('debt.document_id')}
        when 'lab' then ${repairedUnitSql('(select job_id from lab_trip where shop_id = debt.shop_id and id = debt.document_id)')}
      end as units,
      case when settled_paisa > 0 then (
        select json_agg(json_build_array(no, day, paisa) order by day, no) from (
          select no, day, sum(amount_paisa) as paisa from ${laterPayments} later
          where later.shop_id = debt.shop_id and later.document_id = debt.document_id group by no, day
        ) payment
      ) end as payments
    from debt
    where shop_id = ${shop} and settled_paisa <> amount_paisa and document_type not in ('payment', 'lending')
    order by day, created_at`,
  )
