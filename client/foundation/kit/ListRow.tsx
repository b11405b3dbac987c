import type { ReactNode } from 'react'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { DirChevron } from './Button.tsx'

interface Props {
  /** Shown as given: a name, or a text that is already picked. */
  title: ReactNode
  sub?: ReactNode
  right?: ReactNode
  onClick?: () => void
  icon?: ReactNode
  /** Classes for the ground and the colour of the icon. */
  iconTone?: string
  /** One or two small buttons of their own: under `right` on a phone, beside it where there is room. */
  actions?: ReactNode
  /** Title and sub take the lines they need, where they are otherwise cut to one: names of people are read to their end. */
  whole?: boolean
}

export function ListRow({
  title,
  sub,
  right,
  onClick,
  icon,
  iconTone = 'bg-emerald-tint text-emerald-deep',
  actions,
  whole = false,
}: Props) {
  const { dir } = useUiLanguage()
  const content = (
    <>
      {icon && (
        <span className={`flex size-10 shrink-0 items-center justify-center rounded-control ${iconTone}`}>
          {icon}
        </span>
      )}
      <span className="w-0 flex-1">
        <Line whole={whole} className="text-[15px] font-semibold text-ink">
          {title}
        </Line>
        {sub && (
          <Line whole={whole} className="text-xs text-muted">
            {sub}
          </Line>
        )}
      </span>
      {actions ? (
        <span className="flex flex-col items-end gap-1 wide:flex-row wide:items-center wide:gap-3">
          {right}
          <span className="h-9 w-19" />
        </span>
      ) : (
        right
      )}
      {onClick && <DirChevron className="text-muted" />}
    </>
  )
  const row = 'flex min-h-16 w-full items-center gap-3 px-4 py-2.5'
  const line = onClick ? (
    <button type="button" dir={dir} onClick={onClick} className={`${row} transition-colors active:bg-ground`}>
      {content}
    </button>
  ) : (
    <div dir={dir} className={row}>
      {content}
    </div>
  )
  if (!actions) return line
  return (
    <div dir={dir} className="relative">
      {line}
      {/* A button can't stand in a button: these lie over the room that the row keeps for them. */}
      <div
        className={`absolute bottom-2.5 flex h-9 items-center wide:top-0 wide:bottom-0 wide:my-auto ${onClick ? 'end-11.5' : 'end-4'}`}
      >
        {actions}
      </div>
    </div>
  )
}

interface LineProps {
  whole: boolean
  className: string
  children: ReactNode
}

/** In the direction of its own words, at the side where the screen's language begins. */
function Line({ whole, className, children }: LineProps) {
  const { ur } = useUiLanguage()
  const face = `${ur ? 'urdu leading-[1.8]' : ''} ${className}`
  if (whole) {
    return (
      <span className={`block text-start break-words ${face}`}>
        <bdi>{children}</bdi>
      </span>
    )
  }
  return (
    <span className="flex">
      <span dir="auto" className={`min-w-0 one-line ${face}`}>
        {children}
      </span>
    </span>
  )
}

/** A card of `ListRow`s with lines between them. */
export function CardList({ children }: { children: ReactNode }) {
  return <div className="card divide-y divide-line overflow-hidden">{children}</div>
}
