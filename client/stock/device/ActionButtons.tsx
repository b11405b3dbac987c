import { ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { Button, ChipButton, Text } from '../../foundation/kit/index.ts'
import { type DeviceAction, isDeleting } from './actions.ts'

/** Large buttons, two to a line. The first is what people came for, and has a line of its own. */
export const ActionGrid = ({ acts }: { acts: DeviceAction[] }) =>
  acts.length > 0 && (
    <div className="grid grid-cols-2 gap-2">
      {acts.map(({ key, label, run }, at) => (
        <Button
          key={key}
          type="button"
          text={label}
          variant={at ? 'secondary' : 'primary'}
          size={at ? 'md' : 'lg'}
          className={at ? 'px-2! last:even:col-span-2' : 'col-span-2'}
          onClick={run}
        />
      ))}
    </div>
  )

export function MoreActions({ acts }: { acts: DeviceAction[] }) {
  const [open, setOpen] = useState(false)
  if (!acts.length) return null
  return (
    <div className="card overflow-hidden">
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="flex min-h-14 w-full items-center gap-2 bg-surface px-4 -outline-offset-2 hover:shade"
      >
        <Text text="dview.more" bold /> <span className="number text-sm text-muted">{acts.length}</span>
        <ChevronDown
          size={20}
          className={`ms-auto text-muted transition-transform ${open ? 'rotate-180' : ''}`}
        />
      </button>
      {open && (
        <div className="grid gap-2 px-4 pt-1 pb-4 @lg:grid-cols-2">
          {acts.map((act) => (
            <ChipButton
              key={act.key}
              text={act.label}
              onClick={act.run}
              {...((isDeleting(act) || act.key === 'writeOff') && {
                tone: 'border-payable/30 bg-payable-tint text-payable',
              })}
            />
          ))}
        </div>
      )}
    </div>
  )
}
