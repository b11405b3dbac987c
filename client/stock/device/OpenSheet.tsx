/*
 * Turns the name of a sheet into the sheet itself, and contains the short sheets that have no file
 * of their own. The caller decides which sheet is shown: the sheets are rendered as open from the
 * start, and they ask to be closed through `onClose`. What the user types lives inside the sheet,
 * so it is gone once the caller stops rendering it.
 */
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { Party } from '../../../contract/parties.ts'
import { reclassifyTargets } from '../../../contract/stock/lists.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { ConfirmDelete } from '../../foundation/corrections/index.ts'
import { localDate } from '../../foundation/format/index.ts'
import { BottomSheet, DateField, Form, SaveButton, Text, TextField } from '../../foundation/kit/index.ts'
import { createStillHereCheck } from '../../foundation/scan/index.ts'
import { PartyPicker } from '../../parties/PartyPicker.tsx'
import { useAddDeviceEvent } from '../reads.ts'
import { StickerDialog } from '../stickers/StickerDialog.tsx'
import { FaultSheet } from '../units/Faults.tsx'
import { PtaCheckSheet } from '../units/PtaCheck.tsx'
import { RetypeSheet } from '../units/RetypeSheet.tsx'
import type { DeviceSheetName, DeviceSheetProps } from './actions.ts'
import { AskingPriceSheet } from './corrections/AskingPriceSheet.tsx'
import { EditSheet } from './corrections/EditSheet.tsx'
import { ImeiSheet } from './corrections/ImeiSheet.tsx'
import { LockCheckSheet } from './corrections/LockCheckSheet.tsx'
import { PurchasePriceSheet } from './corrections/PurchasePriceSheet.tsx'

export function OpenSheet({
  name,
  purchasePrice,
  ...sheet
}: DeviceSheetProps & { name: DeviceSheetName; purchasePrice: number | null }) {
  const { d, onClose } = sheet
  // Only the element that is returned gets mounted. The others are just descriptions that React
  // never renders, so their hooks don't run and they send nothing. A name added to
  // `DeviceSheetName` needs an entry here, or there is nothing to return for it. A purchase price
  // of null reaches the price sheet as 0.
  const sheets = {
    loan: <LoanSheet {...sheet} />,
    note: <NoteSheet {...sheet} />,
    faulty: <FaultSheet open onClose={onClose} deviceId={d.id} current={d.faults} />,
    pta: <PtaCheckSheet open onClose={onClose} deviceId={d.id} imei={d.imei1} />,
    sticker: <StickerDialog open onClose={onClose} kind="devices" ids={[d.id]} />,
    edit: <EditSheet {...sheet} />,
    price: <AskingPriceSheet {...sheet} />,
    fixCost: <PurchasePriceSheet {...sheet} now={purchasePrice ?? 0} />,
    fixImei: <ImeiSheet {...sheet} />,
    lock: <LockCheckSheet {...sheet} />,
    retype: <OwnRetypeSheet {...sheet} />,
    removeOld: <RemoveOldStock {...sheet} />,
    writeOff: <WriteOffSheet {...sheet} />,
    turnedUp: <TurnedUpSheet {...sheet} />,
  }
  return sheets[name]
}

/**
 * Saves the note as an event of type 'note' in the unit's history, and doesn't change a field of
 * the unit.
 */
function NoteSheet({ d, onClose }: DeviceSheetProps) {
  const [note, setNote] = useState('')
  const add = useAddDeviceEvent()
  return (
    <BottomSheet open onClose={onClose} title="stock.addNote">
      <Form onSubmit={() => add.mutate({ id: d.id, type: 'note', note }, { onSuccess: onClose })}>
        <TextField
          label="common.notes"
          help="common.notes"
          autoFocus
          maxLength={2000}
          value={note}
          onChange={setNote}
        />
        <SaveButton write={add} />
      </Form>
    </BottomSheet>
  )
}

