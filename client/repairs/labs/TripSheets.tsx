import { Microscope } from 'lucide-react'
import { useState } from 'react'
import type { Party } from '../../../contract/parties.ts'
import type { LabTrip } from '../../../contract/repairs/labs.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { DeleteWarning } from '../../foundation/corrections/index.ts'
import { formatWhole } from '../../foundation/format/index.ts'
import {
  AmountField,
  BottomSheet,
  Button,
  DateField,
  Form,
  IgnoreEarlyTaps,
  SaveButton,
  SegmentedChoice,
  Text,
  TextField,
  useReason,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { type DayOrOffset, useResolvedDay } from '../../foundation/today.ts'
import { PartyPicker } from '../../parties/PartyPicker.tsx'

/** The button that sends a phone to a lab, with its form. The suggested return day is the day after tomorrow. */
export function SendToLab({ repairId }: { repairId: string }) {
  const [isOpen, setOpen] = useState(false)
  const [lab, setLab] = useState<Party | null>(null)
  const [problem, setProblem] = useState('')
  const [quote, setQuote] = useState('')
  const [chosenReturnDay, setReturnDay] = useState<DayOrOffset>(2)
  const returnDay = useResolvedDay(chosenReturnDay)
  const [notes, setNotes] = useState('')
  const sendPhone = useShopMutation('POST', () => `/api/v1/repairs/${repairId}/lab`)
  function openSheet() {
    setLab(null)
    sendPhone.reset()
    setOpen(true)
  }
  const save = () =>
    lab &&
    sendPhone.mutate(
      {
        lab_party_id: lab.id,
        quoted_cost: Number(quote),
        ...(problem && { problem }),
        ...(returnDay && { expected_back: returnDay }),
        ...(notes && { notes }),
      },
      { onSuccess: () => setOpen(false) },
    )
  return (
    <>
      <WithHelp help="rlab.send">
        <Button
          type="button"
          full
          variant="secondary"
          size="md"
          icon={<Microscope size={18} />}
          text="rlab.send"
          onClick={openSheet}
        />
      </WithHelp>
      <BottomSheet open={isOpen} onClose={() => setOpen(false)} title="rlab.send">
        <Form onSubmit={save}>
          <WithHelp help="rlab.send">
            <Text text="rlab.sendHint" size="sm" tone="muted" />
          </WithHelp>
          <PartyPicker kind="technician" label="rlab.lab" value={lab} onChange={setLab} />
          <TextField
            label="rlab.problem"
            help="rlab.problem"
            maxLength={500}
            value={problem}
            onChange={setProblem}
          />
          <div className="grid grid-cols-2 items-end gap-3">
            <AmountField compact label="rlab.quoted" help="rlab.quoted" value={quote} onChange={setQuote} />
            <DateField label="rlab.expected" help="rlab.expected" value={returnDay} onChange={setReturnDay} />
          </div>
          <TextField
            label="common.notes"
            help="common.notes"
            maxLength={500}
            value={notes}
            onChange={setNotes}
          />
          <SaveButton mutation={sendPhone} text="rlab.sendNow" disabled={!lab} />
        </Form>
      </BottomSheet>
    </>
  )
}

interface TripSheetProps {
  repairId: string
  trip: LabTrip
  onClose: () => void
}

export function BackFromLabSheet({ repairId, trip, onClose }: TripSheetProps) {
  const [outcome, setOutcome] = useState<'fixed' | 'not_fixed'>('fixed')
  const [charge, setCharge] = useState(trip.quoted_cost ? String(trip.quoted_cost) : '')
  const [paid, setPaid] = useState('')
  const [note, setNote] = useState('')
  const saveReturn = useShopMutation('POST', () => `/api/v1/repairs/${repairId}/lab/${trip.id}/back`)
  const amounts = { final_cost: Number(charge), paid_now: Number(paid) }
  const unpaid = amounts.final_cost - amounts.paid_now
  return (
    <BottomSheet open onClose={onClose} title="rlab.back">
      <IgnoreEarlyTaps>
        <Form
          onSubmit={() =>
            saveReturn.mutate({ outcome, ...amounts, ...(note && { note }) }, { onSuccess: onClose })
          }
        >
          <SegmentedChoice
            label="rlab.outcome"
            help="rlab.outcome"
            options={[
              { value: 'fixed', text: 'rlab.o.fixed' },
              { value: 'not_fixed', text: 'rlab.o.not_fixed' },
            ]}
            value={outcome}
            onChange={setOutcome}
          />
          <div className="grid grid-cols-2 items-end gap-3">
            <AmountField compact label="rlab.charge" help="rlab.charge" value={charge} onChange={setCharge} />
            <AmountField compact label="rlab.paidNow" help="rlab.paidNow" value={paid} onChange={setPaid} />
          </div>
          {unpaid > 0 && (
            <Text
              text={withValues('rlab.toKhata', { n: formatWhole(unpaid) })}
              size="sm"
              tone="receivable"
              bold
            />
          )}
          <TextField
            label="common.notes"
            help="common.notes"
            maxLength={500}
            value={note}
            onChange={setNote}
          />
          <SaveButton mutation={saveReturn} text="rlab.saveBack" />
        </Form>
      </IgnoreEarlyTaps>
    </BottomSheet>
  )
}

export function CancelTripSheet({ repairId, trip, onClose }: TripSheetProps) {
  const { reason, isMissing: isReasonMissing, field: reasonField } = useReason()
  const cancelTrip = useShopMutation('POST', () => `/api/v1/repairs/${repairId}/lab/${trip.id}/cancel`)
  return (
    <BottomSheet open onClose={onClose} title="rlab.cancel">
      <Form onSubmit={() => cancelTrip.mutate({ reason }, { onSuccess: onClose })}>
        <DeleteWarning kind="labTrip" />
        <TextField {...reasonField} label="rlab.reason" help="rlab.cancel" maxLength={300} />
        <SaveButton mutation={cancelTrip} variant="danger" text="rlab.cancel" disabled={isReasonMissing} />
      </Form>
    </BottomSheet>
  )
}
