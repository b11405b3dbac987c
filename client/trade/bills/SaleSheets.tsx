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
import { BalanceAfter } from '../BalanceAfter.tsx'
import { customerReturnMoney } from '../returns/money.ts'
import { RefundAmounts } from '../returns/pieces.tsx'
import { addToSelection, MissedScanNote, SelectAllLines, useLineScans } from '../returns/scannedLines.tsx'
import { ScrollableLines } from '../ScrollableLines.tsx'
import { lineName } from './SaleLines.tsx'

interface Props {
  sale: Sale
  onClose: () => void
}

export function ChangeCustomerSheet({ sale, onClose }: Props) {
  const [party, setParty] = useState<Party | null>(null)
  const { reason, isMissing, field } = useReason(minCorrectionReasonLength)
  const change = useShopMutation('POST', () => `/api/v1/sales/${sale.id}/customer`)
  const hasUnits = sale.lines.some((line) => line.device_id)
  return (
    <BottomSheet open onClose={onClose} title="sale.fix.title">
      <div className="space-y-4">
        <Text
          text={!sale.party_id ? 'sale.fix.hintWalkIn' : hasUnits ? 'sale.fix.hint' : 'sale.fix.hintOfItems'}
          tone="muted"
        />
        <PartyPicker label="sale.fix.new" kind="customer" value={party} onChange={setParty} />
        <Form
          focus={false}
          onSubmit={() => party && change.mutate({ party_id: party.id, reason }, { onSuccess: onClose })}
        >
          <TextField {...field} help="sale.fixReason" />
          <RefusalBlockers error={change.error} />
          <SaveButton write={change} disabled={!party || party.id === sale.party_id || isMissing} />
        </Form>
      </div>
    </BottomSheet>
  )
}

const settlements = [
  { value: 'refund', text: 'sale.refund' },
  { value: 'credit', text: 'sale.credit' },
  { value: 'income', text: 'sale.income' },
] as const

/** A short form to take back goods. It loads the bill again, because the customer may have paid since. */
export function QuickReturnSheet({ sale, onClose }: Props) {
  const now = useUncachedQuery({ url: `/api/v1/sales/${sale.id}` })
  return (
    <BottomSheet open onClose={onClose} title="sale.return">
      {now.data ? (
        <QuickReturn sale={now.data} onClose={onClose} />
      ) : (
        <LoadState error={now.error} retry={now.again} />
      )}
    </BottomSheet>
  )
}

function QuickReturn({ sale, onClose }: Props) {
  const stillOut = sale.lines.filter((line) => !line.returned_at)
  // `null`: the user hasn't selected anything yet, so all goods are selected.
  const [chosen, setChosen] = useState<string[] | null>(null)
  const ticked = chosen ?? stillOut.map(({ id }) => id)
  const [settlement, setSettlement] = useState<ReturnSettlement>('refund')
  const [reason, setReason] = useState('')
  const takeBack = useShopMutation('POST', () => '/api/v1/returns/sale')
  const money = customerReturnMoney({
    lines: stillOut.filter(({ id }) => ticked.includes(id)).map((line) => line.net_total),
    due: sale.balance_due,
    credit: null,
    refund: settlement === 'refund' ? null : '0',
    rest: settlement === 'credit' ? 'khata' : 'cut',
  })
  const confirm = () =>
    takeBack.mutate({
      invoice_id: sale.id,
      line_ids: ticked,
      settlement,
      refund_amount: money.refund,
      kept_amount: money.kept,
      ...(reason.trim() && { reason: reason.trim() }),
      // `null`: this form shows no preview.
      preview_token: null,
    })
  const made = takeBack.data
  const { missed, isLooking } = useLineScans(
    stillOut,
    (id) => setChosen((last) => addToSelection(last, id)),
    {
      isLocked: takeBack.isPending || Boolean(made),
    },
  )
  if (made)
    return (
      <DonePanel
        title="counter.returnDone"
        note={
          <>
            <RefundAmounts refund={made.refund_amount} kept={made.kept_amount} />
            <span className="number block">{made.no}</span>
          </>
        }
      >
        <Button full text="common.done" onClick={onClose} />
      </DonePanel>
    )
  return (
    <Form onSubmit={confirm}>
      <div>
        <div className="flex flex-wrap items-center justify-between gap-2">
          <Text text="sale.selectLines" tone="muted" bold />
          <SelectAllLines lines={stillOut} ticked={ticked} onChange={setChosen} />
        </div>
        <MissedScanNote missed={missed} />
        <ScrollableLines>
          {stillOut.map((line) => (
            <div key={line.id} className="flex items-center justify-between gap-3">
              <Checkbox
                // Show the IMEI: two phones of one model differ only in that.
                text={{ en: [lineName(line), line.imei1].filter(Boolean).join(' · ') }}
                value={ticked.includes(line.id)}
                onChange={() => setChosen(toggleValue(ticked, line.id))}
              />
              <MoneyAmount value={line.net_total} tone="ink" size="sm" />
            </div>
          ))}
        </ScrollableLines>
      </div>
      <SegmentedChoice
        label="sale.settlement"
        help="sale.settlement"
        options={settlements}
        value={settlement}
        onChange={setSettlement}
      />
      {ticked.length > 0 && <Outcome settlement={settlement} {...money} />}
      <TextField
        label="common.reason"
        help="sale.returnReason"
        maxLength={300}
        value={reason}
        onChange={setReason}
      />
      <SaveButton
        write={takeBack}
        text="common.confirm"
        loading={takeBack.isPending || isLooking}
        disabled={!ticked.length}
      />
    </Form>
  )
}

interface OutcomeProps extends Pick<ReturnType<typeof customerReturnMoney>, 'refund' | 'kept' | 'balance'> {
  settlement: ReturnSettlement
}

/** What the salesman has to pay out now, and what is left to pay on the bill. */
function Outcome({ settlement, refund, kept, balance }: OutcomeProps) {
  return (
    <div className="space-y-2" aria-live="polite">
      {settlement === 'income' ? (
        <Figure main label="counter.cut" value={formatMoney(kept)} />
      ) : (
        <Figure
          main
          label="counter.giveBackCustomer"
          tone={refund > 0 ? 'payable' : undefined}
          value={formatMoney(refund)}
        />
      )}
      <BalanceAfter ofBill balance={balance} format={formatMoney} />
    </div>
  )
}
