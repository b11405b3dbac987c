import { Banknote, FileText, Stamp } from 'lucide-react'
import { currencySymbols } from '../../../contract/settings/settings.ts'
import { setCurrencySettings } from '../../foundation/format/index.ts'
import {
  ChoiceChips,
  FieldLabel,
  SegmentedChoice,
  Text,
  TextArea,
  TextField,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { buildTextKey } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { type ShopProps, toFieldTexts, toRecordTexts, useShopSettingsForm } from './cardForm.ts'
import {
  AutoColumns,
  CardFields,
  SettingsCard,
  SettingsToggle,
  SideBySide,
  urduFieldProps,
} from './SettingsCard.tsx'

/* Settings for what is printed on the shop's bills, and how. */

const taxNumbers = ['ntn', 'strn', 'fbr_pos_id'] as const

export function TaxRegistrationCard({ shop }: ShopProps) {
  const { pick } = useUiLanguage()
  const form = useShopSettingsForm(
    shop,
    (record) => toFieldTexts(record, taxNumbers),
    (fields) => toRecordTexts(fields, taxNumbers),
  )
  const taxNumberFieldProps = (name: (typeof taxNumbers)[number]) => ({
    dir: 'ltr',
    maxLength: 40,
    ...form.field(name),
  })
  return (
    <SettingsCard
      title="biz.taxTitle"
      hint="biz.taxHint"
      help="biz.taxCard"
      tone="gold"
      icon={<Stamp size={22} />}
    >
      <CardFields form={form} testid="save-tax">
        <SideBySide>
          <TextField
            label="settings.ntn"
            help="biz.ntn"
            placeholder="1234567-8"
            {...taxNumberFieldProps('ntn')}
          />
          <TextField
            label="settings.strn"
            help="biz.strn"
            placeholder={pick('settings.strnPlaceholder')}
            {...taxNumberFieldProps('strn')}
          />
        </SideBySide>
        <TextField
          label="biz.fbrPos"
          help="biz.fbrPos"
          hint="biz.fbrPosHint"
          {...taxNumberFieldProps('fbr_pos_id')}
        />
      </CardFields>
    </SettingsCard>
  )
}

const symbolPositions = [
  { value: 'before', text: 'biz.before' },
  { value: 'after', text: 'biz.after' },
] as const
const decimalChoices = [
  { value: 0, text: 'biz.noPaisa' },
  { value: 2, text: 'biz.paisa' },
] as const

export function CurrencyCard({ shop }: ShopProps) {
  const form = useShopSettingsForm(
    shop,
    ({ currency }) => ({ ...currency, symbol: currency.symbol as (typeof currencySymbols)[number] }),
    (currency) => ({ currency }),
    ({ currency }) => setCurrencySettings(currency),
  )
  const { symbol, position, decimals } = form.fields
  const sampleAmount = decimals ? '45,000.00' : '45,000'
  return (
    <SettingsCard
      title="biz.currency"
      hint="biz.currencyHint"
      help="biz.currency"
      icon={<Banknote size={22} />}
    >
      <CardFields form={form} testid="save-currency">
        <div data-testid="currency-symbols">
          <ChoiceChips
            label="biz.symbol"
            help="biz.symbol"
            options={currencySymbols.map((value) => ({ value, text: { en: value } }))}
            {...form.field('symbol')}
          />
        </div>
        <SegmentedChoice
          label="biz.position"
          help="biz.position"
          options={symbolPositions}
          {...form.field('position')}
        />
        <WithHelp help="biz.paisa">
          <SegmentedChoice options={decimalChoices} {...form.field('decimals')} />
        </WithHelp>
        <div className="flex flex-wrap items-center justify-between gap-x-3 rounded-control bg-ground px-4 py-3">
          <WithHelp help="biz.preview">
            <Text text="biz.preview" tone="muted" />
          </WithHelp>
          <span dir="ltr" data-testid="currency-preview" className="number text-xl font-bold">
            {position === 'after' ? (
              <>
                {sampleAmount} <bdi>{symbol}</bdi>
              </>
            ) : (
              <>
                <bdi>{symbol}</bdi> {sampleAmount}
              </>
            )}
          </span>
        </div>
      </CardFields>
    </SettingsCard>
  )
}

const printOptions = ['logo', 'tagline', 'ntn', 'owner', 'bank', 'terms', 'social', 'qr'] as const

const optionLabel = (option: (typeof printOptions)[number]) => buildTextKey('biz.print.', option)

export function PrintOptionsCard({ shop }: ShopProps) {
  const form = useShopSettingsForm(
    shop,
    ({ print_prefs, terms, terms_ur, bank_details: { bank, ...otherBankFields } }) => ({
      ...print_prefs,
      ...otherBankFields,
      bankName: bank,
      englishTerms: terms ?? '',
      urduTerms: terms_ur ?? '',
    }),
    ({ englishTerms, urduTerms, bankName, title, account, iban, wallet, ...print_prefs }) => ({
      print_prefs,
      terms: englishTerms.trim() || null,
      terms_ur: urduTerms.trim() || null,
      bank_details: { bank: bankName, title, account, iban, wallet },
    }),
  )
  const { field } = form
  return (
    <SettingsCard
      title="biz.printTitle"
      hint="biz.printHint"
      help="biz.printCard"
      tone="buy"
      icon={<FileText size={22} />}
    >
      <CardFields form={form} testid="save-print">
        <div className="space-y-2">
          {printOptions.map((option) => (
            <SettingsToggle
              key={option}
              text={optionLabel(option)}
              help={`biz.print.${option}`}
              {...field(option)}
            />
          ))}
        </div>
        <TextArea
          label="biz.terms"
          help="biz.terms"
          dir="ltr"
          placeholder="No return after 7 days. Warranty by the company."
          maxLength={1000}
          {...field('englishTerms')}
        />
        <TextArea
          label="biz.termsUr"
          help="biz.termsUr"
          maxLength={1000}
          {...urduFieldProps}
          {...field('urduTerms')}
        />
        <div className="space-y-3 rounded-control border border-line p-3">
          <FieldLabel label="biz.bank" help="biz.bank" />
          <AutoColumns>
            <TextField label="admin.bankName" help="biz.bankName" maxLength={200} {...field('bankName')} />
            <TextField label="admin.accountTitle" help="biz.bankTitle" maxLength={200} {...field('title')} />
            <TextField
              label="admin.accountNumber"
              help="biz.bankAccount"
              dir="ltr"
              maxLength={200}
              {...field('account')}
            />
            <TextField label="admin.iban" help="biz.iban" dir="ltr" maxLength={200} {...field('iban')} />
          </AutoColumns>
          <TextField
            label="biz.wallet"
            help="biz.wallet"
            dir="ltr"
            placeholder="Easypaisa 0300 1234567"
            maxLength={200}
            {...field('wallet')}
          />
        </div>
      </CardFields>
    </SettingsCard>
  )
}
