import { Link } from 'react-router'
import { DirChevron, HelpButton, Text, tints } from '../kit/index.ts'
import type { AppearanceSettings } from '../look/appearance.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { CardWithHelp, wholeCardLinkClass } from './CardWithHelp.tsx'
import { type GlanceItem, glanceFigure } from './glance.ts'

/** Shows the figures in the layout that is chosen on this device. */
export function GlanceBlock({
  items,
  layout,
}: {
  items: GlanceItem[]
  layout: AppearanceSettings['dashboardLayout']
}) {
  const layoutName = Object.hasOwn(layouts, layout) ? layout : 'classic'
  return (
    <div data-testid="glance" data-layout={layoutName}>
      {layouts[layoutName](items)}
    </div>
  )
}

// If the number of cards is odd, the last one fills the whole row.
const gridClass = 'grid two-across gap-2.5 *:odd:last:col-span-full'

// Aligns the labels, figures and notes of cards in a row, even if some texts need more lines.
const alignedRowsClass = 'row-span-3 grid grid-cols-1 grid-rows-subgrid'

const layouts = {
  classic: (items) => (
    <div className={`${gridClass} wide:grid-cols-4`}>
      {items.map((item) => (
        <GlanceCard key={item.id} item={item} />
      ))}
    </div>
  ),
  tiles: (items) => (
    <div className={`${gridClass} wide:grid-cols-4`}>
      {items.map((item) => (
        <GlanceTile key={item.id} item={item} />
      ))}
    </div>
  ),
  simple: (items) => (
    <div className="card overflow-hidden">
      <div className="-mb-px grid wide:grid-cols-2 wide:*:odd:last:col-span-full">
        {items.map((item) => (
          <GlanceRow key={item.id} item={item} />
        ))}
      </div>
    </div>
  ),
  bold: (items) => {
    const isHero = ({ id }: GlanceItem) => ['sales', 'profit', 'inHand'].includes(id)
    return (
      <div className="space-y-2.5">
        <HeroCards items={items.filter(isHero)} />
        <div className="grid two-across gap-2.5 wide:grid-cols-5">
          {items.map((item) => !isHero(item) && <GlanceCard key={item.id} item={item} />)}
        </div>
      </div>
    )
  },
} satisfies Record<AppearanceSettings['dashboardLayout'], (items: GlanceItem[]) => unknown>

type Props = { item: GlanceItem }

const GlanceCard = ({ item }: Props) => (
  <CardWithHelp testid={`glance-${item.id}`} className={`card gap-1.5 p-3 ${alignedRowsClass}`}>
    <div className="flex items-center gap-2">
      <span className={`grid size-8 shrink-0 place-items-center rounded-control ${tints[item.tone]}`}>
        <item.icon size={17} />
      </span>
      <GlanceLabel item={item} className="text-muted" />
    </div>
    <GlanceFigure item={item} className="text-2xl" />
    <GlanceNote item={item} className="text-muted" />
  </CardWithHelp>
)

const GlanceTile = ({ item }: Props) => (
  <CardWithHelp
    testid={`glance-${item.id}`}
    tinted
    className={`gap-2 p-3.5 ${alignedRowsClass} ${tints[item.tone]}`}
  >
    <div className="flex items-center gap-2">
      <item.icon size={20} className="shrink-0" />
      <GlanceLabel item={item} />
    </div>
    <GlanceFigure item={item} className="text-3xl" />
    <GlanceNote item={item} />
  </CardWithHelp>
)

const GlanceRow = ({ item }: Props) => (
  <CardWithHelp
    testid={`glance-${item.id}`}
    className="flex min-h-16 items-center gap-3 border-b border-line px-4 py-2"
  >
    <span className={`grid size-9 shrink-0 place-items-center rounded-control ${tints[item.tone]}`}>
      <item.icon size={18} />
    </span>
    <div className="min-w-0 flex-1">
      <GlanceLabel item={item} />
      {item.note && <GlanceNote item={item} className="text-muted" />}
    </div>
    <span
      className={`number text-lg font-extrabold whitespace-nowrap ${item.negative ? 'text-payable' : ''}`}
    >
      {glanceFigure(item)}
    </span>
    <DirChevron className="text-muted" />
  </CardWithHelp>
)

function HeroCards({ items: [heroItem, ...otherItems] }: { items: GlanceItem[] }) {
  const { pick, cls } = useUiLanguage()
  if (!heroItem) return null
  return (
    <div className="space-y-2 rounded-card bg-night p-2 text-white [--payable:#fecaca]">
      <CardWithHelp testid={`glance-${heroItem.id}`} tinted className="space-y-1 p-2.5">
        <div className="flex items-center gap-2">
          <heroItem.icon size={20} />
          <GlanceLabel item={heroItem} />
        </div>
        <GlanceFigure item={heroItem} className="text-5xl" />
        <GlanceNote item={heroItem} />
      </CardWithHelp>
      <div className={gridClass}>
        {otherItems.map((item) => (
          <CardWithHelp
            key={item.id}
            testid={`glance-${item.id}`}
            tinted
            className="space-y-1 bg-white/10 p-3"
          >
            <GlanceLabel item={item} />
            <GlanceFigure item={item} className="text-2xl" />
          </CardWithHelp>
        ))}
      </div>
      <Link
        to={heroItem.to}
        className={`flex min-h-11 items-center justify-center gap-1 rounded-control font-semibold hover:shade ${cls('sm')}`}
      >
        {pick('home.seeAll')}
        <DirChevron />
      </Link>
    </div>
  )
}

type PartProps = Props & { className?: string }

const GlanceLabel = ({ item, className = '' }: PartProps) => (
  <div className={`flex min-w-0 items-center ${className}`}>
    <Link to={item.to} className={`min-w-0 ${wholeCardLinkClass}`}>
      <Text text={item.label} size="sm" tone="inherit" bold />
    </Link>
    <HelpButton term={item.help} size="sm" />
  </div>
)

/** Shows a figure in one line. A very large amount gets a smaller font, so that it fits on a narrow phone. */
function GlanceFigure({ item, className }: PartProps) {
  const text = glanceFigure(item)
  return (
    <div
      className={`@container pointer-events-none font-extrabold ${item.negative ? 'text-payable' : ''} ${className}`}
    >
      <span className="number whitespace-nowrap" style={{ fontSize: `min(1em, ${160 / text.length}cqw)` }}>
        {text}
      </span>
    </div>
  )
}

function GlanceNote({ item, className = '' }: PartProps) {
  const { ur } = useUiLanguage()
  return <div className={`text-xs ${ur ? 'urdu leading-[1.9]' : ''} ${className}`}>{item.note}</div>
}
