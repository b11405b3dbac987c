/*
 * Draws the screenshots of the landing page and enlarges them on a click. `ZoomableShot` builds a
 * file path with `shotPath`, while the frames and `ZoomButton` are given theirs. A click in
 * `ZoomButton` passes the path to `openZoom` from `ZoomContext`, and `ZoomDialog` shows the `src`
 * it receives. Which picture is open isn't stored here: a provider above the buttons has to supply
 * the function that leads to the dialog.
 */
import { X, ZoomIn } from 'lucide-react'
import { createContext, type ReactNode, use, useEffect, useRef } from 'react'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { siteBase } from './provider.ts'
import {
  type PhoneShot,
  phoneShotSize,
  type ShotLanguage,
  shotPath,
  type WebShot,
  webShotSize,
} from './shots.ts'

/** Provides the function `openZoom`, which shows a screenshot in full size. */
export const ZoomContext = createContext((_path: string) => {})

export const useShotLanguage = (): ShotLanguage => (useUiLanguage().ur ? 'ur' : 'en')

const lazyLoading = { loading: 'lazy', decoding: 'async' } as const
export const phoneBodyClass = 'overflow-hidden border-[#0e1613] bg-[#0e1613] ring-1 ring-white/15'

export function PhoneFrame({
  src,
  small = false,
  eager = false,
}: {
  src: string
  small?: boolean
  eager?: boolean
}) {
  const shapeClass = small
    ? 'rounded-[1.5rem] border-[5px] shadow-lg'
    : 'rounded-[2.5rem] border-[9px] shadow-2xl'
  // The aspect ratio of 9 / 19.5 = 0.462 matches the 540 / 1169 of the phone screenshots, so
  // almost nothing is cropped.
  return (
    <span className={`block ${phoneBodyClass} ${shapeClass}`}>
      <img
        {...(eager ? { fetchPriority: 'high' } : lazyLoading)}
        {...phoneShotSize}
        src={src}
        alt=""
        className="aspect-[9/19.5] w-full bg-ground object-cover object-top"
      />
    </span>
  )
}

export function BrowserFrame({ src }: { src: string }) {
  // `dir` keeps the three dots on the left on right-to-left pages too. The empty `w-10` at the end
  // is nearly as wide as the dots, so that the address sits in the middle.
  return (
    <span dir="ltr" className="block overflow-hidden rounded-xl border border-line bg-surface shadow-lg">
      <span aria-hidden className="flex h-9 items-center gap-1.5 border-b border-line px-3">
        {['bg-[#f0625a]', 'bg-[#f5bd4f]', 'bg-[#5fc454]'].map((colour) => (
          <span key={colour} className={`size-2.5 rounded-full ${colour}`} />
        ))}
        <span
          data-host={new URL(siteBase).host}
          className="mx-auto w-1/2 truncate rounded-md bg-ground text-center font-sans text-xs/5 text-muted before:content-[attr(data-host)]"
        />
        <span className="w-10" />
      </span>
      <img
        {...lazyLoading}
        {...webShotSize}
        src={src}
        alt=""
        className="aspect-[16/10] w-full bg-ground object-cover object-top"
      />
    </span>
  )
}

interface ButtonProps {
  src: string
  className?: string
  testid?: string
  children: ReactNode
}

export function ZoomButton({ src, className = '', testid, children }: ButtonProps) {
  const { pick } = useUiLanguage()
  // Without a provider this is the context's default function, which does nothing.
  const openZoom = use(ZoomContext)
  return (
    <button
      type="button"
      title={pick('landing.zoom')}
      data-testid={testid}
      className={`block w-full cursor-zoom-in! ${className}`}
      onClick={(event) => {
        // Keeps the click from also triggering an element around the button, such as a link or a
        // `summary`.
        event.preventDefault()
        event.stopPropagation()
        openZoom(src)
      }}
    >
      {children}
    </button>
  )
}

interface ShotProps {
  shot: PhoneShot | WebShot
  /**
   * Must fit `shot`: names such as `home` exist for both devices, so the types can't reveal a
   * mix-up.
   */
  web?: boolean
  lang?: ShotLanguage
  /** The screenshot fills the top of a card. */
  banner?: boolean
}

