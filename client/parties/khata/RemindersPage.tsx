import { useMutation } from '@tanstack/react-query'
import { MessageCircle } from 'lucide-react'
import { useState } from 'react'
import type {
  NotificationMessage,
  ReminderRequest,
  ReminderRow,
} from '../../../contract/settings/messages.ts'
import { postEntry, useEntries } from '../../foundation/connection/entries.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { formatDate, formatWhole } from '../../foundation/format/index.ts'
import {
  Button,
  ChoiceChips,
  DotSeparated,
  ErrorNote,
  ListRow,
  PageHeader,
  Text,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { fillIn, withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { type ChatWindow, openChatWindow, showReminder } from './chat.ts'
import { ReminderResult, type ReminderResultProps } from './ReminderResult.tsx'

const remindersPath = '/api/v1/notifications/reminders'
type MinDays = NonNullable<ReminderRequest['min_days']>

interface ReminderTask {
  recipient: ReminderRow | 'all'
  /** The window for the chat, if there is a single message that the user has to send himself. */
  chat: ChatWindow | undefined
}

/** Reminds people of their debts by WhatsApp, one by one or all together. */
export function RemindersPage() {
  const getEntry = useEntries()
  const [minDays, setMinDays] = useState<MinDays>(0)
  const debtorsQuery = useShopQuery(`${remindersPath}?min_days=${minDays}`)
  const messageServiceQuery = useShopQuery('/api/v1/notifications/provider')
  const isAutomatic = messageServiceQuery.data?.whatsapp_api ?? false
  /** The number of people whom "Send to all" reminds: they have a phone number, and their money is due. */
  const reachableCount = debtorsQuery.data?.filter(({ phone, due }) => phone && due).length ?? 0
  const sendMutation = useMutation({
    async mutationFn({ recipient, chat }: ReminderTask): Promise<ReminderResultProps> {
      const request: ReminderRequest = {
        party_ids: recipient === 'all' ? null : [recipient.party_id],
        min_days: minDays,
      }
      try {
        const messages = await postEntry(getEntry(JSON.stringify(request)), remindersPath, request)
        const isChatOpen = !isAutomatic && (await openSingleChat(messages, chat))
        return { messages, isChatOpen, isAutomatic, people: debtorsQuery.data! }
      } catch (failure) {
        chat?.close()
        throw failure
      }
    },
  })
  const currentRecipient = sendMutation.isPending ? sendMutation.variables.recipient : undefined
  const remind = (recipient: ReminderTask['recipient']) => {
    const isSingleMessage = recipient !== 'all' || reachableCount === 1
    sendMutation.mutate({ recipient, chat: isSingleMessage && !isAutomatic ? openChatWindow() : undefined })
  }

  return (
    <>
      <PageHeader title="remind.title" help="counter.reminders" />
      <div className="space-y-4">
        <Text text={isAutomatic ? 'remind.goesByItself' : 'remind.handHint'} tone="muted" />
        <ChoiceChips
          help="counter.remindFilter"
          options={([0, 7, 15, 30] as const).map((days) => ({
            value: days,
            text: days ? withValues('remind.olderThan', { n: days }) : 'remind.everyone',
          }))}
          value={minDays}
          onChange={setMinDays}
        />
        {sendMutation.data && <ReminderResult {...sendMutation.data} />}
        <ErrorNote error={sendMutation.error} />
        {reachableCount > 0 && (
          <Button
            type="button"
            full
            text={withValues('remind.sendAll', { n: reachableCount })}
            loading={currentRecipient === 'all'}
            disabled={currentRecipient !== undefined}
            onClick={() => remind('all')}
          />
        )}
        <VirtualRows
          rows={debtorsQuery.data}
          error={debtorsQuery.error}
          retry={debtorsQuery.refetch}
          empty={minDays ? 'common.nothingFound' : 'remind.none'}
          keyOf={(row) => row.party_id}
        >
          {(row) => (
            <DebtorRow
              row={row}
              isSending={row === currentRecipient}
              disabled={currentRecipient !== undefined}
              onRemind={() => remind(row)}
            />
          )}
        </VirtualRows>
      </div>
    </>
  )
}

/** If there is only one message, opens its chat. Otherwise the user opens the chats one by one. */
async function openSingleChat(messages: NotificationMessage[], chat: ChatWindow | undefined) {
  const [message] = messages
  if (message && messages.length === 1) return showReminder(chat ?? openChatWindow(), message)
  chat?.close()
  return false
}

interface RowProps {
  row: ReminderRow
  isSending: boolean
  disabled: boolean
  onRemind: () => void
}

function DebtorRow({ row, isSending, disabled, onRemind }: RowProps) {
  const { pick } = useUiLanguage()
  const { name, phone, phone_or_city, balance, due, due_on, days_since, last_reminded_at } = row
  return (
    <ListRow
      wrap
      title={name}
      sub={
        <>
          {phone_or_city && (
            <span className="block">
              <bdi>{phone_or_city}</bdi>
            </span>
          )}
          {!due && (
            <span className="block">{fillIn(pick('remind.dueLater'), { day: formatDate(due_on) })}</span>
          )}
          <DotSeparated>
            {days_since !== null && fillIn(pick('remind.daysSince'), { n: days_since })}
            {last_reminded_at && (
              <span>
                {pick('remind.lastSent')}{' '}
                <span className="number whitespace-nowrap">{formatDate(last_reminded_at)}</span>
              </span>
            )}
          </DotSeparated>
        </>
      }
      right={
        <>
          <span className="number font-bold text-receivable">{formatWhole(balance)}</span>
          <button
            type="button"
            aria-label={`${pick('remind.send')} ${name}`}
            aria-busy={isSending || undefined}
            disabled={disabled || !phone}
            onClick={onRemind}
            className={`grid size-11 shrink-0 place-items-center rounded-full bg-emerald text-white transition enabled:hover:shade active:scale-95 disabled:opacity-40 ${isSending ? 'animate-pulse' : ''}`}
          >
            <MessageCircle size={20} />
          </button>
        </>
      }
    />
  )
}
