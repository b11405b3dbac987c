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
  hasAllChip?: boolean
}

// The value of the chip for a new kind. Kinds are texts, so a number can't be mistaken for one.
const newKindValue = 0

/** Chooses the kind of an item. The user can also type a new one. */
export function ItemKindChips({ value, onChange, hasAllChip = false, ...headingProps }: Props) {
  const { pick } = useUiLanguage()
  const kinds = useItemKinds()
  const [isTyping, setTyping] = useState(false)
  const isNewKind = isTyping || (value !== '' && !kinds.includes(value))
  return (
    <div className="space-y-3">
      <ChoiceChips<string | typeof newKindValue>
        {...headingProps}
        options={[
          ...(hasAllChip ? [{ value: '', text: 'common.all' } as const] : []),
          ...kinds.map((kind) => ({ value: kind, text: itemKindLabel(kind) })),
          { value: newKindValue, text: 'items.newKind', icon: <Plus size={16} /> },
        ]}
        // An empty name means all kinds, so the "All" chip is selected until the user has typed a name.
        value={isNewKind ? [newKindValue, ...(value.trim() ? [] : [''])] : value}
        onChange={(kind) => {
          setTyping(kind === newKindValue)
          onChange(kind === newKindValue ? '' : kind)
        }}
      />
      {isNewKind && (
        <TextField
          label="items.newKindName"
          help="stock.newKind"
          placeholder={pick('items.newKindPh')}
          maxLength={20}
          autoFocus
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
