import { GlossText } from '../text/gloss.tsx'
import type { TextValue } from '../text/translator.ts'
import { type TextSize, useUiLanguage } from '../text/uiLanguage.ts'

const tones = {
  ink: 'text-ink',
  muted: 'text-muted',
  ground: 'text-ground',
  surface: 'text-surface',
  emerald: 'text-emerald',
  'emerald-deep': 'text-emerald-deep',
  receivable: 'text-receivable',
  payable: 'text-payable',
  gold: 'text-gold',
  /** The colour of the surrounding text. */
  inherit: '',
}

interface Props {
  text: TextValue
  size?: TextSize
  align?: 'start' | 'center' | 'end'
  bold?: boolean
  tone?: keyof typeof tones
  className?: string
}

/**
 * A block of text in the screen's language. `GlossText` makes an Urdu trade word at the end smaller: "I will get (lene hain)". The
 * block is a `span`, so that it can be used inside labels and buttons.
 */
export function Text({
  text,
  size = 'md',
  align = 'start',
  bold = false,
  tone = 'ink',
  className = '',
}: Props) {
  const { ur, pick, cls, dir, lang } = useUiLanguage()
  const weight = bold ? (ur ? 'font-bold' : 'font-semibold') : ''
  const alignment = { start: 'text-start', center: 'text-center', end: 'text-end' }[align]
  return (
    <span
      dir={dir}
      lang={lang}
      className={`block ${cls(size)} ${ur ? 'leading-[1.7]' : 'leading-tight'} ${weight} ${alignment} ${tones[tone]} ${className}`}
    >
      <GlossText text={pick(text)} />
    </span>
  )
}