function LoanSheet({ d, onClose }: DeviceSheetProps) {
  const [party, setParty] = useState<Party | null>(null)
  const [back, setBack] = useState('')
  const [notes, setNotes] = useState('')
  const lend = useShopMutation('POST', () => '/api/v1/loans')
  // Does nothing until a party is chosen, in addition to the disabled button, and this check also
  // lets TypeScript accept `party.id`. An empty date or note is left out of the request instead of
  // being sent as an empty text.
  const save = () =>
    party &&
    lend.mutate(
      {
        device_id: d.id,
        party_id: party.id,
        ...(back && { expected_back_at: back }),
        ...(notes && { notes }),
      },
      { onSuccess: onClose },
    )
  // The party picker stands outside the form, so pressing Enter in it doesn't submit the loan.
  return (
    <BottomSheet open onClose={onClose} title="stock.loanOut">
      <div className="space-y-4">
        <PartyPicker label="loan.toShop" help="loan.toShop" value={party} onChange={setParty} />
        <Form onSubmit={save} focus={false}>
          <DateField
            label="loan.expectedBack"
            help="loan.expectedBack"
            min={localDate()}
            value={back}
            onChange={setBack}
          />
          <TextField label="common.notes" help="common.notes" value={notes} onChange={setNotes} />
          <SaveButton write={lend} text="loan.new" disabled={!party} />
        </Form>
      </div>
    </BottomSheet>
  )
}

function OwnRetypeSheet({ d, onClose }: DeviceSheetProps) {
  // The list is computed once, when the sheet opens. If the unit is loaded again with its new
  // category, the choices and the selected target stay as they were.
  const [targets] = useState(() => reclassifyTargets.filter((category) => category !== d.category))
  // Relies on `reclassifyTargets` having at least one category other than the current one. The
  // first of them is preselected.
  const [target, setTarget] = useState(targets[0]!)
  return <RetypeSheet ids={[d.id]} targets={targets} target={target} onTarget={setTarget} onClose={onClose} />
}

function RemoveOldStock({ d, onClose }: DeviceSheetProps) {
  const navigate = useNavigate()
  const remove = useShopMutation('POST', () => `/api/v1/devices/${d.id}/cancel-opening`)
  const confirm = async (reason: string) => {
    // Must be created before the request is awaited, so that the call afterwards can tell whether
    // the user is still here. Someone who has moved on in the meantime isn't sent to the stock
    // list. If the request fails, the await throws, the navigation is skipped, and `ConfirmDelete`
    // receives the rejected promise. Replacing the history entry keeps the back button from
    // returning to the removed unit.
    const isHere = createStillHereCheck()
    await remove.mutateAsync({ reason })
    // Leave the page, because the removed unit doesn't have one anymore.
    if (isHere()) navigate('/stock', { replace: true })
  }
  return (
    <ConfirmDelete
      open
      reason
      onClose={onClose}
      title="crud.removeOldStock"
      warn="oldStock"
      name={<span dir="ltr">{d.imei1}</span>}
      onConfirm={confirm}
    />
  )
}

/**
 * Uses the same address as taking a locked phone apart. What sets a write-off apart is `missing:
 * true` together with an empty list of parts. The reason that the user enters is sent as the note.
 */
function WriteOffSheet({ d, onClose }: DeviceSheetProps) {
  const writeOff = useShopMutation('POST', () => `/api/v1/devices/${d.id}/use-for-parts`)
  return (
    <ConfirmDelete
      open
      reason
      onClose={onClose}
      title="stock.writeOff"
      hint="stock.itsCostIsLost"
      name={<span dir="ltr">{d.imei1}</span>}
      onConfirm={(note) => writeOff.mutateAsync({ parts: [], note, missing: true })}
    />
  )
}

/**
 * The counterpart of `WriteOffSheet`, offered only for a unit that is written off. The request has
 * an empty body, because the address already names the unit.
 */
function TurnedUpSheet({ d, onClose }: DeviceSheetProps) {
  const takeBack = useShopMutation('POST', () => `/api/v1/devices/${d.id}/turned-up`)
  return (
    <BottomSheet open onClose={onClose} title="stock.turnedUp">
      <Form onSubmit={() => takeBack.mutate({}, { onSuccess: onClose })}>
        <Text text="stock.lossIsGone" tone="muted" />
        <SaveButton write={takeBack} text="common.confirm" />
      </Form>
    </BottomSheet>
  )
}
