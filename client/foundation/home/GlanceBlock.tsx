/*
 * Draws the same key figures in one of four layouts. `GlanceBlock` picks a function from
 * `layouts`, which arranges the figures as cards, tiles, rows or a dark main block with cards
 * below. These share small parts for the label, the number and the note. In each card the label
 * holds the link that covers the card, so every design needs a `GlanceLabel` inside a
 * `CardWithHelp`.
 */
import { Link } from 'react-router'
import { DirChevron, HelpButton, Text, tints } from '../kit/index.ts'
import type { AppearanceSettings } from '../look/appearance.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { CardWithHelp, wholeCardLinkClass } from './CardWithHelp.tsx'
import { glanceFigure, type KeyFigure } from './glance.ts'

/** Shows the figures in the layout that is chosen on this device. */
export function GlanceBlock({
  keyFigures,
  layout,
}: {
  keyFigures: KeyFigure[]
  layout: AppearanceSettings['dashboardLayout']
}) {
  // A layout name without an entry falls back to classic instead of calling undefined.
  // `Object.hasOwn` also rejects inherited names such as "toString", which a plain lookup would
  // find.
  const layoutName = Object.hasOwn(layouts, layout) ? layout : 'classic'
  return (
    <div data-testid="glance" data-layout={layoutName}>
      {layouts[layoutName](keyFigures)}
    </div>
  )
}

// If the number of cards is odd, the last one fills the whole row.
const gridClass = 'grid two-across gap-2.5 *:odd:last:col-span-full'

// Aligns the labels, figures and notes of cards in a row, even if some texts need more lines.
const alignedRowsClass = 'row-span-3 grid grid-cols-1 grid-rows-subgrid'

/**
 * `satisfies` makes the compiler demand a function for each layout in the settings type, but keeps
 * the exact type of this object.
 */
const layouts = {
  classic: (keyFigures) => (
    <div className={`${gridClass} wide:grid-cols-4`}>
      {keyFigures.map((keyFigure) => (
        <GlanceCard key={keyFigure.id} keyFigure={keyFigure} />
      ))}
    </div>
  ),
  tiles: (keyFigures) => (
    <div className={`${gridClass} wide:grid-cols-4`}>
      {keyFigures.map((keyFigure) => (
        <GlanceTile key={keyFigure.id} keyFigure={keyFigure} />
      ))}
    </div>
  ),
  // Each row draws a line below itself. The negative margin pushes the lowest line one pixel past
  // the card, where `overflow-hidden` cuts it off, so it doesn't double the card's edge.
  simple: (keyFigures) => (
    <div className="card overflow-hidden">
      <div className="-mb-px grid wide:grid-cols-2 wide:*:odd:last:col-span-full">
        {keyFigures.map((keyFigure) => (
          <GlanceRow key={keyFigure.id} keyFigure={keyFigure} />
        ))}
      </div>
    </div>
  ),
  bold: (keyFigures) => {
    // Filtering keeps the order of the list, so whichever of these three comes first becomes the
    // large figure. The others go into the smaller cards below it. Figures that aren't named here
    // appear as ordinary cards, so none is lost or shown twice.
    const isMainFigure = ({ id }: KeyFigure) => ['sales', 'profit', 'inHand'].includes(id)
    return (
      <div className="space-y-2.5">
        <MainFigureCards keyFigures={keyFigures.filter(isMainFigure)} />
        <div className="grid two-across gap-2.5 wide:grid-cols-5">
          {keyFigures.map(
            (keyFigure) =>
              !isMainFigure(keyFigure) && <GlanceCard key={keyFigure.id} keyFigure={keyFigure} />,
          )}
        </div>
      </div>
    )
  },
} satisfies Record<AppearanceSettings['dashboardLayout'], (keyFigures: KeyFigure[]) => unknown>

type Props = { keyFigure: KeyFigure }

/**
 * The three direct children fill the three rows that `alignedRowsClass` spans. A fourth child
 * would need a larger span, or it would break the alignment with the neighbouring cards.
 */
const GlanceCard = ({ keyFigure }: Props) => (
  <CardWithHelp testid={`glance-${keyFigure.id}`} className={`card gap-1.5 p-3 ${alignedRowsClass}`}>
    <div className="flex items-center gap-2">
      <span className={`grid size-8 shrink-0 place-items-center rounded-control ${tints[keyFigure.tone]}`}>
        <keyFigure.icon size={17} />
      </span>
      <GlanceLabel keyFigure={keyFigure} className="text-muted" />
    </div>
    <GlanceNumber keyFigure={keyFigure} className="text-2xl" />
    <GlanceNote keyFigure={keyFigure} className="text-muted" />
  </CardWithHelp>
)

/**
 * The tint colours the whole card here, so the label and the note get no muted class and take over
 * the text colour of the tint.
 */
