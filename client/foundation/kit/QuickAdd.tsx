import { useMutation } from '@tanstack/react-query'
import { Plus } from 'lucide-react'
import { useState } from 'react'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { Button } from './Button.tsx'
import { onEnter } from './enter.ts'
import { ErrorNote } from './LoadState.tsx'
import { Text } from './Text.tsx'
import { TextField } from './TextField.tsx'

interface Props {
  /** The label of the button and of the field. */
  label: TextValue
  placeholder?: TextValue
  initial?: string
  /** Checks the trimmed text. Default: any text that isn't empty. */
  valid?: (text: string) => boolean
  /** Called with the trimmed text. If it fails, the error is shown and the field stays open. */
  onAdd: (text: string) => unknown
}

/** Adds a missing entry to a list, such as a brand or a colour, without leaving the page. */
export function QuickAdd(props: Props) {
  const [open, setOpen] = useState(false)
  if (open) return <AddForm {...props} onClose={() => setOpen(false)} />
  return (
    <button
      type="button"
      onClick={() => setOpen(true)}
      className="inline-flex min-h-11 items-center gap-1.5 rounded-full border border-dashed border-emerald-deep px-3.5 text-emerald-deep transition-colors hover:bg-emerald-tint"
    >
      <Plus size={18} />
      <Text text={props.label} tone="inherit" bold />
    </button>
  )
}

function AddForm({
  label,
  placeholder,
  initial = '',
  valid: isValidText = Boolean,
  onAdd,
  onClose,
}: Props & { onClose: () => void }) {
  const { pick } = useUiLanguage()
  const [typedText, setTypedText] = useState(initial)
  const addMutation = useMutation({ mutationFn: async () => onAdd(typedText.trim()) })
  const save = () => addMutation.mutate(undefined, { onSuccess: onClose })
  const canSave = isValidText(typedText.trim()) && !addMutation.isPending
  return (
    <div className="w-full space-y-2">
      <TextField
        label={label}
        help="catalogue.quickAdd"
        placeholder={placeholder && pick(placeholder)}
        autoFocus
        value={typedText}
        onChange={setTypedText}
        blocksSubmit={typedText.trim() !== ''}
        hint={typedText ? 'field.notTaken' : undefined}
        // Don't use a `<form>`: the field is often inside another form, which Enter must not submit.
        onKeyDown={onEnter(() => {
          if (canSave) save()
        })}
      />
      <div className="flex gap-2">
        <Button
          type="button"
          size="sm"
          // Don't use the primary variant: a primary button does nothing while a field is invalid, and this field is invalid until
          // its text is saved.
          variant="ghost"
          text="common.save"
          loading={addMutation.isPending}
          disabled={!canSave}
          onClick={save}
        />
        <Button type="button" size="sm" variant="secondary" text="common.cancel" onClick={onClose} />
      </div>
      <ErrorNote error={addMutation.error} />
    </div>
  )
}
