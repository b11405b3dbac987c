import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { minPinLength } from '../../../contract/users/secrets.ts'
import { ConfirmDelete } from '../corrections/ConfirmDelete.tsx'
import { formatDateTime } from '../format/dates.ts'
import { Button, EmptyNote, Form, OwnerPinField, Text } from '../kit/index.ts'
import { announceToScreenReader } from '../text/screenReader.ts'
import { type TextValue, withValues } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { useOnline } from './online.ts'
import { needsPin, type OutboxItem, useOutbox } from './outbox.ts'
import { permissionsFor, sendOutboxItem } from './sendOutbox.ts'

/** Lists the waiting writes: who made them, why they still wait, and what the user can do. */
export function WaitingList({ items }: { items: OutboxItem[] }) {
  if (!items.length) return <EmptyNote text="offline.empty" />
  return (
    <>
      {items.every(isSentAutomatically) && <Text text="offline.listHint" tone="muted" />}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: where nothing can be tapped, the keyboard still has to scroll it */}
      <ul tabIndex={0} className="mt-3 space-y-3">
        {items.map((item) => (
          <WaitingCard key={item.id} item={item} />
        ))}
      </ul>
    </>
  )
}

/** Whether the app sends a write automatically. False: a user must decide, for example because the server refused the write. */
const isSentAutomatically = (item: OutboxItem) => {
  const { isOwn, inShop } = permissionsFor(item)
  return item.error === null && isOwn && inShop
}

function WaitingCard({ item }: { item: OutboxItem }) {
  const { cls } = useUiLanguage()
  const cache = useQueryClient()
  const online = useOnline()
  const { sending, remove, requeueAsNew } = useOutbox()
  const [isConfirmingDelete, setConfirmingDelete] = useState(false)
  const { inShop, isOwn, maySend, mayDelete } = permissionsFor(item)
  const wantsPin = maySend && needsPin(item)
  const isRefused = item.error !== null
  const wasSavedBefore = item.refusal === 'saved_before'

  return (
    <li className="rounded-card border border-line p-4">
      <p dir="auto" className={`font-bold ${cls('md')}`}>
        {item.label}
      </p>
      <p className="number w-fit text-sm text-muted">{formatDateTime(item.createdAt)}</p>
      {!isOwn && inShop && <Text text={makerText(item)} size="sm" className="mt-1" />}
      {isRefused && (
        <>
          <Text text={{ en: item.error, ur: item.errorUr }} size="sm" tone="payable" className="mt-1" />
          {!wantsPin && !wasSavedBefore && <Text text={nextStepText(item)} size="sm" className="mt-1" />}
        </>
      )}
      {!isRefused && (isOwn || !inShop) && (
        <Text
          text={!inShop ? 'offline.otherShop' : online ? 'offline.waiting' : 'offline.waitingNet'}
          size="sm"
          tone="muted"
          className="mt-1"
        />
      )}
      {wantsPin && <OwnerPinForm item={item} />}
      <div className="mt-3 flex gap-2">
        {maySend && !wantsPin && (isRefused || !isOwn) && (
          <Button
            type="button"
            size="sm"
            text={wasSavedBefore ? 'offline.isAnother' : isRefused ? 'offline.retry' : 'offline.sendNow'}
            loading={sending}
            onClick={() => sendOutboxItem(cache, { id: wasSavedBefore ? requeueAsNew(item.id) : item.id })}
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
        hint={isRefused && !wasSavedBefore ? 'offline.deleteRefused' : 'offline.deleteUnanswered'}
        onConfirm={async () => {
          remove(item.id)
          announceToScreenReader('del.done')
        }}
      />
    </li>
  )
}

const makerText = ({ userName, byOwner }: OutboxItem): TextValue =>
  userName
    ? withValues(byOwner ? 'offline.ofOwner' : 'offline.ofColleague', { name: userName })
    : 'offline.ofUnknown'

/** The field for the owner's PIN. The PIN is sent with the sale and stored nowhere. */
function OwnerPinForm({ item: { id, refusal } }: { item: OutboxItem }) {
  const cache = useQueryClient()
  const sending = useOutbox((outbox) => outbox.sending)
  const [pin, setPin] = useState('')
  return (
    <div className="mt-3">
      <Form focus={false} onSubmit={() => sendOutboxItem(cache, { id, pin })}>
        <OwnerPinField
          autoFocus={false}
          help="sale.ownerPin"
          wasWrong={refusal === 'pin_wrong'}
          value={pin}
          onChange={setPin}
        />
        <Button
          text="confirm.withPin"
          size="sm"
          missing={pin.length < minPinLength ? 'confirm.ownerPin' : undefined}
          loading={sending}
        />
      </Form>
    </div>
  )
}

const nextStepText = ({ refusal }: OutboxItem) =>
  refusal === 'approval_required' ? 'offline.priceNotAllowed' : 'offline.putRight'
