import { useMutation } from '@tanstack/react-query'
import { MessageCircle, Send } from 'lucide-react'
import type { NotificationMessage, NotificationSettings } from '../../../contract/settings/messages.ts'
import { apiPost } from '../../foundation/connection/requests.ts'
import { Alert, Button, ButtonLink, ErrorNote, Text, WithHelp } from '../../foundation/kit/index.ts'
import { findChatLink, markMessageSent, openChatWindow } from '../../parties/khata/chat.ts'

interface Props {
  /** The saved settings. The report goes to their addresses, not to those that are typed but not saved yet. */
  savedSettings: NotificationSettings
  hasUnsavedChanges: boolean
  /** The server sends WhatsApp messages itself, so no chat has to be opened. */
  isAutomatic: boolean
}

export function SendReportNow({ savedSettings, hasUnsavedChanges, isAutomatic }: Props) {
  const sendReport = useMutation({
    async mutationFn(chat?: ReturnType<typeof openChatWindow>) {
      const message = await apiPost('/api/v1/notifications/daily-report', {})
      return { message, isChatOpen: (await chat?.show(message)) ?? false }
    },
    onError: (_, chat) => chat?.close(),
  })
  const hasAddress =
    savedSettings.owner_whatsapp || (savedSettings.owner_email && savedSettings.owner_daily_report_email)
  return (
    <>
      <WithHelp help="notif.sendNow">
        <Button
          type="button"
          full
          variant="secondary"
          text="notif.sendReportNow"
          icon={<Send size={18} />}
          loading={sendReport.isPending}
          disabled={!hasAddress || hasUnsavedChanges}
          onClick={() =>
            sendReport.mutate(savedSettings.owner_whatsapp && !isAutomatic ? openChatWindow() : undefined)
          }
        />
      </WithHelp>
      {hasUnsavedChanges && <Text text="notif.saveFirst" size="sm" tone="muted" />}
      {sendReport.data && <ReportOutcome {...sendReport.data} />}
      <ErrorNote error={sendReport.error} />
    </>
  )
}

/** Shows what has happened to the report. If no chat was opened, a link to the chat is shown. */
function ReportOutcome({ message, isChatOpen }: { message: NotificationMessage; isChatOpen: boolean }) {
  const { id, status, channel, error } = message
  const chatLink = findChatLink(message)
  if (status === 'sent')
    return <Alert kind="success" text={channel === 'email' ? 'notif.mailed' : 'notif.reportSent'} />
  if (isChatOpen) return <Alert kind="success" text="notif.reportQueued" />
  return (
    <>
      {status === 'failed' ? (
        <Alert text={error ? { en: error } : 'notif.failed'} />
      ) : (
        <Text text="notif.notSentYet" tone="muted" />
      )}
      {chatLink && (
        <ButtonLink
          full
          text="common.share"
          icon={<MessageCircle size={18} />}
          href={chatLink}
          onClick={() => markMessageSent(id)}
        />
      )}
    </>
  )
}
