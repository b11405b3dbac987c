import { BellRing, Languages, Moon, UserRound, Users } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { NotificationSettings } from '../../../contract/settings/messages.ts'
import { useShopQuery, waitForRefresh } from '../../foundation/connection/queries.ts'
import { apiGet, apiRequest } from '../../foundation/connection/requests.ts'
import {
  Alert,
  BottomBar,
  Button,
  Card,
  Checkbox,
  Column,
  Columns,
  ErrorNote,
  Form,
  LoadState,
  NumberField,
  PhoneField,
  SegmentedChoice,
  Text,
  TextField,
  TimeField,
  WithHelp,
} from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../help/terms.ts'
import { type CardForm, useCardForm } from '../shop/cardForm.ts'
import { SendReportNow } from './SendReportNow.tsx'

const settingsPath = '/api/v1/notifications/settings'
type SettingsForm = CardForm<NotificationSettings>

/** Sets which messages the shop sends, to whom, when, and in which language. */
export function NotificationSettingsTab() {
  const { data, error, refetch } = useShopQuery('/api/v1/notifications/settings')
  return data ? <Settings savedSettings={data} /> : <LoadState error={error} retry={refetch} />
}

function Settings({ savedSettings }: { savedSettings: NotificationSettings }) {
  const form = useCardForm(savedSettings, async (changes) => {
    // The request replaces all settings, so load those that another device may have changed.
    await apiRequest('PUT', settingsPath, { ...(await apiGet(settingsPath)), ...changes })
    await waitForRefresh()
  })
  return (
    <Form focus={false} onSubmit={form.save}>
      <Columns>
        <Column>
          <OwnerCard form={form} />
          <SendingChannels />
          <DailyReportCard form={form} savedSettings={savedSettings} />
        </Column>
        <Column>
          <RemindersCard form={form} />
          <CustomerCard form={form} />
          <LanguageCard form={form} />
        </Column>
      </Columns>
      <BottomBar>
        <div className="w-full space-y-2">
          <ErrorNote error={form.write.error} />
          {form.isSaved && <Alert kind="success" text="notif.saved" />}
          <Button type="submit" full text="common.save" loading={form.write.isPending} />
        </div>
      </BottomBar>
    </Form>
  )
}

interface CardProps {
  form: SettingsForm
}

function OwnerCard({ form }: CardProps) {
  const { fields, change } = form
  return (
    <Card title="notif.toOwner" help="notif.toOwner" icon={<UserRound size={22} />}>
      <PhoneField
        label="notif.ownerWhatsapp"
        help="notif.ownerWhatsapp"
        value={fields.owner_whatsapp ?? ''}
        onChange={(phone) => change({ owner_whatsapp: phone || null })}
      />
      <TextField
        label="notif.ownerEmail"
        help="notif.ownerEmail"
        inputMode="email"
        dir="ltr"
        maxLength={120}
        value={fields.owner_email ?? ''}
        onChange={(email) => change({ owner_email: email.trim() || null })}
      />
      <div>
        <ChannelToggles
          form={form}
          event="owner_on_sale"
          help="notif.ownerOnSale"
          textParts={['notif.onSale']}
        />
        <ChannelToggles
          form={form}
          event="owner_on_purchase"
          help="notif.ownerOnPurchase"
          textParts={['notif.onPurchase']}
        />
      </div>
    </Card>
  )
}

/** Tells whether the server can send WhatsApp messages and e-mails by itself. */
function SendingChannels() {
  const { data: messageService, error, refetch } = useShopQuery('/api/v1/notifications/provider')
  if (!messageService) return <LoadState error={error} retry={refetch} />
  return (
    <div className="space-y-2 px-1">
      <WithHelp help="notif.sending">
        <Text text={messageService.whatsapp_api ? 'notif.apiOn' : 'notif.apiOff'} size="sm" tone="muted" />
      </WithHelp>
      <WithHelp help="notif.emailSending">
        <Text text={messageService.email ? 'notif.emailOn' : 'notif.emailOff'} size="sm" tone="muted" />
      </WithHelp>
    </div>
  )
}

function DailyReportCard({ form, savedSettings }: CardProps & { savedSettings: NotificationSettings }) {
  const messageService = useShopQuery('/api/v1/notifications/provider')
  return (
    <Card title="notif.dailyReport" help="notif.dailyReport" icon={<Moon size={22} />}>
      <div>
        <ChannelToggles
          form={form}
          event="owner_daily_report"
          help="notif.dailyReportOn"
          textParts={['notif.dailyReportOn']}
        />
      </div>
      <TimeFieldWithDefault
        help="notif.reportTime"
        defaultTime="21:30"
        {...form.field('daily_report_time')}
      />
      <SendReportNow
        savedSettings={savedSettings}
        hasUnsavedChanges={reportAddressFields.some((name) => form.fields[name] !== savedSettings[name])}
        isAutomatic={messageService.data?.whatsapp_api ?? false}
      />
    </Card>
  )
}

