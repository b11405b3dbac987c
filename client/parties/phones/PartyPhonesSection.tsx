import { useMutation } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import type { Party } from '../../../contract/parties.ts'
import type { PartyUnitChoice } from '../../../contract/reports/parties.ts'
import {
  readTextFromLocalStorage,
  writeTextToLocalStorage,
} from '../../foundation/connection/localStorage.ts'
import { queryString } from '../../foundation/connection/queries.ts'
import { useFreshParty } from '../../foundation/connection/reads.ts'
import { apiGet } from '../../foundation/connection/requests.ts'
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
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { PaymentForm } from '../payments/PaymentForm.tsx'
import { PhoneRows } from './PartyPhoneRow.tsx'
import { PhonesByBrand } from './PhonesByBrand.tsx'
import { phoneTotals, roles, usePartyUnitsQuery } from './phones.ts'

/** Lists all phones that the shop has bought from the party or sold to him, with their payments. */
export function PartyPhonesSection({ party }: { party: Party }) {
  const { pick } = useUiLanguage()
  const { data, error, refetch } = usePartyUnitsQuery(party.id)
  const [view, setView] = useUnitsView()
  const showsPhones = useShowsPhones()
  const [paying, setPaying] = useState<PartyUnitChoice>()
  if (!data) return <LoadState error={error} retry={refetch} />

  const { models } = data
  const totals = phoneTotals(models)
  const count = totals.bought_from.count + totals.sold_to.count
  if (!showsPhones(count)) return null
  return (
    <Section title={{ en: `${pick('unit.phones')} (${formatWhole(count)})` }} help="party.units">
      {count === 0 ? (
        <Text text="unit.noPhones" size="sm" tone="muted" className="card p-4" />
      ) : (
        <>
          <Totals {...totals} />
          <WithHelp help="party.unitsByBrand">
            <SegmentedChoice options={views} value={view} onChange={setView} />
          </WithHelp>
          {view === 'brand' ? (
            <PhonesByBrand party={party.id} models={models} onPay={setPaying} />
          ) : (
            <PhoneRows party={party.id} onPay={setPaying} />
          )}
        </>
      )}
      {paying && <PaySheet party={party} phones={paying} onClose={() => setPaying(undefined)} />}
    </Section>
  )
}

interface PayProps {
  party: Party
  phones: PartyUnitChoice
  onClose: () => void
}

/** The payment form for the bills of these phones. */
function PaySheet({ party, phones, onClose }: PayProps) {
  const { title, direction } = roles[phones.role]
  // Load the open bills only once. Otherwise the paid bills would disappear from the receipt after the payment.
  const dues = useMutation({
    mutationFn: () => apiGet(`/api/v1/parties/${party.id}/units/due${queryString(phones)}`),
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: when the sheet opens
  useEffect(() => dues.mutate(), [])
  const now = useFreshParty(party.id)
  return (
    <BottomSheet open onClose={onClose} title={title}>
      {dues.data && now.party ? (
        <PaymentForm
          party={now.party}
          direction={direction}
          allocations={dues.data.map((due) => ({ ...due, remaining: due.remaining ?? 0 }))}
          onDone={onClose}
        />
      ) : (
        <LoadState
          error={dues.error ?? now.error}
          retry={() => (dues.error ? dues.mutate() : void now.refetch())}
        />
      )}
    </BottomSheet>
  )
}

function Totals({ bought_from: bought, sold_to: sold }: ReturnType<typeof phoneTotals>) {
  const { pick } = useUiLanguage()
  const seesBuying = useIsOwnerOrManager()
  const counted = (count: number, agreed: number | false) =>
    count && agreed !== false ? `${formatWhole(count)} · ${formatWhole(agreed)}` : formatWhole(count)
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

/** The chosen view, which is saved on this device. */
function useUnitsView() {
  const place = 'party.unitsView'
  const [view, setView] = useState<View>(() =>
    readTextFromLocalStorage(place) === 'list' ? 'list' : 'brand',
  )
  const choose = (chosen: View) => {
    setView(chosen)
    writeTextToLocalStorage(place, chosen)
  }
  return [view, choose] as const
}
