import type { AppearanceSettings } from '../look/appearance.ts'
import type { ScreenColours } from './jobs.ts'

/** The CSS classes of one design of the side panel. */
interface PanelDesign {
  panel: string
  home: string
  homeIcon: string
  homeChevron: string
  screens: string
  screen: (colours: ScreenColours) => string
  screenIcon: (colours: ScreenColours) => string
  screenLabel: string
  functionKey: string
  heading: string
  pages: string
  page: string
  pageLabel: string
  allOptions: string
  allChevron: string
}

const rowClass = 'flex items-center gap-2.5 rounded-control'
const iconBoxClass = 'grid size-8 shrink-0 place-items-center rounded-[calc(var(--corner)*0.7)]'
const keyCapClass =
  'font-number ms-auto rounded-md border px-1.5 py-0.5 text-[0.6875rem] leading-none font-bold'
const pageTileClass =
  'flex min-w-0 flex-col items-center justify-center gap-0.5 rounded-control border px-1 py-1 text-center'
const hoverOutline = 'transition hover:shade ring-inset aria-[current=page]:ring-2'

const classic: PanelDesign = {
  panel: 'gap-2',
  home: `${rowClass} min-h-12 border border-line bg-surface px-2.5 hover:shade aria-[current=page]:border-transparent aria-[current=page]:bg-ink aria-[current=page]:text-white`,
  homeIcon: `${iconBoxClass} bg-emerald-tint text-emerald-deep`,
  homeChevron: 'ms-auto',
  screens: 'flex flex-col gap-1.5',
  screen: ({ tile }) => `${rowClass} min-h-11 px-2 ring-current ${hoverOutline} ${tile}`,
  screenIcon: () => `${iconBoxClass} bg-surface/70`,
  screenLabel: 'one-line',
  functionKey: `${keyCapClass} border-current/25 bg-surface/70`,
  heading: 'mt-1 text-muted',
  pages: 'grid grid-cols-2 gap-1.5',
  page: `${pageTileClass} border-transparent bg-surface ring-emerald ${hoverOutline}`,
  pageLabel: 'w-full one-line',
  allOptions: `${rowClass} col-span-2 min-h-11 border border-line bg-surface px-3 ring-emerald ${hoverOutline}`,
  allChevron: 'ms-auto',
}

const tiles: PanelDesign = {
  ...classic,
  screens: 'grid grid-cols-2 gap-1.5',
  screen: ({ tile }) =>
    `relative flex min-h-15 min-w-0 flex-col items-start justify-between gap-1 rounded-control p-2 ring-current ${hoverOutline} ${tile}`,
  screenLabel: 'w-full one-line',
  functionKey: 'font-number absolute end-2 top-2 text-[0.6875rem] leading-none font-bold',
  pages: 'grid grid-cols-3 gap-1.5',
  pageLabel: 'w-full',
  allOptions: `${pageTileClass} border-line bg-surface ring-emerald ${hoverOutline}`,
  allChevron: 'hidden',
}

const plainRow = `${rowClass} min-h-9.5 border-s-4 border-transparent px-2.5 hover:bg-surface aria-[current=page]:border-emerald aria-[current=page]:bg-emerald-tint aria-[current=page]:text-emerald-deep`

const simple: PanelDesign = {
  panel: 'gap-0.5',
  home: plainRow,
  homeIcon: '',
  homeChevron: 'hidden',
  screens: 'flex flex-col gap-0.5',
  screen: () => `group ${plainRow}`,
  screenIcon: ({ icon }) => `${icon} group-aria-[current=page]:text-inherit`,
  screenLabel: 'one-line',
  functionKey: 'font-number ms-auto text-[0.6875rem] text-muted',
  heading: 'mt-2 border-t border-line ps-3.5 pt-2 text-muted',
  pages: 'flex flex-col gap-0.5',
  page: `${plainRow} [&>svg]:text-muted`,
  pageLabel: 'one-line',
  allOptions: `${plainRow} [&>svg]:text-muted`,
  allChevron: 'ms-auto',
}

const lightRow = `${rowClass} min-h-11 px-2 ring-white/40 ring-inset hover:bg-white/10 aria-[current=page]:bg-white/15 aria-[current=page]:ring-1`
const glassTile = `${pageTileClass} border-transparent bg-white/10 ring-white/40 hover:bg-white/15 aria-[current=page]:bg-white/20 aria-[current=page]:ring-1`

const bold: PanelDesign = {
  panel: 'gap-1 rounded-card bg-night p-3 text-white',
  home: lightRow,
  homeIcon: `${iconBoxClass} bg-white/15`,
  homeChevron: 'hidden',
  screens: 'flex flex-col gap-0.5',
  screen: () => lightRow,
  screenIcon: ({ tile }) => `${iconBoxClass} ${tile}`,
  screenLabel: 'one-line',
  functionKey: `${keyCapClass} border-white/20 bg-white/15 text-white`,
  heading: 'mt-1 text-white/70',
  pages: 'grid grid-cols-2 gap-1.5',
  page: glassTile,
  pageLabel: 'w-full one-line',
  allOptions: `${lightRow} col-span-2 bg-white/10`,
  allChevron: 'ms-auto',
}

const designs: Record<AppearanceSettings['dashboardLayout'], PanelDesign> = { classic, tiles, simple, bold }

/** Returns the chosen design, or the classic one if this release doesn't know the stored name. */
export const panelDesign = (layout: AppearanceSettings['dashboardLayout']) => designs[layout] ?? classic
