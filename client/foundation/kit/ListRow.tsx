import { Children, Fragment, isValidElement, type PropsWithChildren, type ReactNode, useId } from 'react'
import type { TextKey } from '../../texts/index.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { DirChevron } from './Button.tsx'
import { DotSeparated } from './DotSeparated.tsx'
import { LabelledByContext } from './labelledBy.ts'
import { Text } from './Text.tsx'

interface Props {
  /** Shown as it is: a name, or a text that was translated already. */
  title: ReactNode
  sub?: ReactNode
  /** The amount or state of the row. Use `actions` for buttons. */
  right?: ReactNode
  onClick?: () => void
  icon?: ReactNode
  /** Classes for the background and the colour of the icon. */
  iconTone?: string
  /** One or two `IconButton`s, or `RowActions`. They are at the far end, so that a tap to open the row doesn't hit them. */
  actions?: ReactNode
  /** Wraps `title` and `sub`, or `title` alone, instead of cutting them off: for example for people's names. */
  wrap?: boolean | 'title'
  /** On a phone, `sub` also uses the space under the amount. Use it if `sub` contains badges. */
  subUsesFullWidth?: boolean
  /** True if the entry was deleted but is still in the list. Pass a text for screen readers if the row doesn't already say so. */
  voided?: boolean | TextKey
  /** For rows that a tap selects instead of opening: whether the row is selected. */
  isSelected?: boolean
}

/** A row of any list. In a wide list, `sub` is next to the title. */
export function ListRow({
  title,
  sub,
  right,
  onClick,
  icon,
  iconTone = 'bg-emerald-tint text-emerald-deep',
  actions,
  wrap = false,
  subUsesFullWidth = false,
  voided = false,
  isSelected,
}: Props) {
  const { dir } = useUiLanguage()
  const rowId = useId()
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
          'aria-pressed': isSelected,
          'data-opens': '',
        })}
        className={`flex min-h-16 min-w-0 flex-1 items-center gap-x-2 px-3 py-1.5 -outline-offset-2 @xl/list:gap-x-3 @xl/list:px-4 @max-[19rem]/list:flex-wrap group-has-data-actions/list:pe-1 @xl/list:min-h-14 @xl/list:py-2 ${subUsesFullWidth ? `@max-xl/list:flex-wrap ${dir === 'rtl' ? 'gap-y-1' : ''}` : ''}`}
      >
        {icon && (
          // Hide the icon if the text is so large that the name needs its space.
          <span
            className={`flex size-10 shrink-0 items-center justify-center rounded-control @max-[19rem]/list:hidden ${iconTone}`}
          >
            {icon}
          </span>
        )}
        <span
          className={`w-0 flex-1 items-center gap-4 @max-[19rem]/list:basis-[7.5rem] @2xl/list:grid ${subUsesFullWidth ? '@max-xl/list:contents' : ''} ${sub ? 'grid-cols-[minmax(0,4fr)_minmax(0,5fr)]' : 'grid-cols-1'}`}
        >
          <TextLine
            id={`${rowId}title`}
            wraps={Boolean(wrap)}
            className={`text-[0.9375rem] font-semibold ${subUsesFullWidth ? '@max-xl/list:w-0 @max-xl/list:flex-1 @max-[13rem]/list:basis-full' : ''} ${voided ? 'text-muted line-through' : 'text-ink'}`}
          >
            {title}
          </TextLine>
          {sub && (
            <TextLine
              id={`${rowId}sub`}
              wraps={wrap === true}
              className={`text-xs text-muted @xl/list:text-[0.8125rem] ${subUsesFullWidth ? '@max-xl/list:order-last @max-xl/list:basis-full' : ''}`}
            >
              {sub}
            </TextLine>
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
        {isSelected === undefined && (
          // Reserve the arrow's space in rows that open nothing, so that all amounts are aligned.
          <DirChevron
            className={`text-muted @max-[19rem]/list:hidden ${onClick ? '' : 'invisible hidden group-has-data-opens/list:block'}`}
          />
        )}
      </Body>
      {/* Reserve the space for buttons in rows that have none, so that all amounts are aligned. */}
      <div
        data-actions={actions ? '' : undefined}
        className={`min-w-12 shrink-0 flex-col items-center justify-center px-1 @max-xl/list:*:flex-col @max-xl/list:*:gap-0 @xl/list:min-w-23 @xl/list:flex-row @xl/list:justify-end @xl/list:pe-2 ${actions ? 'flex' : 'hidden group-has-data-actions/list:flex'}`}
      >
        {/* Include `sub` in the name of the row, because two bills of a customer may differ only in their `sub`. */}
        <LabelledByContext value={sub ? `${rowId}title ${rowId}sub` : `${rowId}title`}>
          {actions}
        </LabelledByContext>
      </div>
    </div>
  )
}

interface TextLineProps {
  id: string
  wraps: boolean
  className: string
  children: ReactNode
}

const containsDotSeparated = (node: ReactNode): boolean =>
  isValidElement<PropsWithChildren>(node) &&
  (node.type === DotSeparated ||
    (node.type === Fragment && Children.toArray(node.props.children).some(containsDotSeparated)))

/** A line of text in the direction of its own language, aligned with the screen's language. */
function TextLine({ id, wraps, className, children }: TextLineProps) {
  const { ur, dir } = useUiLanguage()
  // Details in `DotSeparated` follow the direction of the screen. With `auto`, the browser would order them from left to right,
  // even in Urdu.
  const textDirection = containsDotSeparated(children) ? dir : 'auto'
  const textClass = `${ur ? 'urdu leading-[1.8]' : ''} ${className}`
  if (wraps) {
    return (
      <span id={id} className={`block text-start break-words ${textClass}`}>
        <bdi dir={textDirection}>{children}</bdi>
      </span>
    )
  }
  return (
    <span className="flex min-w-0">
      {/* Wrap large text, because too little of a name would remain otherwise. */}
      <span
        id={id}
        dir={textDirection}
        className={`min-w-0 one-line @max-[19rem]/list:whitespace-normal ${textClass}`}
      >
        {children}
      </span>
    </span>
  )
}

/** A card that contains `ListRow`s with lines between them. */
export function CardList({ children }: { children: ReactNode }) {
  return (
    // The scroll margin keeps a focused row from being hidden by a search field that stays at the top.
    <div className="card group/list @container/list max-wide:**:scroll-mt-16 w-full divide-y divide-line overflow-hidden">
      {children}
    </div>
  )
}
