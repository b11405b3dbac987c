import { Pencil, Trash2 } from 'lucide-react'
import type { TextKey } from '../../texts/index.ts'
import { IconButton } from '../kit/index.ts'

const looks = {
  edit: { icon: Pencil, tone: 'text-muted' },
  delete: { icon: Trash2, tone: 'text-muted hover:text-payable' },
}

interface Props {
  action: keyof typeof looks
  label: TextKey
  testid: string
  onClick: () => void
}

/** An edit or delete button beside a row. */
export function IconAction({ action, ...button }: Props) {
  const { icon: Icon, tone } = looks[action]
  return <IconButton icon={<Icon size={17} />} tone={tone} {...button} />
}
