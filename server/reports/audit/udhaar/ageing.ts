import { type Day, daysBetween } from '../../../../contract/days.ts'
import { type Paisa, sumOf, toRupees } from '../../../../contract/money.ts'

/** A party who owes the shop, or whom the shop owes. `bills` are the unpaid bills behind that balance, the newest first. */
export interface OpenKhata {
  party_id: string
  name: string
  name_ur: string | null
  paisa: Paisa
  last_payment: Day | null
  bills: [day: Day, promisedDay: Day | null, document_id: string][]
}

const ageBands = ['0-7', '8-30', '31-60', '61+', 'no_bill']
const latenessBands = ['not_due', '1-7', '8-30', '31-60', '61+', 'no_due_date']

const findDayBand = (days: number, firstBand: string) =>
  days <= 7 ? firstBand : days <= 30 ? '8-30' : days <= 60 ? '31-60' : '61+'

/**
 * Calculates how old and how late these khatas are. A khata is as old as its oldest unpaid bill. `leftToPay`: what is left to pay
 * on each bill.
 */
export function calculateDebtAges(khatas: OpenKhata[], leftToPay: Map<string, Paisa>, today: Day) {
  const daysSince = (day: Day) => Math.max(0, daysBetween(day, today))
  const ageAmounts: BandAmount[] = []
  const latenessAmounts: BandAmount[] = []
  const rows = khatas.map(({ bills, paisa, ...party }) => {
    const { party_id } = party
    const unpaidBills = bills.flatMap(([day, promisedDay, document_id]) => {
      const paisa = leftToPay.get(document_id)
      return paisa ? [{ day, promisedDay, paisa }] : []
    })
    for (const { promisedDay, paisa } of unpaidBills) {
      const band = !promisedDay
        ? 'no_due_date'
        : promisedDay >= today
          ? 'not_due'
          : findDayBand(daysSince(promisedDay), '1-7')
      latenessAmounts.push({ band, party_id, paisa })
    }
    const [oldestBillDay] = unpaidBills.map(({ day }) => day).sort()
    const age_days = oldestBillDay ? daysSince(oldestBillDay) : null
    ageAmounts.push({ band: age_days === null ? 'no_bill' : findDayBand(age_days, '0-7'), party_id, paisa })
    const [due_date = null] = unpaidBills.flatMap(({ promisedDay }) => promisedDay ?? []).sort()
    return {
      ...party,
      amount: toRupees(paisa),
      age_days,
      due_date,
      overdue_days: due_date ? daysSince(due_date) : 0,
    }
  })
  const lateAmounts = latenessAmounts.filter(({ band }) => band !== 'not_due' && band !== 'no_due_date')
  return {
    rows,
    byAge: sumBands(ageBands, ageAmounts),
    byLateness: sumBands(latenessBands, latenessAmounts),
    overdue: sumAmounts(lateAmounts),
  }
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
