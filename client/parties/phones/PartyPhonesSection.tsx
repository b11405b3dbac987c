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
import { type PhoneRole, phoneTotals, roles, targetsOf, usePartyUnitsQuery } from './phones.ts'

/** Every phone bought from the party or sold to him, and the money on each. */
export function PartyPhonesSection({ party }: { party: Party }) {
  const { pick } = useUiLanguage()
  const { data, error, refetch } = usePartyUnitsQuery(party.id)
  const [view, setView] = useUnitsView()
  const showsPhones = useShowsPhones()
  const [paying, setPaying] = useState<{ title: TextValue; direction: Direction; targets: BillTarget[] }>()
  if (!data) return <LoadState error={error} retry={refetch} />

  const { rows } = data
  if (!showsPhones(rows.length)) return null
  const pay = (some: PartyUnitRow[]) => setPaying({ ...roles[some[0]!.role], targets: targetsOf(some, rows) })
  const close = () => setPaying(undefined)
  const Phones = view === 'brand' ? PhonesByBrand : PhoneRows
  return (
    <Section title={{ en: `${pick('unit.phones')} (${rows.length})` }} help="party.units">
      {rows.length === 0 ? (
        <Text text="unit.noPhones" size="sm" tone="muted" className="card p-4" />
      ) : (
        <>
          <Totals rows={rows} />
          <WithHelp help="party.unitsByBrand">
            <SegmentedChoice options={views} value={view} onChange={setView} />
          </WithHelp>
          <Phones rows={rows} onPay={pay} />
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

function Totals({ rows }: { rows: PartyUnitRow[] }) {
  const { pick } = useUiLanguage()
  const seesBuying = useIsOwnerOrManager()
  const { bought, agreedBought, give, sold, agreedSold, get } = phoneTotals(rows)
  const counted = (count: number, agreed: number | false) =>
    count && agreed !== false ? `${count} · ${formatWhole(agreed)}` : String(count)
  // The journey above counts only what was kept.
  const cameBack = (role: PhoneRole) => {
    const count = rows.filter((row) => row.role === role && row.returned_at).length
    return count > 0 && `${pick('counter.returned')} ${formatWhole(count)}`
  }
  return (
    <Figures columns={4}>
      <Figure
        label="unit.totBought"
        value={counted(bought, seesBuying && agreedBought)}
        note={cameBack('bought_from')}
      />
      <Figure label="unit.totSold" value={counted(sold, agreedSold)} note={cameBack('sold_to')} />
      <Figure
        label="unit.stillToPay"
        value={seesBuying ? formatMoney(give) : '—'}
        tone={seesBuying && give > 0 ? 'expense' : undefined}
      />
      <Figure label="unit.stillToGet" value={formatMoney(get)} tone={get > 0 ? 'khata' : undefined} />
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
