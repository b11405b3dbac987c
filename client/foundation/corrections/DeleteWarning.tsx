import { TriangleAlert } from 'lucide-react'
import type { VoidableKind } from '../../../contract/corrections.ts'
import { Text } from '../kit/index.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'

/** Everything that can be deleted, voided, reversed or cancelled. Each kind has its own warning. */
export type DeleteKind =
  | VoidableKind
  | 'party'
  | 'accessory'
  | 'oldStock'
  | 'cashAccount'
  | 'expenseCategory'
  | 'catalogue'
  | 'held'
  | 'labTrip'
  | 'stockAdjust'
  | 'cashTransfer'
  | 'loan'
  | 'branchTransfer'
  | 'installment'

/** For these kinds, the warning also says what happens to the money. */
const kindsWithMoney: DeleteKind[] = [
  'sale',
  'purchase',
  'repair',
  'payment',
  'lending',
  'exchange',
  'saleReturn',
  'purchaseReturn',
]

/**
 * Shows what a delete will do, with an example. The text `del.orTheBank` adds that money which went through a bank or wallet is
 * corrected there, not in the galla.
 */
export function DeleteWarning({ kind }: { kind: DeleteKind }) {
  const { ur, pick, cls, dir } = useUiLanguage()
  const size = ur ? cls('sm') : 'text-sm'
  return (
    <div
      data-testid="delete-warning"
      dir={dir}
      className="space-y-1.5 rounded-control border border-payable/30 bg-payable-tint px-4 py-3"
    >
      <div className="flex items-center gap-2 text-payable">
        <TriangleAlert size={18} className="shrink-0" />
        <Text text="del.whatHappens" tone="payable" bold />
      </div>
      <p className={`font-semibold text-ink ${size}`}>{pick(`del.${kind}.effect`)}</p>
      {kindsWithMoney.includes(kind) && <p className={`text-ink ${size}`}>{pick('del.orTheBank')}</p>}
      <p className={`text-muted ${size}`}>
        <b>{pick('del.example')}</b>: {pick(`del.${kind}.example`)}
      </p>
    </div>
  )
}
