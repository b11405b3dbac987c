import { Check, ChevronRight, CircleAlert, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useNavigate } from 'react-router'
import { BottomSheet, CardList, IconButton, ListRow } from '../kit/index.ts'
import { announceToScreenReader } from '../text/screenReader.ts'
import { fill } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { isRetryable } from './entries.ts'
import { clearLateResults, type LateResult, recordPagePath, useLateResults } from './lateResults.ts'
import { useSession } from './session.ts'

/** How long to show that an entry was saved, in milliseconds. A refusal is shown until the user closes it. */
const longEnough = 120_000

/** Shows the results of entries whose forms were closed before the server answered. */
export function LateResultsBar() {
  const { pick, cls, dir, ur } = useUiLanguage()
  const navigate = useNavigate()
  const { news } = useLateResults()
  const [isOpen, setOpen] = useState(false)
  const isRefused = news.some(({ error }) => error)
  function wordsOf({ label, error }: LateResult) {
    const why = error && (ur ? error.messageUr : error.messageEn)
    // Without an answer, the entry may have been saved. So show the error, but don't call the entry refused.
    if (isRetryable(error)) return [label, why].filter(Boolean).join(': ')
    if (!label) return fill(pick('offline.refusedChange'), { why: why! })
    return why
      ? fill(pick('offline.refusedLate'), { what: label, why })
      : fill(pick('offline.savedLate'), { what: label })
  }
  const only = news.length === 1 ? news[0] : undefined
  const first = news.find(({ error }) => error) ?? only
  const text = first ? wordsOf(first) : fill(pick('offline.savedLateN'), { n: news.length })

  useEffect(() => {
    if (!news.length) return
    announceToScreenReader({ en: text })
    if (isRefused) return
    const timer = setTimeout(clearLateResults, longEnough)
    return () => clearTimeout(timer)
  }, [news, text, isRefused])

  function open({ path, saved, error, shopId }: LateResult) {
    // Link only to records of the active shop: another branch's page would not be found.
    const isThere = (saved || isRetryable(error)) && shopId === useSession.getState().activeShopId
    const page = isThere && recordPagePath(path, saved ?? {})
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
          onClick={() => (only ? open(only) : setOpen(true))}
          className="flex min-w-0 flex-1 items-center gap-3 py-1.5 text-start"
        >
          <Icon size={18} className="shrink-0" />
          <span className="min-w-0 flex-1">
            {text} {first?.saved?.no && <RecordNumber no={first.saved.no} />}
          </span>
          {!isRefused && <ChevronRight size={18} className="shrink-0 rtl:rotate-180" />}
        </button>
        <IconButton icon={<X size={18} />} label="common.close" onClick={clearLateResults} />
      </div>
      <BottomSheet open={isOpen} onClose={() => setOpen(false)} title="settings.saved">
        <CardList>
          {news.map((one) => (
            <ListRow
              key={one.key}
              whole
              title={wordsOf(one)}
              sub={one.saved?.no && <RecordNumber no={one.saved.no} />}
              onClick={() => open(one)}
            />
          ))}
        </CardList>
      </BottomSheet>
    </div>
  )
}

const RecordNumber = ({ no }: { no: string }) => <span className="number whitespace-nowrap">{no}</span>
