import { Plus, ReceiptText, Wallet } from 'lucide-react'
import { memo, type ReactNode, useCallback, useState } from 'react'
import type { DayClosePreview, Expense } from '../../../contract/expenses.ts'
import { useLongList } from '../../foundation/connection/longLists.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { BillActions } from '../../foundation/corrections/index.ts'
import { ExportButtons } from '../../foundation/documents/index.ts'
import { formatDate } from '../../foundation/format/index.ts'
import {
  Facts,
  HelpButton,
  ListRow,
  MoneyAmount,
  PageHeader,
  Text,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { TextKey } from '../../texts/index.ts'
import { DayCloseSheet } from './DayCloseSheet.tsx'
import { CancelExpense, ExpenseDetails } from './ExpenseDetails.tsx'
import { ExpenseForm, type ExpenseFormValues, emptyForm, formOf } from './ExpenseForm.tsx'

type Sheet =
  { name: 'form'; edited?: Expense } | { name: 'details' | 'cancel'; expense: Expense } | { name: 'dayClose' }

/** What the shop spends on other things than stock, and the count of the drawer at night. */
export function ExpensesPage() {
  const categories = useShopQuery(['exp-cats'], '/api/v1/expenses/categories')
  const drawer = useShopQuery(['day-preview'], '/api/v1/expenses/day-close/preview')
  const [sheet, setSheet] = useState<Sheet>()
  const [form, setForm] = useState<ExpenseFormValues>(emptyForm)
  const [counted, setCounted] = useState('')

  const open = useCallback((expense: Expense) => setSheet({ name: 'details', expense }), [])
  const edit = useCallback((edited: Expense) => {
    setForm(formOf(edited))
    setSheet({ name: 'form', edited })
  }, [])
  const close = () => {
    // What was typed for a new expense waits for its return. An old one left in the form would be saved twice.
    if (sheet?.name === 'form' && sheet.edited) setForm(emptyForm)
    setSheet(undefined)
  }
  return (
    <>
      <PageHeader
        title="expense.title"
        help="expense.page"
        right={<ExportButtons path="/api/v1/exports/expenses" name="expenses" />}
      />
      <div className="space-y-4">
        <div className="grid grid-cols-2 gap-3">
          <BigButton
            text="expense.new"
            icon={<Plus size={26} />}
            tone="bg-expense text-surface"
            onClick={() => setSheet({ name: 'form' })}
          />
          <BigButton
            text="expense.dayClose"
            icon={<Wallet size={26} />}
            tone="border border-line bg-surface text-ink"
            help="expense.dayClose"
            onClick={() => {
              // The cash is counted against what the drawer holds now: other tills went on since this page was opened.
              void drawer.refetch()
              setSheet({ name: 'dayClose' })
            }}
          />
        </div>
        {(drawer.data || !drawer.error) && <DrawerToday drawer={drawer.data} />}
        <ExpenseList onOpen={open} onEdit={edit} />
      </div>

      {sheet?.name === 'form' && (
        <ExpenseForm
          edited={sheet.edited}
          categories={categories}
          values={form}
          onChange={setForm}
          onClose={close}
          onSaved={() => {
            // On a slow connection the user may have gone on to the next one: that stays as he typed it.
            setForm((current) =>
              current === form ? { ...emptyForm, category_id: form.category_id } : current,
            )
            setSheet((current) => (current === sheet ? undefined : current))
          }}
        />
      )}
      {sheet?.name === 'details' && (
        <ExpenseDetails
          expense={sheet.expense}
          onClose={close}
          onEdit={() => edit(sheet.expense)}
          onCancel={() => setSheet({ name: 'cancel', expense: sheet.expense })}
        />
      )}
      {sheet?.name === 'cancel' && <CancelExpense expense={sheet.expense} onClose={close} />}
      {sheet?.name === 'dayClose' && (
        <DayCloseSheet drawer={drawer} counted={counted} onCount={setCounted} onClose={close} />
      )}
    </>
  )
}

interface ExpenseActions {
  onOpen: (expense: Expense) => void
  onEdit: (expense: Expense) => void
}

function ExpenseList(actions: ExpenseActions) {
  const expenses = useLongList(['expenses'], '/api/v1/expenses')
  if (expenses.rows?.length === 0) {
    return (
      <div className="flex flex-col items-center gap-2 py-12 text-muted">
        <ReceiptText size={36} />
        <Text text="expense.none" tone="muted" align="center" />
      </div>
    )
  }
  return (
    <VirtualRows {...expenses} keyOf={({ id }) => id}>
      {(expense) => <ExpenseRow expense={expense} {...actions} />}
    </VirtualRows>
  )
}

// Remembered: scrolling through a long list draws each row once.
const ExpenseRow = memo(({ expense, onOpen, onEdit }: { expense: Expense } & ExpenseActions) => {
  const { pick } = useUiLanguage()
  const mayCorrect = useIsOwnerOrManager()
  const { id, no, date, amount, description, staff_name, party_name, status } = expense
  const category = pick({ en: expense.category_name, ur: expense.category_name_ur })
  const isVoid = status === 'voided'
  return (
    <div className={isVoid ? 'opacity-50' : ''}>
      <ListRow
        title={isVoid ? <s>{category}</s> : category}
        sub={
          <Facts>
            <span className="number">{formatDate(date)}</span>
            {description}
            {staff_name}
            {party_name}
          </Facts>
        }
        right={<MoneyAmount value={-amount} />}
        onClick={isVoid ? undefined : () => onOpen(expense)}
        actions={
          mayCorrect &&
          !isVoid && <BillActions kind="expense" id={id} no={no} canDelete onEdit={() => onEdit(expense)} />
        }
      />
    </div>
  )
})

/** Has its place from the start: when the figures come, no expense moves under the thumb. */
function DrawerToday({ drawer }: { drawer: DayClosePreview | undefined }) {
  const { pick, cls } = useUiLanguage()
  const figures: [TextKey, number | undefined][] = [
    ['expense.in', drawer?.cash_in],
    ['expense.out', drawer?.cash_out],
    ['expense.expected', drawer?.expected],
  ]
  return (
    <dl className="card grid grid-cols-2 gap-x-4 gap-y-2.5 px-4 py-3 wide:grid-cols-3">
      {figures.map(([text, amount]) => (
        <div
          key={text}
          className="last:col-span-2 last:flex last:justify-between last:border-t last:border-line last:pt-2.5 wide:last:col-span-1 wide:last:block wide:last:border-0 wide:last:pt-0"
        >
          <dt className={`flex items-center gap-1 text-muted ${cls('sm')}`}>
            {pick(text)}
            <HelpButton term={text} size="sm" />
          </dt>
          <dd>{amount === undefined ? '…' : <MoneyAmount value={amount} tone="ink" />}</dd>
        </div>
      ))}
    </dl>
  )
}

interface BigButtonProps {
  text: TextKey
  icon: ReactNode
  tone: string
  help?: string
  onClick: () => void
}

function BigButton({ text, icon, tone, help, onClick }: BigButtonProps) {
  const { pick, cls } = useUiLanguage()
  return (
    <div className="relative">
      <button
        type="button"
        onClick={onClick}
        className={`flex min-h-24 w-full flex-col items-start justify-between gap-2 rounded-card p-4 text-start font-bold transition active:scale-[0.985] ${cls('lg')} ${tone}`}
      >
        {icon}
        {pick(text)}
      </button>
      {help && (
        <div className="absolute end-3 top-3">
          <HelpButton term={help} />
        </div>
      )}
    </div>
  )
}
