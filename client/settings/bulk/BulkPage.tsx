import { Archive, CircleCheck, Download, Headphones, Receipt, ShoppingBag, Users } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { BulkImportResult, BulkKind, BulkOptions, BulkPreview } from '../../../contract/bulk.ts'
import { useSession, useTradeLines } from '../../foundation/connection/session.ts'
import { downloadBackup, downloadFile } from '../../foundation/documents/index.ts'
import { formatNumber } from '../../foundation/format/index.ts'
import {
  Button,
  Card,
  ChoiceCards,
  Column,
  Columns,
  DeviceIcon,
  ErrorNote,
  PageHeader,
  Text,
  tints,
} from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { CheckResult } from './CheckResult.tsx'
import { EarlierImports, useCreatedRecordsText } from './EarlierImports.tsx'
import { ImportSteps, UploadProgress } from './ImportSteps.tsx'
import { useBulkFile, useDownload } from './upload.ts'

const kinds = [
  { value: 'stock', Icon: DeviceIcon, tone: 'stock', help: 'more.bulk.kindStock' },
  { value: 'people', Icon: Users, tone: 'khata', help: 'more.bulk.kindPeople' },
  { value: 'items', Icon: Headphones, tone: 'buy', help: 'more.bulk.kindItems' },
  { value: 'sales', Icon: ShoppingBag, tone: 'sell', help: 'more.bulk.kindSales' },
  { value: 'expenses', Icon: Receipt, tone: 'expense', help: 'more.bulk.kindExpenses' },
] as const

/** Imports many records from a spreadsheet, or exports them to one. */
export function BulkPage() {
  const lang = useUiLanguage().ur ? 'ur' : 'en'
  const isOwner = useSession(({ me }) => me?.user.role === 'owner')
  const { devices: sellsUnits, accessories: sellsItems } = useTradeLines()
  const tradedKinds = {
    stock: sellsUnits,
    sales: sellsUnits,
    items: sellsItems,
    people: true,
    expenses: true,
  }
  const [kind, setKind] = useState<BulkKind>()
  const [options, setOptions] = useState<BulkOptions>({
    create_catalogue: true,
    allow_below_cost: false,
    skip_errors: false,
  })
  const bulkFile = useBulkFile()
  const { result, error, runningStep } = bulkFile
  const check = bulkFile.check && allowImportOfOtherRows(bulkFile.check, options)
  const upload = { ...bulkFile, check }

  // On a phone, the result is below the steps. Scroll to it.
  const resultRef = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (bulkFile.check || result) resultRef.current?.scrollIntoView?.({ block: 'start' })
  }, [bulkFile.check, result])

  return (
    <>
      <PageHeader title="bulk.title" help="bulk" />
      <div className="space-y-4">
        <Text text="bulk.intro" tone="muted" />
        <ChoiceCards
          columns={5}
          options={kinds
            .filter(({ value }) => tradedKinds[value])
            .map(({ value, Icon, tone, help }) => ({
              value,
              help,
              text: `bulk.kind.${value}` as const,
              icon: (
                <span
                  className={`grid size-10 place-items-center rounded-control ${value === kind ? '' : tints[tone]}`}
                >
                  <Icon size={20} />
                </span>
              ),
            }))}
          value={kind}
          onChange={(chosenKind) => {
            setKind(chosenKind)
            upload.choose(undefined)
          }}
        />
        <Columns>
          {kind && (
            <Column>
              <ImportSteps
                key={kind}
                kind={kind}
                lang={lang}
                options={options}
                upload={upload}
                onOptions={setOptions}
              />
              {!check && <ErrorNote error={error} />}
            </Column>
          )}
          <Column>
            {kind && (check || result) && (
              <div ref={resultRef} className="scroll-mt-8">
                {check && (
                  <CheckResult kind={kind} check={check} isBeforeImport={runningStep !== 'import' && !error}>
                    <ErrorNote error={error} />
                    {runningStep === 'import' && <UploadProgress step="import" />}
                    <Button
                      full
                      text="bulk.import"
                      loading={runningStep === 'import'}
                      disabled={!check.can_import || !!runningStep}
                      onClick={() => upload.send('import', { kind, lang, options })}
                    />
                  </CheckResult>
                )}
                {result && <ImportResult {...result} />}
              </div>
            )}
            {kind && <ExportCard key={kind} kind={kind} lang={lang} />}
            {isOwner && <BackupCard />}
            <EarlierImports lang={lang} />
          </Column>
        </Columns>
      </div>
    </>
  )
}

/** If the user has chosen to skip rows with errors, allows an import of the others. */
const allowImportOfOtherRows = (check: BulkPreview, { skip_errors }: BulkOptions): BulkPreview => ({
  ...check,
  can_import: check.can_import || (skip_errors && check.counts.ok + check.counts.warn > 0),
})

function ImportResult({ created, counts }: BulkImportResult) {
  const rows = {
    ok: formatNumber(counts.ok + counts.warn),
    skipped: formatNumber(counts.skip + counts.error),
  }
  return (
    <Card title="bulk.doneTitle" help="more.bulk.done" icon={<CircleCheck />} testid="bulk-done">
      <div role="status" className="space-y-1">
        <Text text={{ en: useCreatedRecordsText()(created) }} size="lg" bold />
        <Text text={withValues('bulk.doneRows', rows)} tone="muted" />
      </div>
    </Card>
  )
}

function ExportCard({ kind, lang }: { kind: BulkKind; lang: string }) {
  const download = useDownload((format: 'xlsx' | 'csv') =>
    downloadFile(`/api/v1/bulk/export/${kind}?lang=${lang}&format=${format}`, `${kind}-export.${format}`),
  )
  return (
    <Card
      title="bulk.exportTitle"
      help="more.bulk.export"
      hint={`bulk.exportHint.${kind}`}
      icon={<Download />}
      tone="plain"
    >
      <div className="grid grid-cols-2 gap-2">
        {(['xlsx', 'csv'] as const).map((format) => (
          <Button
            key={format}
            text={format === 'csv' ? 'counter.csv' : 'counter.excel'}
            variant="secondary"
            loading={download.isPending && download.variables === format}
            onClick={() => download.mutate(format)}
          />
        ))}
      </div>
      <ErrorNote error={download.error} />
    </Card>
  )
}

function BackupCard() {
  const download = useDownload(downloadBackup)
  return (
    <Card title="bulk.backup.title" hint="bulk.backup.hint" icon={<Archive />} tone="plain">
      <Button
        full
        text="bulk.backup.download"
        variant="secondary"
        loading={download.isPending}
        onClick={() => download.mutate()}
      />
      <ErrorNote error={download.error} />
    </Card>
  )
}
