import { ClipboardCheck, Tag } from 'lucide-react'
import type { ShopSettings } from '../../../contract/settings/settings.ts'
import { useTradeLines } from '../../foundation/connection/session.ts'
import { Alert, NumberField, SegmentedChoice, Text, WithHelp } from '../../foundation/kit/index.ts'
import { type ShopProps, useShopSettingsForm } from './cardForm.ts'
import { CardFields, SettingsCard, SideBySide } from './SettingsCard.tsx'

const approvalOptions = [
  { value: 'allow', text: 'rules.allow' },
  { value: 'manager', text: 'rules.manager' },
  { value: 'pin', text: 'rules.pin' },
] as const

export function PriceRulesCard({ shop }: ShopProps) {
  const { devices: sellsUnits } = useTradeLines()
  const form = useShopSettingsForm(
    shop,
    ({ sale_rules }) => sale_rules,
    (sale_rules) => ({ sale_rules }),
  )
  return (
    <SettingsCard
      title="rules.title"
      hint="rules.hint"
      help="settings.rules"
      tone="expense"
      icon={<Tag size={22} />}
    >
      <CardFields form={form} testid="save-rules">
        <SegmentedChoice
          label="rules.belowAsking"
          help="settings.rulesBelow"
          options={approvalOptions}
          {...form.field('below_asking')}
        />
        {sellsUnits && (
          <SegmentedChoice
            label="rules.askingChange"
            help="settings.rulesAsking"
            options={approvalOptions}
            {...form.field('asking_change')}
          />
        )}
        <WithHelp help="settings.rulesPin">
          <Text text="rules.pinNote" size="sm" tone="muted" />
        </WithHelp>
      </CardFields>
    </SettingsCard>
  )
}

const thresholds = [
  { name: 'fresh', label: 'audit.prefs.fresh', help: 'settings.ageFresh' },
  { name: 'normal', label: 'audit.prefs.normal', help: 'settings.ageNormal' },
  { name: 'slow', label: 'audit.prefs.slow', help: 'settings.ageSlow' },
  { name: 'attention', label: 'audit.prefs.attention', help: 'settings.ageAttention' },
  { name: 'high_value', label: 'audit.prefs.highValue', help: 'settings.highValue' },
  { name: 'low_margin_pct', label: 'audit.prefs.lowMargin', help: 'settings.lowMargin' },
  { name: 'bypass_min', label: 'audit.prefs.bypassMin', help: 'settings.bypassMin' },
  { name: 'bypass_share', label: 'audit.prefs.bypassShare', help: 'settings.bypassShare' },
  { name: 'top_share', label: 'audit.prefs.topShare', help: 'settings.topShare' },
  { name: 'low_units', label: 'audit.prefs.lowUnits', help: 'settings.lowUnits' },
] as const

/** The values are text, so that a field can be empty while the user types. */
type Thresholds = Record<(typeof thresholds)[number]['name'], string>

/**
 * Converts the saved limits into the fields of the form. `age_bands` contains four of them: after how many days in stock a unit is
 * no longer fresh, no longer normal, and so on.
 */
function toThresholds({ audit_prefs: { age_bands, ...otherLimits } }: ShopSettings) {
  const [fresh, normal, slow, attention] = age_bands
  const numbers = { fresh, normal, slow, attention, ...otherLimits }
  return Object.fromEntries(thresholds.map(({ name }) => [name, String(numbers[name])])) as Thresholds
}

const parseNumber = (text: string) => Number(text) || 0

const toAuditPrefs = ({ fresh, normal, slow, attention, ...otherThresholds }: Thresholds) => ({
  age_bands: [fresh, normal, slow, attention].map(parseNumber),
  ...Object.fromEntries(Object.entries(otherThresholds).map(([name, text]) => [name, parseNumber(text)])),
})

/** The limits for all kinds of goods. All other limits are about phones and similar units. */
const allGoodsThresholds = ['top_share', 'low_units']

export function AuditPrefsCard({ shop }: ShopProps) {
  const { devices: sellsUnits } = useTradeLines()
  const form = useShopSettingsForm(shop, toThresholds, (fields) => ({
    audit_prefs: toAuditPrefs(fields),
  }))
  const areBandsInOrder = toAuditPrefs(form.fields).age_bands.every(
    (band, index, bands) => band > (bands[index - 1] ?? 0),
  )
  const shownThresholds = thresholds.filter(({ name }) => sellsUnits || allGoodsThresholds.includes(name))
  return (
    <SettingsCard
      title="audit.prefs.title"
      hint="audit.prefs.hint"
      help="settings.auditPrefs"
      tone="stock"
      icon={<ClipboardCheck size={22} />}
    >
      <CardFields form={form} disabled={!areBandsInOrder} testid="save-audit">
        <SideBySide>
          {shownThresholds.map(({ name, label, help }) => (
            <NumberField
              key={name}
              label={label}
              help={help}
              decimals={name === 'low_margin_pct' ? 2 : 0}
              {...form.field(name)}
            />
          ))}
        </SideBySide>
        {!areBandsInOrder && <Alert text="audit.prefs.bandsOrder" />}
      </CardFields>
    </SettingsCard>
  )
}
