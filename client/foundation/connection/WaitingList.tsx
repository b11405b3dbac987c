import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import { ConfirmDelete } from '../corrections/ConfirmDelete.tsx'
import { formatDateTime } from '../format/dates.ts'
import { Button, EmptyNote, Facts, Text } from '../kit/index.ts'
import { announceToScreenReader } from '../text/screenReader.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { useOnline } from './online.ts'
import { type OutboxItem, useOutbox } from './outbox.ts'
import { permissionsFor, sendOutboxItem } from './sendOutbox.ts'
import { useSession } from './session.ts'

/** Lists the waiting writes: who made them, why they still wait, and what the user can do. */
export function WaitingList({ items, onClose }: { items: OutboxItem[]; onClose: () => void }) {
  if (!items.length) return <EmptyNote text="offline.empty" />
  return (
    <>
      {items.every(isSentAutomatically) && <Text text="offline.listHint" tone="muted" />}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: without buttons, the keyboard can only scroll a focusable list */}
      <ul tabIndex={0} className="mt-3 space-y-3">
        {items.map((item) => (
          <WaitingCard key={item.id} item={item} onOpen={onClose} />
        ))}
      </ul>
    </>
  )
}

/** Whether the app sends a write automatically. False: a user must decide, for example because the server refused the write. */
const isSentAutomatically = (item: OutboxItem) => {
  const { isOwnWrite, worksInShop } = permissionsFor(item)
  return item.error === null && isOwnWrite && worksInShop
}

function WaitingCard({ item, onOpen }: { item: OutboxItem; onOpen: () => void }) {
  const { cls, pick } = useUiLanguage()
  const cache = useQueryClient()
  const navigate = useNavigate()
  const online = useOnline()
  const { sending, remove, requeueAsNew } = useOutbox()
  const [isConfirmingDelete, setConfirmingDelete] = useState(false)
  const { worksInShop, isOwnWrite, maySend, mayDelete } = permissionsFor(item)
  const isRefused = item.error !== null
  // The server has saved an entry with the same key. Sending this one again would only be refused again.
  const wasSavedBefore = ['saved_before', 'key_reused'].includes(item.refusal ?? '')

  function openSale() {
    if (item.shopId) useSession.getState().setActiveShop(item.shopId)
    navigate(`/sale/new?waiting=${item.id}`)
    onOpen()
  }

  return (
    <li className="rounded-card border border-line p-4">
      <p dir="auto" className={`font-bold ${cls('md')}`}>
        {/* The label of a purchase says what the goods have cost, which a salesman sees only of his own purchases. */}
        {item.kind === 'purchase' && !mayDelete ? pick('counter.addStock') : item.label}
      </p>
      <p className="text-sm text-muted">
        <Facts>
          <span className="number">{formatDateTime(item.createdAt)}</span>
          {item.userName}
        </Facts>
      </p>
      {isRefused ? (
        <Text text={{ en: item.error, ur: item.errorUr }} size="sm" tone="payable" className="mt-1" />
      ) : (
        <Text text={waitingReason()} size="sm" tone="muted" className="mt-1" />
      )}
      <div className="mt-3 flex flex-wrap gap-2">
        {maySend && isRefused && !wasSavedBefore && Boolean(item.form) && (
          <Button type="button" size="sm" text="offline.openSale" onClick={openSale} />
        )}
        {maySend && (isRefused || !isOwnWrite) && (
          <Button
            type="button"
            size="sm"
            text={wasSavedBefore ? 'offline.isAnother' : isRefused ? 'offline.retry' : 'offline.sendNow'}
            loading={sending}
            onClick={() => sendOutboxItem(cache, wasSavedBefore ? requeueAsNew(item.id) : item.id)}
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
        name={item.label}
        hint={isRefused && !wasSavedBefore ? 'offline.deleteAsk' : 'offline.deleteUnanswered'}
        onConfirm={async () => {
          remove(item.id)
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
