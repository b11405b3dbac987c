// biome-ignore-all lint/a11y/useFocusableInteractive: users only read this table, so only its buttons can be focused

import type { LucideIcon } from 'lucide-react'
import { type ReactNode, useId } from 'react'
import { ChipButton, HelpButton, LabelledByContext, Text } from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../help/terms.ts'
import type { DeviceAction } from './actions.ts'

interface Props {
  icon: LucideIcon
  label: TextValue
  /**
   * Null, undefined, an empty string and `false` all show as a dash, so callers may write
   * `condition && text`. The number 0 counts as a value and is shown.
   */
  value: ReactNode
  /** The action that changes this value. */
  action?: Pick<DeviceAction, 'label' | 'run'> | undefined
  /**
   * Without a term, an empty span keeps the space of the help button, so that the action buttons
   * of all rows stay in line.
   */
  help?: HelpTerm
  strong?: boolean
}

/** A row with one fact about a unit. On a phone the value is below its label, on a desk beside it. */
export function DeviceInfoRow({ icon: Icon, label, value, action, help, strong = false }: Props) {
  const { cls } = useUiLanguage()
  // Ties the row's button to its visible label through `LabelledByContext`. Many rows have a
  // button with the same short text, and the label tells a screen reader which value it changes.
  const labelId = useId()
  // Compares with exact values instead of using `!value`, which would also turn a count of 0 into
  // a dash.
  const isEmpty = value == null || value === '' || value === false
  return (
    <div
      role="row"
      className="grid min-h-13 grid-cols-[auto_minmax(0,1fr)_auto] content-center items-center gap-x-2 py-1.5 ps-4 pe-2 @lg/table:min-h-11 @lg/table:py-0.5 @lg/table:grid-cols-[auto_12rem_minmax(0,1fr)_auto]"
    >
      <Icon size={18} className="row-span-2 text-muted @lg/table:row-span-1" />
      <div id={labelId} role="rowheader" className="self-end @lg/table:self-center">
        <Text text={label} size="sm" tone="muted" />
      </div>
      <div
        role="cell"
        className={`col-start-2 self-start break-words @lg/table:col-start-3 @lg/table:self-center ${isEmpty ? 'text-muted' : 'font-semibold text-ink'} ${strong ? 'text-xl font-extrabold!' : cls('md')}`}
      >
        <bdi>{isEmpty ? '—' : value}</bdi>
      </div>
      <div
        role="cell"
        className="col-start-3 row-span-2 row-start-1 flex items-center gap-1.5 @lg/table:col-start-4 @lg/table:row-span-1"
      >
        {action && (
          <LabelledByContext value={labelId}>
            <ChipButton
              text={action.label}
              tone="min-h-10! max-w-22 @lg/table:max-w-none border-transparent bg-surface px-1.5! text-end text-emerald-deep"
              onClick={action.run}
            />
          </LabelledByContext>
        )}
        {help ? <HelpButton term={help} size="sm" /> : <span className="size-6" />}
      </div>
    </div>
  )
}

/** The heading above a group of rows. */
export const DeviceRowGroup = ({ text }: { text: TextValue }) => (
  <div role="row" className="bg-ground px-4 py-2">
    <div role="columnheader" aria-colspan={3}>
      <Text text={text} size="sm" bold />
    </div>
  </div>
)