function RemindersCard({ form }: CardProps) {
  const navigate = useNavigate()
  return (
    <Card title="notif.reminders" help="notif.reminders" icon={<BellRing size={22} />}>
      <NotificationToggleRow
        form={form}
        field="customer_reminder_whatsapp"
        help="notif.remindAuto"
        textParts={['notif.remindAuto']}
      />
      <ReminderDays {...form.field('reminder_after_days')} />
      <TimeFieldWithDefault help="notif.remindTime" defaultTime="11:00" {...form.field('reminder_time')} />
      <Button
        type="button"
        full
        variant="secondary"
        text="remind.title"
        onClick={() => navigate('/khata/reminders')}
      />
    </Card>
  )
}

function CustomerCard({ form }: CardProps) {
  return (
    <Card title="notif.toCustomer" help="notif.toCustomer" icon={<Users size={22} />}>
      <div>
        <ChannelToggles
          form={form}
          event="customer_on_sale"
          help="notif.customerOnSale"
          textParts={['notif.onSale']}
        />
        {form.fields.customer_on_sale_email && <Text text="notif.noCustomerEmail" size="sm" tone="gold" />}
        <NotificationToggleRow
          form={form}
          field="customer_on_payment_whatsapp"
          help="notif.customerOnPayment"
          textParts={['notif.onPayment']}
        />
        <NotificationToggleRow
          form={form}
          field="seller_on_purchase_whatsapp"
          help="notif.sellerOnPurchase"
          textParts={['notif.toSeller', 'notif.onPurchase']}
        />
      </div>
    </Card>
  )
}

function LanguageCard({ form }: CardProps) {
  return (
    <Card title="notif.language" help="notif.language" icon={<Languages size={22} />}>
      <SegmentedChoice
        options={languages}
        value={form.fields.language ?? 'shop'}
        onChange={(chosenLanguage) =>
          form.change({ language: chosenLanguage === 'shop' ? null : chosenLanguage })
        }
      />
    </Card>
  )
}

/** These fields decide where the daily report is sent. */
const reportAddressFields = ['owner_whatsapp', 'owner_email', 'owner_daily_report_email'] as const

const languages = [
  { value: 'shop', text: 'notif.shopDefault' },
  { value: 'ur', text: 'docLang.ur' },
  { value: 'en', text: 'docLang.en' },
] as const

type ToggleField = {
  [Name in keyof NotificationSettings]: NotificationSettings[Name] extends boolean ? Name : never
}[keyof NotificationSettings]

type EventWithEmail = ToggleField extends infer Field
  ? Field extends `${infer Event}_email`
    ? Event
    : never
  : never

interface ToggleProps {
  form: SettingsForm
  help: HelpTerm
  textParts: TextValue[]
}

/** Switches the message about an event on or off, for WhatsApp and for e-mail. */
const ChannelToggles = ({ event, ...props }: ToggleProps & { event: EventWithEmail }) => (
  <>
    <NotificationToggleRow field={`${event}_whatsapp`} {...props} />
    <NotificationToggleRow field={`${event}_email`} {...props} />
  </>
)

function NotificationToggleRow({ form, field, help, textParts }: ToggleProps & { field: ToggleField }) {
  const { pick } = useUiLanguage()
  const channel = field.endsWith('email') ? 'notif.email' : 'notif.whatsapp'
  return (
    <Checkbox
      text={{ en: [...textParts, channel as TextValue].map((part) => pick(part)).join(' · ') }}
      help={help}
      {...form.field(field)}
    />
  )
}

interface FieldProps<Value> {
  value: Value
  onChange: (value: Value) => void
}

/** Keeps the typed text until the user leaves the field. Otherwise an emptied field would immediately show its default again. */
function useTextUntilBlur(savedText: string, onText: (text: string) => void) {
  const [typedText, setTypedText] = useState<string>()
  return {
    value: typedText ?? savedText,
    onBlur: () => setTypedText(undefined),
    onChange(text: string) {
      setTypedText(text)
      onText(text)
    },
  }
}

const defaultReminderDays = 7
const maxReminderDays = 90

function ReminderDays({ value, onChange }: FieldProps<number>) {
  const { pick } = useUiLanguage()
  const field = useTextUntilBlur(String(value), (text) =>
    onChange(Math.min(maxReminderDays, Math.max(1, Number.parseInt(text, 10) || defaultReminderDays))),
  )
  return (
    <NumberField
      label="notif.remindAfter"
      help="notif.remindAfter"
      decimals={0}
      suffix={pick('notif.days')}
      {...field}
    />
  )
}

function TimeFieldWithDefault({
  value,
  onChange,
  defaultTime,
  help,
}: FieldProps<string> & { defaultTime: string; help: HelpTerm }) {
  return (
    <TimeField
      label="notif.atTime"
      help={help}
      {...useTextUntilBlur(value, (text) => onChange(text || defaultTime))}
    />
  )
}
