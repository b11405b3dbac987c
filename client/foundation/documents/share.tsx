import { Share2 } from 'lucide-react'
import { useState } from 'react'
import { Alert, Button, ErrorNote } from '../kit/index.ts'
import { isNativeApp } from '../native.ts'
import { type DocumentFile, saveDocumentFile, shareDocumentFile } from './files.ts'

type Outcome = 'documents' | 'downloads' | 'savedInstead'

interface DocumentShare {
  /** The name that `run` got for the running action. `null`: no action is running. */
  runningAction: string | null
  error: unknown
  outcome: Outcome | null
  /** A finished file that waits for another tap, because browsers share files only right after a tap. */
  readyFile: DocumentFile | null
  /** Creates a file, and then saves or shares it. In the Android app, `fallback` runs if the file can't be saved. */
  run(
    action: string,
    mode: 'download' | 'share',
    createFile: () => Promise<DocumentFile>,
    fallback?: () => Promise<unknown>,
  ): Promise<void>
  share(file: DocumentFile): Promise<void>
  /** Shows an error of another action, such as printing, in the place for errors of downloads. */
  showError(error: unknown): void
  reset(): void
}

/** The state of a group of download and share buttons, and the result of the last action. */
export function useDocumentShare(title: string): DocumentShare {
  const [runningAction, setRunningAction] = useState<string | null>(null)
  const [error, setError] = useState<unknown>(null)
  const [outcome, setOutcome] = useState<Outcome | null>(null)
  const [readyFile, setReadyFile] = useState<DocumentFile | null>(null)

  const reset = () => {
    setError(null)
    setOutcome(null)
    setReadyFile(null)
  }

  const share = async (file: DocumentFile, isFreshTap = false) => {
    try {
      const result = await shareDocumentFile(file, title)
      setReadyFile(null)
      if (result === 'saved') setOutcome('savedInstead')
    } catch (failure) {
      if ((failure as Error).name !== 'NotAllowedError') throw failure
      if (!isFreshTap) return setReadyFile(file)
      // Some browsers can't share every type of file: Chrome on a phone shares PDFs, but no Excel files. So save the file
      // instead.
      await saveDocumentFile(file)
      setReadyFile(null)
      setOutcome('savedInstead')
    }
  }

  const save = async (file: DocumentFile, fallback?: () => Promise<unknown>) => {
    try {
      setOutcome(await saveDocumentFile(file))
    } catch (failure) {
      if (!fallback || !isNativeApp()) throw failure
      await fallback()
    }
  }

  const run: DocumentShare['run'] = async (action, mode, createFile, fallback) => {
    reset()
    setRunningAction(action)
    try {
      const file = await createFile()
      await (mode === 'share' ? share(file) : save(file, fallback))
    } catch (failure) {
      setError(failure)
    } finally {
      setRunningAction(null)
    }
  }

  return {
    runningAction,
    error,
    outcome,
    readyFile,
    run,
    share: (file) => share(file, true).catch(setError),
    showError: setError,
    reset,
  }
}

/** Shows the result of the last action: where the file was saved, why it failed, or a button that shares the finished file. */
export function ShareNowButton({ share }: { share: DocumentShare }) {
  const { readyFile, outcome, error } = share
  if (!readyFile && !outcome && !error) return null
  return (
    <div ref={bringIntoView} className="space-y-3">
      {readyFile && (
        <Button
          type="button"
          full
          text="docShare.shareNow"
          icon={<Share2 size={20} />}
          onClick={() => share.share(readyFile)}
        />
      )}
      {outcome && (
        <Alert kind={outcome === 'savedInstead' ? 'info' : 'success'} text={`docShare.${outcome}`} />
      )}
      <ErrorNote error={error} />
    </div>
  )
}

/** Scrolls to the result, which is at the end of a long sheet. */
const bringIntoView = (box: HTMLElement | null) => box?.scrollIntoView?.({ block: 'nearest' })
