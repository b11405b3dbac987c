import type { Day } from '../../contract/days.ts'
import { type Expense, isNonExpense } from '../../contract/money/expenses.ts'
import { type Paisa, sumOf, toPaisa } from '../../contract/money.ts'
import { findOrCreateCashAccount, readOpenCashAccount } from '../books/cash-accounts.ts'
import { readKhata } from '../books/khata.ts'
import {
  type Account,
  credit,
  debit,
  postEntry,
  type ReversalResult,
  reverseEntries,
} from '../books/ledger.ts'
import { logActivity } from '../core/activity.ts'
import { firstOrNotFound, listViaJson, type Sql, sql, type Transaction } from '../core/database/database.ts'
import { allocateDocumentNumber } from '../core/document-numbers.ts'
import { column, table } from '../core/documents/content.ts'
import { formatDay } from '../core/documents/format.ts'
import { bilingualName, createPaper } from '../core/documents/paper.ts'
import { exportReport } from '../core/documents/reports.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { markVoided } from '../core/mark-voided.ts'
import { listInChunks, nextPageSql } from '../core/pagination.ts'
import { dayInPeriodSql } from '../core/periods.ts'
import { describeBackdatedRecord, describeEdit } from '../core/security-events.ts'
import { checkStateToken, stateTokenSql } from '../core/state-tokens.ts'
import { readCategory } from './expense-categories.ts'

/**
 * Money spent on anything but stock. What the owner takes for himself, and sales tax paid to the government, are listed here too,
 * but don't lower the profit.
 */
export const expenses = defineRoutes((on) => {
  on.get('/expenses', { who: shopStaff }, async (tx, asker, { before }) =>
    selectExpenses(tx, await nextPageSql(tx, asker.shop, 'expense', before)),
  )
  on.post('/expenses', { who: shopStaff, idempotent: true, acceptsLateWrites: true }, addExpense)
  on.put('/expenses/:id', { who: ownerOrManager, idempotent: true }, correctExpense)
  on.post('/expenses/:id/void', { who: ownerOrManager, idempotent: true }, voidExpense)
  on.get('/delete-check/expense/:id', { who: shopStaff }, checkExpenseDeletion)
  on.get('/exports/expenses', { who: shopStaff, toleratesChanges: true }, exportExpenses)
})

/** Saves an expense and books it. `chosenAccountId`: the account that paid it. Default: the main cash drawer. */
export async function addExpense(
  tx: Transaction,
  asker: Asker,
  request: RequestTo<'POST /expenses'>,
  chosenAccountId?: string,
) {
  const category = await readCategory(tx, asker.shop, request.category_id)
  const amount = toPaisa(request.amount)
  const accountId = chosenAccountId ?? (await findOrCreateCashAccount(tx, asker.shop, asker.day, null))
  const no = await allocateDocumentNumber(tx, asker.shop, 'expense', 'EXP')
  const { id } = await tx.one<{ id: string }>(sql`
    insert into expense (shop_id, no, category_id, amount_paisa, day, description, cash_account_id, user_id)
    values (${asker.shop}, ${no}, ${category.id}, ${amount}, ${asker.day}, ${request.description}, ${accountId}, ${asker.user.id})
    returning id`)
  await bookExpense(tx, asker, id)
  await logActivity(tx, asker, {
    action: 'create',
    entity: 'expense',
    ref: no,
    amount_paisa: amount,
    security: describeBackdatedRecord(asker, { type: 'expense', id }),
  })
  return readExpense(tx, asker.shop, id)
}

/** Posts a saved expense to the books: the money leaves the expense's account. */
async function bookExpense(tx: Transaction, asker: Asker, id: string, reversalResult?: ReversalResult) {
  const expense = await tx.one<{
    no: string
    day: Day
    amount_paisa: Paisa
    cash_account_id: string
    category_key: string
    memo: string
  }>(sql`
    select no, day, amount_paisa, cash_account_id, category.key as category_key,
      concat_ws(' · ', category.name, description) as memo
    from expense join expense_category category on category.id = category_id
    where expense.shop_id = ${asker.shop} and expense.id = ${id}`)
  const { no, day, memo, amount_paisa: amount } = expense
  await postEntry(tx, asker, { type: 'expense', document: { id, no }, day, replaces: reversalResult, memo }, [
    debit(ledgerAccountFor(expense.category_key), amount),
    credit({ cash: expense.cash_account_id, reason: 'expenses' }, amount),
  ])
}

