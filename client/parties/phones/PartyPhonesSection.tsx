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
import { useIsOwnerOrManager, useShouldShowPhoneCount } from '../../foundation/connection/session.ts'
import { formatWhole, withCurrency } from '../../foundation/format/index.ts'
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
import { phoneRoleTexts, phoneTotals, usePartyUnitsQuery } from './phones.ts'

/** Lists all phones that the shop has bought from the party or sold to him, with their payments. */
export function PartyPhonesSection({ party }: { party: Party }) {
  const { pick } = useUiLanguage()
  const { data, error, refetch } = usePartyUnitsQuery(party.id)
  const [view, setView] = useUnitsView()
  const shouldShowPhones = useShouldShowPhoneCount()
  const [phonesToPay, setPhonesToPay] = useState<PartyUnitChoice>()
  if (!data) return <LoadState error={error} retry={refetch} />

  const { models } = data
  const totals = phoneTotals(models)
  const count = totals.bought_from.count + totals.sold_to.count
  if (!shouldShowPhones(count)) return null
  return (
    <Section title={{ en: `${pick('unit.phones')} (${formatWhole(count)})` }} help="party.units">
      {count === 0 ? (
        <Text text="unit.noPhones" size="sm" tone="muted" className="card p-4" />
      ) : (
        <>
          <PhoneFigures {...totals} />
          <WithHelp help="party.unitsByBrand">
            <SegmentedChoice options={viewOptions} value={view} onChange={setView} />
          </WithHelp>
          {view === 'brand' ? (
            <PhonesByBrand partyId={party.id} models={models} onPay={setPhonesToPay} />
          ) : (
            <PhoneRows partyId={party.id} onPay={setPhonesToPay} />
          )}
        </>
      )}
      {phonesToPay && (
        <PaySheet party={party} phoneFilter={phonesToPay} onClose={() => setPhonesToPay(undefined)} />
      )}
    </Section>
  )
}

interface PayProps {
  party: Party
  phoneFilter: PartyUnitChoice
  onClose: () => void
}

/** The payment form for the bills of these phones. */
function PaySheet({ party, phoneFilter, onClose }: PayProps) {
  const { title, direction } = phoneRoleTexts[phoneFilter.role]
  // Load the open bills only once. Otherwise the paid bills would disappear from the receipt after the payment.
  const unpaidBillsMutation = useMutation({
    mutationFn: () => apiGet(`/api/v1/parties/${party.id}/units/due${queryString(phoneFilter)}`),
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: when the sheet opens
  useEffect(() => unpaidBillsMutation.mutate(), [])
  const partyQuery = useFreshParty(party.id)
  return (
    <BottomSheet open onClose={onClose} title={title}>
      {unpaidBillsMutation.data && partyQuery.party ? (
        <PaymentForm
          party={partyQuery.party}
          direction={direction}
          allocations={unpaidBillsMutation.data.map((bill) => ({ ...bill, remaining: bill.remaining ?? 0 }))}
          onDone={onClose}
        />
      ) : (
        <LoadState
          error={unpaidBillsMutation.error ?? partyQuery.error}
          retry={() => (unpaidBillsMutation.error ? unpaidBillsMutation.mutate() : void partyQuery.refetch())}
        />
      )}
    </BottomSheet>
  )
}

function PhoneFigures({ bought_from: bought, sold_to: sold }: ReturnType<typeof phoneTotals>) {
  const canSeeCosts = useIsOwnerOrManager()
  const countText = (count: number, agreedAmount: number | false) =>
    count && agreedAmount !== false
      ? `${formatWhole(count)} · ${formatWhole(agreedAmount)}`
      : formatWhole(count)
  return (
    <Figures columns={4}>
      <Figure label="unit.totBought" value={countText(bought.count, canSeeCosts && bought.agreed)} />
      <Figure label="unit.totSold" value={countText(sold.count, sold.agreed)} />
      <Figure
        label="unit.stillToPay"
        value={canSeeCosts ? withCurrency(formatWhole(bought.unpaid)) : '—'}
        tone={canSeeCosts && bought.unpaid > 0 ? 'expense' : undefined}
      />
      <Figure
        label="unit.stillToGet"
        value={withCurrency(formatWhole(sold.unpaid))}
        tone={sold.unpaid > 0 ? 'khata' : undefined}
      />
    </Figures>
  )
}

const viewOptions = [
  { value: 'brand', text: 'unit.byBrand' },
  { value: 'list', text: 'unit.asList' },
] as const
type View = (typeof viewOptions)[number]['value']

/** Whether the phones are grouped by brand or shown as one list. The choice is saved on this device. */
function useUnitsView() {
  const storageKey = 'party.unitsView'
  const [view, setView] = useState<View>(() =>
    readTextFromLocalStorage(storageKey) === 'list' ? 'list' : 'brand',
  )
  const changeView = (chosenView: View) => {
    setView(chosenView)
    writeTextToLocalStorage(storageKey, chosenView)
  }
  return [view, changeView] as const
}
