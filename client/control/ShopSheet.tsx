/*
 * Shows one customer's shop to the provider in a bottom sheet, where he can enter it, set
 * passwords, choose its trade lines and add branches. The sheet keeps the shop in its own state
 * and hands that copy to the sections. A section that gets an updated shop from the server passes
 * it up through `onChanged`, and the sheet is drawn again from it. Entering the shop works
 * differently: it changes the session and leaves the page.
 */
import { useMutation } from '@tanstack/react-query'
import { LogIn } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { CustomerShop, PasswordRequest } from '../../contract/control.ts'
import { apiPost, apiRequest } from '../foundation/connection/requests.ts'
import { useSession } from '../foundation/connection/session.ts'
import { useShopMutation } from '../foundation/connection/shopMutation.ts'
import {
  BottomSheet,
  Button,
  DotSeparated,
  ErrorNote,
  Form,
  SaveButton,
  Section,
  Text,
  TextField,
  WithHelp,
} from '../foundation/kit/index.ts'
import { useUiLanguage } from '../foundation/text/uiLanguage.ts'
import { PasswordAndPinSections } from './PasswordAndPinSections.tsx'
import { ShopBinCard } from './ShopBinCard.tsx'
import { TradeLinePicker } from './TradeLinePicker.tsx'

interface Props {
  shop: CustomerShop
  /** The user who has asked for a new password, if the sheet was opened from his request. */
  requester?: PasswordRequest | undefined
  onClose: () => void
}

/**
 * Everything that the provider can do for one customer. `requester`: the user who has asked for a new password, if the sheet was
 * opened from his request.
 */
export function ShopSheet({ shop: initialShop, requester, onClose }: Props) {
  const { pick } = useUiLanguage()
  // The prop is only the starting value. Later changes of the prop are ignored while the sheet
  // stays mounted, so the sections must report their results through `setShop` for the title and
  // the counts to follow.
  const [shop, setShop] = useState(initialShop)
  return (
    <BottomSheet open onClose={onClose} title={{ en: shop.name }}>
      <div className="space-y-5">
        <p dir="ltr" className="card px-4 py-3 text-sm">
          <DotSeparated>
            {shop.owner_name}
            <span className="number">{shop.owner_phone}</span>
            {`${shop.users} ${pick('admin.users')}`}
          </DotSeparated>
        </p>
        {!shop.deleted_at && (
          <>
            <EnterShop id={shop.id} />
            <PasswordAndPinSections shop={shop} requester={requester} />
            <TradeLines shop={shop} onChanged={setShop} />
            <NewBranch shop={shop} onChanged={setShop} />
          </>
        )}
        <ShopBinCard key={shop.deleted_at} shop={shop} onChanged={setShop} />
      </div>
    </BottomSheet>
  )
}

function EnterShop({ id }: { id: string }) {
  const navigate = useNavigate()
  // If either request fails, the mutation ends before the session is touched, and `ErrorNote`
  // below shows the error. `isPending` covers both requests.
  const enterShop = useMutation({
    async mutationFn() {
      await apiPost(`/api/v1/admin/shops/${id}/enter`)
      // Load the provider's rights in this shop before switching to it, so that he stays on this page if the request fails.
      const me = await apiRequest('GET', '/api/v1/me', undefined, { shopId: id })
      const { setMe, setActiveShop } = useSession.getState()
      // The rights and the active shop are set with no `await` between them and before the
      // navigation, so the start page opens with both in place.
      setMe(me)
      setActiveShop(id)
      navigate('/')
    },
  })
  return (
    <div className="space-y-2">
      <WithHelp help="admin.openShop">
        <Button
          type="button"
          full
          icon={<LogIn size={20} />}
          text="admin.openShop"
          loading={enterShop.isPending}
          onClick={() => enterShop.mutate()}
        />
      </WithHelp>
      <ErrorNote error={enterShop.error} />
    </div>
  )
}

interface ShopSectionProps {
  shop: CustomerShop
  onChanged: (shop: CustomerShop) => void
}

function TradeLines({ shop, onChanged }: ShopSectionProps) {
  // `null`: the shop has no list of its own, and trades all kinds of goods.
  const [modules, setModules] = useState(shop.modules_custom ? shop.modules : null)
  // Sends the whole list, not just the change, or `null` if the shop has no list and the picker
  // wasn't touched. For example, switching off laptops on such a shop sends `['accessories']`,
  // because the picker starts from laptops and accessories.
  const saveModules = useShopMutation('PATCH', () => `/api/v1/admin/shops/${shop.id}/modules`)
  return (
    <Form focus={false} onSubmit={() => saveModules.mutate({ modules }, { onSuccess: onChanged })}>
      <TradeLinePicker value={modules} onChange={setModules} />
      <SaveButton mutation={saveModules} variant="secondary" text="admin.saveModules" />
    </Form>
  )
}

function NewBranch({ shop, onChanged }: ShopSectionProps) {
  const [name, setName] = useState('')
  const [city, setCity] = useState('')
  const addBranch = useShopMutation('POST', () => `/api/v1/admin/shops/${shop.id}/branches`)
  // Runs only after the server has accepted the branch, so a refused request leaves the typed name
  // and city in the form for another try.
  const onSuccess = (updatedShop: CustomerShop) => {
    onChanged(updatedShop)
    setName('')
    setCity('')
  }
  return (
    <Section title="admin.addBranch" help="admin.addBranch">
      <Form focus={false} onSubmit={() => addBranch.mutate({ name, city: city || null }, { onSuccess })}>
        <Text text="admin.branchHint" size="sm" tone="muted" />
        <TextField label="auth.shopName" help="admin.branchName" value={name} onChange={setName} />
        <TextField label="auth.city" help="admin.city" value={city} onChange={setCity} />
        <SaveButton
          mutation={addBranch}
          variant="secondary"
          text="admin.addBranch"
          disabled={name.trim().length < 2}
        />
      </Form>
    </Section>
  )
}
