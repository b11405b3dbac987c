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

const noDate = 0

export function GiveLoanDialog({ onClose, onDone }: { onClose: () => void; onDone: () => void }) {
  const [unit, setUnit] = useState<Device | null>(null)
  const [holder, setHolder] = useState<Party | null>(null)
  const [days, setDays] = useState(7)
  const [notes, setNotes] = useState('')
  const giving = useShopMutation('POST', () => '/api/v1/loans')
  const give = () =>
    unit &&
    holder &&
    giving.mutate(
      {
        device_id: unit.id,
        party_id: holder.id,
        ...(days !== noDate && { expected_back_at: localDate(days) }),
        ...(notes && { notes }),
      },
      { onSuccess: onDone },
    )
  const periods = [3, 7, 15, 30].map((n) => ({ value: n, text: withValues('loan.days', { n }) }))
  return (
    <BottomSheet open onClose={onClose} title="loan.give">
      <div className="space-y-4">
        <Section title="loan.pickPhone" help="loan.pickPhone">
          {unit ? (
            <CardList>
              <DeviceRow d={unit} onClick={() => setUnit(null)} />
            </CardList>
          ) : (
            <InStockSearch maxRows={20} onPick={setUnit} />
          )}
        </Section>
        {unit && (
          <PartyPicker label="loan.whichShop" help="loan.toShop" value={holder} onChange={setHolder} />
        )}
        {unit && (
          <Form focus={false} onSubmit={give}>
            <ChoiceChips
              label="loan.backIn"
              help="loan.expectedBack"
              options={[...periods, { value: noDate, text: 'loan.noDate' }]}
              value={days}
              onChange={setDays}
            />
            <TextField
              label="common.notes"
              help="common.notes"
              maxLength={1000}
              value={notes}
              onChange={setNotes}
            />
            <Text text="loan.whereToFind" size="sm" tone="muted" />
            <SaveButton write={giving} text="loan.new" disabled={!holder} />
          </Form>
        )}
      </div>
    </BottomSheet>
  )
}
