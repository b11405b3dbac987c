import { Download, FileSpreadsheet, Printer, Share2 } from 'lucide-react'
import type { TextKey } from '../../texts/index.ts'
import { SquareButton } from '../kit/index.ts'

const looks = {
  print: { icon: Printer, text: 'common.print' },
  excel: { icon: FileSpreadsheet, text: 'counter.excel' },
  download: { icon: Download, text: 'counter.download' },
  share: { icon: Share2, text: 'docShare.share', tone: 'text-emerald-deep bg-emerald-tint' },
} as const

interface Props {
  does: keyof typeof looks
  /** What it does in full, where its word is shorter. */
  label?: TextKey
  compact?: boolean
  disabled?: boolean
  onClick: () => void
}

/** What takes a page out of the app, alike at the head of every screen. */
export function DocumentButton({ does, ...button }: Props) {
  const { icon: Icon, ...look } = looks[does]
  return <SquareButton icon={<Icon size={20} />} {...look} {...button} />
}
