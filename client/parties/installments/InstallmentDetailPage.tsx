import { useMutation } from '@tanstack/react-query'
import { HandCoins, MessageCircle } from 'lucide-react'
import { useState } from 'react'
import { useParams } from 'react-router'
import type { InstallmentPlan } from '../../../contract/trade/installments.ts'
import { postEntry, useEntry } from '../../foundation/connection/entries.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { RowActions } from '../../foundation/corrections/index.ts'
import { formatWhole } from '../../foundation/format/index.ts'
import {
  Alert,
  Button,
  ButtonLink,
  Column,
  Columns,
  DotSeparated,
  ErrorNote,
  Figure,
  HelpButton,
  LoadStatePage,
  PageHeader,
  Text,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { type ChatWindow, openChatWindow, sendingMessagesText, showReminder } from '../khata/chat.ts'
import { CollectInstallmentSheet } from './CollectInstallmentSheet.tsx'
import { PlanStatus } from './InstallmentsPage.tsx'
import { PlanPeople, Schedule } from './PlanSections.tsx'

/** One installment plan: what is paid, what is due next, and whom to call. */
export function InstallmentDetailPage() {
  const { id } = useParams()
  const { pick } = useUiLanguage()
  const { data: plan, error, refetch } = useShopQuery(`/api/v1/installments/${id}`)
  const mayCancel = useIsOwnerOrManager()
  const cancelMutation = useShopMutation('POST', () => `/api/v1/installments/${id}/cancel`)
  const [isCollecting, setCollecting] = useState(false)
  const [paymentNo, setPaymentNo] = useState('')
  if (!plan) return <LoadStatePage title="inst.title" error={error} retry={refetch} />

  const isRunning = plan.status === 'active'
  const openCollectSheet = () => {
    setPaymentNo('')
    setCollecting(true)
  }
  return (
    <>
      <PageHeader title="inst.title" part={{ en: plan.party_name }} help="inst.plan" />
      <Columns>
        <Column isSticky>
          <PlanCard plan={plan} />
          {isRunning && (
            <>
              <WithHelp help="inst.collect">
                <Button
                  type="button"
                  full
                  text="inst.collect"
                  icon={<HandCoins size={20} />}
                  onClick={openCollectSheet}
                />
              </WithHelp>
              <ReminderButton id={plan.id} />
            </>
          )}
          {isRunning && mayCancel && (
            <div className="flex items-center justify-end gap-1">
              <Text text="del.cancelPlan" size="sm" tone="muted" />
              <RowActions
                canDelete
                reason
                title="del.cancelPlan"
                warn="installment"
                name={plan.party_name}
                onDelete={(reason) => cancelMutation.mutateAsync({ reason })}
              />
            </div>
          )}
          {paymentNo && <Alert kind="success" text={{ en: `${pick('inst.collected')} ${paymentNo}` }} />}
        </Column>
        <Column>
          {/* If the bill was deleted or the goods were returned, nothing is due anymore. */}
          {plan.status !== 'void' && plan.schedule.length > 0 && <Schedule installments={plan.schedule} />}
          <PlanPeople plan={plan} />
        </Column>
      </Columns>
      {isCollecting && (
        <CollectInstallmentSheet plan={plan} onDone={setPaymentNo} onClose={() => setCollecting(false)} />
      )}
    </>
  )
}

function PlanCard({ plan }: { plan: InstallmentPlan }) {
  const { cls } = useUiLanguage()
  const textValues = {
    adv: formatWhole(plan.advance),
    m: plan.months,
    x: formatWhole(plan.monthly),
    d: plan.due_day,
  }
  return (
    <div className={`space-y-3 p-4 ${plan.overdue_count ? 'rounded-card bg-payable-tint' : 'card'}`}>
      <div className="flex items-start justify-between gap-3">
        <div className="min-w-0">
          <h2 className={`font-bold ${cls('xl')}`}>
            <bdi>{plan.party_name}</bdi>
          </h2>
          <p className={cls('md')}>
            <DotSeparated>
              {plan.item}
              <span className="number whitespace-nowrap">{plan.invoice_no}</span>
            </DotSeparated>
          </p>
        </div>
        <PlanStatus status={plan.status} />
      </div>
      <div className="grid grid-cols-2 gap-2">
        <Figure label="inst.total" help="inst.total" value={formatWhole(plan.total)} />
        <Figure label="inst.paidSoFar" help="inst.paid" value={formatWhole(plan.paid)} />
        <Figure isMain label="inst.remaining" help="inst.remaining" value={formatWhole(plan.remaining)} />
      </div>
      {plan.schedule.length > 0 && (
        <div className="flex items-center gap-1">
          <Text text={withValues('inst.planLine', textValues)} size="sm" />
          <HelpButton term="inst.planLine" size="sm" />
        </div>
      )}
    </div>
  )
}

function ReminderButton({ id }: { id: string }) {
  const entry = useEntry()
  const reminderMutation = useMutation({
    async mutationFn(chat: ChatWindow) {
      const message = await postEntry(entry, `/api/v1/installments/${id}/remind`)
      return { ...message, isOpen: await showReminder(chat, message) }
    },
    onError: (_, chat) => chat.close(),
  })
  const reminder = reminderMutation.data
  return (
    <>
      <WithHelp help="inst.remind">
        <Button
          type="button"
          full
          variant="secondary"
          text="inst.remind"
          icon={<MessageCircle size={20} />}
          loading={reminderMutation.isPending}
          onClick={() => reminderMutation.mutate(openChatWindow())}
        />
      </WithHelp>
      <ErrorNote error={reminderMutation.error} />
      {reminder?.status === 'sent' && <Alert kind="success" text="inst.reminded" />}
      {reminder?.status === 'queued' && !reminder.link && (
        <Alert kind="success" text={sendingMessagesText(1)} />
      )}
      {reminder?.isOpen && <Alert kind="success" text="inst.remindOpened" />}
      {/* If the browser has blocked the chat window, show a link to the chat. */}
      {reminder?.link && !reminder.isOpen && (
        <ButtonLink full variant="ghost" href={reminder.link} text="inst.openWhatsapp" />
      )}
    </>
  )
}
