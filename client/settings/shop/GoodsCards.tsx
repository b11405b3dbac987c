import { Package } from 'lucide-react'
import { defaultSettings } from '../../../contract/settings/settings.ts'
import { useTradeLines } from '../../foundation/connection/session.ts'
import {
  ChoiceChips,
  DeviceIcon,
  FieldLabel,
  NumberField,
  SegmentedChoice,
  TextField,
} from '../../foundation/kit/index.ts'
import { type ShopProps, useShopSettingsForm } from './cardForm.ts'
import { CardFields, SettingsCard, SettingsToggle } from './SettingsCard.tsx'

const valuationMethods = [
  { value: 'avg', text: 'acc.prefs.avg' },
  { value: 'fifo', text: 'acc.prefs.fifo' },
] as const
const packUnits = [
  { name: 'dozen', label: 'acc.units.dozen', help: 'settings.unitDozen' },
  { name: 'box', label: 'acc.units.box', help: 'settings.unitBox' },
  { name: 'carton', label: 'acc.units.carton', help: 'settings.unitCarton' },
] as const
const defaultUnits = defaultSettings.item_prefs.units

export function ItemPrefsCard({ shop }: ShopProps) {
  const form = useShopSettingsForm(
    shop,
    ({ item_prefs: { units, ...prefs } }) => ({
      ...prefs,
      dozen: String(units.dozen),
      box: String(units.box),
      carton: String(units.carton),
    }),
    ({ dozen, box, carton, ...prefs }) => ({
      item_prefs: {
        ...prefs,
        units: {
          piece: 1,
          dozen: Number(dozen) || defaultUnits.dozen,
          box: Number(box) || defaultUnits.box,
          carton: Number(carton) || defaultUnits.carton,
        },
      },
    }),
  )
  return (
    <SettingsCard
      title="acc.prefs.title"
      hint="acc.prefs.hint"
      help="settings.items"
      tone="buy"
      icon={<Package size={22} />}
    >
      <CardFields form={form} testid="save-items">
        <SegmentedChoice
          label="acc.prefs.valuation"
          help="settings.valuation"
          options={valuationMethods}
          {...form.field('valuation')}
        />
        <SettingsToggle
          text="acc.prefs.negative"
          hint="acc.prefs.negativeHint"
          help="settings.negative"
          {...form.field('allow_negative_stock')}
        />
        <div>
          <FieldLabel label="acc.prefs.units" help="settings.units" />
          <div className="grid grid-cols-3 items-end gap-2">
            {packUnits.map(({ name, label, help }) => (
              <NumberField key={name} label={label} help={help} decimals={0} {...form.field(name)} />
            ))}
          </div>
        </div>
      </CardFields>
    </SettingsCard>
  )
}

const cpidMarks = ['★', '◆', '●', '▲', '■', '✦', '♦', '✱', 'C', 'S']
const cpidChoices = [...cpidMarks, ''].map((value) => ({ value, text: { en: value || 'CP ID' } }))

export function DevicePrefsCard({ shop }: ShopProps) {
  const { mobiles: sellsMobiles } = useTradeLines()
  const form = useShopSettingsForm(
    shop,
    ({ device_prefs }) => ({ ...device_prefs, grades: device_prefs.grades.join(', ') }),
    ({ require_lock_check, grades, cpid_label }) => ({
      device_prefs: { require_lock_check, grades: parseGrades(grades), cpid_label: cpid_label.trim() },
    }),
  )
  return (
    <SettingsCard
      title="devx.prefs.title"
      hint="devx.prefs.hint"
      help="settings.devices"
      tone="repair"
      icon={<DeviceIcon size={22} />}
    >
      <CardFields form={form} testid="save-devices">
        <SettingsToggle
          text="devx.prefs.requireLock"
          {...(sellsMobiles && { hint: 'devx.prefs.requireLockHint' })}
          help="settings.lockCheck"
          {...form.field('require_lock_check')}
        />
        <TextField label="devx.prefs.grades" help="settings.grades" dir="ltr" {...form.field('grades')} />
        {sellsMobiles && (
          <>
            <TextField
              label="devx.prefs.cpid"
              hint="devx.prefs.cpidHint"
              help="settings.cpid"
              data-testid="cpid-label"
              placeholder="CP ID"
              maxLength={20}
              {...form.field('cpid_label')}
            />
            <div data-testid="cpid-marks">
              <ChoiceChips options={cpidChoices} {...form.field('cpid_label')} />
            </div>
          </>
        )}
      </CardFields>
    </SettingsCard>
  )
}

/** Splits a typed list of grades at its commas. The Urdu comma is another character. */
function parseGrades(text: string) {
  const grades = text.split(/[,،]/).map((grade) => grade.trim().toLowerCase())
  return [...new Set(grades.filter(Boolean))]
}
