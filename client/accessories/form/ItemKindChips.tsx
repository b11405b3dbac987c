import { Plus } from 'lucide-react'
import { useState } from 'react'
import { ChoiceChips, TextField } from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../help/terms.ts'
import { itemKindLabel, useItemKinds } from '../record.ts'

interface Props {
  value: string
  onChange: (kind: string) => void
  label?: TextValue
  help?: HelpTerm
  /** Adds the choice "All", whose value is an empty text. */
  withAll?: boolean
}

// The value of the chip for a new kind. Kinds are texts, so a number can't be mistaken for one.
const ownKind = 0

/** Chooses the kind of an item. The user can also type a new one. */
export function ItemKindChips({ value, onChange, withAll = false, ...heading }: Props) {
  const { pick } = useUiLanguage()
  const kinds = useItemKinds()
  const [typing, setTyping] = useState(false)
  const isOwn = typing || (value !== '' && !kinds.includes(value))
  return (
    <div className="space-y-3">
      <ChoiceChips<string | typeof ownKind>
        {...heading}
        options={[
          ...(withAll ? [{ value: '', text: 'common.all' } as const] : []),
          ...kinds.map((kind) => ({ value: kind, text: itemKindLabel(kind) })),
          { value: ownKind, text: 'items.newKind', icon: <Plus size={16} /> },
        ]}
        // An empty name means all kinds, so the "All" chip is selected until the user has typed a name.
        value={isOwn ? [ownKind, ...(value.trim() ? [] : [''])] : value}
        onChange={(kind) => {
          setTyping(kind === ownKind)
          onChange(kind === ownKind ? '' : kind)
        }}
      />
      {isOwn && (
        <TextField
          label="items.newKindName"
          help="stock.newKind"
          placeholder={pick('items.newKindPh')}
          maxLength={20}
          autoFocus={typing}
          value={value}
          onChange={(kind) => {
            // Keep the text field open if the text is an existing kind: after "cable", the user may go on to "cable tie".
            setTyping(true)
            onChange(kind)
          }}
        />
      )}
    </div>
  )
}
