import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { Party } from '../../../contract/parties.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import { usePartyQuery } from '../../foundation/connection/reads.ts'
import { presetDrafts } from '../../foundation/drafts.ts'
import { Alert, BottomSheet, Button, LoadingRows, Notice, Text } from '../../foundation/kit/index.ts'
import { PartyPicker } from '../../parties/PartyPicker.tsx'
import { PaymentForm } from '../../parties/payments/PaymentForm.tsx'
import type { PaymentDraft } from '../../parties/payments/paymentDraft.ts'
import { findInCatalogue } from './catalogueMatch.ts'
import {
  type BillPayment,
  findPaymentMethod,
  toBillPayment,
  toPurchaseDrafts,
  toSaleDrafts,
} from './formDrafts.ts'
import { PaymentChoice, personLabel } from './KindChoice.tsx'
import { filterUnitsInStock, usePartyInMessage } from './lookups.ts'
import { isSaleOrPurchase } from './message.ts'
import type { ParsedEntry } from './parse.ts'
import { parseDueDay } from './values.ts'

interface Props {
  entry: ParsedEntry
  units: (Device | null | undefined)[]
  /** How a bill was paid, if the message doesn't say it for certain. */
  chosenMethod: PaymentDraft['method'] | undefined
  onChooseMethod: (method: PaymentDraft['method']) => void
  /** The payment of this message was saved. */
  isSaved: boolean
  onSaved: () => void
}

/** Shows the person of the entry, and opens the form for it. */
export function OpenEntryForm({ entry, units, chosenMethod, onChooseMethod, isSaved, onSaved }: Props) {
  const { kind, person, phone } = entry
  // Search for "Ali Raza, Lahore" without the city: he is saved as Ali Raza, and would get a second khata if he isn't found.
  const name = person?.split(/[,،]/)[0]
  const partyInMessage = usePartyInMessage(entry)
  // `null`: the user has removed the person who was found.
  const [pickedParty, setPickedParty] = useState<Party | null>()
  const latestPickedParty = usePartyQuery(pickedParty?.id).data ?? pickedParty
  const party = pickedParty === undefined ? partyInMessage : latestPickedParty
  if (!kind) return null
  if (party === undefined) return <LoadingRows rows={1} />
  const stockUnits = filterUnitsInStock(units)
  const statedMethod = findPaymentMethod(entry, stockUnits)
  const method = statedMethod ?? chosenMethod
  const payment = method && toBillPayment(entry, stockUnits, method)
  return (
    <>
      {!party && (person || phone) && <Notice title="wa.unclearPerson" />}
      <PartyPicker
        label={personLabel(kind)}
        {...(isSaleOrPurchase(kind) && { kind: kind === 'sale' ? 'customer' : 'supplier' })}
        suggestedParty={{ ...(name && { name }), ...(phone && { phone }) }}
        value={party}
        onChange={setPickedParty}
      />
      {isSaved && <Alert kind="success" text="wa.saved" />}
      {(kind === 'purchase' || (kind === 'sale' && stockUnits.length > 0)) && !statedMethod && (
        <div data-part="payment">
          <PaymentChoice value={chosenMethod} onChange={onChooseMethod} />
        </div>
      )}
      {kind === 'sale' && <OpenSaleButton entry={entry} party={party} units={units} payment={payment} />}
      {kind === 'purchase' && <OpenPurchaseButton entry={entry} party={party} payment={payment} />}
      {!isSaleOrPurchase(kind) && <OpenPaymentButton entry={entry} party={party} onSaved={onSaved} />}
    </>
  )
}

interface OpenProps {
  entry: ParsedEntry
  party: Party | null
}

interface BillProps extends OpenProps {
  /** `undefined`: the user must still choose. */
  payment: BillPayment | undefined
}

function OpenSaleButton({ entry, party, units, payment }: BillProps & Pick<Props, 'units'>) {
  const navigate = useNavigate()
  const stockUnits = filterUnitsInStock(units)
  const isSearching = units.includes(undefined)
  const openSaleForm = () => {
    presetDrafts('sale.', toSaleDrafts(entry, stockUnits, party, payment!))
    navigate('/sale/new?step=2')
  }
  return (
    <>
      <Button
        full
        text="wa.openSale"
        disabled={!stockUnits.length || isSearching}
        missingField={payment ? undefined : 'payment'}
        onClick={openSaleForm}
      />
      {units.length > 0 && !stockUnits.length && !isSearching && (
        <Text text="wa.saleNeedsStock" size="sm" tone="muted" />
      )}
    </>
  )
}

function OpenPurchaseButton({ entry, party, payment }: BillProps) {
  const navigate = useNavigate()
  const catalogueMutation = useMutation({ networkMode: 'always', mutationFn: findInCatalogue })
  const openPurchaseForm = (seller: Party) =>
    catalogueMutation.mutate(entry, {
      onSuccess(catalogueFields) {
        presetDrafts('purchase.', toPurchaseDrafts(entry, seller, catalogueFields, payment!))
        navigate('/purchase/new?step=2')
      },
    })
  return (
    <>
      <Button
        full
        text="wa.openPurchase"
        missingField={!party ? personLabel(entry.kind!) : payment ? undefined : 'payment'}
        loading={catalogueMutation.isPending}
        onClick={() => openPurchaseForm(party!)}
      />
      {!party && <Text text="wa.needPerson" size="sm" tone="muted" />}
    </>
  )
}

const khataTitles = { in: 'counter.gotMoney', out: 'counter.gaveMoney' } as const
const lendingTitles = { in: 'lending.take', out: 'lending.give' } as const

function OpenPaymentButton({ entry, party, onSaved }: OpenProps & Pick<Props, 'onSaved'>) {
  const [isOpen, setOpen] = useState(false)
  const isLending = entry.kind === 'lending'
  const direction = entry.kind === 'received' || (isLending && entry.lendDir === 'in') ? 'in' : 'out'
  return (
    <>
      <Button
        full
        text={isLending ? 'wa.openLending' : 'wa.openPayment'}
        missingField={isLending && !entry.lendDir ? 'lendDir' : party ? undefined : personLabel(entry.kind!)}
        onClick={() => setOpen(true)}
      />
      {isOpen && party && (
        <BottomSheet
          open
          onClose={() => setOpen(false)}
          title={(isLending ? lendingTitles : khataTitles)[direction]}
        >
          <PaymentForm
            party={party}
            direction={direction}
            isLending={isLending}
            amount={entry.amount}
            method={entry.method}
            dueDate={parseDueDay(entry.due)}
            notes={entry.note}
            onSaved={onSaved}
            onDone={() => setOpen(false)}
          />
        </BottomSheet>
      )}
    </>
  )
}
