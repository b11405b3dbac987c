import { ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { BottomBar, Button, ChipButton, Text } from '../../foundation/kit/index.ts'
import { type DeviceAction, findAction, isDeleteAction } from './actions.ts'

interface GridProps {
  actions: DeviceAction[]
  /** The actions to show, in this order. Those that aren't in `actions` are left out. */
  keys: DeviceAction['key'][]
}

/**
 * Shows actions as large buttons in two columns. The first is the main one: it takes the whole line, and stays in sight while the
 * page scrolls.
 */
export function ActionGrid({ actions, keys }: GridProps) {
  const [mainAction, ...otherActions] = keys.flatMap((key) => findAction(actions, key) ?? [])
  if (!mainAction) return null
  return (
    <>
      <BottomBar>
        <Button type="button" text={mainAction.label} size="md" full onClick={mainAction.run} />
      </BottomBar>
      <div className="grid grid-cols-2 gap-2 empty:hidden">
        {otherActions.map(({ key, label, run }) => (
          <Button
            key={key}
            type="button"
            text={label}
            size="md"
            variant="secondary"
            className="px-2!"
            onClick={run}
          />
        ))}
      </div>
    </>
  )
}

export function MoreActions({ actions }: { actions: DeviceAction[] }) {
  const [isOpen, setOpen] = useState(false)
  if (!actions.length) return null
  return (
    <div className="card overflow-hidden">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="flex min-h-14 w-full items-center gap-2 bg-surface px-4 -outline-offset-2 hover:shade"
      >
        <Text text="dview.more" bold /> <span className="number text-sm text-muted">{actions.length}</span>
        <ChevronDown
          size={20}
          className={`ms-auto text-muted transition-transform ${isOpen ? 'rotate-180' : ''}`}
        />
      </button>
      {isOpen && (
        <div className="grid gap-2 px-4 pt-1 pb-4 @lg:grid-cols-2">
          {actions.map((action) => (
            <ChipButton
              key={action.key}
              text={action.label}
              onClick={action.run}
              {...((isDeleteAction(action) || action.key === 'writeOff') && {
                tone: 'border-payable/30 bg-payable-tint text-payable',
              })}
            />
          ))}
        </div>
      )}
    </div>
  )
}
