import { X } from 'lucide-react'
import {
  createContext,
  type ReactNode,
  type RefObject,
  type SyntheticEvent,
  useContext,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { announceToScreenReader } from '../text/screenReader.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { accessibleName, IconCaption } from './Button.tsx'
import { focusFirstField, isPassiveFocus } from './firstField.ts'
import { createFocusFallback } from './focusFallback.ts'
import { LabelledByContext } from './labelledBy.ts'
import { SheetLayerContext, stackSheet } from './sheetStack.ts'
import { Text } from './Text.tsx'

interface Props {
  open: boolean
  onClose: () => void
  title: TextValue
  children?: ReactNode
}

/**
 * A panel that slides up over the page. Once the user has entered something, a tap outside no longer closes it, so that he
 * doesn't lose his work.
 */
export const BottomSheet = ({ open, ...sheetProps }: Props) =>
  open ? createPortal(<Sheet {...sheetProps} />, document.body) : null

/** Whether the user has entered something in the surrounding sheet. */
const HasInputContext = createContext<RefObject<boolean> | undefined>(undefined)

/** Treats the sheet as filled in although the user hasn't typed anything, for example because the value comes from a scanner. */
export function MarkSheetFilledIn({ isFilledIn }: { isFilledIn: boolean }) {
  const hasInputRef = useContext(HasInputContext)
  useEffect(() => {
    if (isFilledIn && hasInputRef) hasInputRef.current = true
  }, [isFilledIn, hasInputRef])
  return null
}

const warningSeconds = 2.5
const inputSelector =
  'input, select, textarea, [aria-pressed], [aria-checked], [role="radio"], [role="switch"]'

function Sheet({ onClose, title, children }: Omit<Props, 'open'>) {
  const { pick, dir } = useUiLanguage()
  const titleId = useId()
  const layer = useRef<HTMLDivElement>(null)
  const panel = useRef<HTMLDivElement>(null)
  const hasInputRef = useRef(false)
  const [isWarning, setWarning] = useState(false)
  // If the user has entered something, the first "back" only shows a warning. The second one closes the sheet.
  useSheetFocus(layer, panel, {
    close: onClose,
    back: () => (hasInputRef.current && !isWarning ? setWarning(true) : onClose()),
  })

  useEffect(() => {
    if (!isWarning) return
    announceToScreenReader('common.sheetKeep')
    const timer = setTimeout(() => setWarning(false), warningSeconds * 1000)
    return () => clearTimeout(timer)
  }, [isWarning])

  // React also reports input in sheets that were opened from this one. Ignore it, because only input in this sheet counts.
  const handleInput = ({ target }: SyntheticEvent) => {
    if (panel.current?.contains(target as Node)) hasInputRef.current = true
  }
  const handleClick = (event: SyntheticEvent) => {
    if ((event.target as Element).closest(inputSelector)) handleInput(event)
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the handlers only stop events, the element itself does nothing
    <div
      ref={layer}
      role="presentation"
      data-sheet
      dir={dir}
      className="fixed inset-0 z-50 flex items-end justify-center"
      // Stop events from reaching the row or form that has opened the sheet.
      onClick={(event) => event.stopPropagation()}
      onSubmit={(event) => event.stopPropagation()}
    >
      <button
        type="button"
        tabIndex={-1}
        aria-hidden
        data-testid="sheet-backdrop"
        className="absolute inset-0 touch-none bg-black/45 backdrop-blur-[2px] transition-opacity duration-200 starting:opacity-0 cursor-default"
        onClick={() => (hasInputRef.current ? setWarning(true) : onClose())}
      />
      <div
        ref={panel}
        role="dialog"
        // Don't set `aria-modal`: screen readers would then ignore the announcements of `screenReader.ts`.
        aria-labelledby={titleId}
        tabIndex={-1}
        onInputCapture={handleInput}
        onChangeCapture={handleInput}
        onClickCapture={handleClick}
        // A sheet with a search always has its full height. Otherwise the search field would move with every typed letter.
        className="relative flex max-h-[92dvh] has-[.stays-on-top]:h-full w-full max-w-md flex-col rounded-t-sheet bg-surface text-ink shadow-sheet ring-1 ring-line outline-none transition-transform duration-200 ease-out starting:translate-y-1/3"
      >
        <div className="flex items-center gap-3 px-5 pt-4 pb-2">
          <h2 id={titleId} className="min-w-0 flex-1">
            <Text text={title} size="lg" bold />
          </h2>
          <button
            type="button"
            aria-label={accessibleName('Close', pick('common.close'))}
            onClick={onClose}
            className={`flex min-h-14 min-w-14 shrink-0 flex-col items-center justify-center rounded-control border px-1.5 py-1 transition active:scale-95 ${isWarning ? 'border-payable bg-payable-tint text-payable' : 'border-line bg-surface hover:bg-ground'}`}
          >
            <X size={20} />
            <IconCaption text="common.close" />
          </button>
        </div>
        {isWarning && (
          <div data-testid="sheet-keep" className="mx-5 mb-2 rounded-control bg-payable-tint px-4 py-2.5">
            <Text text="common.sheetKeep" tone="payable" bold />
          </div>
        )}
        <div className="min-h-0 flex-1 scroll-pb-28 overflow-y-auto overscroll-contain px-5 pt-1 pb-[max(1.25rem,env(safe-area-inset-bottom))]">
          {/* Reset the label. Otherwise screen readers would add the name of the row that opened the sheet to all buttons in it. */}
          <LabelledByContext value={undefined}>
            <SheetLayerContext value={layer}>
              <HasInputContext value={hasInputRef}>{children}</HasInputContext>
            </SheetLayerContext>
          </LabelledByContext>
        </div>
      </div>
    </div>
  )
}

const findFirstAction = () => document.querySelector<HTMLElement>('[data-default-button]')

let sheetCount = 0

type ElementRef = React.RefObject<HTMLDivElement | null>

/** Keeps the keyboard focus inside the topmost sheet, and restores it when the sheet closes. */
function useSheetFocus(
  layer: ElementRef,
  panel: ElementRef,
  handlers: { close: () => void; back: () => void },
) {
  const latestHandlers = useRef(handlers)
  useEffect(() => {
    latestHandlers.current = handlers
  })
  // Read the focused element during the first render, because a field of the sheet may take the focus before the effect runs.
  const [opener] = useState(() => document.activeElement)
  const [focusFallback] = useState(() => createFocusFallback(opener))
  const [previousFirstAction] = useState(findFirstAction)
  const [rank] = useState(() => ++sheetCount)
  const removeSheet = useRef<() => void>(undefined)
  // While a sheet is open, screen readers ignore the page under it. Remove the sheet in a layout effect: a normal effect would run
  // too late for screen readers to notice an alert that the page shows when the sheet closes.
  useLayoutEffect(() => () => removeSheet.current?.(), [])
  useEffect(() => {
    removeSheet.current = stackSheet({
      layer: layer.current!,
      rank,
      close: () => latestHandlers.current.close(),
      back: () => latestHandlers.current.back(),
    })
    if (!layer.current!.hasAttribute('inert') && !panel.current!.contains(document.activeElement)) {
      panel.current!.focus({ preventScroll: true })
      focusFirstField(panel.current!)
    }
    return () => {
      const isFocusLost = () => isPassiveFocus(document.activeElement)
      if (isFocusLost() && opener instanceof HTMLElement) opener.focus({ preventScroll: true })
      if (!isFocusLost()) return
      // If the button that opened the sheet is gone, focus the first action of the new screen. After a sale, for example, Enter
      // then prints the receipt.
      const firstAction = findFirstAction()
      if (firstAction && firstAction !== previousFirstAction) firstAction.focus({ preventScroll: true })
      else focusFallback()
    }
  }, [layer, panel, opener, focusFallback, previousFirstAction, rank])
}
