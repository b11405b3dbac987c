import { type Day, daysBetween } from '../../../../contract/days.ts'
import { type Paisa, sumOf, toRupees } from '../../../../contract/money.ts'

/** A party who owes the shop, or whom the shop owes. `bills` are the unpaid bills behind that balance, the newest first. */
export interface OpenKhata {
  party_id: string
  name: string
  name_ur: string | null
  paisa: Paisa
  last_payment: Day | null
  /** `notYetDue`: the part of `due` that is promised for a future day. */
  bills: [day: Day, promised: Day | null, due: Paisa, document_id: string, notYetDue: Paisa][]
}

const ageBands = ['0-7', '8-30', '31-60', '61+', 'no_bill']
const latenessBands = ['not_due', '1-7', '8-30', '31-60', '61+', 'no_due_date']

const bandOf = (days: number, firstBand: string) =>
  days <= 7 ? firstBand : days <= 30 ? '8-30' : days <= 60 ? '31-60' : '61+'

/** Calculates how old and how late these khatas are. A khata is as old as its oldest unpaid bill. */
export function ageDebts(khatas: OpenKhata[], today: Day) {
  const daysSince = (day: Day) => Math.max(0, daysBetween(day, today))
  const byAge: BandAmount[] = []
  const byLateness: BandAmount[] = []
  /** The part of each unpaid bill that the party really owes, after his advance was subtracted (`limitToBalance`). */
  const dues = new Map<string, Paisa>()
  const rows = khatas.map(({ bills, paisa, ...party }) => {
    const { party_id } = party
    const unpaidBills = limitToBalance(bills, paisa)
    for (const { promised, paisa, document_id } of unpaidBills) {
      dues.set(document_id, paisa)
      const band = !promised
        ? 'no_due_date'
        : promised >= today
          ? 'not_due'
          : bandOf(daysSince(promised), '1-7')
      byLateness.push({ band, party_id, paisa })
    }
    const [oldest] = unpaidBills.map(({ day }) => day).sort()
    const age_days = oldest ? daysSince(oldest) : null
    byAge.push({ band: age_days === null ? 'no_bill' : bandOf(age_days, '0-7'), party_id, paisa })
    const [due_date = null] = unpaidBills.flatMap(({ promised }) => promised ?? []).sort()
    return {
      ...party,
      amount: toRupees(paisa),
      age_days,
      due_date,
      overdue_days: due_date ? daysSince(due_date) : 0,
    }
  })
  const late = byLateness.filter(({ band }) => band !== 'not_due' && band !== 'no_due_date')
  return {
    rows,
    dues,
    byAge: sumBands(ageBands, byAge),
    byLateness: sumBands(latenessBands, byLateness),
    overdue: sumAmounts(late),
  }
}

/**
 * A party with an advance owes less than his unpaid bills. Reduces the bills, the oldest first, until they add up to what he
 * owes.
 */
function limitToBalance(bills: OpenKhata['bills'], balance: Paisa) {
  let remainingBalance = balance
  const takeFromBalance = (amount: Paisa) => {
    const paisa = Math.min(amount, remainingBalance)
    remainingBalance -= paisa
    return paisa
  }
  const promisedAmounts = bills.map(([, , , , notYetDue]) => takeFromBalance(notYetDue))
  return bills.flatMap(([day, promised, due, document_id, notYetDue], index) => {
    const paisa = promisedAmounts[index]! + takeFromBalance(due - notYetDue)
    return paisa ? [{ day, promised, paisa, document_id }] : []
  })
}

interface BandAmount {
  band: string
  party_id: string
  paisa: Paisa
}

const sumAmounts = (bandAmounts: BandAmount[]) => toRupees(sumOf(bandAmounts, ({ paisa }) => paisa))

const sumBands = (bands: string[], bandAmounts: BandAmount[]) =>
  bands.map((band) => {
    const amountsInBand = bandAmounts.filter((bandAmount) => bandAmount.band === band)
    return {
      band,
      amount: sumAmounts(amountsInBand),
      parties: new Set(amountsInBand.map(({ party_id }) => party_id)).size,
    }
  })
