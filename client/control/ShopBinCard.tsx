/*
 * Moves a shop to the bin or takes it out again, depending on whether `deleted_at` is set. The
 * move takes two steps, a button that opens a form and then the typed name of the shop, while the
 * restore needs one click. After either request, the shop from the response goes to `onChanged`.
 * These components keep no copy of it, so the card changes only when the parent passes the updated
 * shop back.
 */
import { ArchiveRestore, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { CustomerShop } from '../../contract/control.ts'
import { isSameName } from '../../contract/words/names.ts'
import { useShopMutation } from '../foundation/connection/shopMutation.ts'
import { formatDate } from '../foundation/format/index.ts'
import {
  Alert,
  Button,
  ErrorNote,
  Form,
  KeyValueRow,
  Notice,
  SaveButton,
  Section,
  TextField,
} from '../foundation/kit/index.ts'

interface Props {
  shop: CustomerShop
  /**
   * Given directly to the mutations as `onSuccess`, so its first argument is the server's
   * response.
   */
  onChanged: (shop: CustomerShop) => void
}

/** Moves a shop to the bin, or restores it. A shop in the bin keeps all its data, but nobody can sign in to it. */
export const ShopBinCard = (props: Props) =>
  props.shop.deleted_at ? <BinnedShopCard {...props} /> : <MoveToBin {...props} />

// Scrolls to the confirmation, because it opens at the end of a long sheet.
const bringIntoView = (box: HTMLElement | null) => box?.scrollIntoView({ block: 'end' })

/**
 * Keeps the confirmation and its inputs in local state. The button for the final step stays
 * disabled until `isSameName` accepts the typed name, and the server receives that name as well,
 * in `confirm_name`.
 */
function MoveToBin({ shop, onChanged }: Props) {
  // When this becomes true, the ref changes from `null` to `bringIntoView`, and React calls the
  // function once. It is defined outside the component and so stays the same function on each
  // render; an inline function would scroll again with every typed letter.
  const [isConfirming, setConfirming] = useState(false)
  const [typedName, setTypedName] = useState('')
  // Optional. It is trimmed on submit, and a blank text becomes `null`: " closed " is sent as
  // "closed", and two spaces are sent as `null`.
  const [reason, setReason] = useState('')
  const moveToBin = useShopMutation('POST', () => `/api/v1/admin/shops/${shop.id}/delete`)
  // Without the reset, the error of a failed attempt would still be there when the form opens
  // again. The typed name and the reason aren't cleared, so they reappear then.
  const cancel = () => {
    setConfirming(false)
    moveToBin.reset()
  }
  return (
    <div
      ref={isConfirming ? bringIntoView : null}
      data-testid="shop-bin"
      className="border-t border-line pt-4"
    >
      <Section title="admin.bin.title" help="admin.bin">
        {isConfirming ? (
          <Form
            onSubmit={() =>
              moveToBin.mutate(
                { confirm_name: typedName, reason: reason.trim() || null },
                { onSuccess: onChanged },
              )
            }
          >
            <Alert text="admin.bin.warn" />
            <TextField
              label="admin.bin.typeName"
              help="admin.bin.typeName"
              placeholder={shop.name}
              autoComplete="off"
              data-testid="bin-confirm"
              value={typedName}
              onChange={setTypedName}
            />
            <TextField
              label="admin.bin.reason"
              help="admin.bin.reason"
              maxLength={200}
              value={reason}
              onChange={setReason}
            />
            <ErrorNote error={moveToBin.error} />
            <div className="grid grid-cols-2 gap-2">
              <Button type="button" variant="secondary" text="common.cancel" onClick={cancel} />
              <Button
                variant="danger"
                text="admin.bin.confirm"
                data-testid="bin-delete"
                disabled={!isSameName(typedName, shop.name)}
                loading={moveToBin.isPending}
              />
            </div>
          </Form>
        ) : (
          <Button
            type="button"
            full
            variant="secondary"
            className="text-payable!"
            icon={<Trash2 size={20} />}
            text="admin.bin.delete"
            data-testid="shop-delete"
            onClick={() => setConfirming(true)}
          />
        )}
      </Section>
    </div>
  )
}

/**
 * Rendered only for a shop with `deleted_at`, so there is a date to show. The reason is optional
 * and is left out if it is empty.
 */
function BinnedShopCard({ shop, onChanged }: Props) {
  // There is no form around the button, so the request starts from its `onClick`. It sends an
  // empty object, because the shop's id in the address says all that is needed.
  const restoreShop = useShopMutation('POST', () => `/api/v1/admin/shops/${shop.id}/restore`)
  return (
    <div data-testid="shop-in-bin" className="space-y-3">
      <Notice title="admin.bin.inBin" help="admin.bin" tone="payable" icon={<Trash2 size={20} />} />
      <KeyValueRow k="admin.bin.since" v={<span className="number">{formatDate(shop.deleted_at)}</span>} />
      {shop.deleted_reason && (
        <p className="break-words">
          <bdi>{shop.deleted_reason}</bdi>
        </p>
      )}
      <SaveButton
        mutation={restoreShop}
        icon={<ArchiveRestore size={20} />}
        text="admin.bin.restore"
        data-testid="shop-restore"
        onClick={() => restoreShop.mutate({}, { onSuccess: onChanged })}
      />
    </div>
  )
}
