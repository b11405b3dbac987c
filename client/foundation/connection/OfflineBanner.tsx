import { useQueryClient } from '@tanstack/react-query'
import { Check, Send, WifiOff } from 'lucide-react'
import { useEffect, useReducer, useRef, useState } from 'react'
import { BottomSheet, blockTapsBriefly, isSheetOpen } from '../kit/index.ts'
import { announceToScreenReader } from '../text/screenReader.ts'
import { fillIn } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { useOnline } from './online.ts'
import { type OutboxItem, useOutbox } from './outbox.ts'
import { flushOutbox, permissionsFor } from './sendOutbox.ts'
import { useSession } from './session.ts'
import { WaitingList } from './WaitingList.tsx'

const tones = {
  green: 'bg-emerald-tint text-emerald-deep',
  red: 'bg-payable-tint text-payable',
  amber: 'bg-gold-tint text-gold',
  neutral: 'bg-surface text-ink',
}

/** Shows whether the shop is offline, and how many writes wait to be sent. While it is mounted, it also sends them. */
export function OfflineBanner() {
  const { cls, dir } = useUiLanguage()
  const online = useOnline()
  const isSending = useOutbox((outbox) => outbox.sending)
  const waitingWrites = useVisibleWrites()
  const hasJustQueuedWrite = useHasJustQueuedWrite()
  const [isListOpen, setListOpen] = useState(false)
  const { text, tone } = useBannerMessage(waitingWrites, hasJustQueuedWrite)
  useOutboxSending()

  const Icon = !online ? WifiOff : hasJustQueuedWrite ? Check : Send
  const isHidden = online && !waitingWrites.length && !hasJustQueuedWrite
  const visibleText = isHidden ? undefined : text
  useBannerAnnouncement(visibleText, hasJustQueuedWrite)
  // The banner moves the page under the finger, so ignore a tap that was meant for another row. An open sheet doesn't move.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs whenever the banner's height may change
  useEffect(() => {
    if (!isSheetOpen()) blockTapsBriefly()
  }, [visibleText])
  return (
    <div className="no-print">
      {!isHidden && (
        <button
          type="button"
          dir={dir}
          data-testid="offline-banner"
          onClick={() => setListOpen(waitingWrites.length > 0)}
          className={`w-full border-b border-line text-start font-semibold ${cls('sm')} ${tones[tone]}`}
        >
          <span className="mx-auto flex min-h-11 max-w-md items-center gap-3 px-4 py-1.5 wide:max-w-[1360px] wide:px-6">
            <Icon size={18} className={`shrink-0 ${online && isSending ? 'animate-pulse' : ''}`} />
            <span className="min-w-0 flex-1">{text}</span>
            {waitingWrites.length > 0 && (
              <span className="number grid h-6 min-w-6 shrink-0 place-items-center rounded-full bg-ink px-1.5 text-xs font-bold text-white">
                {waitingWrites.length}
              </span>
            )}
          </span>
        </button>
      )}
      <BottomSheet open={isListOpen} onClose={() => setListOpen(false)} title="offline.listTitle">
        <WaitingList entries={waitingWrites} onClose={() => setListOpen(false)} />
      </BottomSheet>
    </div>
  )
}

/** Announces the banner's text to screen readers. The same text isn't announced again, unless another write was queued. */
function useBannerAnnouncement(text: string | undefined, hasJustQueuedWrite: boolean) {
  const lastQueuedAt = useOutbox((outbox) => outbox.lastQueuedAt)
  const announcedTexts = useRef(new Set<string>())
  // biome-ignore lint/correctness/useExhaustiveDependencies: a second queued write is announced with the same text
  useEffect(() => {
    if (!text) return announcedTexts.current.clear()
    if (hasJustQueuedWrite || !announcedTexts.current.has(text)) announceToScreenReader({ en: text })
    announcedTexts.current.add(text)
  }, [text, hasJustQueuedWrite, lastQueuedAt])
}

function useBannerMessage(
  waitingWrites: OutboxItem[],
  hasJustQueuedWrite: boolean,
): { text: string; tone: keyof typeof tones } {
  const { pick } = useUiLanguage()
  const online = useOnline()
  const isSending = useOutbox((outbox) => outbox.sending)
  const failedCount = waitingWrites.filter(({ error }) => error !== null).length

  if (hasJustQueuedWrite) return { text: pick('offline.queued'), tone: 'green' }
  if (!online) return { text: pick('offline.noNet'), tone: 'amber' }
  if (isSending) return { text: pick('offline.sending'), tone: failedCount ? 'red' : 'neutral' }
  if (failedCount) return { text: fillIn(pick('offline.failedN'), { n: failedCount }), tone: 'red' }
  return { text: fillIn(pick('offline.pendingN'), { n: waitingWrites.length }), tone: 'neutral' }
}

/** The waiting writes that the signed-in user may see: his own and those of his shops. */
function useVisibleWrites(): OutboxItem[] {
  const queue = useOutbox((outbox) => outbox.queue)
  const me = useSession((session) => session.me)
  return queue.filter((entry) => {
    const { isOwnWrite, worksInShop } = permissionsFor(entry, me)
    return isOwnWrite || worksInShop
  })
}

/** How long the banner says that a write was queued, in milliseconds. */
const queuedMessageMs = 6_000

/** True for six seconds after a write was queued. */
function useHasJustQueuedWrite(): boolean {
  const lastQueuedAt = useOutbox((outbox) => outbox.lastQueuedAt)
  const [, rerender] = useReducer((count: number) => count + 1, 0)
  useEffect(() => {
    if (lastQueuedAt === null) return
    const timer = setTimeout(rerender, queuedMessageMs + 500)
    return () => clearTimeout(timer)
  }, [lastQueuedAt])
  return lastQueuedAt !== null && Date.now() - lastQueuedAt < queuedMessageMs
}

/** Sends the waiting writes immediately, whenever the connection returns, and every half minute. */
function useOutboxSending() {
  const cache = useQueryClient()
  const online = useOnline()
  useEffect(() => {
    if (!online) return
    void flushOutbox(cache)
    const timer = setInterval(() => void flushOutbox(cache), 30_000)
    return () => clearInterval(timer)
  }, [cache, online])
}
