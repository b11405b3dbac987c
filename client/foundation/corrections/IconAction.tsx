import { Pencil, Trash2 } from 'lucide-react'
import type { TextKey } from '../../texts/index.ts'
import { IconButton } from '../kit/index.ts'

const actionStyles = {
  edit: { icon: Pencil, tone: 'text-muted' },
  delete: { icon: Trash2, tone: 'text-muted hover:text-payable' },
}

interface Props {
  action: keyof typeof actionStyles
  label: TextKey
  testid: string
  onClick: () => void
}

/** An edit or delete button beside a row. */
export function IconAction({ action, ...buttonProps }: Props) {
  const { icon: Icon, tone } = actionStyles[action]
  return <IconButton icon={<Icon size={17} />} tone={tone} {...buttonProps} />
}
