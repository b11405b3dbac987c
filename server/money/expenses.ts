import type { Day } from '../../contract/days.ts'
import {
  CategoryChanges,
  type Expense,
  type ExpenseCategory,
  ExpenseCorrection,
  ExpenseRequest,
} from '../../contract/expenses.ts'
import { type Paisa, toPaisa, toRupees } from '../../contract/money.ts'
import { ReasonRequest } from '../../contract/payments.ts'
import { accountFor, findAccount } from '../books/cash-accounts.ts'
import { findParty } from '../books/khata.ts'
import { type Account, credit, debit, post, reverse } from '../books/ledger.ts'
import { note } from '../core/activity.ts'
import { listLong, noSql, removeUnused, type Sql, sql, type Transaction } from '../core/database.ts'
import { nextNumber } from '../core/numbers.ts'
import { Refusal } from '../core/refusal.ts'
import { type Asker, everyone, ownerOrManager, subject } from '../core/requests.ts'

/** Money spent that is no stock. What the owner takes for himself stands here too, but lowers no profit. */
export const expenses = subject((on) => {
  on.get('/expenses', { who: everyone }, (tx, asker) =>
    listExpenses(tx, asker.shop, sql`limit ${longestList}`),
  )
  on.post('/expenses', { who: everyone, body: ExpenseRequest, once: true }, addExpense)
  on.put('/expenses/:id', { who: ownerOrManager, body: ExpenseCorrection, once: true }, correctExpense)
  on.post('/expenses/:id/void', { who: ownerOrManager, body: ReasonRequest, once: true }, voidExpense)

  on.get('/expenses/categories', { who: everyone }, (tx, asker) => listCategories(tx, asker.shop))
  on.patch('/expenses/categories/:id', { who: everyone, body: CategoryChanges }, renameCategory)
  on.delete('/expenses/categories/:id', { who: everyone }, deleteCategory)
})

async function addExpense(tx: Transaction, asker: Asker, request: ReturnType<typeof ExpenseRequest.parse>) {
  const { id, no } = await bookExpense(tx, asker, {
    ...request,
    cash_account_id: (await accountFor(tx, asker.shop, asker.day, null)).id,
    date: asker.day,
  })
  await note(tx, asker, {
    action: 'create',
    entity: 'expense',
    ref: no,
    amountPaisa: toPaisa(request.amount),
  })
  return readExpense(tx, asker.shop, id)
}

interface NewExpense {
  category_id: string
  amount: number
  date: Day
  cash_account_id: string
  description: string | null
  notes?: string | null
  party_id?: string | null | undefined
  staff_user_id?: string | null | undefined
}

/** Saves an expense and takes its money from the account. A corrected one keeps its record and number. */
async function bookExpense(
  tx: Transaction,
  asker: Asker,
  expense: NewExpense,
  corrected?: { id: string; no: string },
) {
  const category = await findCategory(tx, asker.shop, expense.category_id)
  const account = await findAccount(tx, asker.shop, expense.cash_account_id)
  if (expense.party_id) await findParty(tx, asker.shop, expense.party_id)
  if (expense.staff_user_id) await findColleague(tx, asker, expense.staff_user_id)
  const amount = toPaisa(expense.amount)
  const no = corrected?.no ?? (await nextNumber(tx, asker.shop, 'expense', 'EXP'))
  const { id } = await tx.one<{ id: string }>(sql`
    insert into expense (shop_id, id, no, category_id, amount_paisa, day, description, notes, cash_account_id, staff_user_id,
      party_id, user_id)
    values (${asker.shop}, coalesce(${corrected?.id ?? null}::uuid, gen_random_uuid()), ${no}, ${category.id}, ${amount},
      ${expense.date}, ${expense.description}, ${expense.notes ?? null}, ${account.id}, ${expense.staff_user_id ?? null},
      ${expense.party_id ?? null}, ${asker.user.id})
    on conflict (shop_id, id) do update set category_id = excluded.category_id, amount_paisa = excluded.amount_paisa,
      day = excluded.day, description = excluded.description, notes = excluded.notes, cash_account_id = excluded.cash_account_id,
      staff_user_id = excluded.staff_user_id, party_id = excluded.party_id
    returning id`)
  const memo = [category.name, expense.description].filter(Boolean).join(' · ')
  await post(tx, asker, { type: 'expense', document: { id, no }, day: expense.date, memo }, [
    debit(accountOf(category.key), amount),
    credit({ cash: account.id, reason: 'expenses' }, amount),
  ])
  return { id, no }
}

/** The owner's own money is no cost, and goods that never enter stock have an account of their own. */
const accountOf = (key: string): Account =>
  key === 'owner_drawing' || key === 'purchases' ? key : `expense:${key}`

