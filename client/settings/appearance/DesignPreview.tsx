/*
 * Draws each dashboard design as a miniature made of coloured spans, without text or state. The
 * frame is a grid of two columns, and each sketch supplies exactly two elements for it: the side
 * panel for the narrow column, then the page for the wide one. A third element would wrap into a
 * new row.
 */
import type { ReactNode } from 'react'
import type { AppearanceSettings } from '../../foundation/look/appearance.ts'

/** A small sketch of the side panel and the home page in one of the designs. In Urdu it is mirrored, like the real pages. */
export const DesignPreview = ({ design }: { design: AppearanceSettings['dashboardLayout'] }) => (
  <span className="grid h-[72px] w-full max-w-[150px] grid-cols-[28%_1fr] gap-1 rounded-md border border-line bg-ground p-1">
    {sketches[design]}
  </span>
)

/**
 * The index is the key because tones may repeat, as those from `repeat` do. The lists are fixed,
 * so no block ever changes its place.
 */
const renderBlocks = (shapeClass: string, ...toneClasses: string[]) =>
  toneClasses.map((tone, i) => <span key={i} className={`${shapeClass} ${tone}`} />)
const repeat = (count: number, tone: string) => Array<string>(count).fill(tone)

/**
 * `classic` shows all five in its panel and the first four as cards. `tiles` adds a sixth, which
 * fills its two columns evenly with three rows.
 */
const iconClasses = ['bg-sell', 'bg-buy', 'bg-khata', 'bg-stock', 'bg-repair']
const cardClass = 'rounded-xs border border-line bg-surface'
const lineClass = 'h-0.5 rounded-full'

/**
 * The Record type makes the compiler demand a sketch for every design.
 */
const sketches: Record<AppearanceSettings['dashboardLayout'], ReactNode> = {
  classic: (
    <>
      <span className="grid gap-1">{renderBlocks('rounded-xs opacity-60', ...iconClasses)}</span>
      <span className="grid grid-cols-2 gap-1">
        {iconClasses.slice(0, 4).map((tone) => (
          <span key={tone} className={`p-1 ${cardClass}`}>
            {renderBlocks('block size-2 rounded-xs opacity-50', tone)}
          </span>
        ))}
      </span>
    </>
  ),
  tiles: (
    <>
      <span className="grid grid-cols-2 gap-0.5">
        {renderBlocks('rounded-xs opacity-60', ...iconClasses, 'bg-return')}
      </span>
      <span className="grid grid-cols-2 gap-1">
        {renderBlocks('rounded-xs', 'bg-sell', 'bg-ink', 'bg-emerald/25', 'bg-khata')}
      </span>
    </>
  ),
  simple: (
    <>
      <span className="flex flex-col justify-around px-0.5">
        {renderBlocks(lineClass, 'bg-emerald', ...repeat(5, 'bg-muted/50'))}
      </span>
      <span className={`flex flex-col justify-around p-1.5 ${cardClass}`}>
        {renderBlocks(lineClass, ...repeat(4, 'bg-muted/50'))}
      </span>
    </>
  ),
  bold: (
    <>
      <span className="flex flex-col justify-around rounded-xs bg-night p-1">
        {renderBlocks(lineClass, 'bg-white', ...repeat(4, 'bg-white/40'))}
      </span>
      <span className="grid grid-cols-3 grid-rows-[2fr_1fr] gap-1">
        {renderBlocks('', 'col-span-3 rounded-xs bg-night', ...repeat(3, cardClass))}
      </span>
    </>
  ),
}
