/*
 * Creates a shop together with its owner's sign-in, then shows the phone number and password that
 * the provider hands over. The form starts empty or is filled from a shop request. The create
 * mutation decides what the sheet shows: as soon as it has data, the result replaces the form, and
 * a reset brings the form back for another shop. The password in the result is taken from the
 * submitted values, which the mutation keeps in `variables`.
 */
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

/**
 * The casts shape the type `NewShop`, which is derived from this object. Without them, `locale`
 * would accept every string, and `modules` and `request_id` could hold nothing but `null`.
 */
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

/**
 * Turns a request into starting values for the form. One leading zero is cut from the phone
 * number: 0300 becomes 300, and 300 stays as it is. `request_id` goes to the server with the form,
 * which ties the new shop to its request.
 */
const newShopFromRequest = ({ id, shop_name, city, name, phone }: ShopRequest): NewShop => ({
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
  // React uses the initial function for the first render only. The generated password therefore
  // stays the same while the provider types, and a different `request` doesn't refill a sheet that
  // is already mounted.
  const [form, setForm] = useState(() => (request ? newShopFromRequest(request) : newShopDefaults))
  // On submit, an empty city is sent as `null` and the phone number passes through `phoneForApi`.
  // The other fields are sent as the form holds them.
  const createShop = useShopMutation('POST', () => '/api/v1/admin/shops')
  // Connects an input with the form field of the same name. The type parameter ties the value to
  // that field, so the language choice, for example, can set only 'ur' or 'en'.
  const fieldProps = <Name extends keyof NewShop>(name: Name) => ({
    value: form[name],
    // Builds on the previous state and not on `form`, so two changes before the next render don't
    // overwrite each other.
    onChange: (value: NewShop[Name]) => setForm((previous) => ({ ...previous, [name]: value })),
  })
  // Spaces around the names don't count here: " A " has one character and keeps the button
  // disabled. The trimming serves this check only and doesn't change the form. The password is
  // measured with its spaces.
  const isComplete =
    form.shop_name.trim().length >= 2 &&
    form.owner_name.trim().length >= 2 &&
    isValidPhone(form.phone) &&
    form.password.length >= minPasswordLength
  // The reset removes the mutation's data, which brings the form back. The defaults also set
  // `request_id` to `null`, so the next shop isn't tied to the request that opened the sheet, and
  // they leave the password empty.
  const startNewShop = () => {
    createShop.reset()
    setForm(newShopDefaults)
  }
  return (
    <BottomSheet open onClose={onClose} title={createShop.data ? 'admin.created' : 'admin.newShop'}>
      {createShop.data ? (
        <CreatedShop
          shop={createShop.data}
          password={createShop.variables.password}
          onNewShop={startNewShop}
        />
      ) : (
        <Form
          onSubmit={() =>
            createShop.mutate({ ...form, city: form.city || null, phone: phoneForApi(form.phone) })
          }
        >
          <TextField label="auth.shopName" help="admin.shopName" {...fieldProps('shop_name')} />
          <TextField label="auth.city" help="admin.city" {...fieldProps('city')} />
          <TextField label="admin.ownerName" help="admin.ownerName" {...fieldProps('owner_name')} />
          <PhoneField label="admin.ownerPhone" help="admin.ownerPhone" {...fieldProps('phone')} />
          <TextField
            label="admin.password"
            help="admin.password"
            dir="ltr"
            autoComplete="off"
            {...fieldProps('password')}
          />
          <div>
            <FieldLabel label="admin.language" help="admin.language" />
            <SegmentedChoice options={languageOptions} {...fieldProps('locale')} />
          </div>
          <TradeLinePicker {...fieldProps('modules')} />
          <SaveButton
            mutation={createShop}
            text="admin.newShop"
            icon={<Store size={20} />}
            disabled={!isComplete}
          />
        </Form>
      )}
    </BottomSheet>
  )
}

/**
 * `as const` keeps the values as the literals 'ur' and 'en', as the type of `locale` requires.
 */
const languageOptions = [
  { value: 'ur', text: 'docLang.ur' },
  { value: 'en', text: 'docLang.en' },
] as const

/**
 * Shows the phone number as the server returned it, not as it was typed, so the screen, the
 * message and the WhatsApp recipient all agree with the saved account.
 */
function CreatedShop({
  shop,
  password,
  onNewShop,
}: {
  shop: CustomerShop
  password: string
  onNewShop: () => void
}) {
  // Each entry becomes one line of the WhatsApp message. The array is built anew on each render,
  // so the `push` below can't add its line twice.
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
        onClick={onNewShop}
      />
    </div>
  )
}
