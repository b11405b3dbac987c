import { Square, SquareCheck } from 'lucide-react'
import type { ReactNode } from 'react'
import { ListRow } from '../../foundation/kit/index.ts'

interface LineProps {
  title: ReactNode
  sub: ReactNode
  right: ReactNode
  isSelected: boolean
  /** `undefined`: the line was returned before and can't be selected. */
  onToggle?: (() => void) | undefined
}

/** A line of a bill that the user can select for a return. */
export const SelectableLine = ({ isSelected, onToggle, ...rowProps }: LineProps) => (
  <ListRow
    wrap
    {...rowProps}
    {...(onToggle ? { onClick: onToggle, isSelected } : { voided: true })}
    icon={
      isSelected ? <SquareCheck size={26} /> : <Square size={26} className={onToggle ? '' : 'invisible'} />
    }
    iconTone={isSelected ? 'text-emerald-deep' : 'text-muted'}
  />
)
