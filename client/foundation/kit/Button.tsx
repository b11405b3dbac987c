import { ChevronLeft, ChevronRight } from 'lucide-react'
import {
  type ButtonHTMLAttributes,
  type MouseEvent,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
} from 'react'
import { GlossText } from '../text/gloss.tsx'
import type { TextValue } from '../text/translator.ts'
import { type TextSize, useUiLanguage } from '../text/uiLanguage.ts'
import { focusInvalidField, focusMissingField } from './focusMissingField.ts'
import { useAriaLabelledBy } from './labelledBy.ts'

const variants = {
  primary: 'border-transparent bg-emerald text-white shadow-cta',
  secondary: 'border-line bg-surface text-ink',
  danger: 'border-transparent bg-payable text-surface',
  /** For a button that starts a deletion. The button that confirms it is `danger`. */
  quietDanger: 'border-transparent text-payable',
  ghost: 'border-line bg-surface text-emerald-deep',
  gold: 'border-transparent bg-gold text-black/85',
}

interface ButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  text: TextValue
  variant?: keyof typeof variants
  size?: TextSize
  /** Uses the full width. */
  full?: boolean
  loading?: boolean
  icon?: ReactNode
  /** The label or `data-part` of the field that prevents this action. The button is grey, and a tap moves to that field. */
  missingField?: string | undefined
}

/** The button for forms and sheets. In a form it submits, unless `type="button"` is set. */
export function Button({
  text,
  variant = 'primary',
  size = 'lg',
  full: isFullWidth = false,
  loading = false,
  icon,
  disabled,
  missingField,
  className = '',
  onClick,
  ...rest
}: ButtonProps) {
  const { ur, pick, cls, dir, lang } = useUiLanguage()
  const buttonRef = useFocusRestoration(loading)
  const label = pick(text)
  return (
    <button
      ref={buttonRef}
      {...useAriaLabelledBy()}
      {...rest}
      disabled={disabled || loading}
      aria-disabled={missingField !== undefined || undefined}
      aria-busy={loading || undefined}
      onClick={(event) => {
        const needsValidFields = missingField !== undefined || variant === 'primary' || variant === 'gold'
        const hasInvalidField = needsValidFields && focusInvalidField(event.currentTarget.form ?? undefined)
        if (missingField === undefined && !hasInvalidField) return onClick?.(event)
        event.preventDefault()
        if (!hasInvalidField) focusMissingField(missingField!)
      }}
      className={`inline-flex min-h-14 items-center justify-center gap-2 rounded-control border px-5 py-2 font-semibold transition enabled:hover:shade active:scale-[0.985] *:[svg]:shrink-0 disabled:scale-100 disabled:opacity-40 disabled:shadow-none aria-disabled:scale-100 aria-disabled:opacity-40 aria-disabled:shadow-none ${variants[variant]} ${isFullWidth ? 'w-full' : ''} ${className}`}
    >
      {icon}
      {/* The label keeps its space while the loading dots are shown, so that nothing next to the button moves. */}
      <span
        dir={dir}
        lang={lang}
        data-label={label}
        className={`${cls(size)} ${ur ? 'leading-[1.7]' : 'leading-tight'} before:invisible before:block before:h-0 before:overflow-hidden before:content-[attr(data-label)]`}
      >
        {loading ? '…' : <GlossText text={label} />}
      </span>
    </button>
  )
}

interface LinkProps extends Pick<ButtonProps, 'text' | 'variant' | 'size' | 'full' | 'icon'> {
  href: string
  /** Downloads the file instead of opening the URL in a new tab. */
  download?: boolean
  onClick?: (event: MouseEvent) => void
}

/**
 * A link that looks like a button, to something outside the app: a chat, another website, a file. While a field is invalid, a
 * primary link focuses that field instead of opening.
 */
export function ButtonLink({
  text,
  href,
  download,
  onClick,
  icon,
  variant = 'primary',
  size = 'lg',
  full: isFullWidth,
}: LinkProps) {
  const { pick, cls } = useUiLanguage()
  return (
    <a
      {...useAriaLabelledBy()}
      href={href}
      onClick={(event) => {
        if (variant === 'primary' && focusInvalidField()) event.preventDefault()
        else onClick?.(event)
      }}
      {...(download ? { download } : { target: '_blank', rel: 'noreferrer' })}
      className={`inline-flex min-h-14 items-center justify-center gap-2 rounded-control border px-5 py-2 font-semibold transition hover:shade ${variants[variant]} ${isFullWidth ? 'w-full' : ''}`}
    >
      {icon}
      <span className={cls(size)}>{pick(text)}</span>
    </a>
  )
}

