import { Check, MessageCircle } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { NotificationMessage, ReminderRow } from '../../../contract/settings/messages.ts'
import { Alert } from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { markMessageSent, sendingMessagesText } from './chat.ts'

export interface ReminderResultProps {
  messages: NotificationMessage[]
  /** The server sends the WhatsApp messages itself. */
  isAutomatic: boolean
  /** There was a single message, and its chat is already open. */
  isChatOpen: boolean
  /** The people who were on the list of reminders. */
  people: ReminderRow[]
}

/** Shows whether the reminders were sent. If the user must send them himself, lists a link to each chat. */
export function ReminderResult({ messages, isAutomatic, isChatOpen, people }: ReminderResultProps) {
  const { cls } = useUiLanguage()
  const [openedMessageIds, setOpenedMessageIds] = useState<string[]>([])
  const messagesToSend = isAutomatic ? [] : messages.filter(({ status, link }) => status !== 'sent' && link)
  const sentCount = messages.filter(({ status }) => status === 'sent').length

  // The user may have tapped a button far down the page, so scroll up to the links.
  const resultRef = useRef<HTMLDivElement>(null)
  const needsNoLinks = isChatOpen || isAutomatic
  useEffect(() => {
    if (messages.length && !needsNoLinks) resultRef.current?.scrollIntoView()
  }, [messages, needsNoLinks])
  return (
    <div ref={resultRef} className="scroll-mt-16 space-y-2">
      <Alert
        kind="success"
        text={
          messagesToSend.length
            ? 'remind.openEach'
            : sentCount < messages.length
              ? sendingMessagesText(messages.length - sentCount)
              : withValues('remind.sentN', { n: sentCount })
        }
      />
      {messagesToSend.map((message) => (
        <a
          key={message.id}
          href={message.link!}
          target="_blank"
          rel="noreferrer"
          onClick={() => {
            setOpenedMessageIds((previousIds) => [...previousIds, message.id])
            void markMessageSent(message.id)
          }}
          className={`flex min-h-12 items-center gap-3 rounded-control border border-line bg-surface px-4 font-semibold hover:shade ${cls('md')}`}
        >
          <span className="number">{message.recipient}</span>{' '}
          <span className="min-w-0 flex-1 one-line font-normal text-muted">
            <bdi>{people.find(({ phone }) => phone === message.recipient)?.name}</bdi>
          </span>
          {isChatOpen || openedMessageIds.includes(message.id) ? (
            <Check size={20} className="text-muted" />
          ) : (
            <MessageCircle size={20} className="text-emerald-deep" />
          )}
        </a>
      ))}
    </div>
  )
}
