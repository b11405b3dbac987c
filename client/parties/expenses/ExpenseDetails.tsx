import type { Expense } from '../../../contract/money/expenses.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { ConfirmDelete } from '../../foundation/corrections/index.ts'
import { formatDate } from '../../foundation/format/index.ts'
import { BottomSheet, Button, KeyValueRow, MoneyAmount } from '../../foundation/kit/index.ts'

interface Props {
  expense: Expense
  onClose: () => void
  onEdit: () => void
  onVoid: () => void
}

export function ExpenseDetails({ expense, onClose, onEdit, onVoid }: Props) {
  const mayCorrect = useIsOwnerOrManager()
  return (
    <BottomSheet open onClose={onClose} title={{ en: expense.no }}>
      <div className="rounded-card border border-line bg-ground px-4 py-2">
        <KeyValueRow
          k="expense.amount"
          help="common.amount"
          v={<MoneyAmount value={expense.amount} tone="ink" />}
        />
        <KeyValueRow
          k="common.date"
          help="common.date"
          v={<span className="number">{formatDate(expense.date)}</span>}
        />
        {expense.description && (
          <KeyValueRow k="expense.description" help="expense.description" v={expense.description} />
        )}
      </div>
      {mayCorrect && (
        <div className="mt-4 space-y-2">
          <Button type="button" full variant="secondary" text="common.edit" onClick={onEdit} />
          <Button type="button" full variant="quietDanger" text="crud.cancelExpense" onClick={onVoid} />
        </div>
      )}
    </BottomSheet>
  )
}

export function VoidExpenseDialog({ expense, onClose }: Pick<Props, 'expense' | 'onClose'>) {
  const voidMutation = useShopMutation('POST', () => `/api/v1/expenses/${expense.id}/void`)
  return (
    <ConfirmDelete
      open
      onClose={onClose}
      title="crud.cancelExpense"
      name={<MoneyAmount value={expense.amount} tone="ink" />}
      warn="expense"
      reason
      onConfirm={(reason) => voidMutation.mutateAsync({ reason })}
    />
  )
}