const GlanceTile = ({ keyFigure }: Props) => (
  <CardWithHelp
    testid={`glance-${keyFigure.id}`}
    tinted
    className={`gap-2 p-3.5 ${alignedRowsClass} ${tints[keyFigure.tone]}`}
  >
    <div className="flex items-center gap-2">
      <keyFigure.icon size={20} className="shrink-0" />
      <GlanceLabel keyFigure={keyFigure} />
    </div>
    <GlanceNumber keyFigure={keyFigure} className="text-3xl" />
    <GlanceNote keyFigure={keyFigure} />
  </CardWithHelp>
)

/**
 * Rows don't share a grid for their parts, so an empty note can be left out completely. The figure
 * has a fixed font size and never wraps; the label side shrinks instead.
 */
const GlanceRow = ({ keyFigure }: Props) => (
  <CardWithHelp
    testid={`glance-${keyFigure.id}`}
    className="flex min-h-16 items-center gap-3 border-b border-line px-4 py-2"
  >
    <span className={`grid size-9 shrink-0 place-items-center rounded-control ${tints[keyFigure.tone]}`}>
      <keyFigure.icon size={18} />
    </span>
    <div className="min-w-0 flex-1">
      <GlanceLabel keyFigure={keyFigure} />
      {keyFigure.note && <GlanceNote keyFigure={keyFigure} className="text-muted" />}
    </div>
    <span
      className={`number text-lg font-extrabold whitespace-nowrap ${keyFigure.negative ? 'text-payable' : ''}`}
    >
      {glanceFigure(keyFigure)}
    </span>
    <DirChevron className="text-muted" />
  </CardWithHelp>
)

/**
 * The first figure gets the large card with its note, the others get small cards without one. An
 * empty list draws nothing, not even the dark background. The link at the bottom leads to the same
 * screen as the large card.
 */
function MainFigureCards({ keyFigures: [mainFigure, ...otherFigures] }: { keyFigures: KeyFigure[] }) {
  const { pick, cls } = useUiLanguage()
  if (!mainFigure) return null
  return (
    <div className="space-y-2 rounded-card bg-night p-2 text-white [--payable:#fecaca]">
      <CardWithHelp testid={`glance-${mainFigure.id}`} tinted className="space-y-1 p-2.5">
        <div className="flex items-center gap-2">
          <mainFigure.icon size={20} />
          <GlanceLabel keyFigure={mainFigure} />
        </div>
        <GlanceNumber keyFigure={mainFigure} className="text-5xl" />
        <GlanceNote keyFigure={mainFigure} />
      </CardWithHelp>
      <div className={gridClass}>
        {otherFigures.map((keyFigure) => (
          <CardWithHelp
            key={keyFigure.id}
            testid={`glance-${keyFigure.id}`}
            tinted
            className="space-y-1 bg-white/10 p-3"
          >
            <GlanceLabel keyFigure={keyFigure} />
            <GlanceNumber keyFigure={keyFigure} className="text-2xl" />
          </CardWithHelp>
        ))}
      </div>
      <Link
        to={mainFigure.to}
        className={`flex min-h-11 items-center justify-center gap-1 rounded-control font-semibold hover:shade ${cls('sm')}`}
      >
        {pick('home.seeAll')}
        <DirChevron />
      </Link>
    </div>
  )
}

type PartProps = Props & { className?: string }

/**
 * The link's tap area stretches to the nearest positioned ancestor, which is the card. Giving this
 * `div` a `relative` class would shrink the area to the label.
 */
const GlanceLabel = ({ keyFigure, className = '' }: PartProps) => (
  <div className={`flex min-w-0 items-center ${className}`}>
    <Link to={keyFigure.to} className={`min-w-0 ${wholeCardLinkClass}`}>
      <Text text={keyFigure.label} size="sm" tone="inherit" bold />
    </Link>
    <HelpButton term={keyFigure.help} size="sm" />
  </div>
)

/**
 * Shows a figure in one line. A very large amount gets a smaller font, so that it fits on a narrow phone. `ShrinkToFitNumber`
 * explains the calculation.
 */
function GlanceNumber({ keyFigure, className }: PartProps) {
  // The length of the finished text, with symbol and commas, sets the size limit. In a box 150
  // pixels wide, 10 characters allow 16cqw, which is 24 pixels, and 14 characters allow about 17
  // pixels. `1em` is the size from `className`, so short texts never grow beyond it. Taps pass
  // through the number to the card's link.
  const text = glanceFigure(keyFigure)
  return (
    <div
      className={`@container pointer-events-none font-extrabold ${keyFigure.negative ? 'text-payable' : ''} ${className}`}
    >
      <span className="number whitespace-nowrap" style={{ fontSize: `min(1em, ${160 / text.length}cqw)` }}>
        {text}
      </span>
    </div>
  )
}

/**
 * The element is there even without a note, so that a card in the aligned grid keeps its third
 * row. Urdu text gets taller lines.
 */
function GlanceNote({ keyFigure, className = '' }: PartProps) {
  const { ur } = useUiLanguage()
  return <div className={`text-xs ${ur ? 'urdu leading-[1.9]' : ''} ${className}`}>{keyFigure.note}</div>
}
