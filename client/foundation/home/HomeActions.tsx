/*
 * Draws the home page's buttons from lists of screens that the caller has already chosen.
 * `MainActions` makes large cards with a hint, and `FastActions` makes small links. The dashboard
 * layout changes only the colours of the large cards, but the whole shape of the small ones. That
 * shape comes from `actionDesigns`, where each design supplies the classes for the list, the link
 * and the icon.
 */
import { Link } from 'react-router'
import { DirChevron, HelpButton } from '../kit/index.ts'
import type { AppearanceSettings } from '../look/appearance.ts'
import { type ScreenColours, type ShopJob, screenColours } from '../shell/jobs.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { CardWithHelp, wholeCardLinkClass } from './CardWithHelp.tsx'

/**
 * Chosen by position, not by screen: the first card is emerald, the second is night. A third
 * screen in the bold layout would need a third entry.
 */
const boldColours = ['bg-emerald text-white', 'bg-night text-white']

/** The two largest buttons: selling and buying. */
export function MainActions({
  screens,
  layout,
}: {
  screens: ShopJob[]
  layout: AppearanceSettings['dashboardLayout']
}) {
  // Only the selling and stock-adding screens get a "?" button, because the help term is built
  // from the id and must exist for it.
  const { pick, cls } = useUiLanguage()
  return (
    <div className="grid grid-cols-2 gap-3">
      {screens.map(({ id, to, label, hint, icon: Icon, colours }, index) => (
        <CardWithHelp
          key={id}
          tinted
          className={`flex min-h-28 flex-col justify-between gap-2 p-4 ${layout === 'bold' ? boldColours[index] : screenColours[colours].tile}`}
        >
          <span className="flex items-center gap-1">
            <Icon size={30} className="me-auto" />
            {(id === 'sell' || id === 'addStock') && <HelpButton term={`counter.job.${id}`} size="sm" />}
            <DirChevron className="opacity-60" />
          </span>
          <Link to={to} className={wholeCardLinkClass}>
            <span className={`block font-bold ${cls('xl')}`}>{pick(label)}</span>
            {hint && <span className={`block ${cls('sm')}`}>{pick(hint)}</span>}
          </Link>
        </CardWithHelp>
      ))}
    </div>
  )
}

/** The buttons for the other main screens: as a grid, a row of round icons, or pills. */
export function FastActions({
  screens,
  layout,
}: {
  screens: ShopJob[]
  layout: AppearanceSettings['dashboardLayout']
}) {
  const { pick, cls, ur } = useUiLanguage()
  // A layout without a design of its own falls back to pills, so the buttons still appear.
  const design = actionDesigns[layout] ?? pills
  return (
    <div className={design.list}>
      {screens.map(({ id, to, label, icon: Icon, colours }) => (
        <Link
          key={id}
          to={to}
          className={`font-semibold transition hover:shade ${ur ? cls('sm') : 'text-[0.8125rem] leading-tight'} ${design.link(screenColours[colours])}`}
        >
          <span className={design.icon(screenColours[colours])}>
            <Icon size={20} />
          </span>
          {pick(label)}
        </Link>
      ))}
      {layout !== 'tiles' && (
        <span className="flex items-center">
          <HelpButton term="counter.otherJobs" />
        </span>
      )}
    </div>
  )
}

/**
 * The link and the icon are functions because their classes can depend on the colours of the
 * screen. The list looks the same for all screens.
 */
interface ActionDesign {
  list: string
  link: (colours: ScreenColours) => string
  icon: (colours: ScreenColours) => string
}

/**
 * Also the base of the simple design, so a change to the list or link classes here changes both
 * layouts.
 */
const pills: ActionDesign = {
  list: 'flex flex-wrap gap-1.5',
  link: () => 'flex min-h-11 items-center gap-1.5 rounded-full bg-surface ps-1.5 pe-3 shadow-card',
  icon: ({ tile }: ScreenColours) => `grid size-8 place-items-center rounded-full ${tile}`,
}

/**
 * Simple replaces only the icon's colours: a neutral circle with a coloured icon. In the bold
 * list, the negative margin and the equal padding let the row scroll up to 1rem further out on
 * both sides, while the first icon stays in line with the content.
 */
const actionDesigns: Record<AppearanceSettings['dashboardLayout'], ActionDesign> = {
  classic: pills,
  simple: { ...pills, icon: ({ icon }) => `grid size-8 place-items-center rounded-full bg-ground ${icon}` },
  tiles: {
    list: 'grid three-across gap-2',
    link: ({ tile }) =>
      `flex min-h-26 flex-col items-center justify-center gap-2.5 rounded-card p-2 text-center ${tile}`,
    // The tile colours already cover the whole link, so the icon needs no background.
    icon: () => '',
  },
  bold: {
    list: '-mx-4 flex gap-1 overflow-x-auto px-4 pb-2',
    // The width shows half an icon at the edge of every phone, so that the user notices that the row can be scrolled.
    link: () => 'flex w-[min(20vw,5rem)] shrink-0 flex-col items-center gap-2.5 text-center',
    icon: ({ tile }) => `grid size-14 place-items-center rounded-full ${tile}`,
  },
}
