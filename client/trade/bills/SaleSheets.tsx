import { useState } from 'react'
import type { Party } from '../../../contract/parties.ts'
import { minCorrectionReasonLength } from '../../../contract/reasons.ts'
import type { ReturnSettlement } from '../../../contract/trade/returns.ts'
import type { Sale } from '../../../contract/trade/sales.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { RefusalBlockers, useUncachedQuery } from '../../foundation/corrections/index.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import {
  BottomSheet,
  Button,
  Checkbox,
  DonePanel,
  Figure,
  Form,
  LoadState,
  MoneyAmount,
  SaveButton,
  SegmentedChoice,
  Text,
  TextField,
  toggleValue,
  useReason,
} from '../../foundation/kit/index.ts'
import { PartyPicker } from '../../parties/PartyPicker.tsx'
import { NewBalanceNotice } from '../NewBalanceNotice.tsx'
import { calculateCustomerReturnMoney } from '../returns/money.ts'
import { RefundAmounts } from '../returns/RefundAmounts.tsx'
import { addToSelection, MissedScanNote, useLineScans } from '../returns/scannedLines.tsx'
import { ScrollableLines } from '../ScrollableLines.tsx'
import { lineName } from './SaleLines.tsx'

interface Props {
  sale: Sale
  onClose: () => void
}

export function ChangeCustomerSheet({ sale, onClose }: Props) {
  const [newCustomer, setNewCustomer] = useState<Party | null>(null)
  const { reason, isMissing: isReasonMissing, field: reasonField } = useReason(minCorrectionReasonLength)
  const changeMutation = useShopMutation('POST', () => `/api/v1/sales/${sale.id}/customer`)
  return (
    <BottomSheet open onClose={onClose} title="sale.fix.title">
      <div className="space-y-4">
        <Text text={sale.party_id ? 'sale.fix.hint' : 'sale.fix.hintWalkIn'} tone="muted" />
        <PartyPicker label="sale.fix.new" kind="customer" value={newCustomer} onChange={setNewCustomer} />
        <Form
          focus={false}
          onSubmit={() =>
            newCustomer && changeMutation.mutate({ party_id: newCustomer.id, reason }, { onSuccess: onClose })
          }
        >
          <TextField {...reasonField} help="sale.fixReason" />
          <RefusalBlockers error={changeMutation.error} />
          <SaveButton
            mutation={changeMutation}
            disabled={!newCustomer || newCustomer.id === sale.party_id || isReasonMissing}
          />
        </Form>
      </div>
    </BottomSheet>
  )
}

const moneyDestinations = [
  { value: 'refund', text: 'sale.refund' },
  { value: 'credit', text: 'sale.credit' },
  { value: 'income', text: 'sale.income' },
] as const

/** A short form to take back goods. It loads the bill again, because the customer may have paid since. */
export function QuickReturnSheet({ sale, onClose }: Props) {
  const saleQuery = useUncachedQuery({ url: `/api/v1/sales/${sale.id}` })
  return (
    <BottomSheet open onClose={onClose} title="sale.return">
      {saleQuery.data ? (
        <QuickReturnForm sale={saleQuery.data} onClose={onClose} />
      ) : (
        <LoadState error={saleQuery.error} retry={saleQuery.refetch} />
      )}
    </BottomSheet>
  )
}

function QuickReturnForm({ sale, onClose }: Props) {
  const unreturnedLines = sale.lines.filter((line) => !line.returned_at)
  // `null`: the user hasn't selected anything yet, so all goods are selected.
  const [chosenIds, setChosenIds] = useState<string[] | null>(null)
  const selectedIds = chosenIds ?? unreturnedLines.map(({ id }) => id)
  const [moneyDestination, setMoneyDestination] = useState<ReturnSettlement>('refund')
  const [reason, setReason] = useState('')
  const returnMutation = useShopMutation('POST', () => '/api/v1/returns/sale')
  const returnAmounts = calculateCustomerReturnMoney({
    linePrices: unreturnedLines.filter(({ id }) => selectedIds.includes(id)).map((line) => line.net_total),
    due: sale.balance_due,
    credit: null,
    refund: moneyDestination === 'refund' ? null : '0',
    remainderTo: moneyDestination === 'credit' ? 'khata' : 'cut',
  })
  const saveReturn = () =>
    returnMutation.mutate({
      invoice_id: sale.id,
      line_ids: selectedIds,
      settlement: moneyDestination,
      refund_amount: returnAmounts.refund,
      kept_amount: returnAmounts.kept,
      ...(reason.trim() && { reason: reason.trim() }),
      // `null`: this form shows no preview.
      preview_token: null,
    })
  const savedReturn = returnMutation.data
  const { missed: missedScan, isLookingUp } = useLineScans(
    unreturnedLines,
    (id) => setChosenIds((previousIds) => addToSelection(previousIds, id)),
    {
      isLocked: returnMutation.isPending || Boolean(savedReturn),
    },
  )
  if (savedReturn)
    return (
      <DonePanel
        title="counter.returnDone"
        note={
          <>
            <RefundAmounts refund={savedReturn.refund_amount} kept={savedReturn.kept_amount} />
            <span className="number block">{savedReturn.no}</span>
          </>
        }
      >
        <Button full text="common.done" onClick={onClose} />
      </DonePanel>
    )
  return (
    <Form onSubmit={saveReturn}>
      <div>
        <Text text="sale.selectLines" tone="muted" bold />
        <MissedScanNote missedScan={missedScan} />
        <ScrollableLines>
          {unreturnedLines.map((line) => (
            <div key={line.id} className="flex items-center justify-between gap-3">
              <Checkbox
                // Show the IMEI: two phones of one model differ only in that.
                text={{ en: [lineName(line), line.imei1].filter(Boolean).join(' · ') }}
                value={selectedIds.includes(line.id)}
                onChange={() => setChosenIds(toggleValue(selectedIds, line.id))}
              />
              <MoneyAmount value={line.net_total} tone="ink" size="sm" />
            </div>
          ))}
        </ScrollableLines>
      </div>
      <SegmentedChoice
        label="sale.settlement"
        help="sale.settlement"
        options={moneyDestinations}
        value={moneyDestination}
        onChange={setMoneyDestination}
      />
      {selectedIds.length > 0 && <ReturnOutcome moneyDestination={moneyDestination} {...returnAmounts} />}
      <TextField
        label="common.reason"
        help="sale.returnReason"
        maxLength={300}
        value={reason}
        onChange={setReason}
      />
      <SaveButton
        mutation={returnMutation}
        text="common.confirm"
        loading={returnMutation.isPending || isLookingUp}
        disabled={!selectedIds.length}
      />
    </Form>
  )
}

interface ReturnOutcomeProps
  extends Pick<ReturnType<typeof calculateCustomerReturnMoney>, 'refund' | 'kept' | 'balance'> {
  moneyDestination: ReturnSettlement
}

/**
 * Shows what the salesman has to pay out now, and what is left to pay on the bill. `income`: the shop keeps the money, and pays out
 * nothing.
 */
function ReturnOutcome({ moneyDestination, refund, kept, balance }: ReturnOutcomeProps) {
  return (
    <div className="space-y-2" aria-live="polite">
      {moneyDestination === 'income' ? (
        <Figure isMain label="counter.cut" value={formatMoney(kept)} />
      ) : (
        <Figure
          isMain
          label="counter.giveBackCustomer"
          tone={refund > 0 ? 'payable' : undefined}
          value={formatMoney(refund)}
        />
      )}
      <NewBalanceNotice isBillBalance balance={balance} formatAmount={formatMoney} />
    </div>
  )
}
