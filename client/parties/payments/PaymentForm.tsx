import { useState } from 'react'
import type { Day } from '../../../contract/days.ts'
import type { Direction, PaymentResult } from '../../../contract/money/payments.ts'
import { roundDownRupees, roundUpRupees, subtractRupees, sumRupees } from '../../../contract/money.ts'
import type { Party } from '../../../contract/parties.ts'
import { isQueued } from '../../foundation/connection/outbox.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { formatMoney, formatNumber } from '../../foundation/format/index.ts'
import {
  AmountField,
  BottomBar,
  Button,
  CardList,
  DateField,
  DonePanel,
  ErrorNote,
  FieldLabel,
  Form,
  HelpButton,
  IgnoreEarlyTaps,
  ListRow,
  PartyBalance,
  Text,
  TextField,
} from '../../foundation/kit/index.ts'
import { LabelExplanation } from '../../foundation/text/gloss.tsx'
import { withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { partyFacts } from '../partyFacts.tsx'
import { BillsToPay } from './BillsToPay.tsx'
import { allocateToBills, type BillToPay, mergeBillsToPay } from './billTargets.ts'
import { CoveredAmountNotice } from './CoveredAmountNotice.tsx'
import { PaymentMethodPicker } from './PaymentMethodPicker.tsx'
import { PaymentSaved } from './PaymentSaved.tsx'
import {
  newPaymentDraft,
  type PaymentDraft,
  paymentDetailsOf,
  paymentDraftComplete,
  remittanceRupees,
} from './paymentDraft.ts'

interface Props {
  party: Party
  /** `in`: received from the party, `out`: paid to it. */
  direction: Direction
  /** Called when the user closes the receipt of the saved payment. */
  onDone: (payment: PaymentResult) => void
  /** The bills that the money pays, in this order. */
  allocations?: BillToPay[] | undefined
  /** Len-den: money that is given or received without a bill. */
  isLending?: boolean
  /** The initial values of the form. */
  amount?: number | undefined
  method?: PaymentDraft['method'] | undefined
  /** The initial due date of a len-den. */
  dueDate?: Day | undefined
  notes?: string | undefined
  /** Called as soon as the payment is saved. */
  onSaved?: () => void
  /** The money pays no bill. If `noAllocation` is false, a payment without `allocations` pays the oldest debts. */
  noAllocation?: boolean
}

/** Enters money that is received from a party or paid to it. */
export function PaymentForm({
  party,
  direction,
  onDone,
  allocations = [],
  isLending = false,
  amount: initialAmount,
  method,
  dueDate: initialDueDate = '',
  notes: initialNotes = '',
  onSaved,
  noAllocation = false,
}: Props) {
  const { pick } = useUiLanguage()
  const isIncoming = direction === 'in'
  const bills = mergeBillsToPay(allocations)
  const { debt, unpaid, covered: coveredAmount } = calculateDebt(party, direction, allocations)
  // Fill in only what isn't covered yet. If nothing is left, the field stays empty, so that nobody pays twice by mistake.
  const [amount, setAmount] = useState(() => {
    const suggestedAmount = unpaid ? subtractRupees(unpaid, coveredAmount) : (initialAmount ?? 0)
    return String((isIncoming ? roundUpRupees(suggestedAmount) : roundDownRupees(suggestedAmount)) || '')
  })
  const [prefilledAmount] = useState(amount)
  const [paymentDraft, setPaymentDraft] = useState(() => newPaymentDraft(method))
  const [dueDate, setDueDate] = useState(initialDueDate)
  const [notes, setNotes] = useState(initialNotes)
  const texts = (isLending ? lendingTexts : khataTexts)[direction]

  const saveMutation = useShopMutation('POST', () => '/api/v1/payments', {
    hasReceipt: true,
    queue: {
      kind: 'payment',
      label: (request) => `${pick(texts.action)} · ${party.name} · ${formatMoney(Number(request.amount))}`,
    },
  })

  if (isQueued(saveMutation.data)) return <DonePanel tone="gold" title="offline.queued" />
  if (saveMutation.data)
    return <PaymentSaved payment={saveMutation.data} isLending={isLending} onDone={onDone} />

  const changeDraft = (newDraft: PaymentDraft) => {
    setPaymentDraft(newDraft)
    if (newDraft.method === 'remittance' && remittanceRupees(newDraft) > 0)
      setAmount(String(remittanceRupees(newDraft)))
  }
  const save = () => {
    const details = paymentDetailsOf(paymentDraft)
    const savePromise = saveMutation.mutateAsync({
      party_id: party.id,
      direction,
      amount: Number(amount),
      ...(details && { payment: details }),
      ...(notes && { notes }),
      ...((bills.length > 0 || noAllocation) && { allocations: allocateToBills(Number(amount), bills) }),
      ...(isLending && { purpose: 'lending' }),
      ...(isLending && dueDate && { due_date: dueDate }),
    })
    savePromise.then(onSaved, () => {})
  }
  const isAboveBill = bills.length === 1 && Number(amount) > roundUpRupees(unpaid)
  // The part of the amount that is more than the balance. The form points it out, because it may be a typing mistake.
  const advance = isLending ? 0 : subtractRupees(Number(amount), debt)
  const form = (
    <Form onSubmit={save}>
      <LabelExplanation k={texts.say} className="text-muted" />
      <PartyCard party={party} />
      {bills.length > 0 && <BillsToPay bills={bills} unpaid={unpaid} direction={direction} />}
      <CoveredAmountNotice direction={direction} unpaid={unpaid} coveredAmount={coveredAmount} />
      {isLending && (
        <div className="flex items-center gap-1.5">
          <Text text={lendingHints[direction]} size="sm" tone="muted" />
          <HelpButton term="payment.lending" size="sm" />
        </div>
      )}
      <AmountField
        label="common.amount"
        help={isLending ? 'payment.lendAmount' : noAllocation ? 'common.amount' : 'payment.amount'}
        hint={
          isAboveBill
            ? 'unit.moreThanLeft'
            : advance >= 1
              ? withValues('pay.aboveBalance', { n: formatNumber(advance) })
              : undefined
        }
        required
        autoFocus
        value={amount}
        onChange={setAmount}
      />
      <div>
        <FieldLabel label="pay.method" help="common.method" />
        <PaymentMethodPicker
          value={paymentDraft}
          onChange={changeDraft}
          offersRemittance={isIncoming}
          offersUdhaar={false}
        />
      </div>
      {isLending && (
        <DateField label="lending.dueDate" help="payment.lendDue" value={dueDate} onChange={setDueDate} />
      )}
      <TextField
        label="common.notes"
        help="payment.note"
        autoComplete="off"
        maxLength={1000}
        value={notes}
        onChange={setNotes}
      />
      <ErrorNote error={saveMutation.error} />
      <BottomBar>
        <Button
          full
          variant={isIncoming ? 'primary' : 'secondary'}
          text={texts.save}
          loading={saveMutation.isPending}
          missingField={
            !(Number(amount) > 0)
              ? 'common.amount'
              : paymentDraftComplete(paymentDraft)
                ? undefined
                : 'pay.method'
          }
        />
      </BottomBar>
    </Form>
  )
  // If the amount is already filled in, a second quick Enter would save the payment before the user has checked it.
  return prefilledAmount ? (
    <IgnoreEarlyTaps isContentEdited={amount !== prefilledAmount}>{form}</IgnoreEarlyTaps>
  ) : (
    form
  )
}

/**
 * What the payer owes: `debt` on the whole khata, `unpaid` on these bills, and how much of `unpaid` is already `covered`, for
 * example by an advance.
 */
function calculateDebt(party: Party, direction: Direction, bills: BillToPay[]) {
  const debt = Math.max(0, direction === 'in' ? party.balance : -party.balance)
  const unpaid = sumRupees(bills.map(({ remaining }) => remaining))
  const coveredOnBills = sumRupees(bills.map((bill) => bill.held ?? 0))
  // If the payer owes less on his khata than on these bills, the difference is covered.
  return { debt, unpaid, covered: Math.max(coveredOnBills, subtractRupees(unpaid, debt)) }
}

const khataTexts = {
  in: { say: 'say.got', action: 'pay.in', save: 'party.receive' },
  out: { say: 'say.gave', action: 'pay.out', save: 'party.pay' },
} as const
const lendingTexts = {
  in: { say: 'say.lendIn', action: 'lending.take', save: 'lending.saveTake' },
  out: { say: 'say.lendOut', action: 'lending.give', save: 'lending.saveGive' },
} as const
const lendingHints = { in: 'lending.formHintIn', out: 'lending.formHintOut' } as const

const PartyCard = ({ party }: { party: Party }) => (
  <CardList>
    <ListRow
      wrap
      title={party.name}
      sub={partyFacts(party)}
      right={
        <span className="flex items-center gap-1">
          <PartyBalance value={party.balance} />
          <HelpButton term="payment.balance" size="sm" />
        </span>
      }
    />
  </CardList>
)
