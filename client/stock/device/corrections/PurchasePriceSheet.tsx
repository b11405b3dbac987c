import { useState } from 'react'
import { toPaisa, toRupees } from '../../../../contract/money.ts'
import { minCorrectionReasonLength } from '../../../../contract/reasons.ts'
import { useShopMutation } from '../../../foundation/connection/shopMutation.ts'
import { formatMoney, formatNumber } from '../../../foundation/format/index.ts'
import {
  AmountField,
  BottomSheet,
  ChoiceCards,
  Form,
  KeyValueRow,
  MoneyAmount,
  Notice,
  SaveButton,
  Text,
  TextField,
  useReason,
  WithHelp,
} from '../../../foundation/kit/index.ts'
import { fillIn } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import type { DeviceSheetProps } from '../actions.ts'

/**
 * `paid`: the price was typed wrong, so the money that was paid is corrected, too. `khata`: the price has really changed, so the
 * difference goes on the seller's khata.
 */
const correctionModes = ['paid', 'khata'] as const
type CorrectionMode = (typeof correctionModes)[number]

const modeHints = {
  paid: 'purchase.costFix.mode.paidHint',
  khata: 'purchase.costFix.toKhata',
} as const

/**
 * `billPrice`: the price on the bill. The unit's cost can differ from it, because it includes a share of discounts and freight.
 */
export function PurchasePriceSheet({
  unit,
  billPrice: latestPrice,
  onClose,
}: DeviceSheetProps & { billPrice: number }) {
  // Keep the old price while the sheet is open: `latestPrice` already changes when the correction is saved.
  const [billPrice] = useState(latestPrice)
  const [price, setPrice] = useState(String(billPrice))
  const [mode, setMode] = useState<CorrectionMode>()
  const { reason, isMissing: isReasonMissing, field: reasonField } = useReason(minCorrectionReasonLength)
  const correctPrice = useShopMutation('POST', () => '/api/v1/purchases/cost')

  const difference = price === '' ? 0 : toRupees(toPaisa(Number(price)) - toPaisa(billPrice))
  const save = () =>
    mode &&
    correctPrice.mutate({ device_id: unit.id, cost: Number(price), reason, mode }, { onSuccess: onClose })
  return (
    <BottomSheet open onClose={onClose} title="purchase.costFix.title">
      <Form onSubmit={save}>
        <WithHelp help="purchase.costFix">
          <Text text="purchase.costFix.hint" tone="muted" />
        </WithHelp>
        <KeyValueRow k="purchase.costFix.now" v={<MoneyAmount value={billPrice} tone="ink" />} />
        <AmountField
          label="purchase.costFix.new"
          help="purchase.costFix"
          autoFocus
          value={price}
          onChange={setPrice}
        />
        {difference !== 0 && (
          <ChoiceCards
            label="purchase.costFix.why"
            help="purchase.costFixWhy"
            options={correctionModes.map((mode) => ({
              value: mode,
              text: `purchase.costFix.mode.${mode}` as const,
              hint: modeHints[mode],
            }))}
            value={mode}
            onChange={setMode}
          />
        )}
        {difference !== 0 && mode && (
          <CorrectionEffect mode={mode} difference={difference} sellerName={unit.source_party_name ?? ''} />
        )}
        <TextField {...reasonField} help="stock.fixImeiReason" />
        <SaveButton mutation={correctPrice} disabled={!difference || !mode || isReasonMissing} />
      </Form>
    </BottomSheet>
  )
}

/**
 * Says what the correction does. `khata`: the difference goes on the seller's khata. `paid`: the money that was paid is corrected,
 * too.
 */
function CorrectionEffect({
  mode,
  difference,
  sellerName,
}: {
  mode: CorrectionMode
  difference: number
  sellerName: string
}) {
  const { pick } = useUiLanguage()
  const direction = difference > 0 ? 'more' : 'less'
  // The texts about cash already contain "Rs.", so `n` must not.
  const amountText = (mode === 'khata' ? formatMoney : formatNumber)(Math.abs(difference))
  return (
    <Notice tone={difference > 0 ? 'payable' : 'ok'}>
      {fillIn(
        pick(mode === 'khata' ? `purchase.costFix.${direction}` : `purchase.costFix.ofMoney.${direction}`),
        {
          n: amountText,
          who: sellerName,
        },
      )}
    </Notice>
  )
}
