import { Download, Share2 } from 'lucide-react'
import { SquareButton } from '../kit/index.ts'

const actionStyles = {
  download: { icon: Download, text: 'counter.download' },
  share: { icon: Share2, text: 'docShare.share' },
} as const

interface Props {
  action: keyof typeof actionStyles
  compact?: boolean
  onClick: () => void
}

/** A button that saves or shares a document. It looks the same on every screen. */
export function DocumentButton({ action, ...buttonProps }: Props) {
  const { icon: Icon, text } = actionStyles[action]
  // A compact button has the colour of the tile that contains it.
  const tone = action === 'share' && !buttonProps.compact ? 'text-emerald-deep' : ''
  return <SquareButton icon={<Icon size={20} />} text={text} tone={tone} {...buttonProps} />
}