/** Gives the focus back to a button after loading. While a button is loading, it is disabled and loses the focus. */
function useFocusRestoration(loading: boolean) {
  const ref = useRef<HTMLButtonElement>(null)
  const hasLostFocus = useRef(false)
  useLayoutEffect(() => {
    if (loading || !hasLostFocus.current) return
    hasLostFocus.current = false
    if (document.activeElement === document.body) ref.current?.focus()
  }, [loading])
  // Don't use React's `onBlur`: the browser often removes the focus during a render, and React misses that event.
  useEffect(() => {
    const button = ref.current!
    const handleBlur = () => {
      hasLostFocus.current = button.disabled
    }
    const controller = new AbortController()
    button.addEventListener('blur', handleBlur, { signal: controller.signal })
    return () => controller.abort()
  }, [])
  return ref
}

interface ChipProps {
  icon?: ReactNode
  text: TextValue
  onClick?: () => void
  /** Classes for the border, background and text. */
  tone?: string
  disabled?: boolean
  testid?: string
}

/** A small button next to others: call, WhatsApp, print. */
export function ChipButton({
  icon,
  text,
  onClick,
  tone = 'border-line bg-surface text-ink',
  disabled,
  testid,
}: ChipProps) {
  const { ur, pick, cls, dir } = useUiLanguage()
  return (
    <button
      {...useAriaLabelledBy()}
      type="button"
      dir={dir}
      disabled={disabled}
      data-testid={testid}
      onClick={onClick}
      className={`inline-flex min-h-11 items-center justify-center gap-2 rounded-control border px-3.5 py-1 font-bold transition hover:shade active:scale-[0.98] disabled:opacity-40 ${ur ? cls('sm') : 'text-sm'} ${tone}`}
    >
      {icon}
      {pick(text)}
    </button>
  )
}

interface SquareProps {
  icon: ReactNode
  text: TextValue
  /** The full name of the action, for screen readers. */
  label?: TextValue
  onClick: () => void
  /** Classes for the background and text. */
  tone?: string
  /** Smaller, and without the caption. */
  compact?: boolean
  /** For a button that switches a setting on and off: whether the setting is on. */
  isSwitchedOn?: boolean
}

/** A square button with a caption under its icon, for page headers. */
export function SquareButton({
  icon,
  text,
  label = text,
  onClick,
  tone = '',
  compact = false,
  isSwitchedOn,
}: SquareProps) {
  const { pick } = useUiLanguage()
  return (
    <button
      {...useAriaLabelledBy()}
      type="button"
      aria-label={compact ? pick(label) : accessibleName(pick(label), pick(text))}
      aria-pressed={isSwitchedOn}
      onClick={onClick}
      // Next to other buttons, the caption wraps to two lines before the buttons need a second row.
      className={`flex flex-col items-center gap-0.5 rounded-control transition active:scale-95 hover:shade ${compact ? 'size-10 shrink-0 justify-center' : 'min-h-14 max-w-max grow basis-14 px-1 pt-2 *:last:min-w-12'} ${isSwitchedOn ? 'choice' : tone}`}
    >
      {compact ? <Tooltip text={pick(label)}>{icon}</Tooltip> : icon}
      {!compact && <IconCaption text={text} />}
    </button>
  )
}

/**
 * Returns a button's name for screen readers. It must include the visible caption, because users of voice control say the
 * caption.
 */
export const accessibleName = (action: string, caption: string) =>
  ` ${action} `.toLowerCase().includes(` ${caption} `.toLowerCase()) ? action : `${action} · ${caption}`

interface IconProps extends Omit<SquareProps, 'text' | 'compact' | 'isSwitchedOn'> {
  label: TextValue
  disabled?: boolean
  testid?: string
}

/** An icon button at the end of a row: edit, print, delete. */
export function IconButton({ icon, label, onClick, tone = 'text-muted', disabled, testid }: IconProps) {
  const name = useUiLanguage().pick(label)
  return (
    <button
      {...useAriaLabelledBy()}
      type="button"
      aria-label={name}
      disabled={disabled}
      data-testid={testid}
      onClick={onClick}
      className={`inline-flex size-10 shrink-0 items-center justify-center rounded-control transition active:scale-95 enabled:hover:shade disabled:opacity-40 ${tone}`}
    >
      <Tooltip text={name}>{icon}</Tooltip>
    </button>
  )
}

/** The tooltip. If `title` were set on the button itself, a screen reader would read the text twice. */
const Tooltip = ({ text, children }: { text: string; children: ReactNode }) => (
  <span title={text} className="grid size-full place-items-center">
    {children}
  </span>
)

/** The caption under an icon button. It has extra space below, because letters of the Urdu font reach far below their line. */
export function IconCaption({ text }: { text: TextValue }) {
  const { ur, pick } = useUiLanguage()
  return (
    <span
      className={`block max-w-21 text-center ${ur ? 'urdu -mt-0.5 pb-1.5 text-xs leading-[1.6]' : 'pb-1 text-[0.6875rem] leading-tight font-bold'}`}
    >
      {pick(text)}
    </span>
  )
}

/** An arrow in the reading direction, which shows that a tap opens something. */
export function DirChevron({ className = '' }: { className?: string }) {
  const { ur } = useUiLanguage()
  const Chevron = ur ? ChevronLeft : ChevronRight
  return <Chevron size={18} strokeWidth={2.4} className={`shrink-0 ${className}`} />
}
