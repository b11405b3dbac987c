import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { Party } from '../../../contract/parties.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import type { SavedExchange } from '../../../contract/trade/exchanges.ts'
import { newUuid } from '../../foundation/connection/keys.ts'
import { formatMoney, toNumber } from '../../foundation/format/index.ts'
import {
  BottomBar,
  Button,
  DonePanel,
  leadTo,
  PageHeader,
  StepsBar,
  Text,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { useNextOnNewVisit, useWizardStep } from '../../foundation/wizardStep.ts'
import { PartyPicker } from '../../parties/PartyPicker.tsx'
import type { DeviceFormLine } from '../../stock/form/line.ts'
import { BalanceAfter } from '../BalanceAfter.tsx'
import { PrintBill } from '../bills/PrintBill.tsx'
import { NewPhoneStep, OldPhoneStep } from './PhoneSteps.tsx'
import { SettleStep, untouchedMoney } from './SettleStep.tsx'

const done = 4

/** An old phone for a new one. Only the difference is settled, now or on the customer's khata. */
export function ExchangeWizard() {
  // One key for all tries of one exchange, also when a step back has changed it.
  const [key, setKey] = useState(newUuid)
  return <Wizard key={key} saveKey={key} onNext={() => setKey(newUuid())} />
}

function Wizard({ saveKey, onNext }: { saveKey: string; onNext: () => void }) {
  const [step, setStep] = useState(0)
  const [party, setParty] = useState<Party | null>(null)
  const [old, setOld] = useState<DeviceFormLine>()
  const [phone, setPhone] = useState<Device>()
  const [price, setPrice] = useState('')
  const [money, setMoney] = useState(untouchedMoney)
  const [saved, setSaved] = useState<SavedExchange>()
  const { go, back, finish } = useWizardStep(step, setStep, done)
  useNextOnNewVisit(Boolean(saved), onNext)

  const wanted = [
    !party && 'sale.selectCustomer',
    !(old && toNumber(old.cost) > 0) && 'old-phone',
    !phone ? 'new-phone' : !(toNumber(price) > 0) && 'sale.price',
  ]
  // The browser's forward button may lead past a step that was emptied since.
  const shown = Math.min(step, [...wanted, 'money'].findIndex(Boolean))
  const missing = wanted[shown] || undefined
  const next = () => (missing ? leadTo(missing) : go(shown + 1))
  function pickPhone(picked: Device) {
    setPhone(picked)
    setPrice(picked.asking_price ? String(Math.round(picked.asking_price)) : '')
  }
  function showSaved(exchange: SavedExchange) {
    setSaved(exchange)
    finish(done)
    window.scrollTo(0, 0)
  }

  return (
    <div className={`mx-auto w-full space-y-4 ${shown === 3 ? 'max-w-5xl' : 'max-w-2xl'}`}>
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
            <PartyPicker kind="customer" label="sale.selectCustomer" value={party} onChange={setParty} />
          )}
          {shown === 1 && <OldPhoneStep line={old} onChange={setOld} />}
          {shown === 2 && (
            <NewPhoneStep phone={phone} onPick={pickPhone} price={price} onPrice={setPrice} onEnter={next} />
          )}
          {shown === 3 ? (
            <SettleStep
              party={party!}
              old={old!}
              phone={phone!}
              price={toNumber(price)}
              money={money}
              onMoney={setMoney}
              saveKey={saveKey}
              onSaved={showSaved}
            />
          ) : (
            <BottomBar>
              <Button full text="common.next" missing={missing} onClick={next} />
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
      <div className="grid grid-cols-2 gap-2">
        <Button variant="ghost" size="md" text="exchange.another" onClick={onAnother} />
        <Button
          variant="secondary"
          size="md"
          text="exchange.viewBill"
          onClick={() => navigate(`/sales/${invoice_id}`)}
        />
      </div>
    </DonePanel>
  )
}
