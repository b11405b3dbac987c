import { useMutation } from '@tanstack/react-query'
import { useRef, useState } from 'react'
import type { BulkImportResult, BulkKind, BulkOptions, BulkPreview } from '../../../contract/bulk.ts'
import type { DocumentLanguage } from '../../../contract/documents.ts'
import { uploadFailure } from '../../foundation/connection/files.ts'
import { newUuid } from '../../foundation/connection/keys.ts'
import { refreshShopData, waitForRefresh } from '../../foundation/connection/queries.ts'
import { ApiError, fetchWithSession } from '../../foundation/connection/requests.ts'

interface UploadSettings {
  kind: BulkKind
  lang: DocumentLanguage
  options: BulkOptions
}

interface AnswerByStep {
  preview: BulkPreview
  import: BulkImportResult
}

async function bulkUpload<Step extends keyof AnswerByStep>(
  step: Step,
  file: File,
  { kind, lang, options }: UploadSettings,
  idempotencyKey?: string,
): Promise<AnswerByStep[Step]> {
  const body = new FormData()
  for (const [name, isOn] of Object.entries(options)) body.append(name, String(isOn))
  body.append('file', file, file.name)
  const path = `/api/v1/bulk/${step}/${kind}?lang=${lang}`
  const answer = await fetchWithSession(path, {
    method: 'POST',
    body,
    fallbackError: uploadFailure,
    idempotencyKey,
  })
  return answer.json()
}

/** The chosen file, with the server's answers about it. */
interface FileState {
  file: File
  runningStep?: keyof AnswerByStep | undefined
  check?: BulkPreview | undefined
  result?: BulkImportResult | undefined
  error?: unknown
}

/** Checks and imports the chosen file. Answers about a file that the user has replaced in the meantime are ignored. */
export function useBulkFile() {
  const [fileState, setFileState] = useState<FileState>()
  // The idempotency key of the import. Each file gets its own, so that a second tap on "Import" doesn't create the records twice.
  const importKey = useRef('')

  function choose(file: File | undefined) {
    importKey.current = newUuid()
    setFileState(file && { file })
  }

  async function send(step: keyof AnswerByStep, settings: UploadSettings) {
    if (!fileState || fileState.runningStep) return
    const { file } = fileState
    const sentKey = importKey.current
    const updateState = (changes: Partial<FileState>) => {
      if (importKey.current === sentKey)
        setFileState((current) => current && { ...current, runningStep: undefined, ...changes })
    }
    async function checkFile() {
      updateState({ check: await bulkUpload('preview', file, settings), result: undefined })
    }
    async function importFile() {
      const result = await bulkUpload('import', file, settings, sentKey)
      updateState({ result, check: undefined })
      // If the user imports the same file again, for example to add the skipped rows, this is a new import with a new key.
      if (importKey.current === sentKey) importKey.current = newUuid()
      await waitForRefresh()
    }

    updateState({ runningStep: step, error: undefined })
    try {
      await (step === 'preview' ? checkFile() : importFile())
    } catch (error) {
      const check = findPreviewInRefusal(error)
      updateState({ error, ...(check && { check }) })
      // The import may have stopped after some rows, so reload the lists.
      if (step === 'import' && !check) await refreshShopData()
    }
  }

  return { ...fileState, choose, send }
}

/** If the file can't be imported because of wrong rows, the refusal contains a preview that shows them. */
const findPreviewInRefusal = (error: unknown) =>
  error instanceof ApiError && error.code === 'bulk_has_errors'
    ? (error.details as BulkPreview | undefined)
    : undefined

/** Returns a mutation for a button that downloads a file. The button can show its progress and its error. */
export const useDownload = <Argument = void>(download: (argument: Argument) => Promise<void>) =>
  useMutation({ mutationFn: download })
