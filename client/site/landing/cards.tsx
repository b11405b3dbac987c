/*
 * Provides the cards and small list parts with which the landing page presents features. The
 * callers pass in icon names and screenshots as `Feature` describes them; `FeatureCard` also gets
 * its finished texts, while `GuideCard` looks up its own from a name. Both share `IconTile` for
 * the icon and `ZoomableShot` for the picture, and both leave the picture out if there is no
 * `shot`.
 */
import { Check, ChevronDown, Cog } from 'lucide-react'
import { tints } from '../../foundation/kit/index.ts'
import { countList, useTextByKey } from '../words.ts'
import { type IconRole, icons } from './icons.ts'
import type { Feature } from './lists.ts'
import { ZoomableShot } from './pictures.tsx'
import { smallPrintClass, summaryClass } from './sections.tsx'

export function IconTile({ icon, tone = tints.ok }: { icon: IconRole; tone?: string }) {
  // The lookup goes into a capitalised variable because JSX treats a lower-case tag as an HTML
  // element.
  const Icon = icons[icon]
  return (
    <span className={`grid size-11 shrink-0 place-items-center rounded-xl ${tone}`}>
      <Icon size={22} />
    </span>
  )
}

/** An item of a list, with a tick in front of it. */
export const TickedItem = ({
  className = '',
  tickClass = 'text-emerald-deep',
  children,
}: {
  className?: string
  tickClass?: string
  children: string
}) => (
  <li className={`flex gap-2.5 text-[0.9375rem] ${className}`}>
    <Check size={18} strokeWidth={2.6} className={`h-lh shrink-0 ${tickClass}`} />
    {children}
  </li>
)

/**
 * The half turn depends on an ancestor with the class `group` that is open, such as the
 * `<details>` in `GuideCard`. Elsewhere the arrow just points down.
 */
export const Chevron = () => (
  <ChevronDown size={20} className="shrink-0 text-muted transition group-open:rotate-180" />
)

/**
 * `key` is left out because React keeps that name for itself and never passes it to a component.
 * For the same reason `GuideCard` takes the key of a feature as `name`.
 */
interface CardProps extends Omit<Feature, 'key'> {
  title: string
  text: string
  tone: string
}

/**
 * `min-w-0` lets the text column shrink below its longest word, so that the fixed width of the
 * picture isn't pushed out of the card.
 */
export function FeatureCard({ icon, title, text, tone, shot }: CardProps) {
  return (
    <li data-shot={shot} className="card flex items-start gap-4 p-4 wide:p-5">
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-3">
          <IconTile icon={icon} tone={tone} />
          <p className="min-w-0 font-bold ltr:leading-snug">{title}</p>
        </div>
        <p className={`mt-3 ${smallPrintClass}`}>{text}</p>
      </div>
      {shot && (
        <div className="w-18 shrink-0">
          <ZoomableShot shot={shot} />
        </div>
      )}
    </li>
  )
}

/** Describes one part of the software: once in the words of a shop, and once for technical readers. */
export function GuideCard({ name, icon, shot }: Omit<Feature, 'key'> & { name: string }) {
  // The screenshot lies over the summary, positioned against the `relative` list item. The text
  // therefore gets the margin `me-13` if there is a `shot`, or it would run underneath the
  // picture. Change the position, the width and this margin together.
  const getText = useTextByKey()
  // `t` is the title, `s` the summary, `e` the text for shops, and `x1` to `x3` are the points for technical readers.
  const getGuideText = (field: string) => getText(`landing.guide.${name}.${field}`)
  // A card may have fewer than three points. Empty texts are dropped, and so are those that begin
  // like a key: if the lookup of `x3` gives back `landing.guide.sale.x3`, only two points remain.
  // The text of a point is also its React key, so the points of one card must differ.
  const points = countList(3)
    .map((no) => getGuideText(`x${no}`))
    .filter((point) => point && !point.startsWith('landing.'))
  const boxHeadClass = 'mb-2 flex items-center gap-2 text-[0.875rem] font-bold'
  return (
    <li className="card relative">
      <details className="group">
        <summary className={`${summaryClass} min-h-28 rounded-card p-4 hover:shade`}>
          <span className="self-start">
            <IconTile icon={icon} />
          </span>
          <span className={`min-w-0 flex-1 self-start ${shot ? 'me-13' : ''}`}>
            <span className="block font-bold">{getGuideText('t')}</span>
            <span className="block text-[0.875rem] text-muted">{getGuideText('s')}</span>
          </span>
          <Chevron />
        </summary>
        <div className="grid grid-cols-1 gap-3 p-4 pt-1 min-[640px]:grid-cols-2">
          <div className="rounded-xl bg-gold-tint p-4">
            <p className={`${boxHeadClass} text-gold`}>
              <icons.shop size={16} />
              {getText('landing.guideShop')}
            </p>
            <p className="text-[0.9375rem]">{getGuideText('e')}</p>
          </div>
          <div className="rounded-xl bg-ground p-4">
            <p className={`${boxHeadClass} text-emerald-deep`}>
              <Cog size={16} />
              {getText('landing.guideTech')}
            </p>
            <ul className="space-y-2">
              {points.map((point) => (
                <TickedItem key={point}>{point}</TickedItem>
              ))}
            </ul>
          </div>
        </div>
      </details>
      {/*
       * Place the screenshot over the summary instead of inside it, because screen readers don't find a button inside another
       * one.
       */}
      {shot && (
        <div className="absolute end-11 top-4 w-11">
          <ZoomableShot shot={shot} />
        </div>
      )}
    </li>
  )
}
