/*
 * Shows a notice on the page of a unit that is locked, taken apart or written off, and opens a
 * sheet for each of the two things that can be recorded about it. The panel only remembers which
 * sheet is open. Each sheet sends its own request and calls `onClose` after success, so a failed
 * request leaves the sheet open with what the user entered.
 */
import { Lock, Wrench } from 'lucide-react'
import { useState } from 'react'
import type { Device } from '../../../contract/stock/devices.ts'
import { isOnShelf, isWrittenOff } from '../../../contract/stock/values.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import {
  BottomSheet,
  ChipButton,
  ChoiceChips,
  Form,
  Notice,
  SaveButton,
  Text,
  TextField,
  toggleValue,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { DeviceSheetProps } from './actions.ts'

/**
 * Each entry is also the last part of a text key, such as `locked.part.camera`, so a new part
 * needs a text with that key.
 */
const lockedParts = [
  'camera',
  'screen',
  'battery',
  'backGlass',
  'board',
  'speaker',
  'chargingPort',
  'housing',
  'faceId',
  'other',
] as const

/**
 * Shows what can be done with a phone that was bought locked: sell it as it is, take it apart, or record that its lock was
 * removed.
 */
export function LockedPhonePanel({ unit, canManage }: { unit: Device; canManage: boolean }) {
  // One value for both sheets means that they can't be open at the same time. Null means that
  // neither is open.
  const [sheet, setSheet] = useState<'parts' | 'lockRemoved' | null>(null)
  const closeSheet = () => setSheet(null)
  const isUsedForParts = unit.status === 'used_for_parts'
  const hasBeenWrittenOff = isWrittenOff(unit)
  // The order matters: a unit that is both written off and used for parts gets the title for
  // written off. The type of the lock is used only if neither applies. Without a lock type the
  // title is empty, and then the whole notice is left out, including its buttons.
  const title = hasBeenWrittenOff
    ? 'stock.status.written_off'
    : isUsedForParts
      ? 'locked.usedForParts'
      : unit.lock_type && (`locked.type.${unit.lock_type}` as const)
  // The sheets must be outside the notice, which disappears when the phone is unlocked.
  return (
    <>
      {title && (
        <Notice
          tone="payable"
          title={title}
          help="locked.lock"
          icon={isUsedForParts ? <Wrench size={20} /> : <Lock size={20} />}
        >
          {/* Show no hint for a phone that was sold or is on amanat. */}
          {(isUsedForParts || isOnShelf(unit.status)) && (
            <Text
              text={
                hasBeenWrittenOff
                  ? 'locked.lossInProfit'
                  : isUsedForParts
                    ? 'locked.usedHint'
                    : 'locked.pageHint'
              }
              size="sm"
            />
          )}
          {canManage && isOnShelf(unit.status) && (
            <div className="flex flex-wrap gap-2">
              <ChipButton text="locked.parts" onClick={() => setSheet('parts')} />
              <ChipButton text="locked.opened" onClick={() => setSheet('lockRemoved')} />
            </div>
          )}
        </Notice>
      )}
      {sheet === 'parts' && <TakeApartSheet unit={unit} onClose={closeSheet} />}
      {sheet === 'lockRemoved' && <LockRemovedSheet unit={unit} onClose={closeSheet} />}
    </>
  )
}

/** Takes a locked phone apart. The user selects which of the `lockedParts` the shop can still use. */
function TakeApartSheet({ unit, onClose }: DeviceSheetProps) {
  const { pick } = useUiLanguage()
  // Holds the keys of the parts and not their texts, so the selection doesn't depend on the
  // language of the screen.
  const [parts, setParts] = useState<(typeof lockedParts)[number][]>([])
  const [note, setNote] = useState('')
  const takeApart = useShopMutation('POST', () => `/api/v1/devices/${unit.id}/use-for-parts`)
  // The request carries the texts of the parts in the user's language, not their keys: 'camera' is
  // sent as whatever `pick` returns for `locked.part.camera`. With nothing selected, `parts` is an
  // empty list. A note that is empty or has only spaces is sent as null.
  const save = () =>
    takeApart.mutate(
      { parts: parts.map((part) => pick(`locked.part.${part}`)), note: note.trim() || null },
      { onSuccess: onClose },
    )
  return (
    <BottomSheet open onClose={onClose} title="locked.parts">
      <Form onSubmit={save} focus={false}>
        <Text text="locked.partsHint" tone="muted" />
        <ChoiceChips
          options={lockedParts.map((part) => ({ value: part, text: `locked.part.${part}` as const }))}
          value={parts}
          onChange={(part) => setParts(toggleValue(parts, part))}
        />
        <TextField label="locked.partsNote" maxLength={300} value={note} onChange={setNote} />
        <SaveButton mutation={takeApart} variant="danger" text="locked.partsConfirm" />
      </Form>
    </BottomSheet>
  )
}

/**
 * Clears the lock by sending `lock_type` as null. No other field of the unit is part of the
 * request.
 */
function LockRemovedSheet({ unit, onClose }: DeviceSheetProps) {
  const removeLock = useShopMutation('PATCH', () => `/api/v1/devices/${unit.id}`)
  return (
    <BottomSheet open onClose={onClose} title="locked.opened">
      <Form onSubmit={() => removeLock.mutate({ lock_type: null }, { onSuccess: onClose })}>
        <Text text="locked.openedHint" tone="muted" />
        <SaveButton mutation={removeLock} text="common.confirm" />
      </Form>
    </BottomSheet>
  )
}
