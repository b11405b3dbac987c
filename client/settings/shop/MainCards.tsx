import { Fingerprint, Languages, Percent, ReceiptText, Store } from 'lucide-react'
import type { ShopSettings } from '../../../contract/settings/settings.ts'
import { useTradeLines } from '../../foundation/connection/session.ts'
import {
  Column,
  Form,
  NumberField,
  PhoneField,
  SegmentedChoice,
  Text,
  TextField,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { type CardForm, toFieldTexts, toRecordTexts, useShopSettingsForm } from './cardForm.ts'
import { AutoColumns, SettingsCard, SettingsToggle, urduFieldProps } from './SettingsCard.tsx'

const textFieldNames = ['city', 'phone', 'receipt_footer', 'receipt_footer_ur'] as const

const mainSettingsToFields = (shop: ShopSettings) => ({
  ...toFieldTexts(shop, textFieldNames),
  name: shop.name,
  default_locale: shop.default_locale,
  // Whether the staff may sign in with a fingerprint.
  fingerprint_staff: shop.fingerprint_staff,
  tax_enabled: shop.tax_enabled,
  tax_rate: shop.tax_rate ? String(shop.tax_rate) : '',
  tax_inclusive: shop.tax_inclusive,
  phones_tax_at_import: shop.phones_tax_at_import,
  invoice_prefix: shop.invoice_prefix,
})
type MainFields = ReturnType<typeof mainSettingsToFields>

export const useMainSettingsForm = (shop: ShopSettings) =>
  useShopSettingsForm(shop, mainSettingsToFields, (fields) => ({
    ...fields,
    ...toRecordTexts(fields, textFieldNames),
    tax_rate: Number(fields.tax_rate) || 0,
    invoice_prefix: invoicePrefix(fields),
  }))

const invoicePrefix = ({ invoice_prefix }: Pick<MainFields, 'invoice_prefix'>) =>
  invoice_prefix.trim() || 'INV'

const exampleInvoiceNo = (fields: Pick<MainFields, 'invoice_prefix'>) =>
  `${invoicePrefix(fields).toUpperCase()}-000123`

const languages = [
  { value: 'ur', text: 'docLang.ur' },
  { value: 'en', text: 'docLang.en' },
] as const

/** The five cards that are saved together, with the save bar of the page. */
export function MainCards({ form }: { form: CardForm<MainFields> }) {
  const { pick } = useUiLanguage()
  const { fields, field } = form
  const { mobiles: sellsMobiles } = useTradeLines()
  return (
    <Form focus={false} onSubmit={form.save}>
      <Column>
        <SettingsCard
          title="settings.shop"
          hint="settings.shopHint"
          help="settings.shop"
          icon={<Store size={22} />}
        >
          <TextField label="settings.name" help="settings.name" maxLength={120} {...field('name')} />
          <AutoColumns>
            <TextField label="settings.city" help="settings.city" maxLength={80} {...field('city')} />
            <PhoneField allowsLandline label="settings.phone" help="settings.phone" {...field('phone')} />
          </AutoColumns>
        </SettingsCard>

        <SettingsCard
          title="settings.language"
          hint="settings.languageHint"
          help="settings.language"
          tone="khata"
          icon={<Languages size={22} />}
        >
          <SegmentedChoice options={languages} {...field('default_locale')} />
        </SettingsCard>

        <SettingsCard
          title="settings.staffLogin"
          help="settings.staffLogin"
          tone="repair"
          icon={<Fingerprint size={22} />}
        >
          <SettingsToggle
            text="fp.staffAllowed"
            hint="settings.fingerprintHint"
            help="settings.fingerprint"
            {...field('fingerprint_staff')}
          />
        </SettingsCard>

        <SettingsCard
          title="settings.tax"
          hint="settings.taxHint"
          help="settings.tax"
          tone="gold"
          icon={<Percent size={22} />}
        >
          <SettingsToggle text="settings.taxEnabled" help="settings.taxEnabled" {...field('tax_enabled')} />
          {fields.tax_enabled && (
            <>
              <NumberField
                label="settings.taxRate"
                help="settings.taxRate"
                placeholder="18"
                {...field('tax_rate')}
              />
              <SettingsToggle
                text="settings.taxInclusive"
                help="settings.taxInclusive"
                {...field('tax_inclusive')}
              />
            </>
          )}
          {(sellsMobiles || fields.phones_tax_at_import) && (
            <SettingsToggle
              text="settings.phonesTaxAtImport"
              help="settings.phonesTaxAtImport"
              {...field('phones_tax_at_import')}
            />
          )}
        </SettingsCard>

        <SettingsCard
          title="sale.receipt"
          hint="settings.receiptHint"
          help="settings.receipt"
          tone="sell"
          icon={<ReceiptText size={22} />}
        >
          <TextField
            label="settings.invoicePrefix"
            help="settings.invoicePrefix"
            hint={{ en: `${pick('settings.example')}: ${exampleInvoiceNo(fields)}` }}
            dir="ltr"
            placeholder="INV"
            maxLength={10}
            {...field('invoice_prefix')}
          />
          <TextField
            label="settings.footer"
            help="settings.footer"
            dir="ltr"
            maxLength={500}
            {...field('receipt_footer')}
          />
          <TextField
            label="settings.footerUr"
            help="settings.footerUr"
            maxLength={500}
            {...urduFieldProps}
            {...field('receipt_footer_ur')}
          />
          <FooterPreview {...fields} />
        </SettingsCard>
      </Column>
      {/* A hidden button, because Enter submits only forms that have one. The visible save bar is outside this form. */}
      <button type="submit" hidden />
    </Form>
  )
}

function FooterPreview({ default_locale, receipt_footer: english, receipt_footer_ur: urdu }: MainFields) {
  const isUrdu = default_locale === 'ur' && urdu !== ''
  const footer = isUrdu ? urdu : english || urdu
  if (!footer) return null
  return (
    <div className="space-y-1 rounded-control border border-edge border-dashed p-3 text-center wrap-anywhere">
      <Text text="settings.footerPreview" size="sm" tone="muted" align="center" />
      <p data-testid="footer-preview" {...(isUrdu ? urduFieldProps : { dir: 'ltr' })}>
        {footer}
      </p>
    </div>
  )
}
