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
import { findInCatalogue } from './catalogueMatch.ts'
import { purchaseDrafts, saleDrafts } from './handOver.ts'
import { personLabel } from './KindChoice.tsx'
import { unitsInStock, useNamedParty } from './lookups.ts'
import { isTrade } from './message.ts'
import type { ParsedEntry } from './parse.ts'

interface Props {
  entry: ParsedEntry
  units: (Device | null | undefined)[]
  /** The payment of this message was saved. */
  isSaved: boolean
  onSaved: () => void
}

/** Shows the person of the entry, and opens the form for it. */
export function EnterEntry({ entry, units, isSaved, onSaved }: Props) {
  const { kind, person, phone } = entry
  const named = useNamedParty(entry)
  // `null`: the user has removed the person who was found.
  const [picked, setPicked] = useState<Party | null>()
  const pickedAsHeIsNow = usePartyQuery(picked?.id).data ?? picked
  const party = picked === undefined ? named : pickedAsHeIsNow
  if (!kind) return null
  if (party === undefined) return <LoadingRows rows={1} />
  return (
    <>
      {!party && (person || phone) && <Notice title="wa.unclearPerson" />}
      <PartyPicker
        label={personLabel(kind)}
        {...(isTrade(kind) && { kind: kind === 'sale' ? 'customer' : 'supplier' })}
        wanted={{ ...(person && { name: person }), ...(phone && { phone }) }}
        value={party}
        onChange={setPicked}
      />
      {isSaved && <Alert kind="success" text="wa.saved" />}
      {kind === 'sale' && <OpenSale entry={entry} party={party} units={units} />}
      {kind === 'purchase' && <OpenPurchase entry={entry} party={party} />}
      {!isTrade(kind) && <OpenPayment entry={entry} party={party} onSaved={onSaved} />}
    </>
  )
}

interface OpenProps {
  entry: ParsedEntry
  party: Party | null
}

function OpenSale({ entry, party, units }: OpenProps & Pick<Props, 'units'>) {
  const navigate = useNavigate()
  const inStock = unitsInStock(units)
  const isLooking = units.includes(undefined)
  const open = () => {
    presetDrafts('sale.', saleDrafts(entry, inStock, party))
    navigate('/sale/new?step=2')
  }
  return (
    <>
      {units.length > 0 && !inStock.length && !isLooking && (
        <Text text="wa.saleNeedsStock" size="sm" tone="muted" />
      )}
      <Button full text="wa.openSale" disabled={!inStock.length || isLooking} onClick={open} />
    </>
  )
}

function OpenPurchase({ entry, party }: OpenProps) {
  const navigate = useNavigate()
  const matching = useMutation({ networkMode: 'always', mutationFn: findInCatalogue })
  const open = (seller: Party) =>
    matching.mutate(entry, {
      onSuccess(known) {
        presetDrafts('purchase.', purchaseDrafts(entry, seller, known))
        navigate('/purchase/new?step=2')
      },
    })
  return (
    <>
      {!party && <Text text="wa.needPerson" size="sm" tone="muted" />}
      <Button
        full
        text="wa.openPurchase"
        missing={party ? undefined : personLabel(entry.kind!)}
        loading={matching.isPending}
        onClick={() => open(party!)}
      />
    </>
  )
}

const khataTitles = { in: 'counter.gotMoney', out: 'counter.gaveMoney' } as const
const lendingTitles = { in: 'lending.take', out: 'lending.give' } as const

function OpenPayment({ entry, party, onSaved }: OpenProps & Pick<Props, 'onSaved'>) {
  const [isOpen, setOpen] = useState(false)
  const lending = entry.kind === 'lending'
  const direction = entry.kind === 'received' || (lending && entry.lendDir === 'in') ? 'in' : 'out'
  return (
    <>
      <Button
        full
        text={lending ? 'wa.openLending' : 'wa.openPayment'}
        missing={lending && !entry.lendDir ? 'lendDir' : party ? undefined : personLabel(entry.kind!)}
        onClick={() => setOpen(true)}
      />
      {isOpen && party && (
        <BottomSheet
          open
          onClose={() => setOpen(false)}
          title={(lending ? lendingTitles : khataTitles)[direction]}
        >
          <PaymentForm
            party={party}
            direction={direction}
            lending={lending}
            amount={entry.amount}
            method={entry.method}
            dueDate={entry.due}
            notes={entry.note}
            onSaved={onSaved}
            onDone={() => setOpen(false)}
          />
        </BottomSheet>
      )}
    </>
  )
}
