import { Pencil, Trash2 } from 'lucide-react'
import type { TextKey } from '../../texts/index.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'

const looks = {
  edit: { icon: Pencil, tone: 'text-emerald-deep' },
  delete: { icon: Trash2, tone: 'text-payable' },
}

interface Props {
  action: keyof typeof looks
  label: TextKey
  testid: string
  onClick: () => void
}

/** A small square beside a row. The finger may also hit a little next to it. */
export function IconAction({ action, label, testid, onClick }: Props) {
  const name = useUiLanguage().pick(label)
  const { icon: Icon, tone } = looks[action]
  return (
    <button
      type="button"
      aria-label={name}
      title={name}
      data-testid={testid}
      onClick={onClick}
      className={`relative inline-flex size-9 shrink-0 items-center justify-center rounded-control border border-line bg-surface transition before:absolute before:-inset-x-0.5 before:-inset-y-1.5 active:scale-95 ${tone}`}
    >
      <Icon size={16} />
    </button>
  )
}
