import { type ComponentProps, useRef, useState } from 'react'
import { sumRupees } from '../../../contract/money.ts'
import type { Party } from '../../../contract/parties.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { formatWhole, localDate, withCurrency } from '../../foundation/format/index.ts'
import {
  AmountField,
  BottomSheet,
  Button,
  ChoiceCards,
  DateField,
  Form,
  IgnoreEarlyTaps,
  type MutationState,
  SaveButton,
  StepsBar,
  Text,
  TextField,
} from '../../foundation/kit/index.ts'
import { LabelExplanation } from '../../foundation/text/gloss.tsx'
import { nameOf, type TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { TextKey } from '../../texts/index.ts'
import { OldGoodsStep } from './OldGoodsStep.tsx'
import { emptyGoodsDraft, type GoodsDraft, type GoodsLine, sumGoodsLines } from './oldGoods.ts'

const steps: TextKey[] = ['old.step1', 'old.step2', 'old.step3', 'old.step4']

interface Props {
  party: Party
  onClose: () => void
  onSaved: () => void
}

/** Adds an old balance to a khata. The user enters who owes it, the goods or only an amount, and how much of it is still open. */
export function OpeningBalanceWizard({ party, onClose, onSaved }: Props) {
  const { ur, pick } = useUiLanguage()
  const topRef = useRef<HTMLParagraphElement>(null)
  const [step, setStep] = useState(0)
  const [partyOwes, setPartyOwes] = useState<boolean>()
  const [hasGoods, setHasGoods] = useState<boolean>()
  const [amount, setAmount] = useState('')
  const [lines, setLines] = useState<GoodsLine[]>([])
  const [draft, setDraft] = useState(emptyGoodsDraft)
  const [otherFields, setOtherFields] = useState(emptyOtherFields)

  const saveMutation = useShopMutation('POST', () => `/api/v1/ledger/parties/${party.id}/opening-balance`)
  const save = () => {
    const memo = otherFields.notes.trim()
    const commonFields = {
      party_owes: partyOwes!,
      ...(memo && { memo }),
      ...(otherFields.date && { as_of: otherFields.date }),
    }
    const request = hasGoods
      ? { ...commonFields, items: lines, settled: Number(otherFields.settled) }
      : { ...commonFields, amount: Number(amount) }
    saveMutation.mutate(request, {
      onSuccess() {
        onSaved()
        onClose()
      },
    })
  }

  const goToStep = (newStep: number) => {
    saveMutation.reset()
    setStep(newStep)
    // Scroll to the top, because the previous step may have been long.
    topRef.current?.scrollIntoView({ block: 'nearest' })
  }
  return (
    <BottomSheet open onClose={onClose} title="old.add">
      <div className="space-y-4">
        <p ref={topRef} className={`text-lg font-bold ${ur ? 'urdu' : ''}`}>
          <bdi>{pick(nameOf(party))}</bdi>
        </p>
        <StepsBar steps={steps} current={step} onStep={goToStep} />
        {step === 0 && (
          <Choices
            question="old.q1"
            options={sideChoices}
            value={partyOwes}
            onChoose={(owes) => {
              setPartyOwes(owes)
              goToStep(1)
            }}
          />
        )}
        {step === 1 && (
          <Choices
            question={partyOwes ? 'old.q2They' : 'old.q2I'}
            options={goodsChoices}
            value={hasGoods}
            onChoose={(choosesGoods) => {
              setHasGoods(choosesGoods)
              goToStep(2)
            }}
          />
        )}
        {step === 2 && hasGoods && (
          <OldGoodsStep
            lines={lines}
            draft={draft}
            onChange={(changedLines: GoodsLine[], changedDraft: GoodsDraft) => {
              setLines(changedLines)
              setDraft(changedDraft)
            }}
            onNext={() => goToStep(3)}
          />
        )}
        {step === 2 && !hasGoods && (
          <AmountStep value={amount} onChange={setAmount} onNext={() => goToStep(3)} />
        )}
        {step === 3 && (
          <IgnoreEarlyTaps>
            <LastStep
              partyOwes={partyOwes!}
              goodsValue={hasGoods ? sumGoodsLines(lines) : null}
              amount={Number(amount)}
              value={otherFields}
              onChange={setOtherFields}
              saveMutation={saveMutation}
              onSave={save}
            />
          </IgnoreEarlyTaps>
        )}
        {step > 0 && (
          <Button
            type="button"
            variant="ghost"
            full
            text="common.back"
            disabled={saveMutation.isPending}
            onClick={() => goToStep(step - 1)}
          />
        )}
      </div>
    </BottomSheet>
  )
}

interface Choice {
  value: boolean
  text: TextValue
  description: TextKey
  explanation?: ComponentProps<typeof LabelExplanation>['k']
}
const sideChoices: Choice[] = [
  { value: true, text: 'party.partyOwes', description: 'old.theyOweD', explanation: 'say.oldTheyOwe' },
  { value: false, text: 'party.iOwe', description: 'old.iOweD', explanation: 'say.oldIOwe' },
]
const goodsChoices: Choice[] = [
  { value: true, text: 'old.withGoods', description: 'old.withGoodsD' },
  { value: false, text: 'old.onlyAmount', description: 'old.onlyAmountD' },
]

interface ChoicesProps {
  question: TextKey
  options: Choice[]
  value: boolean | undefined
  onChoose: (value: boolean) => void
}

const Choices = ({ question, options, value, onChoose }: ChoicesProps) => (
  <div className="space-y-3">
    <Text text={question} size="lg" bold />
    <ChoiceCards
      options={options.map(({ description, explanation, ...option }) => ({
        ...option,
        hint: description,
        more: explanation && <LabelExplanation k={explanation} englishOnly className="text-muted" />,
      }))}
      value={value}
      onChange={onChoose}
    />
  </div>
)

interface AmountProps {
  value: string
  onChange: (amount: string) => void
  onNext: () => void
}

const AmountStep = ({ value, onChange, onNext }: AmountProps) => (
  <Form onSubmit={onNext}>
    <Text text="old.q3Amount" size="lg" bold />
    <AmountField label="old.amount" help="old.page" autoFocus value={value} onChange={onChange} />
    <Button full text="common.next" missingField={Number(value) > 0 ? undefined : 'old.amount'} />
  </Form>
)

const emptyOtherFields = { settled: '', date: '', notes: '' }

interface LastProps {
  partyOwes: boolean
  /** The value of the goods. `null`: the user has only entered the open amount. */
  goodsValue: number | null
  amount: number
  value: typeof emptyOtherFields
  onChange: (value: typeof emptyOtherFields) => void
  saveMutation: MutationState
  onSave: () => void
}

/** Asks for the date and notes of the old balance, and how much of the goods is already paid (`settled`). */
function LastStep({ partyOwes, goodsValue, amount, value, onChange, saveMutation, onSave }: LastProps) {
  const unpaid = goodsValue === null ? amount : sumRupees([goodsValue, -Number(value.settled)])
  const changeFields = (changes: Partial<typeof emptyOtherFields>) => onChange({ ...value, ...changes })
  return (
    <Form onSubmit={onSave}>
      <Text
        text={goodsValue === null ? 'old.q4Amount' : partyOwes ? 'old.q4They' : 'old.q4I'}
        size="lg"
        bold
      />
      {goodsValue !== null && (
        <AmountField
          label={partyOwes ? 'old.settledThey' : 'old.settledI'}
          help="old.settled"
          hint="old.settledHint"
          value={value.settled}
          onChange={(settled) => changeFields({ settled })}
        />
      )}
      <dl className="space-y-1 rounded-control bg-ground px-4 py-3">
        {goodsValue !== null && <SumRow text="old.total" amount={goodsValue} />}
        <SumRow text="old.left" amount={Math.max(0, unpaid)} tone={unpaid > 0 ? '' : 'text-payable'} />
      </dl>
      {unpaid <= 0 && Boolean(goodsValue) && <Text text="old.nothingLeft" tone="payable" />}
      <DateField
        label="old.asOf"
        max={localDate()}
        value={value.date}
        onChange={(date) => changeFields({ date })}
      />
      <TextField
        label="common.notes"
        autoComplete="off"
        maxLength={200}
        value={value.notes}
        onChange={(notes) => changeFields({ notes })}
      />
      <SaveButton
        mutation={saveMutation}
        missingField={unpaid > 0 ? undefined : partyOwes ? 'old.settledThey' : 'old.settledI'}
      />
    </Form>
  )
}

interface SumProps {
  text: TextKey
  amount: number
  tone?: string
}

const SumRow = ({ text, amount, tone = '' }: SumProps) => (
  <div className="flex items-center justify-between gap-3">
    <dt>
      <Text text={text} tone="muted" />
    </dt>
    <dd className={`number text-lg font-bold ${tone}`}>{withCurrency(formatWhole(amount))}</dd>
  </div>
)
