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
import { isUnavailableTo } from '../../stock/reservations/UnavailableNotice.tsx'
import { BalanceAfter } from '../BalanceAfter.tsx'
import { PrintBill } from '../bills/PrintBill.tsx'
import { useReloadCustomer, withoutUsedMoney } from '../customer.ts'
import { useSaleRules } from '../saleRules.ts'
import { isUnchecked, isUnderAsking, isUnderCost, NewPhoneStep, OldPhoneStep } from './PhoneSteps.tsx'
import { newSettlement, SettleStep } from './SettleStep.tsx'

const done = 4

/** Takes an old phone and sells a new one. Only the difference is paid, now or on the customer's khata. */
export function ExchangeWizard() {
  const visit = useFormKey()
  const [exchanges, setExchanges] = useState(0)
  return <Wizard key={`${visit} ${exchanges}`} onNext={() => setExchanges(exchanges + 1)} />
}

const newExchange = () => ({
  step: 0,
  party: null as Party | null,
  old: null as DeviceFormLine | null,
  phone: null as Device | null,
  /** `null`: the user has typed no price, so the phone is sold for its asking price. */
  price: null as string | null,
  money: newSettlement(),
})

function Wizard({ onNext }: { onNext: () => void }) {
  const [draft, setDraft] = useDraftFields('exchange.', newExchange)
  const entry = useDraftedEntry('exchange.')
  const set = (changes: Partial<typeof draft>) => setDraft((before) => ({ ...before, ...changes }))
  const { step, party, old, money } = draft
  useReloadCustomer(party, entry, (party) =>
    setDraft((before) => (before.party?.id === party.id ? { ...before, party } : before)),
  )
  const rules = useSaleRules()
  // Load the phone again, because its ID check may have been completed since. While the price is too low, repeat this: the owner
  // may lower the asking price.
  const record = useShopQuery(draft.phone ? `/api/v1/devices/${draft.phone.id}` : null, {
    pollWhile: (now) => now !== undefined && isUnderAsking(now, draft.price ?? '', rules),
  })
  const phone = record.data ?? draft.phone
  const price = draft.price ?? (phone?.asking_price ? String(Math.round(phone.asking_price)) : '')
  const [saved, setSaved] = useState<SavedExchange>()
  const { go, back, finish } = useWizardStep(step, (step) => set({ step }), done)
  useRestartOnNewVisit(Boolean(saved), onNext)

  const wanted = [
    !party && 'sale.selectCustomer',
    !(old && toNumber(old.cost) > 0) && 'old-phone',
    !phone
      ? 'new-phone'
      : isUnavailableTo(phone, party?.id)
        ? 'kept'
        : isUnchecked(phone)
          ? 'check'
          : (!(toNumber(price) > 0) || isUnderCost(phone, price) || isUnderAsking(phone, price, rules)) &&
            'sale.price',
  ]
  // The browser's forward button may lead to a step whose previous steps are incomplete.
  const shown = Math.min(step, [...wanted, 'money'].findIndex(Boolean))
  const missing = wanted[shown] || undefined
  function showSaved(exchange: SavedExchange) {
    setSaved(exchange)
    finish(done)
    window.scrollTo(0, 0)
  }

  return (
    <div className="space-y-4">
      <PageHeader title="exchange.title" help="exchange.page" onBack={back} />
      {saved ? (
        <ExchangeDone exchange={saved} onAnother={onNext} />
      ) : (
        <>
          <Text text="counter.exchangeHint" size="sm" tone="muted" />
          <StepsBar
            steps={['sale.steps.customer', 'exchange.oldDevice', 'exchange.newDevice', 'exchange.settle']}
            current={shown}
            onStep={go}
          />
          {shown === 0 && (
            <PartyPicker
              kind="customer"
              label="sale.selectCustomer"
              value={party}
              onChange={(party) => set({ party: party && withoutUsedMoney(party) })}
            />
          )}
          {shown === 1 && <OldPhoneStep line={old} onChange={(old) => set({ old })} />}
          {shown === 2 && (
            <NewPhoneStep
              party={party}
              phone={phone}
              onPick={(phone) => set({ phone, price: null })}
              price={price}
              onPrice={(price) => set({ price })}
            />
          )}
          {shown === 3 ? (
            <IgnoreEarlyTaps>
              <SettleStep
                party={party!}
                old={old!}
                phone={phone!}
                price={toNumber(price)}
                money={money}
                onMoney={(money) => set({ money })}
                entry={entry}
                onSaved={showSaved}
                onPartyReloaded={(party) => set({ party })}
              />
            </IgnoreEarlyTaps>
          ) : (
            <BottomBar>
              <Button
                full
                data-main
                text="common.next"
                missing={missing}
                // Wait for the present asking price, because the last step shows what the customer pays.
                loading={shown === 2 && draft.price === null && record.isFetching}
                onClick={() => go(shown + 1)}
              />
            </BottomBar>
          )}
        </>
      )}
    </div>
  )
}

function ExchangeDone({ exchange, onAnother }: { exchange: SavedExchange; onAnother: () => void }) {
  const navigate = useNavigate()
  const { pick } = useUiLanguage()
  const { no, invoice_id, invoice_no, original_invoice_no } = exchange
  return (
    <DonePanel
      title="exchange.done"
      note={
        <>
          <span className="number">{`${no} · ${invoice_no}`}</span>
          {original_invoice_no && (
            <span className="block">
              {pick('exchange.firstBill')} <span className="number">{original_invoice_no}</span>
            </span>
          )}
        </>
      }
    >
      <BalanceAfter balance={exchange.new_balance} format={formatMoney} />
      <PrintBill id={invoice_id} no={invoice_no} autoFocus />
      <BottomBar>
        <Button full variant="ghost" size="md" text="exchange.another" onClick={onAnother} />
        <Button
          full
          variant="secondary"
          size="md"
          text="exchange.viewBill"
          onClick={() => navigate(`/sales/${invoice_id}`)}
        />
      </BottomBar>
    </DonePanel>
  )
}
