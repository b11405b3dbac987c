import { Inbox } from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { useNavigate } from 'react-router'
import { AlreadySavedError } from '../connection/entries.ts'
import { isImportError } from '../connection/importWithRetry.ts'
import { useIsAppOutdated } from '../connection/newRelease.ts'
import { useOnline } from '../connection/online.ts'
import { ApiError, createNoAnswerError } from '../connection/requests.ts'
import { recordPagePath } from '../connection/savedRecords.ts'
import { useAnnouncement } from '../text/screenReader.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { Button } from './Button.tsx'
import { ConfirmClockButton } from './ConfirmClockButton.tsx'
import { closeTopSheet } from './sheetStack.ts'
import { Text } from './Text.tsx'

/** Shown while data is loading, or if it couldn't be loaded. */
export function LoadState({ error, retry }: { error?: unknown; retry?: () => unknown }) {
  const isOutdated = useIsAppOutdated()
  if (!error) return <LoadingRows />
  return (
    <div data-testid="load-error" className="space-y-3 py-3">
      <ErrorMessage error={error} />
      {retry && !(isOutdated && isScriptError(error)) && (
        <Button type="button" text="offline.retry" variant="secondary" size="sm" onClick={() => retry()} />
      )}
    </div>
  )
}

/** A placeholder for rows that are loading. Without a connection, a note is shown instead. */
export function LoadingRows({ rows = 3 }: { rows?: number }) {
  const online = useOnline()
  if (!online) return <Text text="offline.comesLater" size="sm" tone="muted" className="py-3" />
  return (
    <div aria-hidden className="space-y-3 py-3">
      {Array.from({ length: rows }, (_, row) => (
        <div key={row} className="h-16 animate-pulse rounded-card bg-line/60" />
      ))}
    </div>
  )
}

/** Shown for an empty list. */
export function EmptyNote({ text, icon = <Inbox /> }: { text: TextValue; icon?: ReactNode }) {
  useAnnouncement(text)
  return (
    <div className="flex flex-col items-center gap-3 px-4 py-12">
      <span className="grid size-12 place-items-center rounded-full bg-line/60 text-muted">{icon}</span>
      <Text text={text} align="center" tone="muted" />
    </div>
  )
}

const isScriptError = (error: unknown) => !(error instanceof ApiError)

/**
 * The error of the user's last action. It scrolls into view, because it may be at the end of a long form, hidden by the bar with
 * the buttons.
 */
export function ErrorNote({ error }: { error?: unknown }) {
  const note = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (error) note.current?.scrollIntoView?.({ block: 'nearest' })
  }, [error])
  return (
    Boolean(error) && (
      <div ref={note} className="in-data-sheet:scroll-mb-24">
        <ErrorMessage error={error} />
      </div>
    )
  )
}

/** Shows the message that the server has sent with the error, or a general one. */
function ErrorMessage({ error }: { error: unknown }) {
  const { cls, dir, pick } = useUiLanguage()
  const isOutdated = useIsAppOutdated()
  const shownError = isImportError(error) ? createNoAnswerError() : error
  const message: TextValue =
    shownError instanceof ApiError ? { en: shownError.messageEn, ur: shownError.messageUr } : 'common.error'
  const isFromOldRelease = isOutdated && isScriptError(error)
  // The page shows outdated data, so the server refuses everything that is saved from it.
  const isPageDataOutdated =
    error instanceof ApiError && ['preview_stale', 'already_replaced', 'older_screen'].includes(error.code)
  return (
    <div
      role="alert"
      dir={dir}
      className={`rounded-control bg-payable-tint px-4 py-3 text-payable ${cls('md')}`}
    >
      <p>{pick(isFromOldRelease ? 'app.newRelease' : message)}</p>
      {error instanceof ApiError && error.code === 'clock_behind' && <ConfirmClockButton />}
      {error instanceof AlreadySavedError && <AlreadySavedActions error={error} />}
      {(isFromOldRelease || isPageDataOutdated) && (
        <Button
          type="button"
          size="sm"
          className="mt-3"
          text={isPageDataOutdated ? 'app.openAgain' : 'app.loadRelease'}
          onClick={() => location.reload()}
        />
      )}
    </div>
  )
}

/** Links to the record that an earlier try has saved. With the second button, the user confirms that he means another entry. */
function AlreadySavedActions({ error: { path, savedRecord, treatAsNew } }: { error: AlreadySavedError }) {
  const navigate = useNavigate()
  const [isConfirmed, setConfirmed] = useState(false)
  const recordPath = recordPagePath(path, savedRecord)
  if (isConfirmed) return null
  const buttonProps = { type: 'button', size: 'sm', variant: 'secondary' } as const
  return (
    <div className="mt-3 flex flex-wrap gap-2">
      {recordPath && (
        <Button
          {...buttonProps}
          text={savedRecord.no ? { en: savedRecord.no } : 'offline.savedBefore'}
          onClick={() => {
            // The record may be on the page under the sheet that shows this error.
            closeTopSheet()
            navigate(recordPath)
          }}
        />
      )}
      <Button
        {...buttonProps}
        text="offline.isAnother"
        onClick={() => {
          treatAsNew()
          setConfirmed(true)
        }}
      />
    </div>
  )
}
