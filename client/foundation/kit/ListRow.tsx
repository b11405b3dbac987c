import { ChevronDown } from 'lucide-react'
import { Children, Fragment, isValidElement, type PropsWithChildren, type ReactNode, useId } from 'react'
import type { TextKey } from '../../texts/index.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { DirChevron } from './Button.tsx'
import { Facts } from './Facts.tsx'
import { RowName } from './rowName.ts'
import { Text } from './Text.tsx'

interface Props {
  /** Shown as given: a name, or a text that is already picked. */
  title: ReactNode
  sub?: ReactNode
  /** The row's figure or state. No buttons: those are `actions`. */
  right?: ReactNode
  onClick?: () => void
  icon?: ReactNode
  /** Classes for the ground and the colour of the icon. */
  iconTone?: string
  /** One or two `IconButton`s, or `RowActions`: at the far end, where no thumb lands that meant to open the row. */
  actions?: ReactNode
  /** Title and sub take the lines they need, where they are otherwise cut to one: names of people are read to their end. */
  whole?: boolean
  /** On a phone the sub runs under the figure too: for one that holds badges. */
  across?: boolean
  /** It stays in the list, but no longer counts. Where the row has no word for that, this one is heard. */
  voided?: boolean | TextKey
  /** A tap picks it instead of opening it, and it is picked now or not. */
  pressed?: boolean
  /** A tap shows or hides the rows that stand below for it. */
  isOpen?: boolean
}

/** The row of every list. Where the list is wide, its sub stands beside the title and leads the eye to the figure. */
export function ListRow({
  title,
  sub,
  right,
  onClick,
  icon,
  iconTone = 'bg-emerald-tint text-emerald-deep',
  actions,
  whole = false,
  across = false,
  voided = false,
  pressed,
  isOpen,
}: Props) {
  const { dir } = useUiLanguage()
  const name = useId()
  const Body = onClick ? 'button' : 'div'
  return (
    <div
      dir={dir}
      className={`flex transition-colors ${onClick ? 'hover:bg-ground has-[>button:active]:bg-ground' : ''}`}
    >
      <Body
        {...(onClick && {
          type: 'button',
          onClick,
          'aria-pressed': pressed,
          'aria-expanded': isOpen,
          'data-opens': '',
        })}
        className={`flex min-h-16 min-w-0 flex-1 items-center gap-x-2 px-3 py-1.5 -outline-offset-2 @xl/list:gap-x-3 @xl/list:px-4 @max-[13rem]/list:flex-wrap group-has-data-actions/list:pe-1 @xl/list:min-h-14 @xl/list:py-2 ${across ? `@max-xl/list:flex-wrap ${dir === 'rtl' ? 'gap-y-1' : ''}` : ''}`}
      >
        {icon && (
          // Where letters are large, a name needs its room.
          <span
            className={`flex size-10 shrink-0 items-center justify-center rounded-control @max-[19rem]/list:hidden ${iconTone}`}
          >
            {icon}
          </span>
        )}
        <span
          className={`w-0 flex-1 items-center gap-4 @max-[13rem]/list:basis-full @2xl/list:grid ${across ? '@max-xl/list:contents' : ''} ${sub ? 'grid-cols-[minmax(0,4fr)_minmax(0,5fr)]' : 'grid-cols-1'}`}
        >
          <Line
            id={`${name}title`}
            whole={whole}
            className={`text-[0.9375rem] font-semibold ${across ? '@max-xl/list:w-0 @max-xl/list:flex-1 @max-[13rem]/list:basis-full' : ''} ${voided ? 'text-muted line-through' : 'text-ink'}`}
          >
            {title}
          </Line>
          {sub && (
            <Line
              id={`${name}sub`}
              whole={whole}
              className={`text-xs text-muted @xl/list:text-[0.8125rem] ${across ? '@max-xl/list:order-last @max-xl/list:basis-full' : ''}`}
            >
              {sub}
            </Line>
          )}
        </span>
        {typeof voided === 'string' && (
          <span className="sr-only">
            <Text text={voided} />
          </span>
        )}
        {right && (
          <span
            data-voided={voided ? '' : undefined}
            className="ms-auto flex shrink-0 items-center justify-end gap-2 @2xl/list:min-w-36"
          >
            {right}
          </span>
        )}
        {isOpen !== undefined && (
          <ChevronDown
            size={18}
            className={`shrink-0 text-muted @max-[19rem]/list:hidden ${isOpen ? 'rotate-180' : ''}`}
          />
        )}
        {pressed === undefined && isOpen === undefined && (
          // A row that leads nowhere keeps its room beside others that do, so that all figures end in one line.
          <DirChevron
            className={`text-muted @max-[19rem]/list:hidden ${onClick ? '' : 'invisible hidden group-has-data-opens/list:block'}`}
          />
        )}
      </Body>
      {/* A row without buttons keeps their room, so that all figures of a list end in one line. */}
      <div
        data-actions={actions ? '' : undefined}
        className={`min-w-12 shrink-0 flex-col items-center justify-center px-1 @max-xl/list:*:flex-col @max-xl/list:*:gap-0 @xl/list:min-w-23 @xl/list:flex-row @xl/list:justify-end @xl/list:pe-2 ${actions ? 'flex' : 'hidden group-has-data-actions/list:flex'}`}
      >
        {/* Many a customer has several bills: only the second line tells them apart. */}
        <RowName value={sub ? `${name}title ${name}sub` : `${name}title`}>{actions}</RowName>
      </div>
    </div>
  )
}

interface LineProps {
  id: string
  whole: boolean
  className: string
  children: ReactNode
}

const holdsFacts = (line: ReactNode): boolean =>
  isValidElement<PropsWithChildren>(line) &&
  (line.type === Facts || (line.type === Fragment && Children.toArray(line.props.children).some(holdsFacts)))

/** In the direction of its own words, at the side where the screen's language begins. */
function Line({ id, whole, className, children }: LineProps) {
  const { ur, dir } = useUiLanguage()
  // Each of its facts keeps its direction to itself, and a browser would run the whole from left to right.
  const runs = holdsFacts(children) ? dir : 'auto'
  const face = `${ur ? 'urdu leading-[1.8]' : ''} ${className}`
  if (whole) {
    return (
      <span id={id} className={`block text-start break-words ${face}`}>
        <bdi dir={runs}>{children}</bdi>
      </span>
    )
  }
  return (
    <span className="flex min-w-0">
      {/* With large letters too little of a name would be left. */}
      <span id={id} dir={runs} className={`min-w-0 one-line @max-[19rem]/list:whitespace-normal ${face}`}>
        {children}
      </span>
    </span>
  )
}

/** A card of `ListRow`s with lines between them. */
export function CardList({ children }: { children: ReactNode }) {
  return (
    // A search may stay above its rows: going backwards, the focus must not come to lie under it.
    <div className="card group/list @container/list max-wide:**:scroll-mt-16 w-full divide-y divide-line overflow-hidden">
      {children}
    </div>
  )
}
