import { Plus, Wallet } from 'lucide-react'
import { memo, type ReactNode, useCallback, useState } from 'react'
import type { DayClosePreview, Expense } from '../../../contract/money/expenses.ts'
import { usePaginatedList } from '../../foundation/connection/paginatedLists.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { BillActions } from '../../foundation/corrections/index.ts'
import { ExportButtons } from '../../foundation/documents/index.ts'
import { formatDate, formatMoney } from '../../foundation/format/index.ts'
import {
  Column,
  Columns,
  DotSeparated,
  Figure,
  Figures,
  HelpButton,
  ListRow,
  MoneyAmount,
  PageHeader,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../help/terms.ts'
import type { TextKey } from '../../texts/index.ts'
import { DayCloseSheet } from './DayCloseSheet.tsx'
import { ExpenseDetails, VoidExpenseDialog } from './ExpenseDetails.tsx'
import { ExpenseForm, type ExpenseFormValues, emptyExpenseForm, expenseToFormValues } from './ExpenseForm.tsx'

type Sheet =
  | { name: 'form'; editedExpense?: Expense }
  | { name: 'details' | 'void'; expense: Expense }
  | { name: 'dayClose' }

/** Lists what the shop spends on anything except stock. In the evening, the cash drawer is counted here. */
export function ExpensesPage() {
  const categoriesQuery = useShopQuery('/api/v1/expenses/categories')
  const drawerQuery = useShopQuery('/api/v1/expenses/day-close/preview')
  const [sheet, setSheet] = useState<Sheet>()
  const [formValues, setFormValues] = useState<ExpenseFormValues>(emptyExpenseForm)
  const [countedAmount, setCountedAmount] = useState('')

  const openDetails = useCallback((expense: Expense) => setSheet({ name: 'details', expense }), [])
  const openEditForm = useCallback((editedExpense: Expense) => {
    setFormValues(expenseToFormValues(editedExpense))
    setSheet({ name: 'form', editedExpense })
  }, [])
  const closeSheet = () => {
    // Clear the form after an edit. Otherwise the old expense could be saved again as a new one.
    if (sheet?.name === 'form' && sheet.editedExpense) setFormValues(emptyExpenseForm)
    setSheet(undefined)
  }
  return (
    <>
      <PageHeader
        title="expense.title"
        help="expense.page"
        right={<ExportButtons path="/api/v1/exports/expenses" name="expenses" />}
      />
      <Columns split="narrow-wide">
        <Column isSticky>
          <div className="grid grid-cols-2 gap-3">
            <BigButton
              text="expense.new"
              icon={<Plus size={26} />}
              tone="bg-expense text-surface"
              isDefaultButton
              onClick={() => setSheet({ name: 'form' })}
            />
            <BigButton
              text="expense.dayClose"
              icon={<Wallet size={26} />}
              tone="border border-line bg-surface text-ink"
              help="expense.dayClose"
              onClick={() => setSheet({ name: 'dayClose' })}
            />
          </div>
          {(drawerQuery.data || !drawerQuery.error) && <DrawerToday drawer={drawerQuery.data} />}
        </Column>
        <Column>
          <ExpenseList onOpen={openDetails} onEdit={openEditForm} />
        </Column>
      </Columns>

      {sheet?.name === 'form' && (
        <ExpenseForm
          editedExpense={sheet.editedExpense}
          categoriesQuery={categoriesQuery}
          values={formValues}
          onChange={setFormValues}
          onClose={closeSheet}
          onSaved={() => {
            // Clear the form, unless the user is already typing the next expense: that can happen on a slow connection.
            setFormValues((current) =>
              current === formValues ? { ...emptyExpenseForm, category_id: formValues.category_id } : current,
            )
            setSheet((current) => (current === sheet ? undefined : current))
          }}
        />
      )}
      {sheet?.name === 'details' && (
        <ExpenseDetails
          expense={sheet.expense}
          onClose={closeSheet}
          onEdit={() => openEditForm(sheet.expense)}
          onVoid={() => setSheet({ name: 'void', expense: sheet.expense })}
        />
      )}
      {sheet?.name === 'void' && <VoidExpenseDialog expense={sheet.expense} onClose={closeSheet} />}
      {sheet?.name === 'dayClose' && (
        <DayCloseSheet
          countedAmount={countedAmount}
          onCount={setCountedAmount}
          onDayClosed={() => {
            setCountedAmount('')
            closeSheet()
          }}
          onClose={closeSheet}
        />
      )}
    </>
  )
}

interface ExpenseActions {
  onOpen: (expense: Expense) => void
  onEdit: (expense: Expense) => void
}

function ExpenseList(actions: ExpenseActions) {
  const expenses = usePaginatedList('/api/v1/expenses')
  return (
    <VirtualRows {...expenses} empty="expense.none" keyOf={({ id }) => id}>
      {(expense) => <ExpenseRow expense={expense} {...actions} />}
    </VirtualRows>
  )
}

// Memoized, so that scrolling through a long list renders each row only once.
const ExpenseRow = memo(({ expense, onOpen, onEdit }: { expense: Expense } & ExpenseActions) => {
  const { pick } = useUiLanguage()
  const mayCorrect = useIsOwnerOrManager()
  const { id, no, date, amount, description, staff_name, party_name, status } = expense
  const category = pick({ en: expense.category_name, ur: expense.category_name_ur })
  const isVoid = status === 'voided'
  return (
    <ListRow
      wrap
      voided={isVoid && 'del.deleted'}
      title={category}
      sub={
        <DotSeparated>
          <span className="number">{formatDate(date)}</span>
          {description}
          {staff_name}
          {party_name}
        </DotSeparated>
      }
      right={<MoneyAmount value={-amount} />}
      onClick={isVoid ? undefined : () => onOpen(expense)}
      actions={
        mayCorrect &&
        !isVoid && <BillActions kind="expense" id={id} no={no} canDelete onEdit={() => onEdit(expense)} />
      }
    />
  )
})

/**
 * Shows today's cash. Its space is reserved before the figures arrive, so that the expenses below don't move under the user's
 * finger.
 */
function DrawerToday({ drawer }: { drawer: DayClosePreview | undefined }) {
  const { pick } = useUiLanguage()
  const cashSinceMidnight = drawer?.since_midnight
  return (
    <Figures columns={2}>
      <Figure label="expense.in" help="expense.in" value={drawer && formatMoney(drawer.cash_in)} />
      <Figure label="expense.out" help="expense.out" value={drawer && formatMoney(drawer.cash_out)} />
      <Figure
        isMain
        label="expense.expected"
        help="expense.expected"
        value={drawer && formatMoney(drawer.expected)}
        note={
          cashSinceMidnight
            ? `${pick('expense.sinceMidnight')}: ${formatMoney(cashSinceMidnight)}`
            : undefined
        }
      />
    </Figures>
  )
}

interface BigButtonProps {
  text: TextKey
  icon: ReactNode
  tone: string
  help?: HelpTerm
  /** Enter presses this button after the page was opened with a function key. */
  isDefaultButton?: boolean
  onClick: () => void
}

function BigButton({ text, icon, tone, help, isDefaultButton, onClick }: BigButtonProps) {
  const { pick, cls } = useUiLanguage()
  return (
    <div className="relative">
      <button
        type="button"
        data-default-button={isDefaultButton}
        onClick={onClick}
        className={`flex min-h-24 w-full flex-col items-start justify-between gap-2 rounded-card p-4 text-start font-bold transition hover:shade active:scale-[0.985] ${cls('lg')} ${tone}`}
      >
        {icon}
        {pick(text)}
      </button>
      {help && (
        <div className="absolute end-1.5 top-1.5 flex">
          <HelpButton term={help} />
        </div>
      )}
    </div>
  )
}
