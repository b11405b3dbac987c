import type { ExpenseCategory } from '../../contract/money/expenses.ts'
import { logActivity } from '../core/activity.ts'
import { deleteIfUnused, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'

/** Expense categories: the built-in ones, and the shop's own. */
export const expenseCategories = defineRoutes((on) => {
  on.get('/expenses/categories', { who: shopStaff }, (tx, asker) => listCategories(tx, asker.shop))
  on.patch('/expenses/categories/:id', { who: shopStaff }, renameCategory)
  on.delete('/expenses/categories/:id', { who: shopStaff }, deleteCategory)
})

export const listCategories = (tx: Transaction, shop: string) =>
  tx.list<ExpenseCategory>(sql`
    select id, key, name, name_ur, shop_id is null as is_global, case key
      -- Hide the category for lost stock: nobody pays money for a loss, and it is booked when the stock is corrected.
      when 'stock_loss' then true
      -- Hide the category for sales tax, unless the shop charges tax or still owes some to the government.
      when 'tax_payable' then not (
        select coalesce((settings ->> 'tax_enabled')::boolean, false) or (
          select coalesce(sum(credit_paisa - debit_paisa), 0) > 0 from journal_line
          where shop_id = shop.id and account = 'tax_payable' and cash_account_id is null and party_id is null
        ) from shop where id = ${shop}
      )
      else false
    end as is_hidden
    from expense_category where shop_id = ${shop} or shop_id is null order by position, name`)

export async function readCategory(tx: Transaction, shop: string, id: string): Promise<ExpenseCategory> {
  const category = (await listCategories(tx, shop)).find((row) => row.id === id)
  if (!category) throw new Refusal('not_found')
  return category
}

async function readCustomCategory(tx: Transaction, shop: string, id: string) {
  const category = await readCategory(tx, shop, id)
  if (category.is_global) throw new Refusal('built_in_category')
  return category
}

async function renameCategory(
  tx: Transaction,
  asker: Asker,
  { id, name }: RequestTo<'PATCH /expenses/categories/:id'>,
): Promise<ExpenseCategory> {
  const category = await readCustomCategory(tx, asker.shop, id)
  await tx.run(
    sql`update expense_category set name = ${name}, name_ur = null where shop_id = ${asker.shop} and id = ${id}`,
  )
  await logActivity(tx, asker, { action: 'update', entity: 'expense_category', ref: name })
  return { ...category, name, name_ur: null }
}

async function deleteCategory(
  tx: Transaction,
  asker: Asker,
  { id }: RequestTo<'DELETE /expenses/categories/:id'>,
) {
  const { name } = await readCustomCategory(tx, asker.shop, id)
  const isDeleted = await deleteIfUnused(
    tx,
    sql`delete from expense_category where shop_id = ${asker.shop} and id = ${id}`,
  )
  if (!isDeleted) throw new Refusal('category_in_use', { name })
  await logActivity(tx, asker, { action: 'delete', entity: 'expense_category', ref: name })
}
