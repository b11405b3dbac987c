import { Check } from 'lucide-react'
import { useId } from 'react'
import type { PartyKind } from '../../contract/parties.ts'
import { FieldLabel } from '../foundation/kit/index.ts'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'

const kinds: PartyKind[] = ['customer', 'supplier', 'shop', 'technician']

interface Props {
  value: PartyKind[]
  onChange: (kinds: PartyKind[]) => void
}

/** What a person is to the shop: often more than one thing. */
export function KindChoice({ value, onChange }: Props) {
  const { pick, cls } = useUiLanguage()
  const labelId = useId()
  const toggle = (kind: PartyKind) => {
    const chosen = value.includes(kind) ? value.filter((other) => other !== kind) : [...value, kind]
    // In the order of the list, whatever the order of the taps.
    onChange(kinds.filter((other) => chosen.includes(other)))
  }
  return (
    <div role="group" aria-labelledby={labelId}>
      <FieldLabel id={labelId} label="party.kinds" help="party.kinds" />
      <div className="grid grid-cols-2 gap-2">
        {kinds.map((kind) => {
          const isChosen = value.includes(kind)
          return (
            <button
              key={kind}
              type="button"
              aria-pressed={isChosen}
              onClick={() => toggle(kind)}
              className={`flex min-h-12 items-center justify-between gap-2 rounded-control border px-4 text-start font-semibold transition-colors ${cls('md')} ${isChosen ? 'border-ink bg-ink text-ground' : 'border-line bg-surface text-ink'}`}
            >
              {pick(`party.${kind}`)}
              {isChosen && <Check size={18} className="shrink-0" />}
            </button>
          )
        })}
      </div>
    </div>
  )
}
