import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { ConfirmDelete } from '../corrections/ConfirmDelete.tsx'
import { formatDateTime } from '../format/dates.ts'
import { Button, DotSeparated, EmptyNote, Text } from '../kit/index.ts'
import { announceToScreenReader } from '../text/screenReader.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { useOnline } from './online.ts'
import { type OutboxItem, useOutbox } from './outbox.ts'
import { permissionsFor, sendOutboxItem } from './sendOutbox.ts'
import { useSession } from './session.ts'

/** Lists the waiting writes: who made them, why they still wait, and what the user can do. */
export function WaitingList({ entries, onClose }: { entries: OutboxItem[]; onClose: () => void }) {
  if (!entries.length) return <EmptyNote text="offline.empty" />
  return (
    <>
      {entries.every(isSentAutomatically) && <Text text="offline.listHint" tone="muted" />}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: without buttons, the keyboard can only scroll a focusable list */}
      <ul tabIndex={0} className="mt-3 space-y-3">
        {entries.map((entry) => (
          <WaitingCard key={entry.id} entry={entry} onOpen={onClose} />
        ))}
      </ul>
    </>
  )
}

/** Whether the app sends a write automatically. False: a user must decide, for example because the server refused the write. */
const isSentAutomatically = (entry: OutboxItem) => {
  const { isOwnWrite, worksInShop } = permissionsFor(entry)
  return entry.error === null && isOwnWrite && worksInShop
}

function WaitingCard({ entry, onOpen }: { entry: OutboxItem; onOpen: () => void }) {
  const { cls, pick } = useUiLanguage()
  const cache = useQueryClient()
  const navigate = useNavigate()
  const online = useOnline()
  const { sending, remove, requeueAsNew } = useOutbox()
  const [isConfirmingDelete, setConfirmingDelete] = useState(false)
  const { worksInShop, isOwnWrite, maySend, mayDelete } = permissionsFor(entry)
  const isRefused = entry.error !== null
  // The server has already saved an entry with the same key, so it would refuse this one again.
  const wasSavedBefore = ['saved_before', 'key_reused'].includes(entry.refusal ?? '')

  function openSale() {
    if (entry.shopId) useSession.getState().setActiveShop(entry.shopId)
    navigate(`/sale/new?waiting=${entry.id}`)
    onOpen()
  }

  return (
    <li className="rounded-card border border-line p-4">
      <p dir="auto" className={`font-bold ${cls('md')}`}>
        {/* The label of a purchase says what the goods have cost, which a salesman sees only of his own purchases. */}
        {entry.kind === 'purchase' && !mayDelete ? pick('counter.addStock') : entry.label}
      </p>
      <p className="text-sm text-muted">
        <DotSeparated>
          <span className="number">{formatDateTime(entry.createdAt)}</span>
          {entry.userName}
        </DotSeparated>
      </p>
      {isRefused ? (
        <Text text={{ en: entry.error, ur: entry.errorUr }} size="sm" tone="payable" className="mt-1" />
      ) : (
        <Text text={waitingReason()} size="sm" tone="muted" className="mt-1" />
      )}
      <div className="mt-3 flex flex-wrap gap-2">
        {maySend && isRefused && !wasSavedBefore && Boolean(entry.form) && (
          <Button type="button" size="sm" text="offline.openSale" onClick={openSale} />
        )}
        {maySend && (isRefused || !isOwnWrite) && (
          <Button
            type="button"
            size="sm"
            text={wasSavedBefore ? 'offline.isAnother' : isRefused ? 'offline.retry' : 'offline.sendNow'}
            loading={sending && !isRefused}
            onClick={() => sendOutboxItem(cache, wasSavedBefore ? requeueAsNew(entry.id) : entry.id)}
          />
        )}
        {mayDelete && (
          <Button
            type="button"
            size="sm"
            variant="secondary"
            text="crud.delete"
            onClick={() => setConfirmingDelete(true)}
          />
        )}
      </div>
      <ConfirmDelete
        open={isConfirmingDelete}
        onClose={() => setConfirmingDelete(false)}
        name={entry.label}
        hint={isRefused && !wasSavedBefore ? 'offline.deleteAsk' : 'offline.deleteUnanswered'}
        onConfirm={async () => {
          remove(entry.id)
          announceToScreenReader('del.done')
        }}
      />
    </li>
  )

  function waitingReason() {
    if (!worksInShop) return 'offline.otherShop'
    if (!isOwnWrite) return 'offline.ofColleague'
    return online ? 'offline.waiting' : 'offline.waitingNet'
  }
}
