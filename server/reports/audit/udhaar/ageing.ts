import { type Day, daysBetween } from '../../../../contract/days.ts'
import { type Paisa, sumOf, toRupees } from '../../../../contract/money.ts'

/** A party who owes the shop, or whom the shop owes. `bills` are the unpaid bills behind that balance, the newest first. */
export interface OpenKhata {
  party_id: string
  name: string
  name_ur: string | null
  paisa: Paisa
  last_payment: Day | null
  /** `later`: the part of `due` that is promised for a future day. */
  bills: [day: Day, promised: Day | null, due: Paisa, document_id: string, later: Paisa][]
}

const ages = ['0-7', '8-30', '31-60', '61+', 'no_bill']
const lateness = ['not_due', '1-7', '8-30', '31-60', '61+', 'no_due_date']

const bandOf = (days: number, first: string) =>
  days <= 7 ? first : days <= 30 ? '8-30' : days <= 60 ? '31-60' : '61+'

/** Calculates how old and how late these khatas are. A khata is as old as its oldest unpaid bill. */
export function ageDebts(khatas: OpenKhata[], today: Day) {
  const daysSince = (day: Day) => Math.max(0, daysBetween(day, today))
  const byAge: Share[] = []
  const byLateness: Share[] = []
  /** The part of each unpaid bill that the party really owes, after his advance was subtracted (`limitToBalance`). */
  const dues = new Map<string, Paisa>()
  const rows = khatas.map(({ bills, paisa, ...party }) => {
    const { party_id } = party
    const unpaid = limitToBalance(bills, paisa)
    for (const { promised, paisa, document_id } of unpaid) {
      dues.set(document_id, paisa)
      const band = !promised
        ? 'no_due_date'
        : promised >= today
          ? 'not_due'
          : bandOf(daysSince(promised), '1-7')
      byLateness.push({ band, party_id, paisa })
    }
    const [oldest] = unpaid.map(({ day }) => day).sort()
    const age_days = oldest ? daysSince(oldest) : null
    byAge.push({ band: age_days === null ? 'no_bill' : bandOf(age_days, '0-7'), party_id, paisa })
    const [due_date = null] = unpaid.flatMap(({ promised }) => promised ?? []).sort()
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
    byAge: addUp(ages, byAge),
    byLateness: addUp(lateness, byLateness),
    overdue: rupeesOf(late),
  }
}

/**
 * A party with an advance owes less than his unpaid bills. Reduces the bills, the oldest first, until they add up to what he
 * owes.
 */
function limitToBalance(bills: OpenKhata['bills'], khata: Paisa) {
  let left = khata
  const take = (part: Paisa) => {
    const paisa = Math.min(part, left)
    left -= paisa
    return paisa
  }
  const promises = bills.map(([, , , , later]) => take(later))
  return bills.flatMap(([day, promised, due, document_id, later], at) => {
    const paisa = promises[at]! + take(due - later)
    return paisa ? [{ day, promised, paisa, document_id }] : []
  })
}

interface Share {
  band: string
  party_id: string
  paisa: Paisa
}

const rupeesOf = (shares: Share[]) => toRupees(sumOf(shares, ({ paisa }) => paisa))

const addUp = (bands: string[], shares: Share[]) =>
  bands.map((band) => {
    const those = shares.filter((share) => share.band === band)
    return { band, amount: rupeesOf(those), parties: new Set(those.map(({ party_id }) => party_id)).size }
  })
