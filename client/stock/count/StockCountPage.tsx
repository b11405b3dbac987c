import { X } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import type { StockCountResult } from '../../../contract/stock/shelf.ts'
import { shopKey } from '../../foundation/connection/queries.ts'
import { useStockStatusQuery } from '../../foundation/connection/reads.ts'
import { apiPost } from '../../foundation/connection/requests.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { ConfirmDelete } from '../../foundation/corrections/index.ts'
import { clockTime, formatDate, formatWhole, localDate } from '../../foundation/format/index.ts'
import {
  Button,
  CardList,
  ChipButton,
  Column,
  Columns,
  ErrorNote,
  Form,
  HelpButton,
  IconButton,
  ListRow,
  PageHeader,
  Text,
  TextField,
} from '../../foundation/kit/index.ts'
import { beep, cleanScannedCode, ScanButton, useBarcodeScan } from '../../foundation/scan/index.ts'
import { announceToScreenReader } from '../../foundation/text/screenReader.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { useToday } from '../../foundation/today.ts'
import { TallyCard } from '../worth/TallyCard.tsx'
import { CountResult } from './CountResult.tsx'
import { type Scan, useScans } from './scans.ts'

/** Counts the stock by scanning it. Each shop has a count of its own. */
export function StockCountPage() {
  const shop = useSession(shopKey)
  return <StockCount key={shop} storageKey={`veltora.stockCount.${shop}`} />
}

/** The last result of each shop's count. It is stored here, so that it survives a visit to the page of a missing phone. */
const latestResults = new Map<string, StockCountResult>()

function StockCount({ storageKey }: { storageKey: string }) {
  // The tally sheet contains only units, so don't offer it to a shop without any.
  const hasUnits = Boolean(useStockStatusQuery().data?.units.on_hand)
  const { scans, add, remove, clear } = useScans(storageKey)
  const [typedCode, setTypedCode] = useState('')
  const [result, setResult] = useState(latestResults.get(storageKey))
  const [error, setError] = useState<unknown>()
  const [isChecking, setChecking] = useState(false)
  const [isClearing, setClearing] = useState(false)

  const addScannedCode = (code: string) => {
    if (!code) return
    add(code)
    beep('ok')
  }
  useBarcodeScan(addScannedCode, { restoresField: true })
  const addTypedCode = () => {
    addScannedCode(cleanScannedCode(typedCode))
    setTypedCode('')
  }
  const showResult = (newResult: StockCountResult) => {
    latestResults.set(storageKey, newResult)
    setResult(newResult)
  }
  const startNewCount = () => {
    clear()
    latestResults.delete(storageKey)
    setResult(undefined)
  }
  const clearOrConfirm = () => (scans.length ? setClearing(true) : startNewCount())
  const checkCount = async () => {
    setError(undefined)
    setChecking(true)
    const now = Date.now()
    // Send how long ago each code was scanned instead of the time, because the clocks of the device and the server may differ.
    const ages = scans.map(({ at = now }) => Math.max(0, Math.round((now - at) / 1000)))
    await apiPost('/api/v1/barcodes/count', { codes: scans.map(({ code }) => code), ages }).then(
      showResult,
      setError,
    )
    setChecking(false)
  }
  // Check again when the user returns to this page, because he may have corrected a difference.
  const recheckCount = useEffectEvent(() => latestResults.has(storageKey) && checkCount())
  useEffect(() => void recheckCount(), [])

  return (
    <>
      <PageHeader title="count.title" help="stock.countPage" />
      <Text text="count.steps" tone="muted" className="mb-4" />
      <Columns>
        {hasUnits && (
          <Column>
            <TallyCard />
          </Column>
        )}
        <Column>
          <div className="card flex items-center gap-2 p-4">
            <span role="status" data-testid="count-scanned" className="number text-4xl font-extrabold">
              {formatWhole(scans.length)}
            </span>
            <Text text="count.scanned" tone="muted" />
            <HelpButton term="stock.countScanned" size="sm" />
            <span className="ms-auto">
              <ChipButton text="count.clear" onClick={clearOrConfirm} />
            </span>
          </div>
          <EarlierDayWarning scans={scans} />
          <div className="flex items-end gap-2">
            <div className="min-w-0 flex-1">
              <Form onSubmit={addTypedCode}>
                <TextField
                  label="count.typeCode"
                  help="stock.countType"
                  dir="ltr"
                  autoComplete="off"
                  enterKeyHint="enter"
                  maxLength={200}
                  value={typedCode}
                  onChange={setTypedCode}
                />
              </Form>
            </div>
            <ScanButton onImei={addScannedCode} onCode={addScannedCode} />
          </div>
          <LastScans scans={scans} onRemove={remove} />
          <Button full text="count.check" loading={isChecking} onClick={checkCount} />
          <ErrorNote error={error} />
          {result && <CountResult result={result} />}
          {result && <Button full variant="secondary" text="count.again" onClick={clearOrConfirm} />}
        </Column>
      </Columns>
      <ConfirmDelete
        open={isClearing}
        onClose={() => setClearing(false)}
        title="count.clear"
        hint="count.clearHint"
        name={<ScannedCount n={scans.length} />}
        onConfirm={async () => {
          startNewCount()
          announceToScreenReader('del.done')
        }}
      />
    </>
  )
}

function ScannedCount({ n }: { n: number }) {
  const { pick } = useUiLanguage()
  return `${formatWhole(n)} ${pick('count.scanned')}`
}

/** Warns if the count was begun on an earlier day, because the stock has changed since. */
function EarlierDayWarning({ scans }: { scans: Scan[] }) {
  const today = useToday()
  const firstScanTime = scans[0]?.at
  if (!firstScanTime || localDate(0, new Date(firstScanTime)) === today) return null
  const day = formatDate(new Date(firstScanTime).toISOString())
  return <Text text={withValues('count.begun', { day })} tone="payable" bold />
}

/**
 * Lists the latest scans, so that the user knows where to continue after a break and can remove a code that he has scanned twice.
 */
const LastScans = ({ scans, onRemove }: { scans: Scan[]; onRemove: (scan: Scan) => void }) =>
  scans.length > 0 && (
    <div className="space-y-2">
      <Text text="count.last" size="sm" tone="muted" />
      <CardList>
        {scans
          .slice(-4)
          .reverse()
          .map((scan, index) => (
            <ListRow
              key={scans.length - index}
              title={<span className="number">{scan.code}</span>}
              right={<span className="number text-sm text-muted">{clockTime(toIsoTime(scan.at))}</span>}
              actions={
                <IconButton
                  icon={<X size={18} />}
                  label="crud.delete"
                  tone="text-payable"
                  onClick={() => onRemove(scan)}
                />
              }
            />
          ))}
      </CardList>
    </div>
  )

const toIsoTime = (at: number) => new Date(at).toISOString()
