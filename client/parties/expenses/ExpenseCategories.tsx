import type { UseQueryResult } from '@tanstack/react-query'
import { useState } from 'react'
import type { ExpenseCategory } from '../../../contract/money/expenses.ts'
import { useShopMutation } from '../../foundation/connection/shopMutation.ts'
import { ConfirmDelete } from '../../foundation/corrections/index.ts'
import {
  Badge,
  BottomSheet,
  CardList,
  Form,
  HelpButton,
  InlineButton,
  ListRow,
  LoadState,
  SaveButton,
  TextField,
} from '../../foundation/kit/index.ts'
import { nameOf } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

interface Props {
  categoriesQuery: UseQueryResult<ExpenseCategory[]>
  onClose: () => void
}

/**
 * Lists the categories of expenses. The shop's own can be renamed, and deleted while no expense uses them. Built-in categories
 * can't be changed.
 */
export function ExpenseCategories({ categoriesQuery, onClose }: Props) {
  const { pick } = useUiLanguage()
  const [categoryToRename, setCategoryToRename] = useState<ExpenseCategory>()
  const [categoryToDelete, setCategoryToDelete] = useState<ExpenseCategory>()
  const deleteMutation = useShopMutation('DELETE', (id: string) => `/api/v1/expenses/categories/${id}`, {
    body: () => undefined,
  })
  return (
    <BottomSheet open onClose={onClose} title="crud.categories">
      <div className="mb-2">
        <HelpButton term="expense.categories" />
      </div>
      {!categoriesQuery.data && <LoadState error={categoriesQuery.error} retry={categoriesQuery.refetch} />}
      <CardList>
        {categoriesQuery.data?.map((category) => (
          <ListRow
            key={category.id}
            wrap
            title={pick(nameOf(category))}
            right={category.is_global && <Badge text="catalogue.builtin" />}
            actions={
              !category.is_global && (
                <div className="flex gap-4 pe-2">
                  <InlineButton text="catalogue.rename" onClick={() => setCategoryToRename(category)} />
                  <InlineButton
                    text="crud.delete"
                    tone="text-payable"
                    onClick={() => setCategoryToDelete(category)}
                  />
                </div>
              )
            }
          />
        ))}
      </CardList>
      {categoryToRename && (
        <RenameCategory category={categoryToRename} onClose={() => setCategoryToRename(undefined)} />
      )}
      <ConfirmDelete
        open={categoryToDelete !== undefined}
        onClose={() => setCategoryToDelete(undefined)}
        name={categoryToDelete && pick(nameOf(categoryToDelete))}
        warn="expenseCategory"
        onConfirm={() => deleteMutation.mutateAsync(categoryToDelete!.id)}
      />
    </BottomSheet>
  )
}

function RenameCategory({ category, onClose }: { category: ExpenseCategory; onClose: () => void }) {
  const [typedName, setTypedName] = useState(category.name)
  const renameMutation = useShopMutation('PATCH', () => `/api/v1/expenses/categories/${category.id}`)
  const name = typedName.trim()
  return (
    <BottomSheet open onClose={onClose} title="catalogue.rename">
      <Form onSubmit={() => renameMutation.mutate({ name }, { onSuccess: onClose })}>
        <TextField
          label="catalogue.namePh"
          help="expense.categoryName"
          maxLength={80}
          value={typedName}
          onChange={setTypedName}
        />
        <SaveButton mutation={renameMutation} disabled={!name} />
      </Form>
    </BottomSheet>
  )
}
