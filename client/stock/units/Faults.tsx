/*
 * Shows the faults of a unit and lets the user edit them. `FaultChoices` is the shared editor: it
 * keeps only the text being typed and reports each change as a whole new list. `FaultPicker`
 * places it in a longer form whose parent owns the list. `FaultSheet` gives it a form of its own,
 * which holds a draft and saves it as a `marked_faulty` event.
 */
import { Plus } from 'lucide-react'
import { useId, useState } from 'react'
import { defaultFaults } from '../../../contract/stock/values.ts'
import {
  BottomBar,
  BottomSheet,
  Button,
  ChoiceChips,
  ErrorNote,
  Form,
  HelpButton,
  IconButton,
  onEnter,
  Text,
  TextField,
  toggleValue,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { useAddDeviceEvent, useDeviceOptionsQuery } from '../reads.ts'
import { FormBlock } from './FormBlock.tsx'
import { faultLabel, faultList } from './labels.ts'

/** Shows the faults of a unit in a list. */
export function FaultChip({ faults }: { faults?: readonly string[] | null }) {
  const { ur, pick, dir } = useUiLanguage()
  // A missing list and an empty one both render nothing, so callers needn't check first.
  if (!faults?.length) return null
  return (
    // Don't use a `Badge`, because a list of faults may need a second line.
    <span
      dir={dir}
      className={`inline-block rounded-xl bg-payable-tint px-2.5 text-[0.6875rem] font-bold text-payable ${ur ? 'urdu leading-[2]' : 'py-0.5 leading-4'}`}
    >
      {pick('faulty.chip')}: {faultList(faults)}
    </span>
  )
}

interface PickerProps {
  value: string[]
  onChange: (faults: string[]) => void
}

/** Chooses the faults of a unit that is faulty when the shop buys it. */
export const FaultPicker = (props: PickerProps) => (
  <FormBlock title="faulty.onAdd" help="device.faults" hint="faulty.onAddHint">
    <FaultChoices {...props} />
  </FormBlock>
)

interface SheetProps {
  open: boolean
  onClose: () => void
  deviceId: string
  /**
   * Fills the draft and picks the title: a unit that already has faults gets the one for editing.
   */
  currentFaults: string[]
}

/** Marks a unit in stock as faulty, or changes its faults. */
export const FaultSheet = ({ open, ...formProps }: SheetProps) => (
  <BottomSheet
    open={open}
    onClose={formProps.onClose}
    title={formProps.currentFaults.length ? 'faulty.edit' : 'faulty.title'}
  >
    <FaultForm {...formProps} />
  </BottomSheet>
)

function FaultForm({ deviceId, currentFaults, onClose }: Omit<SheetProps, 'open'>) {
  // The prop is read only when the form mounts. A later change to `currentFaults` doesn't replace
  // what the user has picked.
  const [faults, setFaults] = useState(currentFaults)
  const [note, setNote] = useState('')
  const eventMutation = useAddDeviceEvent()
  // Sends the complete list, not the differences, so a fault that was deselected is simply absent.
  // A note of only spaces is sent as `undefined`. The sheet closes only on success; after an error
  // it stays open with the draft and the message. The save button needs at least one fault, so an
  // empty list can't be saved with it.
  const save = () =>
    eventMutation.mutate(
      { id: deviceId, type: 'marked_faulty', note: note.trim() || undefined, data: { faults } },
      { onSuccess: onClose },
    )
  return (
    <Form onSubmit={save}>
      <div className="flex items-start gap-1">
        <Text text="faulty.hint" tone="muted" />
        <HelpButton term="device.faults" size="sm" />
      </div>
      <FaultChoices value={faults} onChange={setFaults} />
      <TextField label="faulty.note" help="common.notes" maxLength={200} value={note} onChange={setNote} />
      <ErrorNote error={eventMutation.error} />
      <BottomBar>
        <Button full text="common.save" loading={eventMutation.isPending} disabled={!faults.length} />
      </BottomBar>
    </Form>
  )
}

/**
 * Applies to typed faults only, both in the text field and when the fault is added.
 */
const maxFaultLength = 40

function FaultChoices({ value, onChange }: PickerProps) {
  const { pick } = useUiLanguage()
  // The built-in list fills in until the shop's options have loaded. An empty list from the server
  // is kept as it is.
  const usualFaults = useDeviceOptionsQuery().data?.faults ?? defaultFaults
  const [typedFault, setTypedFault] = useState('')
  const addTypedFault = () => {
    const fault = typedFault.trim().slice(0, maxFaultLength)
    // An exact duplicate is dropped, but the text field is cleared all the same. The comparison is
    // case-sensitive. Typing the name of a usual fault just selects its chip.
    if (fault && !value.includes(fault)) onChange([...value, fault])
    setTypedFault('')
  }
  // The chips are the usual faults plus the selected ones, without duplicates: usual `a, b` and
  // selected `b, c` give `a, b, c`. Deselecting `c` therefore removes its chip too. Text that is
  // typed but not added isn't in `value` yet, hence `blocksSubmit` and the hint.
  return (
    <>
      <div className="[&_[aria-pressed=true]]:border-payable! [&_[aria-pressed=true]]:bg-payable!">
        <ChoiceChips
          options={[...new Set([...usualFaults, ...value])].map((fault) => ({
            value: fault,
            text: { en: faultLabel(fault) },
          }))}
          value={value}
          onChange={(fault) => onChange(toggleValue(value, fault))}
        />
      </div>
      <TextField
        id={useId()}
        label="faulty.addOwn"
        placeholder={pick('faulty.addPlaceholder')}
        maxLength={maxFaultLength}
        value={typedFault}
        onChange={setTypedFault}
        blocksSubmit={typedFault.trim() !== ''}
        hint={typedFault ? 'field.notTaken' : undefined}
        onKeyDown={onEnter(addTypedFault)}
        right={
          <IconButton
            icon={<Plus />}
            label="faulty.add"
            tone="size-14! border border-line text-emerald-deep"
            disabled={!typedFault.trim()}
            onClick={addTypedFault}
          />
        }
      />
    </>
  )
}
