/*
 * Sets a password or a PIN for a user of a shop and shows the new value after the server has
 * accepted it. The parent component holds the person who asked, and gives that user's id to both
 * cards; without such a person, the id is `undefined` and the request names no user. Each card
 * keeps the typed value apart from the last saved one, so the input can be emptied while the
 * result stays on screen. The PIN card also loads the shop's credential history on demand.
 */
import { MessageCircle } from 'lucide-react'
import { useState } from 'react'
import type { CustomerShop, PasswordRequest } from '../../contract/control.ts'
import { maxPinLength, minPasswordLength, minPinLength } from '../../contract/users/secrets.ts'
import { useShopQuery } from '../foundation/connection/queries.ts'
import { useShopMutation } from '../foundation/connection/shopMutation.ts'
import { whatsappLink } from '../foundation/format/index.ts'
import {
  Badge,
  Button,
  ButtonLink,
  ErrorNote,
  Form,
  InlineButton,
  LoadState,
  Notice,
  Section,
  Text,
  TextField,
} from '../foundation/kit/index.ts'
import { CredentialList } from '../settings/sign-in/CredentialList.tsx'
import { siteAddress } from './handover.ts'

/** Sets a new password or PIN for the user who has asked for one. If nobody has asked, sets it for the shop's owner. */
export function PasswordAndPinSections({
  shop,
  requester: initialRequester,
}: {
  shop: CustomerShop
  requester: PasswordRequest | undefined
}) {
  // The prop only gives the starting value. After that, the state can go one way, from the
  // requester to `undefined`, which hides the notice and switches both cards to the owner. A later
  // change of the prop has no effect while the component stays mounted.
  const [requester, setRequester] = useState(initialRequester)
  return (
    <>
      <Section title="admin.ownerPassword" help="admin.ownerPassword">
        <div className="space-y-3">
          {requester && (
            <Notice title="admin.pwFor" testid="pw-for">
              <p className="flex flex-wrap items-center gap-x-3">
                <bdi className="font-bold">{requester.name}</bdi>
                <span className="number">{requester.phone}</span>
                <Badge text={`staff.roles.${requester.role}`} tone="ink" />
              </p>
              <InlineButton text="admin.pwForOwner" onClick={() => setRequester(undefined)} />
            </Notice>
          )}
          <PasswordCard shop={shop} userId={requester?.user_id} />
        </div>
      </Section>
      <Section title="cred.adminPin" help="cred.adminPin">
        <ShopPinCard shopId={shop.id} userId={requester?.user_id} />
      </Section>
    </>
  )
}

/**
 * The password or PIN that was just set, and the user's phone number. It is shown until the sheet is closed, and saved nowhere.
 */
interface SavedCredential {
  /**
   * Taken from the server's response, so it shows whose credential was set, even if the request
   * named no user.
   */
  phone: string
  /**
   * Taken from the input, because the success handlers read nothing but the phone number from the
   * response.
   */
  credential: string
}

/**
 * `dir="ltr"` keeps the phone number in front of the credential when the page runs from right to
 * left.
 */
const SavedCredentialLine = ({ phone, credential }: SavedCredential) => (
  <p dir="ltr" className="number text-lg font-bold break-all">{`${phone} · ${credential}`}</p>
)

/**
 * Saves the password and then offers it as a ready WhatsApp message. The save button stays
 * disabled while the password is shorter than `minPasswordLength`; spaces count, because the text
 * isn't trimmed.
 */
