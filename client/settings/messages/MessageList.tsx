/*
 * Lists notification messages, either all or only the failed ones, and loads them through a
 * paginated query. Each row shows the recipient, date, status and text. If a chat link can be
 * found for the message, the row also offers to open the chat and to mark the message as sent.
 * Opening is tracked once for the whole list, with its outcome shown above the rows, while marking
 * is tracked in each row.
 */
import { useMutation } from '@tanstack/react-query'
import { Check, Mail, MessageCircle } from 'lucide-react'
import { type MouseEvent, useId } from 'react'
import type { NotificationMessage } from '../../../contract/settings/messages.ts'
import { usePaginatedList } from '../../foundation/connection/paginatedLists.ts'
import { queryString, waitForRefresh } from '../../foundation/connection/queries.ts'
import { apiPost } from '../../foundation/connection/requests.ts'
import { formatDate } from '../../foundation/format/index.ts'
import {
  Alert,
  Badge,
  Button,
  ButtonLink,
  ErrorNote,
  LabelledByContext,
  Section,
  Text,
  tints,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { findChatLink, openUnsentMessage } from '../../parties/khata/chat.ts'

export function MessageList({ onlyFailed }: { onlyFailed: boolean }) {
  const messages = usePaginatedList(
    `/api/v1/notifications${queryString({ failed: onlyFailed || undefined })}`,
  )
  // The click handler itself opens the chat. The mutation only waits for the result, which is false if the
  // message is no longer needed.
  const openMessage = useMutation({ mutationFn: (chatOpening: Promise<boolean>) => chatOpening })
  return (
    <Section title={onlyFailed ? 'notif.failed' : 'notif.queue'} help="notif.queue">
      {openMessage.data === false && <Alert text="remind.noLongerSo" />}
      <ErrorNote error={openMessage.error} />
      <VirtualRows {...messages} empty="notif.none" keyOf={(message) => message.id}>
        {(message) => (
          <MessageRow
            message={message}
            onOpen={(event) => openMessage.mutate(openUnsentMessage(event, message))}
          />
        )}
      </VirtualRows>
    </Section>
  )
}

/**
 * Maps a message's status to its badge. A status without an entry here falls back to the queued
 * badge in `MessageRow`.
 */
const badges = {
  sent: { text: 'notif.sent', tone: 'ok' },
  failed: { text: 'notif.failed', tone: 'bad' },
  queued: { text: 'notif.queued', tone: 'warn' },
} as const

interface RowProps {
  message: NotificationMessage
  /**
   * Receives the click event itself, because the list passes it on to `openUnsentMessage`.
   */
  onOpen: (event: MouseEvent) => void
}

function MessageRow({ message, onOpen }: RowProps) {
  // One character in the range U+0600 to U+06FF is enough to give the whole body the taller Urdu
  // style. The error is shown only while the status is failed.
  const { id, channel, recipient, created_at, status, body, error } = message
  // Without a link, both buttons are left out, so such a message can't be marked as sent by hand
  // here.
  const chatLink = findChatLink(message)
  // Links the buttons to the recipient and the date. Each row has the same button texts, so this
  // tells them apart for a screen reader.
  const nameId = useId()
  // Belongs to one row, so the spinner and the error appear at the message that was tapped.
  // `onSuccess` returns the promise of the refresh, which keeps the mutation pending: the button
  // goes on loading until the refresh has finished, not just until the server has answered.
  const markSent = useMutation({
    mutationFn: () => apiPost(`/api/v1/notifications/${id}/mark-sent`),
    onSuccess: waitForRefresh,
  })
  return (
    <div className="space-y-2 p-4">
      <div className="flex items-center gap-3">
        <span
          className={`grid size-9 shrink-0 place-items-center rounded-full ${channel === 'email' ? tints.plain : tints.ok}`}
        >
          {channel === 'email' ? <Mail size={18} /> : <MessageCircle size={18} />}
        </span>
        <span id={nameId} className="min-w-0 flex-1 text-[0.8125rem] break-words text-muted">
          <span className="number">{recipient}</span> ·{' '}
          <span className="number whitespace-nowrap">{formatDate(created_at)}</span>
        </span>
        <Badge {...(badges[status] ?? badges.queued)} />
      </div>
      <div className="max-w-xl space-y-2 wide:ms-12">
        <p
          dir="auto"
          className={`rounded-control bg-ground px-3 py-2 text-start text-sm break-words whitespace-pre-line ${/[\u0600-\u06FF]/.test(body) ? 'urdu leading-[2.2]' : ''}`}
        >
          {body}
        </p>
        {status === 'failed' && error && <Text text={{ en: error }} size="sm" tone="payable" />}
        {chatLink && (
          <div className="flex gap-2 *:px-3!">
            <LabelledByContext value={nameId}>
              <ButtonLink
                variant="ghost"
                size="md"
                text="common.share"
                icon={<MessageCircle size={18} />}
                href={chatLink}
                onClick={onOpen}
              />
              <Button
                type="button"
                size="md"
                variant="secondary"
                text="notif.markSent"
                icon={<Check size={18} />}
                loading={markSent.isPending}
                onClick={() => markSent.mutate()}
              />
            </LabelledByContext>
          </div>
        )}
        <ErrorNote error={markSent.error} />
      </div>
    </div>
  )
}
