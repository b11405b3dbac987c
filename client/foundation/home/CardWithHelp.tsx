import type { ReactNode } from 'react'

/** Classes for the link in a `CardWithHelp`. They extend its tap area to the whole card. */
export const wholeCardLinkClass =
  'outline-none after:absolute after:inset-0 after:rounded-[inherit] focus-visible:after:outline-2 focus-visible:after:-outline-offset-2'

interface Props {
  className: string
  /** The card has its own background colour, and its "?" has the colour of its text. */
  tinted?: boolean
  testid?: string
  children: ReactNode
}

/**
 * A card that opens a screen and also contains a "?" button. HTML allows no button inside a link, so the card contains both next
 * to each other.
 */
export const CardWithHelp = ({ className, tinted = false, testid, children }: Props) => (
  <div
    data-testid={testid}
    className={`relative min-w-0 transition hover:shade **:data-help:z-1 ${tinted ? 'rounded-card **:data-help:text-current' : ''} ${className}`}
  >
    {children}
  </div>
)
