/*
 * Lends one unit from stock to a party. The steps appear in order: the user picks a unit, and only
 * then come the party picker and the form with the return period and notes. Saving posts the loan
 * and calls onDone when it succeeds.
 */
import { useState } from 'react'
import type { Party } from '../../../contract/parties.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { localDate } from '../../foundation/format/index.ts'
import {
  BottomSheet,
  CardList,
  ChoiceChips,
  Form,
  SaveButton,
  Section,
  Text,
  TextField,
} from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { PartyPicker } from '../../parties/PartyPicker.tsx'
import { DeviceRow } from '../list/DeviceRow.tsx'
import { InStockSearch } from '../list/InStockSearch.tsx'

/**
 * Shares the number type of the periods, so it can be one of the same chips. It must differ from
 * every real period.
 */
const noReturnDate = 0

export function GiveLoanDialog({ onClose, onDone }: { onClose: () => void; onDone: () => void }) {
  // Tapping the chosen unit sets this back to null and shows the search again. The party, period
  // and notes stay, because their state lives in this component and not in the hidden fields.
  const [unit, setUnit] = useState<Device | null>(null)
  const [holder, setHolder] = useState<Party | null>(null)
  // The default must be one of the periods offered below, or no chip would be selected.
  const [loanDays, setLoanDays] = useState(7)
  const [notes, setNotes] = useState('')
  const createMutation = useShopMutation('POST', () => '/api/v1/loans')
  // Sends nothing until both a unit and a party are chosen. With 7 days the request contains
  // expected_back_at; with noReturnDate the field is left out, as are empty notes.
  const createLoan = () =>
    unit &&
    holder &&
    createMutation.mutate(
      {
        device_id: unit.id,
        party_id: holder.id,
        ...(loanDays !== noReturnDate && { expected_back_at: localDate(loanDays) }),
        ...(notes && { notes }),
      },
      { onSuccess: onDone },
    )
  const periodOptions = [3, 7, 15, 30].map((n) => ({ value: n, text: withValues('loan.days', { n }) }))
  return (
    <BottomSheet open onClose={onClose} title="loan.give">
      <div className="space-y-4">
        <Section title="loan.pickPhone" help="loan.pickPhone">
          {unit ? (
            <CardList>
              <DeviceRow unit={unit} onClick={() => setUnit(null)} />
            </CardList>
          ) : (
            <InStockSearch maxRows={20} onPick={setUnit} />
          )}
        </Section>
        {unit && (
          <PartyPicker label="loan.whichShop" help="loan.toShop" value={holder} onChange={setHolder} />
        )}
        {unit && (
          <Form focus={false} onSubmit={createLoan}>
            <ChoiceChips
              label="loan.backIn"
              help="loan.expectedBack"
              options={[...periodOptions, { value: noReturnDate, text: 'loan.noDate' }]}
              value={loanDays}
              onChange={setLoanDays}
            />
            <TextField
              label="common.notes"
              help="common.notes"
              maxLength={1000}
              value={notes}
              onChange={setNotes}
            />
            <Text text="loan.giveHint" size="sm" tone="muted" />
            <SaveButton mutation={createMutation} text="loan.new" disabled={!holder} />
          </Form>
        )}
      </div>
    </BottomSheet>
  )
}
