import { MessageCircle, Plus, Store } from 'lucide-react'
import { useState } from 'react'
import type { CustomerShop, ShopRequest } from '../../contract/control.ts'
import { minPasswordLength } from '../../contract/users/secrets.ts'
import { useShopMutation } from '../foundation/connection/shopMutation.ts'
import { isValidPhone, phoneForApi, whatsappLink } from '../foundation/format/index.ts'
import {
  BottomSheet,
  Button,
  ButtonLink,
  DonePanel,
  FieldLabel,
  Form,
  PhoneField,
  SaveButton,
  Section,
  SegmentedChoice,
  Text,
  TextField,
} from '../foundation/kit/index.ts'
import { appDownloadLink, makeShopPassword, siteAddress, useHasAndroidApp } from './handover.ts'
import { TradeLinePicker } from './TradeLinePicker.tsx'

const newShopDefaults = {
  shop_name: '',
  city: '',
  owner_name: '',
  phone: '',
  password: '',
  locale: 'ur' as 'ur' | 'en',
  modules: null as string[] | null,
  request_id: null as string | null,
}
type NewShop = typeof newShopDefaults

const fromRequest = ({ id, shop_name, city, name, phone }: ShopRequest): NewShop => ({
  ...newShopDefaults,
  shop_name,
  city: city ?? '',
  owner_name: name,
  phone: phone.replace(/^0/, ''),
  password: makeShopPassword(),
  request_id: id,
})

export function NewShopSheet({
  request,
  onClose,
}: {
  request: ShopRequest | undefined
  onClose: () => void
}) {
  const [form, setForm] = useState(() => (request ? fromRequest(request) : newShopDefaults))
  const opening = useShopMutation('POST', () => '/api/v1/admin/shops')
  const field = <Name extends keyof NewShop>(name: Name) => ({
    value: form[name],
    onChange: (value: NewShop[Name]) => setForm((before) => ({ ...before, [name]: value })),
  })
  const isComplete =
    form.shop_name.trim().length >= 2 &&
    form.owner_name.trim().length >= 2 &&
    isValidPhone(form.phone) &&
    form.password.length >= minPasswordLength
  const startAnew = () => {
    opening.reset()
    setForm(newShopDefaults)
  }
  return (
    <BottomSheet open onClose={onClose} title={opening.data ? 'admin.created' : 'admin.newShop'}>
      {opening.data ? (
        <OpenedShop shop={opening.data} password={opening.variables.password} onAnother={startAnew} />
      ) : (
        <Form
          onSubmit={() =>
            opening.mutate({ ...form, city: form.city || null, phone: phoneForApi(form.phone) })
          }
        >
          <TextField label="auth.shopName" help="admin.shopName" {...field('shop_name')} />
          <TextField label="auth.city" help="admin.city" {...field('city')} />
          <TextField label="admin.ownerName" help="admin.ownerName" {...field('owner_name')} />
          <PhoneField label="admin.ownerPhone" help="admin.ownerPhone" {...field('phone')} />
          <TextField
            label="admin.password"
            help="admin.password"
            dir="ltr"
            autoComplete="off"
            {...field('password')}
          />
          <div>
            <FieldLabel label="admin.language" help="admin.language" />
            <SegmentedChoice options={languages} {...field('locale')} />
          </div>
          <TradeLinePicker {...field('modules')} />
          <SaveButton
            write={opening}
            text="admin.newShop"
            icon={<Store size={20} />}
            disabled={!isComplete}
          />
        </Form>
      )}
    </BottomSheet>
  )
}

const languages = [
  { value: 'ur', text: 'docLang.ur' },
  { value: 'en', text: 'docLang.en' },
] as const

function OpenedShop({
  shop,
  password,
  onAnother,
}: {
  shop: CustomerShop
  password: string
  onAnother: () => void
}) {
  const message = [
    shop.name,
    'Veltora app',
    `Login: ${shop.owner_phone}`,
    `Password: ${password}`,
    siteAddress,
  ]
  if (useHasAndroidApp()) message.push(`Android app: ${appDownloadLink}`)
  return (
    <div className="space-y-3">
      <DonePanel title={{ en: shop.name }} />
      <Section title="admin.giveDetails" help="admin.giveDetails">
        <div dir="ltr" className="card space-y-1 p-4 text-center">
          <Text text="auth.phone" size="sm" align="center" tone="muted" />
          <p className="number pb-2 text-2xl font-bold select-all">{shop.owner_phone}</p>
          <Text text="auth.password" size="sm" align="center" tone="muted" />
          <p className="text-2xl font-bold break-all select-all">{password}</p>
        </div>
      </Section>
      <ButtonLink
        full
        icon={<MessageCircle size={20} />}
        text="admin.sendWhatsapp"
        href={whatsappLink(shop.owner_phone, message.join('\n'))}
      />
      <Button
        type="button"
        full
        variant="secondary"
        icon={<Plus size={20} />}
        text="admin.another"
        onClick={onAnother}
      />
    </div>
  )
}
