import { ArrowLeft, ArrowRight } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { HelpButton, Text } from '../foundation/kit/index.ts'
import { LabelExplanation } from '../foundation/text/gloss.tsx'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../help/terms.ts'
import type { TextKey } from '../texts/index.ts'

/** The colours of the tiles. `get`, `give`: a payment that the shop gets or gives. `in`, `out`: money that it borrows or lends. */
const toneClasses = {
  get: { tile: 'bg-emerald text-white **:data-help:text-current!', mark: 'bg-black/15', explanation: '' },
  give: { tile: 'bg-night text-white **:data-help:text-current!', mark: 'bg-white/15', explanation: '' },
  in: {
    tile: 'border border-receivable/40 bg-receivable-tint text-ink',
    mark: 'bg-receivable text-surface',
    explanation: 'text-muted',
  },
  out: {
    tile: 'border border-payable/40 bg-payable-tint text-ink',
    mark: 'bg-payable text-surface',
    explanation: 'text-muted',
  },
}

interface Props {
  tone: keyof typeof toneClasses
  icon: ReactNode
  title: TextKey
  explanation: ComponentProps<typeof LabelExplanation>['k']
  help?: HelpTerm
  onClick: () => void
  testid?: string
}

/** A large button that opens a payment form. */
export function ActionTile({ tone, icon, title, explanation, help, onClick, testid }: Props) {
  const { ur } = useUiLanguage()
  const Arrow = ur ? ArrowLeft : ArrowRight
  const { tile: tileClass, mark: markClass, explanation: explanationClass } = toneClasses[tone]
  return (
    <div
      className={`@container relative rounded-card transition has-[>button:active]:scale-[0.985] ${tileClass}`}
    >
      <button
        type="button"
        data-testid={testid}
        onClick={onClick}
        className="flex size-full min-h-18 items-center gap-3 rounded-card py-2.5 ps-3.5 pe-8 text-start hover:shade"
      >
        <span className={`grid size-11 shrink-0 place-items-center rounded-control ${markClass}`}>
          {icon}
        </span>
        <span className="min-w-0 flex-1 space-y-0.5">
          <Text text={title} size="lg" bold tone="inherit" />
          <LabelExplanation k={explanation} className={explanationClass} />
        </span>
        <span
          className={`grid size-8 shrink-0 place-items-center rounded-full @max-[16rem]:hidden ${markClass}`}
        >
          <Arrow size={18} />
        </span>
      </button>
      {help && (
        <span className="absolute end-1.5 top-1.5 flex">
          <HelpButton term={help} size="sm" />
        </span>
      )}
    </div>
  )
}
