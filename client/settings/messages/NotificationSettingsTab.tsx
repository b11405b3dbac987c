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
  const navigate = useNavigate()
  const provider = useShopQuery('/api/v1/notifications/provider')
  const form = useCardForm(null, savedSettings, async (changes) => {
    // The request replaces all settings, so load those that somebody else may have changed.
    await apiRequest('PUT', settingsPath, { ...(await apiGet(settingsPath)), ...changes })
    await waitForRefresh()
  })
  const { fields, change } = form
  const isAddressMissing = (channel: 'whatsapp' | 'email') =>
    !fields[`owner_${channel}`] &&
    Object.entries(fields).some(([name, on]) => /^owner_.*_/.test(name) && name.endsWith(channel) && on)
  const renderToggle = (field: ToggleField, help: HelpTerm, ...text: TextValue[]) => (
    <NotificationToggleRow form={form} field={field} help={help} text={text} />
  )
  return (
    <Form focus={false} onSubmit={form.save}>
      <Columns>
        <Column>
          <Card title="notif.toOwner" help="notif.toOwner" icon={<UserRound size={22} />}>
            <PhoneField
              label="notif.ownerWhatsapp"
              help="notif.ownerWhatsapp"
              value={fields.owner_whatsapp ?? ''}
              onChange={(phone) => change({ owner_whatsapp: phone || null })}
            />
            {isAddressMissing('whatsapp') && <Text text="notif.emptyPlace" size="sm" tone="gold" />}
            <TextField
              label="notif.ownerEmail"
              help="notif.ownerEmail"
              inputMode="email"
              dir="ltr"
              maxLength={120}
              value={fields.owner_email ?? ''}
              onChange={(email) => change({ owner_email: email.trim() || null })}
            />
            {isAddressMissing('email') && <Text text="notif.emptyPlace" size="sm" tone="gold" />}
            <div>
              {renderToggle('owner_on_sale_whatsapp', 'notif.ownerOnSale', 'notif.onSale')}
              {renderToggle('owner_on_sale_email', 'notif.ownerOnSale', 'notif.onSale')}
              {renderToggle('owner_on_purchase_whatsapp', 'notif.ownerOnPurchase', 'notif.onPurchase')}
              {renderToggle('owner_on_purchase_email', 'notif.ownerOnPurchase', 'notif.onPurchase')}
            </div>
          </Card>
          {provider.data ? (
            <div className="space-y-2 px-1">
              <WithHelp help="notif.sending">
                <Text
                  text={provider.data.whatsapp_api ? 'notif.apiOn' : 'notif.noServerWhatsapp'}
                  size="sm"
                  tone="muted"
                />
              </WithHelp>
              <WithHelp help="notif.emailSending">
                <Text
                  text={provider.data.email ? 'notif.emailOn' : 'notif.noServerEmail'}
                  size="sm"
                  tone="muted"
                />
              </WithHelp>
            </div>
          ) : (
            <LoadState error={provider.error} retry={provider.refetch} />
          )}
          <Card title="notif.dailyReport" help="notif.dailyReport" icon={<Moon size={22} />}>
            <div>
              {renderToggle('owner_daily_report_whatsapp', 'notif.dailyReportOn', 'notif.dailyReportOn')}
              {renderToggle('owner_daily_report_email', 'notif.dailyReportOn', 'notif.dailyReportOn')}
            </div>
            <TimeFieldWithDefault
              help="notif.reportTime"
              defaultTime="21:30"
              {...form.field('daily_report_time')}
            />
            <SendReportNow
              savedSettings={savedSettings}
              isChanged={reportAddressFields.some((name) => fields[name] !== savedSettings[name])}
              isAutomatic={provider.data?.whatsapp_api ?? false}
            />
          </Card>
        </Column>
        <Column>
          <Card title="notif.reminders" help="notif.reminders" icon={<BellRing size={22} />}>
            {renderToggle('customer_reminder_whatsapp', 'notif.remindAuto', 'notif.remindAuto')}
            <ReminderDays {...form.field('reminder_after_days')} />
            <TimeFieldWithDefault
              help="notif.remindTime"
              defaultTime="11:00"
              {...form.field('reminder_time')}
            />
            <Button
              type="button"
              full
              variant="secondary"
              text="remind.title"
              onClick={() => navigate('/khata/reminders')}
            />
          </Card>
          <Card title="notif.toCustomer" help="notif.toCustomer" icon={<Users size={22} />}>
            <div>
              {renderToggle('customer_on_sale_whatsapp', 'notif.customerOnSale', 'notif.onSale')}
              {renderToggle('customer_on_sale_email', 'notif.customerOnSale', 'notif.onSale')}
              {fields.customer_on_sale_email && <Text text="notif.noCustomerEmail" size="sm" tone="gold" />}
              {renderToggle('customer_on_payment_whatsapp', 'notif.customerOnPayment', 'notif.onPayment')}
              {renderToggle(
                'seller_on_purchase_whatsapp',
                'notif.sellerOnPurchase',
                'notif.toSeller',
                'notif.onPurchase',
              )}
            </div>
          </Card>
          <Card title="notif.language" help="notif.language" icon={<Languages size={22} />}>
            <SegmentedChoice
              options={languages}
              value={fields.language ?? 'shop'}
              onChange={(chosen) => change({ language: chosen === 'shop' ? null : chosen })}
            />
          </Card>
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

function NotificationToggleRow({
  form,
  field,
  help,
  text,
}: {
  form: SettingsForm
  field: ToggleField
  help: HelpTerm
  text: TextValue[]
}) {
  const { pick } = useUiLanguage()
  const channel = field.endsWith('email') ? 'notif.email' : 'notif.whatsapp'
  return (
    <Checkbox
      text={{ en: [...text, channel as TextValue].map((part) => pick(part)).join(' · ') }}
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
  const [typed, setTyped] = useState<string>()
  return {
    value: typed ?? savedText,
    onBlur: () => setTyped(undefined),
    onChange(text: string) {
      setTyped(text)
      onText(text)
    },
  }
}

function ReminderDays({ value, onChange }: FieldProps<number>) {
  const { pick } = useUiLanguage()
  const field = useTextUntilBlur(String(value), (text) =>
    onChange(Math.min(90, Math.max(1, Number(text) || 7))),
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