function PasswordCard({ shop, userId }: { shop: CustomerShop; userId: string | undefined }) {
  const [password, setPassword] = useState('')
  const [savedCredential, setSavedCredential] = useState<SavedCredential>()
  // The same address serves the owner and other users of the shop. The `user_id` in the body makes
  // the difference.
  const savePassword = useShopMutation('POST', () => `/api/v1/admin/shops/${shop.id}/owner-password`)
  // This function belongs to the render in which the form was submitted, so `password` is the
  // value that was sent, even if someone typed on during the request. The same holds for `pin` in
  // the other card.
  const onSuccess = ({ phone }: { phone: string }) => {
    setSavedCredential({ phone, credential: password })
    setPassword('')
  }
  // Stays `undefined` until the first save. The link that uses it is rendered under the same
  // condition, so it gets a finished text.
  const message =
    savedCredential &&
    [
      shop.name,
      'Veltora',
      `Login: ${savedCredential.phone}`,
      `New password: ${savedCredential.credential}`,
      siteAddress,
    ].join('\n')
  return (
    <Form focus={false} onSubmit={() => savePassword.mutate({ password, user_id: userId }, { onSuccess })}>
      <div className="grid grid-cols-[1fr_auto] items-end gap-2">
        <TextField
          label="admin.password"
          help="admin.newPassword"
          dir="ltr"
          autoComplete="off"
          data-secret
          value={password}
          onChange={setPassword}
        />
        <Button
          variant="secondary"
          text="common.save"
          disabled={password.length < minPasswordLength}
          loading={savePassword.isPending}
        />
      </div>
      <ErrorNote error={savePassword.error} />
      {savedCredential && (
        <Notice title="admin.pwSet" tone="ok">
          <SavedCredentialLine {...savedCredential} />
          <ButtonLink
            full
            size="md"
            icon={<MessageCircle size={20} />}
            text="admin.sendWhatsapp"
            href={whatsappLink(savedCredential.phone, message)}
          />
        </Notice>
      )}
    </Form>
  )
}

/**
 * Follows the same steps as `PasswordCard`, with its own mutation, so an error or a running save
 * in one card doesn't show in the other. The input drops everything except the digits 0 to 9 and
 * only then cuts to `maxPinLength`: "1-2" becomes "12", and the dash uses up no place. The history
 * button stands outside the form, so a click on it can't submit a PIN.
 */
function ShopPinCard({ shopId, userId }: { shopId: string; userId: string | undefined }) {
  const [pin, setPin] = useState('')
  const [savedCredential, setSavedCredential] = useState<SavedCredential>()
  // `CredentialHistory` is mounted only while this is true, so its query doesn't start before the
  // provider opens the list.
  const [showsHistory, setShowsHistory] = useState(false)
  const savePin = useShopMutation('POST', () => `/api/v1/admin/shops/${shopId}/owner-pin`)
  // Copies the PIN into the result before the input is emptied. The notice then stays until the
  // next successful save replaces it or the card unmounts.
  const onSuccess = ({ phone }: { phone: string }) => {
    setSavedCredential({ phone, credential: pin })
    setPin('')
  }
  return (
    <div data-testid="admin-cred" className="space-y-2">
      <Form focus={false} onSubmit={() => savePin.mutate({ pin, user_id: userId }, { onSuccess })}>
        <div className="grid grid-cols-[1fr_auto] items-end gap-2">
          <TextField
            label="cred.newPin"
            dir="ltr"
            inputMode="numeric"
            autoComplete="off"
            data-secret
            value={pin}
            onChange={(typedPin) => setPin(typedPin.replace(/[^0-9]/g, '').slice(0, maxPinLength))}
          />
          <Button
            variant="secondary"
            text="common.save"
            data-testid="admin-pin-save"
            disabled={pin.length < minPinLength}
            loading={savePin.isPending}
          />
        </div>
        <ErrorNote error={savePin.error} />
        {savedCredential && (
          <Notice title="cred.pinSet" tone="ok">
            <SavedCredentialLine {...savedCredential} />
          </Notice>
        )}
      </Form>
      <InlineButton
        text={showsHistory ? 'cred.hideHistory' : 'cred.history'}
        data-testid="admin-cred-history"
        onClick={() => setShowsHistory(!showsHistory)}
      />
      {showsHistory && <CredentialHistory shopId={shopId} />}
    </div>
  )
}

/**
 * Asks for the history of the whole shop, not of the one user whose PIN is being set, so the
 * request needs no user id.
 */
function CredentialHistory({ shopId }: { shopId: string }) {
  const { data, error, refetch } = useShopQuery(`/api/v1/admin/shops/${shopId}/credential-history`)
  // Data is checked before the error, so rows that are already loaded stay visible if a later
  // reload fails.
  if (data) return <CredentialList rows={data} />
  return error ? <LoadState error={error} retry={refetch} /> : <Text text="common.loading" tone="muted" />
}
