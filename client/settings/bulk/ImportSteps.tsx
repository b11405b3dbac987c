/*
 * Renders the three numbered steps that lead from an empty template to a checked file. The file,
 * the running step and the check live in `upload`, and the switches live with the caller, so the
 * steps only display them and report changes. A chosen file goes to `upload.choose`, and the check
 * button sends it with the current kind, language and options through `upload.send`. While the
 * check runs, a progress line polls the server once a second.
 */
import { Download, FileUp, LoaderCircle } from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { BulkKind, BulkOptions } from '../../../contract/bulk.ts'
import type { DocumentLanguage } from '../../../contract/documents.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { downloadFile } from '../../foundation/documents/index.ts'
import { formatNumber } from '../../foundation/format/index.ts'
import { Button, ErrorNote, HelpButton, OnOffField, Text, tints } from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import { type useBulkFile, useDownload } from './upload.ts'

interface Props {
  kind: BulkKind
  lang: DocumentLanguage
  options: BulkOptions
  onOptions: (options: BulkOptions) => void
  /**
   * The whole return value of `useBulkFile`, shared with the caller. `file`, `runningStep` and
   * `check` are missing from it until a file has been chosen.
   */
  upload: ReturnType<typeof useBulkFile>
}

/** Shows the steps of an import: download the template, fill it in, upload it. */
export function ImportSteps({ kind, lang, options, onOptions, upload }: Props) {
  const { file, runningStep, check } = upload
  // The file input is hidden, so the visible button opens the file dialog by calling `click()` on
  // this reference.
  const fileInput = useRef<HTMLInputElement>(null)
  // The kind goes into both the address and the file name, so for sales the user gets
  // "sales-template.xlsx".
  const downloadTemplate = useDownload(() =>
    downloadFile(`/api/v1/bulk/template/${kind}?lang=${lang}`, `${kind}-template.xlsx`),
  )
  const switchProps = { options, onOptions }
  return (
    <ol className="card divide-y divide-line px-4">
      <BulkStep no={1} hint="bulk.step1Hint">
        <Button
          text="bulk.downloadTemplate"
          variant="secondary"
          icon={<Download size={20} />}
          loading={downloadTemplate.isPending}
          onClick={() => downloadTemplate.mutate()}
        />
        <ErrorNote error={downloadTemplate.error} />
      </BulkStep>
      <BulkStep no={2} hint={`bulk.step2Hint.${kind}`} />
      <BulkStep no={3} hint="bulk.step3Hint">
        <input
          ref={fileInput}
          type="file"
          hidden
          data-testid="bulk-file"
          accept=".xlsx,.csv,application/vnd.openxmlformats-officedocument.spreadsheetml.sheet,text/csv"
          onChange={({ target }) => {
            // An empty selection leaves the earlier file in place. The file must be read before
            // the reset below, because clearing the value also empties `target.files`.
            if (target.files?.[0]) upload.choose(target.files[0])
            // Reset the field, so that the user can choose the same file again after he has corrected it.
            target.value = ''
          }}
        />
        <div className="flex items-center gap-3">
          <Button
            text={file ? 'bulk.changeFile' : 'bulk.chooseFile'}
            variant={file ? 'secondary' : 'primary'}
            icon={<FileUp size={20} />}
            className="shrink-0"
            onClick={() => fileInput.current?.click()}
          />
          <bdi className="min-w-0 text-sm font-semibold break-words">{file?.name}</bdi>
        </div>
        {kind === 'stock' && (
          <BulkSwitch option="create_catalogue" textKeySuffix="optCatalogue" {...switchProps} />
        )}
        {kind === 'sales' && (
          <BulkSwitch option="allow_below_cost" textKeySuffix="optBelowCost" {...switchProps} />
        )}
        <BulkSwitch option="skip_errors" textKeySuffix="optSkip" {...switchProps} />
        <Button
          full
          text="bulk.check"
          variant={check?.can_import ? 'secondary' : 'primary'}
          loading={runningStep === 'preview'}
          disabled={!file || !!runningStep}
          onClick={() => upload.send('preview', { kind, lang, options })}
        />
        {runningStep === 'preview' && <UploadProgress step="preview" />}
      </BulkStep>
    </ol>
  )
}

/**
 * The union type of `no` matters: the title and help keys are built from it, so a new step needs a
 * wider union and its own texts. Step 2 passes no children and consists of text only.
 */
function BulkStep({ no, hint, children }: { no: 1 | 2 | 3; hint: TextValue; children?: ReactNode }) {
  return (
    <li className="space-y-3 py-4">
      <div className="flex items-start gap-3">
        <span className={`number grid size-8 shrink-0 place-items-center rounded-full font-bold ${tints.ok}`}>
          {no}
        </span>
        <div className="min-w-0">
          <div className="flex min-h-8 items-center gap-1">
            <h2>
              <Text text={`bulk.step${no}`} size="lg" bold />
            </h2>
            <HelpButton term={`more.bulk.step${no}`} size="sm" />
          </div>
          <Text text={hint} size="sm" tone="muted" />
        </div>
      </div>
      {children}
    </li>
  )
}

interface SwitchProps extends Pick<Props, 'options' | 'onOptions'> {
  /**
   * Names the field of `BulkOptions` that the switch reads and writes. The text key is separate
   * because the two names differ, as with `skip_errors` and `optSkip`.
   */
  option: keyof BulkOptions
  textKeySuffix: 'optCatalogue' | 'optBelowCost' | 'optSkip'
}

/**
 * Passes on a copy of all options with one field replaced. The caller's object isn't changed, so
 * React sees a new value and the other switches keep theirs.
 */
const BulkSwitch = ({ option, textKeySuffix, options, onOptions }: SwitchProps) => (
  <OnOffField
    text={`bulk.${textKeySuffix}`}
    help={`more.bulk.${textKeySuffix}`}
    value={options[option]}
    onChange={(isOn) => onOptions({ ...options, [option]: isOn })}
  />
)

/** Shows the progress and the elapsed seconds of a long upload, so that the user sees that it is still running. */
export function UploadProgress({ step }: { step: 'preview' | 'import' }) {
  // Polling has no stop condition of its own. It lasts as long as this component is mounted, so
  // callers should render it only while an upload runs.
  const polling = { pollWhile: () => true, pollSeconds: 1 }
  // Undefined until the first answer arrives. Until then the text comes from the `step` prop and
  // the row counter is left out.
  const { data: progress } = useShopQuery('/api/v1/bulk/progress', polling)
  // Counted in the browser from the moment this component appears, independent of the server's
  // progress. It is shown as minutes and padded seconds: 65 becomes 1:05.
  const [seconds, setSeconds] = useState(0)
  useEffect(() => {
    // The effect runs once per mount, so a plain `seconds + 1` would keep seeing the initial 0 and
    // stop at 1. The updater function gets the current value instead.
    const timer = setInterval(() => setSeconds((previousSeconds) => previousSeconds + 1), 1000)
    return () => clearInterval(timer)
  }, [])
  return (
    <div role="status" className="flex items-center justify-center gap-2 text-muted">
      <LoaderCircle size={18} className="shrink-0 animate-spin" />
      {/* An import begins with a check of all rows, so the server's step can differ from `step`. */}
      <Text text={`bulk.busy.${progress?.step ?? step}`} size="sm" tone="muted" />
      {progress && (
        <bdi className="number text-sm">
          {formatNumber(progress.done)} / {formatNumber(progress.total)}
        </bdi>
      )}
      <span aria-hidden className="number text-sm">
        {Math.floor(seconds / 60)}:{String(seconds % 60).padStart(2, '0')}
      </span>
    </div>
  )
}