async function correctExpense(
  tx: Transaction,
  asker: Asker,
  { id, ...changes }: ReturnType<typeof ExpenseCorrection.parse> & { id: string },
) {
  const before = await lockExpense(tx, asker.shop, id)
  await reverse(tx, asker, id, { cause: 'edit', reason: 'corrected' })
  const expense = {
    ...changes,
    cash_account_id: changes.cash_account_id ?? before.cash_account_id,
    date: changes.date ?? before.day,
  }
  await bookExpense(tx, asker, expense, before)
  await note(tx, asker, {
    action: 'update',
    entity: 'expense',
    ref: before.no,
    amountPaisa: toPaisa(changes.amount),
  })
  return readExpense(tx, asker.shop, id)
}

async function voidExpense(tx: Transaction, asker: Asker, { id, reason }: { id: string; reason: string }) {
  const expense = await lockExpense(tx, asker.shop, id)
  await reverse(tx, asker, id, { cause: 'delete', reason })
  await tx.run(sql`
    update expense set voided_at = now(), voided_by = ${asker.user.id}, void_reason = ${reason}
    where shop_id = ${asker.shop} and id = ${id}`)
  await note(tx, asker, {
    action: 'void',
    entity: 'expense',
    ref: expense.no,
    amountPaisa: expense.amount_paisa,
  })
}

async function lockExpense(tx: Transaction, shop: string, id: string) {
  const expense = await tx.find<{
    id: string
    no: string
    day: Day
    cash_account_id: string
    amount_paisa: Paisa
    voided_at: Date | null
  }>(sql`
    select id, no, day, cash_account_id, amount_paisa, voided_at from expense where shop_id = ${shop} and id = ${id} for update`)
  if (!expense) throw new Refusal('not_found')
  if (expense.voided_at) throw new Refusal('already_voided')
  return expense
}

async function findColleague(tx: Transaction, asker: Asker, id: string) {
  const works = await tx.find(
    sql`select 1 as here from app_user where id = ${id} and business_id = ${asker.business}`,
  )
  if (!works) throw new Refusal('not_found')
}

// A phone can neither load nor show more. Older ones stand in the export.
const longestList = 1000

type ExpenseRow = Omit<Expense, 'amount'> & { amount_paisa: Paisa }

/** Newest first, deleted ones included. `which` narrows or cuts the list. */
export async function listExpenses(
  tx: Transaction,
  shop: string,
  limit: Sql,
  which: Sql = noSql,
): Promise<Expense[]> {
  const rows = await listLong<ExpenseRow>(
    tx,
    sql`
    select expense.id, no, category_id, category.key as category_key, category.name as category_name,
      category.name_ur as category_name_ur, amount_paisa, day as date,
      description, expense.notes, staff_user_id, staff.name as staff_name, party_id, party.name as party_name, cash_account_id,
      account.name as account_name, app_user.name as user_name,
      case when voided_at is null then 'posted' else 'voided' end as status
    from expense
    join expense_category category on category.id = category_id
    join cash_account account on account.shop_id = expense.shop_id and account.id = cash_account_id
    join app_user on app_user.id = expense.user_id
    left join app_user staff on staff.id = staff_user_id
    left join party on party.shop_id = expense.shop_id and party.id = party_id
    where expense.shop_id = ${shop} ${which}
    order by day desc, expense.created_at desc ${limit}`,
  )
  return rows.map(({ amount_paisa, ...expense }) => ({ ...expense, amount: toRupees(amount_paisa) }))
}

const readExpense = async (tx: Transaction, shop: string, id: string) =>
  (await listExpenses(tx, shop, noSql, sql`and expense.id = ${id}`))[0]

export const listCategories = (tx: Transaction, shop: string) =>
  tx.list<ExpenseCategory>(sql`
    select id, key, name, name_ur, shop_id is null as is_global from expense_category
    where shop_id = ${shop} or shop_id is null order by position, name`)

async function findCategory(tx: Transaction, shop: string, id: string): Promise<ExpenseCategory> {
  const category = (await listCategories(tx, shop)).find((known) => known.id === id)
  if (!category) throw new Refusal('not_found')
  return category
}

async function findOwnCategory(tx: Transaction, shop: string, id: string) {
  const category = await findCategory(tx, shop, id)
  if (category.is_global) throw new Refusal('built_in_category')
  return category
}

async function renameCategory(
  tx: Transaction,
  asker: Asker,
  { id, name }: { id: string; name: string },
): Promise<ExpenseCategory> {
  const category = await findOwnCategory(tx, asker.shop, id)
  await tx.run(
    sql`update expense_category set name = ${name}, name_ur = null where shop_id = ${asker.shop} and id = ${id}`,
  )
  await note(tx, asker, { action: 'update', entity: 'expense_category', ref: name })
  return { ...category, name, name_ur: null }
}

async function deleteCategory(tx: Transaction, asker: Asker, { id }: { id: string }) {
  const { name } = await findOwnCategory(tx, asker.shop, id)
  const removed = await removeUnused(
    tx,
    sql`delete from expense_category where shop_id = ${asker.shop} and id = ${id}`,
  )
  if (!removed) throw new Refusal('category_in_use', { name })
  await note(tx, asker, { action: 'delete', entity: 'expense_category', ref: name })
}
