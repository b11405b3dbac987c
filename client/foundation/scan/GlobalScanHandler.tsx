import { TriangleAlert, X } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import { useNavigate } from 'react-router'
import type { BarcodeLookup } from '../../../contract/reports/barcodes.ts'
import type { ApiError } from '../connection/requests.ts'
import { ChipButton } from '../kit/Button.tsx'
import { Text } from '../kit/Text.tsx'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { beep } from './beep.ts'
import { canAddCode, codeNotFoundText } from './codeNotFoundText.ts'
import { lookupBarcode } from './lookupBarcode.ts'
import { installScanListener, subscribeScans } from './scanner.ts'

let latestSearchNumber = 0

/**
 * Call this before a search. The returned function tells whether the user still waits for the result, and hasn't opened another
 * page or started another search.
 */
export function createUserStillWaitingCheck(): () => boolean {
  const searchNumber = ++latestSearchNumber
  const { pathname } = window.location
  return () => searchNumber === latestSearchNumber && pathname === window.location.pathname
}

interface FailedLookup {
  code: string
  /** The name of another branch that has the phone. */
  branch?: string | undefined
  /** The server could not be asked, so it is unknown whether the shop has the phone. */
  error?: ApiError | undefined
}

/** Returns a function that opens the page of a scanned code. */
export function useOpenScannedCode(onLookupFailed: (failedLookup: FailedLookup) => void) {
  const navigate = useNavigate()
  return async (code: string) => {
    const isUserStillWaiting = createUserStillWaitingCheck()
    const result = await lookupBarcode(code).catch((error: ApiError) => ({ error }))
    if (!isUserStillWaiting()) return
    const path = 'error' in result ? undefined : recordPath(result)
    beep(path ? 'ok' : 'error')
    if (path) navigate(path)
    else
      onLookupFailed('error' in result ? { code, error: result.error } : { code, branch: result.in_branch })
  }
}

/**
 * Opens the page of a code that is scanned anywhere in the app. If the shop doesn't know the code, the user can add the phone.
 */
export function GlobalScanHandler() {
  const navigate = useNavigate()
  const [failedLookup, setFailedLookup] = useState<FailedLookup>()
  const openScannedCode = useOpenScannedCode(setFailedLookup)
  const handleScan = useEffectEvent((code: string) => openScannedCode(code))
  useEffect(() => {
    installScanListener()
    return subscribeScans((code) => handleScan(code))
  }, [])

  if (failedLookup === undefined) return null
  const close = () => setFailedLookup(undefined)
  const addPhone = () => {
    close()
    navigate(`/purchase/new?code=${encodeURIComponent(failedLookup.code)}`)
  }
  return <ScanMissNotice {...failedLookup} onAdd={addPhone} onClose={close} />
}

/** Returns the page of a code that the shop knows. */
function recordPath({ kind, code, device, item, repair, sale }: BarcodeLookup): string | undefined {
  if (device) return `/stock/${device.id}`
  if (item || kind === 'items') return `/accessories?q=${encodeURIComponent(item?.sku ?? code)}`
  if (repair) return `/repairs/${repair.id}`
  if (sale) return `/sales/${sale.id}`
}

interface NoticeProps extends FailedLookup {
  onAdd: () => void
  onClose: () => void
}

function ScanMissNotice({ code, branch, error, onAdd, onClose }: NoticeProps) {
  const { ur, pick, dir } = useUiLanguage()
  return (
    <div
      role="alert"
      dir={dir}
      data-testid="scan-miss"
      className="no-print fixed inset-x-3 bottom-[calc(4.75rem+env(safe-area-inset-bottom))] z-30 mx-auto flex max-w-md items-center gap-2 rounded-card border border-payable/40 bg-surface p-3 shadow-sheet wide:bottom-6"
    >
      <TriangleAlert size={24} className="shrink-0 text-payable" />
      <div className="min-w-0 flex-1">
        <Text text={error ? { en: error.messageEn, ur: error.messageUr } : codeNotFoundText(branch)} bold />
        <div className={`number truncate text-[0.8125rem] text-muted ${ur ? 'mt-1 text-end' : ''}`}>
          {code}
        </div>
      </div>
      {canAddCode(code, branch) && (
        <ChipButton
          text="barcode.addIt"
          tone="border-transparent bg-emerald text-white shrink-0"
          onClick={onAdd}
        />
      )}
      <button
        type="button"
        aria-label={pick('common.close')}
        onClick={onClose}
        className="-me-2 grid size-11 shrink-0 place-items-center rounded-control text-muted"
      >
        <X size={20} />
      </button>
    </div>
  )
}
