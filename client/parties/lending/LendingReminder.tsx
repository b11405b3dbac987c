import type { UseMutationResult } from '@tanstack/react-query'
import { MessageCircle } from 'lucide-react'
import { useState } from 'react'
import type { Party } from '../../../contract/parties.ts'
import type { NotificationMessage } from '../../../contract/settings/messages.ts'
import { postEntry, useEntry } from '../../foundation/connection/entries.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { Button, HelpButton } from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { markMessageSent, openChatWindow, sendingMessagesText, showReminder } from '../khata/chat.ts'

interface Props {
  party: Party
  taskMutation: UseMutationResult<unknown, Error, () => Promise<unknown>>
  /** Tells what has become of the reminder. */
  onNotice: (notice: TextValue | undefined) => void
}

/**
 * Reminds the party by WhatsApp of the money that he borrowed. If the browser has blocked the chat window, a link to the chat is
 * shown.
 */
export function LendingReminder({ party, taskMutation, onNotice }: Props) {
  const { pick, cls } = useUiLanguage()
  const entry = useEntry()
  const { data: messageService } = useShopQuery('/api/v1/notifications/provider')
  const [unsentMessage, setUnsentMessage] = useState<NotificationMessage>()

  const remind = () => {
    const chat = messageService?.whatsapp_api ? undefined : openChatWindow()
    taskMutation.mutate(async () => {
      try {
        const message = await postEntry(entry, `/api/v1/payments/lending/${party.id}/remind`)
        const isChatOpen = chat !== undefined && (await showReminder(chat, message))
        setUnsentMessage(isChatOpen || message.status === 'sent' ? undefined : message)
        onNotice(reminderNoticeText(message, isChatOpen))
      } catch (failure) {
        chat?.close()
        throw failure
      }
    })
  }
  const markOpened = ({ id }: NotificationMessage) =>
    taskMutation.mutate(async () => {
      await markMessageSent(id)
      setUnsentMessage(undefined)
      onNotice('lending.reminderOpened')
    })

  if (unsentMessage?.link) {
    return (
      <a
        href={unsentMessage.link}
        target="_blank"
        rel="noreferrer"
        onClick={() => markOpened(unsentMessage)}
        className={`flex min-h-14 items-center justify-center gap-2 rounded-control bg-emerald px-5 font-semibold text-white ${cls('lg')}`}
      >
        <MessageCircle size={20} />
        {pick('admin.sendWhatsapp')}
      </a>
    )
  }
  return (
    <div className="flex items-center gap-1.5">
      <Button
        type="button"
        variant="secondary"
        full
        text="lending.remind"
        icon={<MessageCircle size={20} />}
        loading={taskMutation.isPending}
        onClick={remind}
      />
      <HelpButton term="lending.remind" />
    </div>
  )
}

/** Tells the user whether the reminder was sent. Returns `undefined` if a link to the chat is shown instead. */
function reminderNoticeText(
  { status, link }: NotificationMessage,
  isChatOpen: boolean,
): TextValue | undefined {
  if (isChatOpen) return 'lending.reminderOpened'
  if (status === 'sent') return 'lending.reminderSent'
  return link ? undefined : sendingMessagesText(1)
}
