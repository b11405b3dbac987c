import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { Party } from '../../../contract/parties.ts'
import { reclassifyTargets } from '../../../contract/stock/lists.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { ConfirmDelete } from '../../foundation/corrections/index.ts'
import { localDate } from '../../foundation/format/index.ts'
import { BottomSheet, DateField, Form, SaveButton, Text, TextField } from '../../foundation/kit/index.ts'
import { createUserStillWaitingCheck } from '../../foundation/scan/index.ts'
import { PartyPicker } from '../../parties/PartyPicker.tsx'
import { useAddDeviceEvent } from '../reads.ts'
import { StickerDialog } from '../stickers/StickerDialog.tsx'
import { FaultSheet } from '../units/Faults.tsx'
import { PtaCheckSheet } from '../units/PtaCheck.tsx'
import { RetypeSheet } from '../units/ReclassifySheet.tsx'
import type { DeviceSheetName, DeviceSheetProps } from './actions.ts'
import { AskingPriceSheet } from './corrections/AskingPriceSheet.tsx'
import { EditSheet } from './corrections/EditSheet.tsx'
import { ImeiSheet } from './corrections/ImeiSheet.tsx'
import { LockCheckSheet } from './corrections/LockCheckSheet.tsx'
import { PurchasePriceSheet } from './corrections/PurchasePriceSheet.tsx'

export function DeviceActionSheet({
  sheetName,
  purchasePrice,
  ...sheetProps
}: DeviceSheetProps & { sheetName: DeviceSheetName; purchasePrice: number | null }) {
  const { unit, onClose } = sheetProps
  const sheets = {
    loan: <LoanSheet {...sheetProps} />,
    note: <NoteSheet {...sheetProps} />,
    faulty: <FaultSheet open onClose={onClose} deviceId={unit.id} currentFaults={unit.faults} />,
    pta: <PtaCheckSheet open onClose={onClose} deviceId={unit.id} imei={unit.imei1} />,
    sticker: <StickerDialog open onClose={onClose} kind="devices" ids={[unit.id]} />,
    edit: <EditSheet {...sheetProps} />,
    price: <AskingPriceSheet {...sheetProps} />,
    fixCost: <PurchasePriceSheet {...sheetProps} billPrice={purchasePrice ?? 0} />,
    fixImei: <ImeiSheet {...sheetProps} />,
    lock: <LockCheckSheet {...sheetProps} />,
    retype: <UnitCategorySheet {...sheetProps} />,
    removeOld: <RemoveOldStock {...sheetProps} />,
    writeOff: <WriteOffSheet {...sheetProps} />,
    turnedUp: <TurnedUpSheet {...sheetProps} />,
  }
  return sheets[sheetName]
}

function NoteSheet({ unit, onClose }: DeviceSheetProps) {
  const [note, setNote] = useState('')
  const addEvent = useAddDeviceEvent()
  return (
    <BottomSheet open onClose={onClose} title="stock.addNote">
      <Form onSubmit={() => addEvent.mutate({ id: unit.id, type: 'note', note }, { onSuccess: onClose })}>
        <TextField
          label="common.notes"
          help="common.notes"
          autoFocus
          maxLength={2000}
          value={note}
          onChange={setNote}
        />
        <SaveButton mutation={addEvent} />
      </Form>
    </BottomSheet>
  )
}

function LoanSheet({ unit, onClose }: DeviceSheetProps) {
  const [party, setParty] = useState<Party | null>(null)
  const [returnDate, setReturnDate] = useState('')
  const [notes, setNotes] = useState('')
  const createLoan = useShopMutation('POST', () => '/api/v1/loans')
  const save = () =>
    party &&
    createLoan.mutate(
      {
        device_id: unit.id,
        party_id: party.id,
        ...(returnDate && { expected_back_at: returnDate }),
        ...(notes && { notes }),
      },
      { onSuccess: onClose },
    )
  return (
    <BottomSheet open onClose={onClose} title="stock.loanOut">
      <div className="space-y-4">
        <PartyPicker label="loan.toShop" help="loan.toShop" value={party} onChange={setParty} />
        <Form onSubmit={save} focus={false}>
          <DateField
            label="loan.expectedBack"
            help="loan.expectedBack"
            min={localDate()}
            value={returnDate}
            onChange={setReturnDate}
          />
          <TextField label="common.notes" help="common.notes" value={notes} onChange={setNotes} />
          <SaveButton mutation={createLoan} text="loan.new" disabled={!party} />
        </Form>
      </div>
    </BottomSheet>
  )
}

/** Changes the category of the unit, for example from phone to tablet. */
function UnitCategorySheet({ unit, onClose }: DeviceSheetProps) {
  const [offeredCategories] = useState(() =>
    reclassifyTargets.filter((category) => category !== unit.category),
  )
  const [newCategory, setNewCategory] = useState(offeredCategories[0]!)
  return (
    <RetypeSheet
      ids={[unit.id]}
      offeredCategories={offeredCategories}
      newCategory={newCategory}
      onNewCategory={setNewCategory}
      onClose={onClose}
    />
  )
}

function RemoveOldStock({ unit, onClose }: DeviceSheetProps) {
  const navigate = useNavigate()
  const removeUnit = useShopMutation('POST', () => `/api/v1/devices/${unit.id}/cancel-opening`)
  const removeAndLeavePage = async (reason: string) => {
    const isUserStillWaiting = createUserStillWaitingCheck()
    await removeUnit.mutateAsync({ reason })
    // Leave the page, because the removed unit doesn't have one anymore.
    if (isUserStillWaiting()) navigate('/stock', { replace: true })
  }
  return (
    <ConfirmDelete
      open
      reason
      onClose={onClose}
      title="crud.removeOldStock"
      warn="oldStock"
      name={<span dir="ltr">{unit.imei1}</span>}
      onConfirm={removeAndLeavePage}
    />
  )
}

/** Writes off a missing unit. The route also serves phones that are taken apart, so the list of their `parts` is empty here. */
function WriteOffSheet({ unit, onClose }: DeviceSheetProps) {
  const writeOff = useShopMutation('POST', () => `/api/v1/devices/${unit.id}/use-for-parts`)
  return (
    <ConfirmDelete
      open
      reason
      onClose={onClose}
      title="stock.writeOff"
      hint="stock.itsCostIsLost"
      name={<span dir="ltr">{unit.imei1}</span>}
      onConfirm={(note) => writeOff.mutateAsync({ parts: [], note, missing: true })}
    />
  )
}

/** Returns a phone to stock that was written off as missing and has been found again. */
function TurnedUpSheet({ unit, onClose }: DeviceSheetProps) {
  const returnToStock = useShopMutation('POST', () => `/api/v1/devices/${unit.id}/turned-up`)
  return (
    <BottomSheet open onClose={onClose} title="stock.turnedUp">
      <Form onSubmit={() => returnToStock.mutate({}, { onSuccess: onClose })}>
        <Text text="stock.lossIsGone" tone="muted" />
        <SaveButton mutation={returnToStock} text="common.confirm" />
      </Form>
    </BottomSheet>
  )
}
