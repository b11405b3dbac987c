import { useEffect, useState } from 'react'
import type { StockCountResult } from '../../../contract/stock/shelf.ts'
import { readFromLocalStorage, writeToLocalStorage } from '../../foundation/connection/localStorage.ts'
import { shopKey } from '../../foundation/connection/queries.ts'
import { useHasGoods } from '../../foundation/connection/reads.ts'
import { apiPost } from '../../foundation/connection/requests.ts'
import { useSession } from '../../foundation/connection/session.ts'
import { ConfirmDelete } from '../../foundation/corrections/index.ts'
import { formatWhole } from '../../foundation/format/index.ts'
import {
  Button,
  ChipButton,
  Column,
  Columns,
  ErrorNote,
  Form,
  HelpButton,
  PageHeader,
  Text,
  TextField,
} from '../../foundation/kit/index.ts'
import { beep, cleanScannedCode, ScanButton, useBarcodeScan } from '../../foundation/scan/index.ts'
import { announceToScreenReader } from '../../foundation/text/screenReader.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { TallyCard } from '../worth/TallyCard.tsx'
import { CountResult } from './CountResult.tsx'

/** Counts the stock by scanning it. Each shop has a count of its own. */
export function StockCountPage() {
  const activeShopId = useSession(shopKey)
  return <StockCount key={activeShopId} shopId={activeShopId} />
}

function StockCount({ shopId }: { shopId: string }) {
  const { pick } = useUiLanguage()
  // A shop that sells only accessories sees nothing about phones.
  const hasUnits = useHasGoods('devices')
  // The codes in the order in which they were scanned. They stay on this device until the count is cleared.
  const storageKey = `veltora.countedCodes.${shopId}`
  const [codes, setCodes] = useState(() => readFromLocalStorage<string[]>(storageKey) ?? [])
  useEffect(() => void writeToLocalStorage(storageKey, codes), [storageKey, codes])
  const [typedCode, setTypedCode] = useState('')
  const [result, setResult] = useState<StockCountResult>()
  const [error, setError] = useState<unknown>()
  const [isChecking, setChecking] = useState(false)
  const [isClearDialogOpen, setClearDialogOpen] = useState(false)

  const addScannedCode = (code: string) => {
    if (!code) return
    setCodes((previousCodes) => [...previousCodes, code])
    beep('ok')
  }
  useBarcodeScan(addScannedCode, { restoresField: true })
  const addTypedCode = () => {
    addScannedCode(cleanScannedCode(typedCode))
    setTypedCode('')
  }
  const startNewCount = () => {
    setCodes([])
    setResult(undefined)
  }
  const clearOrConfirm = () => (codes.length ? setClearDialogOpen(true) : startNewCount())
  const checkCount = async () => {
    setError(undefined)
    setChecking(true)
    await apiPost('/api/v1/barcodes/count', { codes }).then(setResult, setError)
    setChecking(false)
  }

  return (
    <>
      <PageHeader title="count.title" help="stock.countPage" />
      <Text text="count.hint" tone="muted" className="mb-4" />
      <Columns>
        {hasUnits && (
          <Column>
            <TallyCard />
          </Column>
        )}
        <Column>
          <div className="card flex items-center gap-2 p-4">
            <span role="status" data-testid="count-scanned" className="number text-4xl font-extrabold">
              {formatWhole(codes.length)}
            </span>
            <Text text="count.scanned" tone="muted" />
            <HelpButton term="stock.countScanned" size="sm" />
            <span className="ms-auto">
              <ChipButton text="count.clear" onClick={clearOrConfirm} />
            </span>
          </div>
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
          <Button full text="count.check" loading={isChecking} onClick={checkCount} />
          <ErrorNote error={error} />
          {result && <CountResult result={result} hasUnits={hasUnits} />}
          {result && <Button full variant="secondary" text="count.again" onClick={clearOrConfirm} />}
        </Column>
      </Columns>
      <ConfirmDelete
        open={isClearDialogOpen}
        onClose={() => setClearDialogOpen(false)}
        title="count.clear"
        hint="count.clearHint"
        name={`${formatWhole(codes.length)} ${pick('count.scanned')}`}
        onConfirm={async () => {
          startNewCount()
          announceToScreenReader('del.done')
        }}
      />
    </>
  )
}
