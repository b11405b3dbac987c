import { useState } from 'react'
import type { Party } from '../../../contract/parties.ts'
import type { Direction } from '../../../contract/payments.ts'
import type { PartyUnitRow } from '../../../contract/reports/parties.ts'
import { useIsOwnerOrManager, useShowsPhones } from '../../foundation/connection/session.ts'
import { formatMoney, formatWhole } from '../../foundation/format/index.ts'
import {
  BottomSheet,
  Figure,
  Figures,
  LoadState,
  Section,
  SegmentedChoice,
  Text,
  WithHelp,
} from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { BillTarget } from '../payments/billTargets.ts'
import { PaymentForm } from '../payments/PaymentForm.tsx'
import { PhoneRows } from './PartyPhoneRow.tsx'
import { PhonesByBrand } from './PhonesByBrand.tsx'
import { phoneTotals, roles, targetsOf, usePartyUnitsQuery } from './phones.ts'

/** Every phone bought from the party or sold to him, and the money on each. */
export function PartyPhonesSection({ party }: { party: Party }) {
  const { pick } = useUiLanguage()
  const { data, error, refetch } = usePartyUnitsQuery(party.id)
  const [view, setView] = useUnitsView()
  const showsPhones = useShowsPhones()
  const [paying, setPaying] = useState<{ title: TextValue; direction: Direction; targets: BillTarget[] }>()
  if (!data) return <LoadState error={error} retry={refetch} />

  const { rows } = data
  const totals = phoneTotals(data)
  const count = totals.bought.count + totals.sold.count
  if (!showsPhones(count)) return null
  const pay = (some: PartyUnitRow[]) => setPaying({ ...roles[some[0]!.role], targets: targetsOf(some, rows) })
  const close = () => setPaying(undefined)
  const Phones = view === 'brand' ? PhonesByBrand : PhoneRows
  return (
    <Section title={{ en: `${pick('unit.phones')} (${count})` }} help="party.units">
      {count === 0 ? (
        <Text text="unit.noPhones" size="sm" tone="muted" className="card p-4" />
      ) : (
        <>
          <Totals {...totals} />
          <WithHelp help="party.unitsByBrand">
            <SegmentedChoice options={views} value={view} onChange={setView} />
          </WithHelp>
          <Phones party={party.id} phones={data} onPay={pay} />
        </>
      )}
      {paying && (
        <BottomSheet open onClose={close} title={paying.title}>
          <PaymentForm
            party={party}
            direction={paying.direction}
            allocations={paying.targets}
            onDone={close}
          />
        </BottomSheet>
      )}
    </Section>
  )
}

function Totals({ bought, sold }: ReturnType<typeof phoneTotals>) {
  const { pick } = useUiLanguage()
  const seesBuying = useIsOwnerOrManager()
  const counted = (count: number, agreed: number | false) =>
    count && agreed !== false ? `${count} · ${formatWhole(agreed)}` : String(count)
  // The journey above counts only what was kept.
  const cameBack = (returned: number) =>
    returned > 0 && `${pick('counter.returned')} ${formatWhole(returned)}`
  return (
    <Figures columns={4}>
      <Figure
        label="unit.totBought"
        value={counted(bought.count, seesBuying && bought.agreed)}
        note={cameBack(bought.returned)}
      />
      <Figure label="unit.totSold" value={counted(sold.count, sold.agreed)} note={cameBack(sold.returned)} />
      <Figure
        label="unit.stillToPay"
        value={seesBuying ? formatMoney(bought.open) : '—'}
        tone={seesBuying && bought.open > 0 ? 'expense' : undefined}
      />
      <Figure
        label="unit.stillToGet"
        value={formatMoney(sold.open)}
        tone={sold.open > 0 ? 'khata' : undefined}
      />
    </Figures>
  )
}

const views = [
  { value: 'brand', text: 'unit.byBrand' },
  { value: 'list', text: 'unit.asList' },
] as const
type View = (typeof views)[number]['value']

/** The choice stays on this device. */
function useUnitsView() {
  const place = 'party.unitsView'
  const [view, setView] = useState<View>(() => {
    try {
      return localStorage.getItem(place) === 'list' ? 'list' : 'brand'
    } catch {
      return 'brand'
    }
  })
  const choose = (chosen: View) => {
    setView(chosen)
    try {
      localStorage.setItem(place, chosen)
    } catch {
      // It holds until the page is left.
    }
  }
  return [view, choose] as const
}
