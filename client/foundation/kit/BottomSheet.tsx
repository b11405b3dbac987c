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
import { RowName } from './rowName.ts'
import { SheetLayer, stackSheet } from './sheetStack.ts'
import { Text } from './Text.tsx'

interface Props {
  open: boolean
  onClose: () => void
  title: TextValue
  children?: ReactNode
}

/**
 * A sheet that rises over the page. Once something was filled in, a tap beside it no longer closes it: half a sale is
 * not lost to a slipped thumb.
 */
export const BottomSheet = ({ open, ...sheet }: Props) =>
  open ? createPortal(<Sheet {...sheet} />, document.body) : null

/** Whether something was filled in, in the sheet around. */
const Touched = createContext<RefObject<boolean> | undefined>(undefined)

/** For a form that others fill in, too: a scanner, a button, or the draft that comes back after a reload. */
export function MarkSheetTouched({ when }: { when: boolean }) {
  const touched = useContext(Touched)
  useEffect(() => {
    if (when && touched) touched.current = true
  }, [when, touched])
  return null
}

const keepSeconds = 2.5
const filledIn = 'input, select, textarea, [aria-pressed], [aria-checked], [role="radio"], [role="switch"]'

function Sheet({ onClose, title, children }: Omit<Props, 'open'>) {
  const { pick, dir } = useUiLanguage()
  const titleId = useId()
  const layer = useRef<HTMLDivElement>(null)
  const panel = useRef<HTMLDivElement>(null)
  const touched = useRef(false)
  const [keeping, setKeeping] = useState(false)
  // A second "back" is meant: nobody is locked into a sheet.
  useOnTop(layer, panel, {
    close: onClose,
    back: () => (touched.current && !keeping ? setKeeping(true) : onClose()),
  })

  useEffect(() => {
    if (!keeping) return
    announceToScreenReader('common.sheetKeep')
    const timer = setTimeout(() => setKeeping(false), keepSeconds * 1000)
    return () => clearTimeout(timer)
  }, [keeping])

  // React also tells of events in sheets opened from this one; only what happens in this panel counts.
  const noteInput = ({ target }: SyntheticEvent) => {
    if (panel.current?.contains(target as Node)) touched.current = true
  }
  const noteClick = (event: SyntheticEvent) => {
    if ((event.target as Element).closest(filledIn)) noteInput(event)
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it answers no tap, it holds them back.
    <div
      ref={layer}
      role="presentation"
      data-sheet
      dir={dir}
      className="fixed inset-0 z-50 flex items-end justify-center"
      // The row or form that opened the sheet must not take the sheet's taps for its own.
      onClick={(event) => event.stopPropagation()}
      onSubmit={(event) => event.stopPropagation()}
    >
      <button
        type="button"
        tabIndex={-1}
        aria-hidden
        data-testid="sheet-backdrop"
        className="absolute inset-0 touch-none bg-black/45 backdrop-blur-[2px] transition-opacity duration-200 starting:opacity-0 cursor-default"
        onClick={() => (touched.current ? setKeeping(true) : onClose())}
      />
      <div
        ref={panel}
        role="dialog"
        // Not `aria-modal`: the page is inert anyway, and what is said beside it (screenReader.ts) would be cut off as well.
        aria-labelledby={titleId}
        tabIndex={-1}
        onInputCapture={noteInput}
        onChangeCapture={noteInput}
        onClickCapture={noteClick}
        // With a search it has its full height from the start, or the field would sink away from the thumb with each letter.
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
            className={`flex min-h-14 min-w-14 shrink-0 flex-col items-center justify-center rounded-control border px-1.5 py-1 transition active:scale-95 ${keeping ? 'border-payable bg-payable-tint text-payable' : 'border-line bg-surface hover:bg-ground'}`}
          >
            <X size={20} />
            <IconCaption k="common.close" />
          </button>
        </div>
        {keeping && (
          <div data-testid="sheet-keep" className="mx-5 mb-2 rounded-control bg-payable-tint px-4 py-2.5">
            <Text text="common.sheetKeep" tone="payable" bold />
          </div>
        )}
        <div className="min-h-0 flex-1 scroll-pb-28 overflow-y-auto overscroll-contain px-5 pt-1 pb-[max(1.25rem,env(safe-area-inset-bottom))]">
          {/* Opened from a row, it is no part of it. */}
          <RowName value={undefined}>
            <SheetLayer value={layer}>
              <Touched value={touched}>{children}</Touched>
            </SheetLayer>
          </RowName>
        </div>
      </div>
    </div>
  )
}

const findBeginning = () => document.querySelector<HTMLElement>('[data-begins]')

let sheetsDrawn = 0

type Box = React.RefObject<HTMLDivElement | null>

/** Holds the keyboard inside the sheet while it is the topmost one, and gives the focus back afterwards. */
function useOnTop(layer: Box, panel: Box, ways: { close: () => void; back: () => void }) {
  const latest = useRef(ways)
  useEffect(() => {
    latest.current = ways
  })
  // Asked while drawing: a field of the sheet may take the focus before the effect runs.
  const [opener] = useState(() => document.activeElement)
  const [moveOn] = useState(() => createFocusFallback(opener))
  const [began] = useState(findBeginning)
  const [rank] = useState(() => ++sheetsDrawn)
  const leave = useRef<() => void>(undefined)
  // Together with the last drawing: an alert that the page shows now would not be heard under a sheet.
  useLayoutEffect(() => () => leave.current?.(), [])
  useEffect(() => {
    leave.current = stackSheet({
      layer: layer.current!,
      rank,
      close: () => latest.current.close(),
      back: () => latest.current.back(),
    })
    if (!layer.current!.hasAttribute('inert') && !panel.current!.contains(document.activeElement)) {
      panel.current!.focus({ preventScroll: true })
      focusFirstField(panel.current!)
    }
    return () => {
      const isLost = () => isPassiveFocus(document.activeElement)
      if (isLost() && opener instanceof HTMLElement) opener.focus({ preventScroll: true })
      if (!isLost()) return
      // It is gone with its form: after a sale Enter prints the receipt, which could not take the focus under the sheet.
      const begins = findBeginning()
      if (begins && begins !== began) begins.focus({ preventScroll: true })
      else moveOn()
    }
  }, [layer, panel, opener, moveOn, began, rank])
}
