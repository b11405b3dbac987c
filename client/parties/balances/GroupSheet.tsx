import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'
import { Link, useNavigate } from 'react-router'
import type { Party } from '../../../contract/parties.ts'
import type { BalanceGroup, BalanceItem, BalanceSource } from '../../../contract/reports/parties.ts'
import { apiGet } from '../../foundation/connection/requests.ts'
import { formatDate, formatWhole } from '../../foundation/format/index.ts'
import {
  Alert,
  BottomSheet,
  Button,
  DotSeparated,
  Figure,
  Figures,
  InlineButton,
  KeyValueRow,
  Notice,
  Text,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { BillToPay } from '../payments/billTargets.ts'
import { PaymentForm } from '../payments/PaymentForm.tsx'
import { bothSides, groupTitle, sideTexts, sourceLabel } from './sides.ts'

/** The number of amounts that are shown at a time. A group can have thousands. */
const itemsPerPage = 40

/** Lists the open amounts of one phone or party, each with a button to pay it. */
export function GroupSheet({ group, onClose }: { group: BalanceGroup; onClose: () => void }) {
  const [visibleCount, setVisibleCount] = useState(itemsPerPage)
  // Load the party and the bill again, because the payment form needs the present balance.
  const paymentDataMutation = useMutation({
    mutationFn: async (balanceItem: BalanceItem) => ({
      party: await apiGet(`/api/v1/parties/${balanceItem.party_id}`),
      paymentOptions: await findPaymentOptions(balanceItem),
    }),
  })

  return (
    <BottomSheet open onClose={onClose} title={groupTitle(group)}>
      <div className="space-y-3">
        <Figures columns={2}>
          {bothSides.map((side) => (
            <Figure
              key={side}
              label={sideTexts[side].total}
              tone={sideTexts[side].tone}
              value={formatWhole(group[side])}
            />
          ))}
        </Figures>
        {group.key === 'unallocated' && <Text text="bal.unallocatedHint" size="sm" tone="muted" />}
        {group.items.slice(0, visibleCount).map((balanceItem) => (
          <BalanceItemCard
            key={`${balanceItem.party_id} ${balanceItem.source_id ?? balanceItem.other_kind}`}
            balanceItem={balanceItem}
            isBusy={paymentDataMutation.isPending && paymentDataMutation.variables === balanceItem}
            onPay={() => paymentDataMutation.mutate(balanceItem)}
          />
        ))}
        {group.items.length > visibleCount && (
          <InlineButton text="bal.more" onClick={() => setVisibleCount(visibleCount + itemsPerPage)} />
        )}
        {paymentDataMutation.isError && <Alert text="common.error" />}
      </div>
      {paymentDataMutation.isSuccess && (
        <BalancePaymentSheet
          balanceItem={paymentDataMutation.variables}
          {...paymentDataMutation.data}
          onClose={paymentDataMutation.reset}
          onDone={onClose}
        />
      )}
    </BottomSheet>
  )
}

interface BalancePaymentProps {
  balanceItem: BalanceItem
  party: Party
  paymentOptions: Awaited<ReturnType<typeof findPaymentOptions>>
  onClose: () => void
  onDone: () => void
}

/** The payment form for one open amount of a khata, such as an unpaid bill. */
function BalancePaymentSheet({ balanceItem, party, paymentOptions, onClose, onDone }: BalancePaymentProps) {
  const { pick } = useUiLanguage()
  return (
    <BottomSheet open onClose={onClose} title={sideTexts[balanceItem.direction].payButton}>
      <div className="space-y-3">
        <Notice tone={sideTexts[balanceItem.direction].tone}>
          {pick('bal.settles')}{' '}
          <DotSeparated>
            {pick(sourceLabel(balanceItem))}
            {balanceItem.no}
            {formatWhole(balanceItem.amount)}
          </DotSeparated>
        </Notice>
        <PaymentForm
          party={party}
          direction={balanceItem.direction === 'get' ? 'in' : 'out'}
          amount={balanceItem.amount}
          {...paymentOptions}
          onDone={onDone}
        />
      </div>
    </BottomSheet>
  )
}

/** Returns the options with which the payment form pays only this amount. */
async function findPaymentOptions({ source, other_kind, source_id, no, direction, amount }: BalanceItem) {
  if (other_kind === 'lending') return { isLending: true }
  // A payment without options pays old balances first.
  if (other_kind === 'old_balance') return {}
  // An advance belongs to no bill.
  if (source === 'other' || !source_id) return { noAllocation: true }
  const billToPay: BillToPay = {
    document_type: source === 'invoice' || source === 'purchase' ? source : 'repair',
    document_id: source_id,
    document_no: no ?? '',
    remaining: amount,
  }
  // Only a bill can be covered by other money of the khata. A repair, a lab's charge or a credit is paid in full.
  if (source !== (direction === 'get' ? 'invoice' : 'purchase')) return { allocations: [billToPay] }
  const { held } = await apiGet(`/api/v1/${direction === 'get' ? 'sales' : 'purchases'}/${source_id}`)
  return { allocations: [{ ...billToPay, held }] }
}

const documentPageNames: Partial<Record<BalanceSource, string>> = {
  invoice: 'sales',
  purchase: 'purchases',
  repair: 'repairs',
}

function BalanceItemCard({
  balanceItem,
  isBusy,
  onPay,
}: {
  balanceItem: BalanceItem
  isBusy: boolean
  onPay: () => void
}) {
  const { pick, cls } = useUiLanguage()
  const navigate = useNavigate()
  const documentPageName = balanceItem.source_id && documentPageNames[balanceItem.source]
  const isReceivable = balanceItem.direction === 'get'
  return (
    <div className="card space-y-2 p-4">
      <div className="flex items-start justify-between gap-3">
        <div className="min-w-0">
          <Link
            to={`/parties/${balanceItem.party_id}`}
            className={`font-semibold underline decoration-current/30 underline-offset-4 ${cls('md')}`}
          >
            <bdi>{balanceItem.party_name}</bdi>
          </Link>
          <p className={`text-muted ${cls('sm')}`}>
            <DotSeparated>
              {pick(sourceLabel(balanceItem))}
              {balanceItem.no && <span className="number whitespace-nowrap">{balanceItem.no}</span>}
              {balanceItem.date && (
                <span className="number whitespace-nowrap">{formatDate(balanceItem.date)}</span>
              )}
            </DotSeparated>
          </p>
        </div>
        <span className={`number shrink-0 text-xl font-extrabold ${sideTexts[balanceItem.direction].colour}`}>
          {formatWhole(balanceItem.amount)}
        </span>
      </div>
      {balanceItem.imeis.length > 0 && (
        <p className="number w-fit text-xs text-muted">{balanceItem.imeis.join(', ')}</p>
      )}
      {balanceItem.total !== null && (
        <div className="grid grid-cols-2 gap-x-6 border-t border-line">
          <KeyValueRow k="bal.total" v={<span className="number">{formatWhole(balanceItem.total)}</span>} />
          <KeyValueRow k="bal.paid" v={<span className="number">{formatWhole(balanceItem.paid)}</span>} />
        </div>
      )}
      {balanceItem.payments.map(({ no, date, amount }, index) => (
        <p key={index} className={`flex justify-between gap-3 text-muted ${cls('sm')}`}>
          <span>
            <DotSeparated>
              {no ? <span className="number whitespace-nowrap">{no}</span> : pick('bal.notOnBill')}
              <span className="number whitespace-nowrap">{formatDate(date)}</span>
            </DotSeparated>
          </span>
          <span className="number">{formatWhole(amount)}</span>
        </p>
      ))}
      <div className="flex gap-2">
        {documentPageName && (
          <Button
            size="md"
            variant="secondary"
            text="bal.open"
            onClick={() => navigate(`/${documentPageName}/${balanceItem.source_id}`)}
          />
        )}
        <Button
          size="md"
          variant={isReceivable ? 'primary' : 'secondary'}
          className={`flex-1 ${isReceivable ? '' : 'border-payable! text-payable!'}`}
          text={sideTexts[balanceItem.direction].payButton}
          loading={isBusy}
          onClick={onPay}
        />
      </div>
    </div>
  )
}
