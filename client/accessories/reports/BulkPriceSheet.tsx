/*
 * Collects a price field, a percentage, an amount and a kind, and posts them as one request. The
 * request is built anew from the state in each render and has three uses: it is the body that is
 * sent, it decides whether the button is enabled, and its JSON is compared with that of the last
 * success. A changed request clears that memory, which makes saving possible again.
 */
import { useState } from 'react'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import {
  Alert,
  BottomSheet,
  FieldLabel,
  Form,
  NumberField,
  SaveButton,
  SegmentedChoice,
  Text,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { ItemKindChips } from '../form/ItemKindChips.tsx'
import { SideBySide } from '../form/MoreDetails.tsx'

/**
 * The values are sent to the server as `field`.
 */
const priceOptions = [
  { value: 'price', text: 'acc.price' },
  { value: 'wholesale_price', text: 'acc.wholesale' },
  { value: 'min_price', text: 'acc.minPrice' },
] as const

/** Changes one of the prices of all items, or of one kind. The typed values stay until the user leaves the page. */
export function BulkPriceSheet({ open, onClose }: { open: boolean; onClose: () => void }) {
  const { pick } = useUiLanguage()
  const [priceField, setPriceField] = useState<(typeof priceOptions)[number]['value']>('price')
  const [pct, setPct] = useState('')
  const [amount, setAmount] = useState('')
  const [kind, setKind] = useState('')
  // Empty text, "0" and text that isn't a number become null, and a blank kind becomes null too,
  // which stands for all items. With "10" typed as the percentage and nothing else, the request is
  // `{ field: 'price', pct: 10, amount: null, category: null }`.
  const request = {
    field: priceField,
    pct: Number(pct) || null,
    amount: Number(amount) || null,
    category: kind.trim() || null,
  }
  // The last request that succeeded. The user can't send it twice in a row, because the prices would be raised twice.
  const [lastRequest, setLastRequest] = useState('')
  // Comparing JSON works because the keys are written in the same order each time. "10" and "10.0"
  // give the same request, so retyping the number in another form doesn't enable the button.
  const isAlreadyApplied = lastRequest === JSON.stringify(request)
  // Sets state during rendering, so React renders again at once. The check for a non-empty
  // `lastRequest` ends this after one round. Going from 10 to 12 and back to 10 therefore allows
  // the same request again.
  if (lastRequest && !isAlreadyApplied) setLastRequest('')
  const changePrices = useShopMutation('POST', () => '/api/v1/accessories/bulk-price')
  // Removes the success message or error before the sheet is opened again. A request that is still
  // running isn't reset, so its result can still be shown. `lastRequest` is kept, so reopening the
  // sheet with unchanged values leaves the button disabled.
  const close = () => {
    if (!changePrices.isPending) changePrices.reset()
    onClose()
  }
  return (
    <BottomSheet open={open} onClose={close} title="acc.bulkPrice">
      <Form
        onSubmit={() =>
          changePrices.mutate(request, { onSuccess: () => setLastRequest(JSON.stringify(request)) })
        }
      >
        <div>
          <FieldLabel label="acc.bulkField" help="items.bulk.field" />
          <SegmentedChoice options={priceOptions} value={priceField} onChange={setPriceField} />
        </div>
        <SideBySide>
          <NumberField
            signed
            label="acc.bulkPct"
            help="items.bulk.pct"
            placeholder="10"
            value={pct}
            onChange={setPct}
          />
          <NumberField
            signed
            label="acc.bulkAmount"
            help="items.bulk.amount"
            value={amount}
            onChange={setAmount}
          />
        </SideBySide>
        <ItemKindChips
          hasAllChip
          label="acc.bulkScope"
          help="items.bulk.scope"
          value={kind}
          onChange={setKind}
        />
        <Text text="acc.bulkHint" size="sm" tone="muted" />
        {changePrices.data && (
          <Alert kind="success" text={{ en: `${pick('acc.bulkDone')}: ${changePrices.data.updated}` }} />
        )}
        <SaveButton
          mutation={changePrices}
          text="common.confirm"
          disabled={isAlreadyApplied || (!request.pct && !request.amount)}
        />
      </Form>
    </BottomSheet>
  )
}
