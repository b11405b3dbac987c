import type { UseQueryResult } from '@tanstack/react-query'
import { useState } from 'react'
import type { ExpenseCategory } from '../../../contract/expenses.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { ConfirmDelete } from '../../foundation/corrections/index.ts'
import {
  Badge,
  BottomSheet,
  CardList,
  ChipButton,
  HelpButton,
  LoadState,
  SaveButton,
  TextField,
} from '../../foundation/kit/index.ts'
import { nameOf } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

interface Props {
  categories: UseQueryResult<ExpenseCategory[]>
  onClose: () => void
}

/** The built-in categories stay as they are; the shop's own can be renamed, and removed while nothing uses them. */
export function ExpenseCategories({ categories, onClose }: Props) {
  const { pick, cls } = useUiLanguage()
  const [renamed, setRenamed] = useState<ExpenseCategory>()
  const [deleted, setDeleted] = useState<ExpenseCategory>()
  const remove = useShopMutation('DELETE', (id: string) => `/api/v1/expenses/categories/${id}`, {
    body: () => undefined,
  })
  return (
    <BottomSheet open onClose={onClose} title="crud.categories">
      <div className="mb-2">
        <HelpButton term="expense.categories" />
      </div>
      {!categories.data && <LoadState error={categories.error} retry={categories.refetch} />}
      <CardList>
        {categories.data?.map((category) => (
          <div key={category.id} className="flex min-h-14 flex-wrap items-center gap-2 px-4 py-1.5">
            <bdi className={`me-auto font-semibold ${cls('md')}`}>{pick(nameOf(category))}</bdi>
            {category.is_global ? (
              <Badge text="catalogue.builtin" />
            ) : (
              <>
                <ChipButton text="catalogue.rename" onClick={() => setRenamed(category)} />
                <ChipButton
                  text="crud.delete"
                  tone="border-payable/30 bg-surface text-payable"
                  onClick={() => setDeleted(category)}
                />
              </>
            )}
          </div>
        ))}
      </CardList>
      {renamed && <RenameCategory category={renamed} onClose={() => setRenamed(undefined)} />}
      <ConfirmDelete
        open={deleted !== undefined}
        onClose={() => setDeleted(undefined)}
        name={deleted && pick(nameOf(deleted))}
        warn="expenseCategory"
        onConfirm={() => remove.mutateAsync(deleted!.id)}
      />
    </BottomSheet>
  )
}

function RenameCategory({ category, onClose }: { category: ExpenseCategory; onClose: () => void }) {
  const [typed, setTyped] = useState(category.name)
  const rename = useShopMutation('PATCH', () => `/api/v1/expenses/categories/${category.id}`)
  const name = typed.trim()
  return (
    <BottomSheet open onClose={onClose} title="catalogue.rename">
      <div className="space-y-4">
        <TextField
          label="catalogue.namePh"
          help="expense.categoryName"
          maxLength={80}
          value={typed}
          onChange={setTyped}
        />
        <SaveButton
          write={rename}
          disabled={!name}
          onClick={() => rename.mutate({ name }, { onSuccess: onClose })}
        />
      </div>
    </BottomSheet>
  )
}