/**
 * A screenshot that opens in full size when it is tapped. It is as wide as its container. `web`: the screenshot shows a laptop's
 * browser instead of a phone.
 */
export function ZoomableShot({ shot, web = false, lang, banner = false }: ShotProps) {
  const language = useShotLanguage()
  // `books` on an English page gives `/landing/books-en.webp`. With `web` and with `lang` set to
  // `ur`, it gives `/landing/web-books-ur.webp`, because `lang` wins over the language of the
  // page.
  const src = shotPath(shot, lang ?? language, web)
  // Without `banner`, a phone screenshot is cropped: the frame's 9 / 16 is less tall than the
  // picture, so only about the top 82% is visible.
  const frameClass = banner
    ? 'h-44 bg-linear-to-br from-emerald to-night pt-5 -outline-offset-2 min-[640px]:h-48'
    : `rounded-xl border border-line bg-ground shadow-card ${web ? 'aspect-[16/10]' : 'aspect-[9/16]'}`
  const pictureClass = banner
    ? `mx-auto rounded-t-2xl border-4 border-b-0 border-[#0e1613] ${web ? 'w-[84%]' : 'w-56'}`
    : 'w-full'
  return (
    <ZoomButton
      src={src}
      testid="landing-thumb"
      className={`group/shot relative overflow-hidden ${frameClass}`}
    >
      <img
        {...lazyLoading}
        {...(web ? webShotSize : phoneShotSize)}
        src={src}
        alt=""
        className={`h-full origin-top object-cover object-top transition duration-300 group-hover/shot:scale-[1.03] ${pictureClass}`}
      />
      <span className="absolute end-1 bottom-1 grid size-6 place-items-center rounded-full bg-black/65 text-white">
        <ZoomIn size={13} />
      </span>
    </ZoomButton>
  )
}

export function ZoomHint() {
  const { pick } = useUiLanguage()
  return (
    <p className="mt-4 inline-flex items-center gap-2 rounded-full border border-line px-3.5 py-1 text-[0.8125rem] text-muted">
      <ZoomIn size={15} />
      {pick('landing.zoomHint')}
    </p>
  )
}

export function ZoomDialog({ src, onClose }: { src: string; onClose: () => void }) {
  const { pick } = useUiLanguage()
  const closeButton = useRef<HTMLButtonElement>(null)
  // The opener has to be read before the focus moves to the close button, or closing would return
  // the focus to the wrong element. `onClose` should stay the same function between renders, since
  // a new one runs the cleanup and this setup again.
  useEffect(() => {
    const opener = document.activeElement as HTMLElement | null
    const { overflow } = document.body.style
    document.body.style.overflow = 'hidden'
    closeButton.current?.focus()
    const onKey = (event: KeyboardEvent) => {
      if (event.key === 'Escape') onClose()
      if (event.key !== 'Tab') return
      // Keep the focus on the close button. It is the only button of the dialog, and the page behind must not be reachable.
      event.preventDefault()
      closeButton.current?.focus()
    }
    const abortController = new AbortController()
    document.addEventListener('keydown', onKey, { signal: abortController.signal })
    // Aborting removes the key listener. The page gets its former `overflow` value back, and the
    // focus returns to the opener without scrolling.
    return () => {
      abortController.abort()
      document.body.style.overflow = overflow
      opener?.focus({ preventScroll: true })
    }
  }, [onClose])
  // A click closes the dialog only if it hits the backdrop itself. On the picture, `target` is the
  // image, and the dialog stays open.
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: Escape is heard above, wherever the focus is
    <div
      role="dialog"
      aria-modal
      aria-label={pick('landing.zoom')}
      data-testid="landing-zoom"
      onClick={({ target, currentTarget }) => target === currentTarget && onClose()}
      className="fixed inset-0 z-50 flex items-center justify-center overscroll-contain bg-black/80 p-2 backdrop-blur-sm"
    >
      <img src={src} alt="" className="max-h-[88dvh] max-w-full rounded-2xl shadow-2xl" />
      <button
        ref={closeButton}
        type="button"
        aria-label={pick('common.close')}
        onClick={onClose}
        className="absolute end-3 top-[max(0.75rem,env(safe-area-inset-top))] grid size-11 place-items-center rounded-full bg-white text-black shadow-lg outline-white!"
      >
        <X size={22} />
      </button>
    </div>
  )
}
