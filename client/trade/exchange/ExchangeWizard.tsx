import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { Party } from '../../../contract/parties.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import type { SavedExchange } from '../../../contract/trade/exchanges.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useDraftedEntry, useDraftFields, useFormKey } from '../../foundation/drafts.ts'
import { formatMoney, toNumber } from '../../foundation/format/index.ts'
import {
  BottomBar,
  Button,
  DonePanel,
  IgnoreEarlyTaps,
  PageHeader,
  StepsBar,
  Text,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { useRestartOnNewVisit, useWizardStep } from '../../foundation/wizardStep.ts'
import { PartyPicker } from '../../parties/PartyPicker.tsx'
import type { DeviceFormLine } from '../../stock/form/line.ts'
import { PrintBill } from '../bills/PrintBill.tsx'
import { newBalanceText } from '../NewBalanceNotice.tsx'
import { ExchangePaymentStep, newExchangeMoneyDraft } from './ExchangePaymentStep.tsx'
import { findPartBlockingNewPhone, NewPhoneStep, OldPhoneStep } from './PhoneSteps.tsx'

const doneStepIndex = 4

/** Takes an old phone and sells a new one. Only the difference is paid, now or on the customer's khata. */
export function ExchangeWizard() {
  const formKey = useFormKey()
  const [exchangeCount, setExchangeCount] = useState(0)
  return (
    <Wizard key={`${formKey} ${exchangeCount}`} onNewExchange={() => setExchangeCount(exchangeCount + 1)} />
  )
}

const newExchangeDraft = () => ({
  step: 0,
  party: null as Party | null,
  /** `old`: the phone that the customer gives. `phone`: the phone that he buys. */
  old: null as DeviceFormLine | null,
  phone: null as Device | null,
  /** `null`: the user has typed no price, so the phone is sold for its asking price. */
  price: null as string | null,
  money: newExchangeMoneyDraft(),
})

function Wizard({ onNewExchange }: { onNewExchange: () => void }) {
  const [draft, setDraft] = useDraftFields('exchange.', newExchangeDraft)
  const entry = useDraftedEntry('exchange.')
  const changeDraft = (changes: Partial<typeof draft>) =>
    setDraft((previousDraft) => ({ ...previousDraft, ...changes }))
  const { step, party, old: oldPhone, money } = draft
  /** Updates the customer, unless the user has chosen another one since he was requested. */
  const updateParty = (party: Party) =>
    setDraft((previousDraft) =>
      previousDraft.party?.id === party.id ? { ...previousDraft, party } : previousDraft,
    )
  // Load the phone again, because its price may have changed, and its ID check may have been completed since.
  const phoneQuery = useShopQuery(draft.phone ? `/api/v1/devices/${draft.phone.id}` : null)
  const newPhone = phoneQuery.data ?? draft.phone
  const price = draft.price ?? (newPhone?.asking_price ? String(Math.round(newPhone.asking_price)) : '')
  const [savedExchange, setSavedExchange] = useState<SavedExchange>()
  const { go, back, finish } = useWizardStep(step, (step) => changeDraft({ step }), doneStepIndex)
  useRestartOnNewVisit(Boolean(savedExchange), onNewExchange)

  const missingByStep = [
    !party && 'sale.selectCustomer',
    !(oldPhone && toNumber(oldPhone.cost) > 0) && 'old-phone',
    findPartBlockingNewPhone(newPhone, price, party),
  ]
  // The browser's forward button may lead to a step whose previous steps are incomplete.
  const shownStep = Math.min(step, [...missingByStep, 'money'].findIndex(Boolean))
  const missingPart = missingByStep[shownStep] || undefined
  function showSavedExchange(exchange: SavedExchange) {
    setSavedExchange(exchange)
    finish(doneStepIndex)
    window.scrollTo(0, 0)
  }

  return (
    <div className="space-y-4">
      <PageHeader title="exchange.title" help="exchange.page" onBack={back} />
      {savedExchange ? (
        <ExchangeDone exchange={savedExchange} onNewExchange={onNewExchange} />
      ) : (
        <>
          <Text text="counter.exchangeHint" size="sm" tone="muted" />
          <StepsBar
            steps={['sale.steps.customer', 'exchange.oldDevice', 'exchange.newDevice', 'exchange.settle']}
            current={shownStep}
            onStep={go}
          />
          {shownStep === 0 && (
            <PartyPicker
              kind="customer"
              label="sale.selectCustomer"
              value={party}
              onChange={(party) => changeDraft({ party })}
            />
          )}
          {shownStep === 1 && (
            <OldPhoneStep line={oldPhone} onChange={(oldPhone) => changeDraft({ old: oldPhone })} />
          )}
          {shownStep === 2 && (
            <NewPhoneStep
              party={party}
              phone={newPhone}
              onPick={(newPhone) => changeDraft({ phone: newPhone, price: null })}
              price={price}
              onPriceChange={(price) => changeDraft({ price })}
            />
          )}
          {shownStep === 3 ? (
            <IgnoreEarlyTaps>
              <ExchangePaymentStep
                party={party!}
                oldPhone={oldPhone!}
                newPhone={newPhone!}
                price={toNumber(price)}
                money={money}
                onMoneyChange={(money) => changeDraft({ money })}
                entry={entry}
                onSaved={showSavedExchange}
                onPartyReloaded={updateParty}
              />
            </IgnoreEarlyTaps>
          ) : (
            <BottomBar>
              <Button
                full
                data-main
                text="common.next"
                missingField={missingPart}
                // Wait for the present asking price, because the last step shows what the customer pays.
                loading={shownStep === 2 && draft.price === null && phoneQuery.isFetching}
                onClick={() => go(shownStep + 1)}
              />
            </BottomBar>
          )}
        </>
      )}
    </div>
  )
}

function ExchangeDone({ exchange, onNewExchange }: { exchange: SavedExchange; onNewExchange: () => void }) {
  const navigate = useNavigate()
  const { pick } = useUiLanguage()
  const { no, invoice_id, invoice_no, original_invoice_no, new_balance: balance } = exchange
  return (
    <DonePanel
      title="exchange.done"
      note={
        <>
          <span className="number">{`${no} · ${invoice_no}`}</span>
          <span className="block">
            {pick(newBalanceText(balance))}
            {balance !== 0 && (
              <>
                : <b className="number">{formatMoney(Math.abs(balance))}</b>
              </>
            )}
          </span>
          {original_invoice_no && (
            <span className="block">
              {pick('exchange.firstBill')} <span className="number">{original_invoice_no}</span>
            </span>
          )}
        </>
      }
    >
      <PrintBill isNew id={invoice_id} no={invoice_no} />
      <Button full size="md" variant="secondary" text="exchange.another" onClick={onNewExchange} />
      <Button
        full
        variant="secondary"
        size="md"
        text="exchange.viewBill"
        onClick={() => navigate(`/sales/${invoice_id}`)}
      />
    </DonePanel>
  )
}
