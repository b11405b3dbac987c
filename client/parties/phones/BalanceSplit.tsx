import { useShowsPhones } from '../../foundation/connection/session.ts'
import { formatNumber } from '../../foundation/format/index.ts'
import { HelpButton, Text } from '../../foundation/kit/index.ts'
import { usePartyUnitsQuery } from './phones.ts'

/** How much of a khata is owed on phones, each way, and how much is everything else. */
export function BalanceSplit({ partyId }: { partyId: string }) {
  const { receivable, payable, other } = usePartyUnitsQuery(partyId).data ?? {}
  const showsPhones = useShowsPhones()
  if (!receivable && !payable && (!other || !showsPhones())) return null
  const parts = [
    { label: 'unit.theyOweTotal', help: 'party.unitsReceivable', amount: receivable },
    { label: 'unit.weOweTotal', help: 'party.unitsPayable', amount: payable },
    { label: 'unit.other', help: 'party.other', amount: other || null },
  ] as const
  return (
    <div className="mt-3 flex flex-wrap gap-2">
      {parts.map(
        ({ label, help, amount }) =>
          amount != null && (
            <div
              key={label}
              className="flex flex-1 basis-24 flex-col items-start justify-between rounded-control border border-current/30 px-2.5 py-1.5"
            >
              <Text text={label} size="sm" tone="inherit" />
              <span className="flex w-full items-center justify-between">
                <span className="number font-bold">{formatNumber(amount)}</span>
                <HelpButton term={help} size="sm" />
              </span>
            </div>
          ),
      )}
    </div>
  )
}
