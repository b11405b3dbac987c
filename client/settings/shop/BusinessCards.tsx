import { Building2, UserRound } from 'lucide-react'
import { businessTypes, provinces, type ShopSettings } from '../../../contract/settings/settings.ts'
import { foldDigits } from '../../foundation/format/index.ts'
import { ChoiceChips, CnicField, PhoneField, TextField } from '../../foundation/kit/index.ts'
import { buildTextKey } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { type ShopProps, toFieldTexts, toRecordTexts, useShopSettingsForm } from './cardForm.ts'
import { LogoBox } from './LogoBox.tsx'
import { AutoColumns, CardFields, SettingsCard, SideBySide, urduFieldProps } from './SettingsCard.tsx'

const socialPages = [
  { name: 'facebook', label: 'biz.facebook' },
  { name: 'instagram', label: 'biz.instagram' },
  { name: 'tiktok', label: 'biz.tiktok' },
] as const

const textFieldNames = [
  'legal_name',
  'tagline',
  'tagline_ur',
  'address',
  'whatsapp',
  'email',
  'website',
  'registration_no',
  'opening_hours',
] as const

const profileToFields = (shop: ShopSettings) => ({
  ...toFieldTexts(shop, textFieldNames),
  ...shop.social,
  business_type: shop.business_type,
  province: shop.province,
  year: String(shop.established_year ?? ''),
})

export function BusinessProfileCard({ shop }: ShopProps) {
  const form = useShopSettingsForm(
    shop,
    profileToFields,
    ({ facebook, instagram, tiktok, year, ...fields }) => ({
      ...fields,
      ...toRecordTexts(fields, textFieldNames),
      established_year: year ? Number(year) : null,
      social: { facebook, instagram, tiktok },
    }),
  )
  const { fields, field, change } = form
  const { pick } = useUiLanguage()
  return (
    <SettingsCard
      title="biz.title"
      hint="biz.hint"
      help="biz.card"
      tone="stock"
      icon={<Building2 size={22} />}
    >
      <LogoBox path={shop.logo_path} />
      <CardFields form={form} testid="save-business">
        <TextField
          label="biz.legalName"
          help="biz.legalName"
          hint="biz.legalNameHint"
          maxLength={200}
          {...field('legal_name')}
        />
        <AutoColumns>
          <TextField label="biz.tagline" help="biz.tagline" maxLength={120} {...field('tagline')} />
          <TextField
            label="biz.taglineUr"
            help="biz.taglineUr"
            maxLength={120}
            {...urduFieldProps}
            {...field('tagline_ur')}
          />
        </AutoColumns>
        <TextField label="biz.address" help="common.address" maxLength={300} {...field('address')} />
        <PhoneField label="biz.whatsapp" help="biz.whatsapp" {...field('whatsapp')} />
        <AutoColumns>
          <TextField
            label="biz.email"
            help="biz.email"
            inputMode="email"
            dir="ltr"
            maxLength={120}
            {...field('email')}
          />
          <TextField label="biz.website" help="biz.website" dir="ltr" maxLength={160} {...field('website')} />
        </AutoColumns>
        <ChoiceChips
          label="biz.type"
          help="biz.type"
          options={businessTypes.map((value) => ({ value, text: buildTextKey('biz.types.', value) }))}
          value={fields.business_type ?? undefined}
          onChange={(type) => change({ business_type: type === fields.business_type ? null : type })}
        />
        <SideBySide>
          <TextField
            label="biz.registration"
            help="biz.registration"
            dir="ltr"
            maxLength={40}
            {...field('registration_no')}
          />
          {/* A text field, because a number field would show the year as 2,012. */}
          <TextField
            label="biz.since"
            help="biz.since"
            dir="ltr"
            inputMode="numeric"
            maxLength={4}
            value={fields.year}
            onChange={(year) => change({ year: foldDigits(year).replace(/\D/g, '') })}
          />
        </SideBySide>
        <ChoiceChips
          label="biz.province"
          help="biz.province"
          options={provinces.map((value) => ({ value, text: buildTextKey('biz.provinces.', value) }))}
          value={fields.province ?? undefined}
          onChange={(province) => change({ province: province === fields.province ? null : province })}
        />
        <TextField
          label="biz.hours"
          help="biz.hours"
          placeholder={pick('biz.hoursPh')}
          maxLength={120}
          {...field('opening_hours')}
        />
        <AutoColumns>
          {socialPages.map(({ name, label }) => (
            <TextField
              key={name}
              label={label}
              help="biz.social"
              dir="ltr"
              maxLength={120}
              {...field(name)}
            />
          ))}
        </AutoColumns>
      </CardFields>
    </SettingsCard>
  )
}

const ownerFieldNames = ['owner_name', 'owner_cnic'] as const

export function OwnerCard({ shop }: ShopProps) {
  const form = useShopSettingsForm(
    shop,
    (record) => toFieldTexts(record, ownerFieldNames),
    (fields) => toRecordTexts(fields, ownerFieldNames),
  )
  return (
    <SettingsCard
      title="biz.owner"
      hint="biz.ownerHint"
      help="biz.owner"
      tone="khata"
      icon={<UserRound size={22} />}
    >
      <CardFields form={form} testid="save-owner">
        <TextField label="biz.ownerName" help="biz.ownerName" maxLength={120} {...form.field('owner_name')} />
        <CnicField label="biz.ownerCnic" help="biz.ownerCnic" {...form.field('owner_cnic')} />
      </CardFields>
    </SettingsCard>
  )
}
