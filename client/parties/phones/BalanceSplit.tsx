import { useShouldShowPhoneCount } from '../../foundation/connection/session.ts'
import { formatNumber } from '../../foundation/format/index.ts'
import { HelpButton, Text } from '../../foundation/kit/index.ts'
import { usePartyUnitsQuery } from './phones.ts'

/** Divides a khata's balance into what the party owes for phones, what the shop owes for phones, and everything else. */
export function BalanceSplit({ partyId }: { partyId: string }) {
  const { receivable, payable, other } = usePartyUnitsQuery(partyId).data ?? {}
  const shouldShowPhones = useShouldShowPhoneCount()
  if (!receivable && !payable && (!other || !shouldShowPhones())) return null
  const parts = [
    { label: 'unit.theyOweTotal', help: 'party.unitsReceivable', amount: receivable },
    { label: 'unit.weOweTotal', help: 'party.unitsPayable', amount: payable },
    { label: 'unit.other', help: 'party.other', amount: other || null },
  ] as const
  return (
    <div className="mt-1">
      {parts.map(
        ({ label, help, amount }) =>
          amount != null && (
            <div key={label} className="flex items-center">
              <Text text={label} size="sm" tone="inherit" />
              <span className="flex flex-1">
                <HelpButton term={help} size="sm" />
              </span>
              <span className="number font-bold">{formatNumber(amount)}</span>
            </div>
          ),
      )}
    </div>
  )
}
