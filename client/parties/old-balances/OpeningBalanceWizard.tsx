import { type ComponentProps, useRef, useState } from 'react'
import { sumRupees } from '../../../contract/money.ts'
import type { Party } from '../../../contract/parties.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { formatMoney, localDate } from '../../foundation/format/index.ts'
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
import { SayLine } from '../../foundation/text/gloss.tsx'
import { nameOf, type TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { TextKey } from '../../texts/index.ts'
import { OldGoodsStep } from './OldGoodsStep.tsx'
import { emptyGoodsDraft, type GoodsDraft, type GoodsLine, totalOf } from './oldGoods.ts'

const goodsSteps: TextKey[] = ['old.step1', 'old.step2', 'old.step3', 'old.step4']
const amountSteps: TextKey[] = ['old.step1', 'old.step2', 'old.amount', 'common.save']

interface Props {
  party: Party
  onClose: () => void
  onSaved: () => void
}

/** Adds an old balance to a khata. The user enters who owes it, the goods or only an amount, and how much of it is still open. */
export function OpeningBalanceWizard({ party, onClose, onSaved }: Props) {
  const { ur, pick } = useUiLanguage()
  const top = useRef<HTMLParagraphElement>(null)
  const [step, setStep] = useState(0)
  const [partyOwes, setPartyOwes] = useState<boolean>()
  const [withGoods, setWithGoods] = useState<boolean>()
  const [amount, setAmount] = useState('')
  const [lines, setLines] = useState<GoodsLine[]>([])
  const [draft, setDraft] = useState(emptyGoodsDraft)
  const [rest, setRest] = useState(nothingMore)

  const book = useShopMutation('POST', () => `/api/v1/ledger/parties/${party.id}/opening-balance`)
  const save = () => {
    const memo = rest.notes.trim()
    const dealing = {
      party_owes: partyOwes!,
      ...(memo && { memo }),
      ...(rest.date && { as_of: rest.date }),
    }
    const request = withGoods
      ? { ...dealing, items: lines, settled: Number(rest.settled) }
      : { ...dealing, amount: Number(amount) }
    book.mutate(request, {
      onSuccess() {
        onSaved()
        onClose()
      },
    })
  }

  const goTo = (next: number) => {
    book.reset()
    setStep(next)
    // Scroll to the top, because the previous step may have been long.
    top.current?.scrollIntoView({ block: 'nearest' })
  }
  return (
    <BottomSheet open onClose={onClose} title="old.add">
      <div className="space-y-4">
        <p ref={top} className={`text-lg font-bold ${ur ? 'urdu' : ''}`}>
          <bdi>{pick(nameOf(party))}</bdi>
        </p>
        <StepsBar steps={withGoods === false ? amountSteps : goodsSteps} current={step} onStep={goTo} />
        {step === 0 && (
          <Choices
            question="old.q1"
            options={sides}
            value={partyOwes}
            onChoose={(owes) => {
              setPartyOwes(owes)
              goTo(1)
            }}
          />
        )}
        {step === 1 && (
          <Choices
            question={partyOwes ? 'old.q2They' : 'old.q2I'}
            options={modes(partyOwes!)}
            value={withGoods}
            onChoose={(goods) => {
              setWithGoods(goods)
              goTo(2)
            }}
          />
        )}
        {step === 2 && withGoods && (
          <OldGoodsStep
            question={partyOwes ? 'old.q3' : 'old.step3'}
            lines={lines}
            draft={draft}
            onChange={(changedLines: GoodsLine[], changedDraft: GoodsDraft) => {
              setLines(changedLines)
              setDraft(changedDraft)
            }}
            onNext={() => goTo(3)}
          />
        )}
        {step === 2 && !withGoods && (
          <AmountStep value={amount} onChange={setAmount} onNext={() => goTo(3)} />
        )}
        {step === 3 && (
          <IgnoreEarlyTaps>
            <LastStep
              partyOwes={partyOwes!}
              goods={withGoods ? totalOf(lines) : null}
              amount={Number(amount)}
              value={rest}
              onChange={setRest}
              write={book}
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
            disabled={book.isPending}
            onClick={() => goTo(step - 1)}
          />
        )}
      </div>
    </BottomSheet>
  )
}

interface Choice {
  value: boolean
  text: TextValue
  about: TextKey
  say?: ComponentProps<typeof SayLine>['k']
}
const sides: Choice[] = [
  { value: true, text: 'party.partyOwes', about: 'old.theyOweD', say: 'say.oldTheyOwe' },
  { value: false, text: 'party.iOwe', about: 'old.iOweD', say: 'say.oldIOwe' },
]
const modes = (partyOwes: boolean): Choice[] => [
  { value: true, text: partyOwes ? 'old.withGoods' : 'old.whatCame', about: 'old.withGoodsD' },
  { value: false, text: 'old.onlyAmount', about: 'old.onlyAmountD' },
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
      options={options.map(({ about, say, ...option }) => ({
        ...option,
        hint: about,
        more: say && <SayLine k={say} englishOnly className="text-muted" />,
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
    <Button full text="common.next" missing={Number(value) > 0 ? undefined : 'old.amount'} />
  </Form>
)

const nothingMore = { settled: '', date: '', notes: '' }

interface LastProps {
  partyOwes: boolean
  /** The value of the goods. `null`: the user has only entered the open amount. */
  goods: number | null
  amount: number
  value: typeof nothingMore
  onChange: (value: typeof nothingMore) => void
  write: MutationState
  onSave: () => void
}

function LastStep({ partyOwes, goods, amount, value, onChange, write, onSave }: LastProps) {
  const left = goods === null ? amount : sumRupees([goods, -Number(value.settled)])
  const set = (changes: Partial<typeof nothingMore>) => onChange({ ...value, ...changes })
  return (
    <Form onSubmit={onSave}>
      <Text text={goods === null ? 'old.q4Amount' : partyOwes ? 'old.q4They' : 'old.q4I'} size="lg" bold />
      {goods !== null && (
        <AmountField
          label={partyOwes ? 'old.settledThey' : 'old.settledI'}
          help="old.settled"
          hint="old.settledHint"
          value={value.settled}
          onChange={(settled) => set({ settled })}
        />
      )}
      <dl className="space-y-1 rounded-control bg-ground px-4 py-3">
        {goods !== null && <Sum text="old.total" amount={goods} />}
        <Sum text="old.left" amount={Math.max(0, left)} tone={left > 0 ? '' : 'text-payable'} />
      </dl>
      {left <= 0 && Boolean(goods) && <Text text="old.nothingLeft" tone="payable" />}
      <DateField label="old.asOf" max={localDate()} value={value.date} onChange={(date) => set({ date })} />
      <TextField
        label="common.notes"
        autoComplete="off"
        maxLength={200}
        value={value.notes}
        onChange={(notes) => set({ notes })}
      />
      <SaveButton
        write={write}
        missing={left > 0 ? undefined : partyOwes ? 'old.settledThey' : 'old.settledI'}
      />
    </Form>
  )
}

interface SumProps {
  text: TextKey
  amount: number
  tone?: string
}

const Sum = ({ text, amount, tone = '' }: SumProps) => (
  <div className="flex items-center justify-between gap-3">
    <dt>
      <Text text={text} tone="muted" />
    </dt>
    <dd className={`number text-lg font-bold ${tone}`}>{formatMoney(amount)}</dd>
  </div>
)
