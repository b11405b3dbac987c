import { Download, FileSpreadsheet, Printer, Share2 } from 'lucide-react'
import type { TextKey } from '../../texts/index.ts'
import { SquareButton } from '../kit/index.ts'

const actionStyles = {
  print: { icon: Printer, text: 'common.print' },
  excel: { icon: FileSpreadsheet, text: 'counter.excel' },
  download: { icon: Download, text: 'counter.download' },
  share: { icon: Share2, text: 'docShare.share' },
} as const

interface Props {
  action: keyof typeof actionStyles
  /** The full name of the action, for screen readers. */
  label?: TextKey
  compact?: boolean
  disabled?: boolean
  onClick: () => void
}

/** A button that prints, saves or shares a document. It looks the same on every screen. */
export function DocumentButton({ action, ...buttonProps }: Props) {
  const { icon: Icon, text } = actionStyles[action]
  // A compact button has the colour of the tile that contains it.
  const tone = action === 'share' && !buttonProps.compact ? 'text-emerald-deep' : ''
  return <SquareButton icon={<Icon size={20} />} text={text} tone={tone} {...buttonProps} />
}
