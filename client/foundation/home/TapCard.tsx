import type { ReactNode } from 'react'

/** For the one link of a `TapCard`: it takes the taps of the whole card. */
export const wholeCardLinkClass =
  'outline-none after:absolute after:inset-0 after:rounded-[inherit] focus-visible:after:outline-2 focus-visible:after:-outline-offset-2'

interface Props {
  className: string
  /** It brings a ground of its own, and its "?" takes the colour of its words. */
  tinted?: boolean
  testid?: string
  children: ReactNode
}

/** A card that opens a screen and still holds a "?", which no link may: a `wholeCardLinkClass` link stands beside it. */
export const TapCard = ({ className, tinted = false, testid, children }: Props) => (
  <div
    data-testid={testid}
    className={`relative min-w-0 transition hover:shade **:data-help:z-1 ${tinted ? 'rounded-card **:data-help:text-current' : ''} ${className}`}
  >
    {children}
  </div>
)
