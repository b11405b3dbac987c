import { Check, ChevronRight, CircleAlert, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useNavigate } from 'react-router'
import { BottomSheet, CardList, IconButton, ListRow } from '../kit/index.ts'
import { announceToScreenReader } from '../text/screenReader.ts'
import { fillIn } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { isRetryable } from './entries.ts'
import { clearLateResults, type LateResult, recordPagePath, useLateResults } from './lateResults.ts'
import { useSession } from './session.ts'

/** How long to show that an entry was saved, in milliseconds. A refusal is shown until the user closes it. */
const noticeMs = 120_000

/** Shows the results of entries whose forms were closed before the server answered. */
export function LateResultsBar() {
  const { pick, cls, dir, ur } = useUiLanguage()
  const navigate = useNavigate()
  const { news } = useLateResults()
  const [isOpen, setOpen] = useState(false)
  const isRefused = news.some(({ error }) => error)
  function describeResult({ label, error }: LateResult) {
    const reason = error && (ur ? error.messageUr : error.messageEn)
    // Without an answer, the entry may have been saved. So show the error, but don't call the entry refused.
    if (isRetryable(error)) return [label, reason].filter(Boolean).join(': ')
    if (!label) return fillIn(pick('offline.refusedChange'), { why: reason! })
    return reason
      ? fillIn(pick('offline.refusedLate'), { what: label, why: reason })
      : fillIn(pick('offline.savedLate'), { what: label })
  }
  const onlyResult = news.length === 1 ? news[0] : undefined
  const shownResult = news.find(({ error }) => error) ?? onlyResult
  const text = shownResult
    ? describeResult(shownResult)
    : fillIn(pick('offline.savedLateN'), { n: news.length })

  useEffect(() => {
    if (!news.length) return
    announceToScreenReader({ en: text })
    if (isRefused) return
    const timer = setTimeout(clearLateResults, noticeMs)
    return () => clearTimeout(timer)
  }, [news, text, isRefused])

  function openRecord({ path, saved, error, shopId }: LateResult) {
    // Link only to records of the active shop: another branch's page would not be found.
    const canOpen = (saved || isRetryable(error)) && shopId === useSession.getState().activeShopId
    const page = canOpen && recordPagePath(path, saved ?? {})
    setOpen(false)
    clearLateResults()
    if (page) navigate(page)
  }
  if (!news.length) return null
  const Icon = isRefused ? CircleAlert : Check
  return (
    <div
      dir={dir}
      className={`no-print border-b border-line font-semibold ${cls('sm')} ${
        isRefused ? 'bg-payable-tint text-payable' : 'bg-emerald-tint text-emerald-deep'
      }`}
    >
      <div className="mx-auto flex min-h-11 max-w-md items-center gap-1 ps-4 wide:max-w-[1360px] wide:px-6">
        <button
          type="button"
          onClick={() => (onlyResult ? openRecord(onlyResult) : setOpen(true))}
          className="flex min-w-0 flex-1 items-center gap-3 py-1.5 text-start"
        >
          <Icon size={18} className="shrink-0" />
          <span className="min-w-0 flex-1">
            {text} {shownResult?.saved?.no && <RecordNumber no={shownResult.saved.no} />}
          </span>
          {!isRefused && <ChevronRight size={18} className="shrink-0 rtl:rotate-180" />}
        </button>
        <IconButton icon={<X size={18} />} label="common.close" onClick={clearLateResults} />
      </div>
      <BottomSheet open={isOpen} onClose={() => setOpen(false)} title="settings.saved">
        <CardList>
          {news.map((result) => (
            <ListRow
              key={result.key}
              wrap
              title={describeResult(result)}
              sub={result.saved?.no && <RecordNumber no={result.saved.no} />}
              onClick={() => openRecord(result)}
            />
          ))}
        </CardList>
      </BottomSheet>
    </div>
  )
}

const RecordNumber = ({ no }: { no: string }) => <span className="number whitespace-nowrap">{no}</span>