/** The ledger account of a category. Some categories, such as the owner's drawings, aren't expenses. */
const ledgerAccountFor = (categoryKey: string): Account =>
  categoryKey === 'purchases' || isNonExpense(categoryKey) ? categoryKey : `expense:${categoryKey}`

/** A corrected expense keeps its record and number; its entries in the books are reversed and posted again. */
async function correctExpense(
  tx: Transaction,
  asker: Asker,
  { id, expense_token, ...changes }: RequestTo<'PUT /expenses/:id'>,
) {
  const previousRow = await readLiveExpense(tx, asker.shop, id)
  const previousExpense = await readExpense(tx, asker.shop, id)
  checkStateToken(expense_token, previousExpense.expense_token)
  const category = await readCategory(tx, asker.shop, changes.category_id)
  const accountId = changes.cash_account_id ?? previousRow.cash_account_id
  // The expense may stay on the account that paid it, even if that account was deleted since. Any other account must be open.
  if (accountId !== previousRow.cash_account_id) await readOpenCashAccount(tx, asker.shop, accountId)
  if (changes.party_id) await readKhata(tx, asker.shop, changes.party_id)
  if (changes.staff_user_id) await checkStaffMember(tx, asker, changes.staff_user_id)
  const amount = toPaisa(changes.amount)
  const day = changes.date ?? previousRow.day

  const reversalResult = await reverseEntries(tx, asker, id, {
    kind: 'correction',
    reason: 'corrected',
    replacement_day: day,
  })
  await tx.run(sql`
    update expense set category_id = ${category.id}, amount_paisa = ${amount}, day = ${day},
      description = ${changes.description}, notes = ${changes.notes}, cash_account_id = ${accountId},
      staff_user_id = ${changes.staff_user_id ?? null}, party_id = ${changes.party_id ?? null}
    where shop_id = ${asker.shop} and id = ${id}`)
  await bookExpense(tx, asker, id, reversalResult)
  const correctedExpense = await readExpense(tx, asker.shop, id)
  const edit = describeEdit(pickComparedFields(previousExpense), pickComparedFields(correctedExpense))
  await logActivity(tx, asker, {
    action: 'update',
    entity: 'expense',
    ref: previousRow.no,
    amount_paisa: amount,
    security: (edit.before ?? edit.after) !== null && {
      ...describeReversedExpense(previousExpense),
      ...edit,
      // Positive is good for the shop: it has spent less than before.
      amount_paisa: previousRow.amount_paisa - amount,
    },
  })
  return correctedExpense
}

const pickComparedFields = (expense: Expense) => ({
  category: expense.category_name,
  description: expense.description,
  staff: expense.staff_name,
  party: expense.party_name,
  account: expense.account_name,
  day: formatDay(expense.date),
  amount: expense.amount,
})

/** What the owner's security list says about an expense that was edited or deleted. */
const describeReversedExpense = ({ id, no, category_name, description }: Expense) =>
  ({
    kind: 'reversal',
    label: [category_name, description].filter(Boolean).join(' · '),
    ref: no,
    link: { type: 'expense', id },
  }) as const

async function checkStaffMember(tx: Transaction, asker: Asker, userId: string) {
  await tx.read(sql`select 1 as here from app_user where id = ${userId} and business_id = ${asker.business}`)
}

export async function voidExpense(
  tx: Transaction,
  asker: Asker,
  { id, reason }: RequestTo<'POST /expenses/:id/void'>,
) {
  const { no, amount_paisa } = await readLiveExpense(tx, asker.shop, id)
  const security = { ...describeReversedExpense(await readExpense(tx, asker.shop, id)), reason }
  await reverseEntries(tx, asker, id, { kind: 'void', reason })
  await markVoided(tx, asker, 'expense', id, reason)
  await logActivity(tx, asker, { action: 'void', entity: 'expense', ref: no, amount_paisa, security })
}

/** Screens ask this before they delete an expense. An expense can always be deleted. */
async function checkExpenseDeletion(
  tx: Transaction,
  asker: Asker,
  { id }: RequestTo<'GET /delete-check/expense/:id'>,
) {
  await readExpense(tx, asker.shop, id)
  return { ok: true, blockers: [] }
}

interface StoredExpense {
  no: string
  day: Day
  cash_account_id: string
  amount_paisa: Paisa
  voided_at: Date | null
}

async function readLiveExpense(tx: Transaction, shop: string, id: string): Promise<StoredExpense> {
  const expense = await tx.read<StoredExpense>(sql`
    select no, day, cash_account_id, amount_paisa, voided_at from expense
    where shop_id = ${shop} and id = ${id}`)
  if (expense.voided_at) throw new Refusal('already_voided')
  return expense
}

