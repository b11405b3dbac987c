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
  /** Offers "All" as well, which is the empty kind. */
  withAll?: boolean
}

// No kind is a number.
const ownKind = 0

/** An item's kind: one that the shop has, or a word typed for it. */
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
        // Until a word is typed the kind is empty, and where that means all items, "All" says so.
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
            // "cable tie" passes through "cable": the field must not vanish there.
            setTyping(true)
            onChange(kind)
          }}
        />
      )}
    </div>
  )
}
