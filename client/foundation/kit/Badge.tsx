import { GlossText } from '../text/gloss.tsx'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'

const tones = {
  ok: 'border-transparent bg-emerald-tint text-emerald-deep',
  warn: 'border-transparent bg-receivable-tint text-receivable',
  bad: 'border-transparent bg-payable-tint text-payable',
  gold: 'border-transparent bg-gold-tint text-gold',
  repair: 'border-transparent bg-repair-tint text-repair',
  muted: 'border-line bg-ground text-muted',
  ink: 'border-transparent bg-ink text-white',
}
export type BadgeTone = keyof typeof tones

/** A short text in a coloured frame, such as a status. `GlossText` makes an Urdu trade word at its end smaller. */
export function Badge({ text, tone = 'muted' }: { text: TextValue; tone?: BadgeTone }) {
  const { ur, pick, dir } = useUiLanguage()
  return (
    <span
      dir={dir}
      className={`inline-block shrink-0 rounded-full border px-2.5 text-[0.6875rem] font-bold ${ur ? 'urdu leading-[2.4]' : 'py-0.5 leading-4'} ${tones[tone]}`}
    >
      <GlossText text={pick(text)} />
    </span>
  )
}