const newestFirstSql = sql`order by day desc, expense.created_at desc, expense.id`

async function readExpense(tx: Transaction, shop: string, id: string): Promise<Expense> {
  return firstOrNotFound(await selectExpenses(tx, sql`expense.shop_id = ${shop} and expense.id = ${id}`))
}

const expenseTokenSql =
  stateTokenSql(sql`json_build_array(category_id, amount_paisa, day, description, expense.notes, cash_account_id,
  staff_user_id, party_id)`)

const selectExpenses = (tx: Transaction, filter: Sql, accountNameSql = sql`account.name`) =>
  listViaJson<Expense>(
    tx,
    sql`
    select expense.id, no, category_id, category.key as category_key, category.name as category_name,
      category.name_ur as category_name_ur, rupees(amount_paisa) as amount, day as date, description, expense.notes,
      staff_user_id, staff.name as staff_name, party_id, party.name as party_name, cash_account_id,
      ${accountNameSql} as account_name, app_user.name as user_name, ${expenseTokenSql} as expense_token,
      case when voided_at is null then 'posted' else 'voided' end as status
    from expense
    join expense_category category on category.id = category_id
    join cash_account account on account.shop_id = expense.shop_id and account.id = cash_account_id
    join app_user on app_user.id = expense.user_id
    left join app_user staff on staff.id = staff_user_id
    left join party on party.shop_id = expense.shop_id and party.id = party_id
    where ${filter}`,
  )

async function exportExpenses(tx: Transaction, asker: Asker, query: RequestTo<'GET /exports/expenses'>) {
  const { shop } = asker
  const liveRows = await listInChunks(
    tx,
    sql`
      select id from expense
      where shop_id = ${shop} and voided_at is null and ${dayInPeriodSql(query)} ${newestFirstSql}`,
    (ids) =>
      selectExpenses(
        tx,
        sql`expense.shop_id = ${shop} and expense.id = any(${ids}::uuid[]) ${newestFirstSql}`,
        query.lang === 'ur' ? sql`coalesce(account.name_ur, account.name)` : undefined,
      ),
  )
  const filterByCategory = (key: string) => liveRows.filter(({ category_key }) => category_key === key)
  const [drawings, taxPayments] = [filterByCategory('owner_drawing'), filterByCategory('tax_payable')]
  const shopExpenses = liveRows.filter(({ category_key }) => !isNonExpense(category_key))
  const paper = await createPaper(tx, asker, query)
  const formatSum = (rows: Expense[]) => paper.formatPaisa(sumOf(rows, ({ amount }) => toPaisa(amount)))
  const totalRows = [{ name: { en: 'Total', ur: 'کل' }, rows: shopExpenses }]
  const summaryText = {
    en: `The shop spent ${formatSum(shopExpenses)}.`,
    ur: `دکان کا خرچہ ${formatSum(shopExpenses)} ہوا۔`,
  }
  if (drawings.length) {
    totalRows.push({ name: { en: 'Owner took', ur: 'مالک نے لیا' }, rows: drawings })
    summaryText.en += ` Apart from that, the owner took ${formatSum(drawings)}.`
    summaryText.ur += ` اس کے علاوہ مالک نے ${formatSum(drawings)} لیے۔`
  }
  if (taxPayments.length) {
    totalRows.push({
      name: { en: 'Sales tax paid to the government', ur: 'حکومت کو جمع کرایا سیلز ٹیکس' },
      rows: taxPayments,
    })
    summaryText.en += ` ${formatSum(taxPayments)} of sales tax went to the government.`
    summaryText.ur += ` سیلز ٹیکس کے ${formatSum(taxPayments)} حکومت کو جمع کرائے گئے۔`
  }
  return exportReport(paper, {
    title: { en: 'Expenses', ur: 'خرچے' },
    period: query,
    content: [
      table(
        liveRows,
        [
          column('code', 'No.', 'نمبر', (row) => row.no),
          column('day', 'Date', 'تاریخ', (row) => row.date),
          column('text', 'Category', 'قسم', (row) => bilingualName(row.category_name, row.category_name_ur)),
          column('text', 'Details', 'تفصیل', (row) => row.description),
          column('text', 'Who', 'کس کو', (row) => row.staff_name ?? row.party_name),
          column('text', 'Account', 'اکاؤنٹ', (row) => row.account_name),
          column('rupees', 'Amount', 'رقم', (row) => row.amount, { total: 'sum' }),
          column('text', 'Entered by', 'کس نے لکھا', (row) => row.user_name),
        ],
        { totals: totalRows },
      ),
    ],
    result: summaryText,
  })
}
