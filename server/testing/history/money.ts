import type { ExpenseCategory } from '../../../contract/money/expenses.ts'
import { rawSql, sql } from '../../core/database/database.ts'
import { expectOk } from '../goods.ts'
import { csv, uploadSheet } from '../sheets.ts'
import { type Deed, type Deeds, reason, type Till, type Write } from './till.ts'

async function pay(till: Till, paymentFields: object) {
  const amount = till.amount(20_000)
  const defaults = {
    party_id: await till.pickParty(),
    direction: till.pick(['in', 'out']),
    amount,
    payment: till.chance(0.1) ? till.fromAbroad(amount) : till.payment(),
  }
  const answer = await till.byAnybody('POST /payments', { ...defaults, ...paymentFields }, { late: true })
  return { ...answer, undo: () => till.byManager('POST /payments/:id/void', { id: answer.body.id, reason }) }
}

const randomExpense = async (till: Till) => ({
  category_id: till.pick(await till.read<ExpenseCategory[]>('/expenses/categories')).id,
  amount: till.amount(3000),
})

/** Creates a deed that sends the given request for a random live payment or expense. */
const forLiveRecord =
  (
    table: 'payment' | 'expense',
    route: Write,
    createBody: (till: Till) => object | Promise<object> = () => ({ reason }),
  ): Deed =>
  async (till) => {
    const row = await till.pickRow(
      sql`select id from ${rawSql(table)} where ${till.inBranchSql} and voided_at is null order by no`,
    )
    return row && till.byManager(route, { id: row.id, ...(await createBody(till)) })
  }

/** Creates a deed that undoes an old balance or a transfer. These have no table of their own, only journal entries. */
const undoEntry =
  (type: 'opening_balance' | 'transfer', route: Write): Deed =>
  async (till) => {
    const entry = await till.pickRow(sql`
      select document_id as id from journal_entry where ${till.inBranchSql} and type = ${type} and not reversed order by (select min(id) from journal_line where entry_id = journal_entry.id)`)
    return entry && till.byManager(route, { id: entry.id, reason })
  }

export const moneyDeeds: Deeds = {
  payment: [4, (till) => pay(till, till.pick([{}, {}, { allocations: [] }]))],
  'payment of one bill': [
    3,
    async (till) => {
      const debt = await till.pickRow<{ party_id: string; direction: string; due_paisa: number }>(sql`
        select party_id, direction, due_paisa, document_type, document_id from debt
        where ${till.inBranchSql} and due_paisa > 0 and document_type in ('invoice', 'purchase') order by created_at, document_no`)
      if (!debt) return
      const { party_id, direction, due_paisa, ...document } = debt
      const amount = till.randomPart(due_paisa) || till.amount(90_000)
      return pay(till, { party_id, direction, amount, allocations: [{ ...document, amount }] })
    },
  ],
  'advance paid back': [
    2,
    async (till) => {
      const [party_id, advance] = [await till.pickParty(), till.amount(2000)]
      const repair = { party_id, device_desc: 'Redmi 12', fault_text: 'dead', advance }
      const { id } = await expectOk<{ id: string }>(till.owner.post('/repairs', repair))
      await expectOk(till.owner.post(`/repairs/${id}/status`, { status: 'returned_unrepaired' }))
      return till.byAnybody('POST /payments', {
        party_id,
        direction: 'out',
        amount: advance,
        allocations: [],
      })
    },
  ],
  'len-den': [2, (till) => pay(till, { purpose: 'lending', due_date: till.dueDay() })],
  'free money adjusted': [
    2,
    async (till) => till.byAnybody('POST /payments/settle/:party_id', { party_id: await till.pickParty() }),
  ],
  'payment edited': [
    2,
    forLiveRecord('payment', 'PUT /payments/:id', (till) => ({
      reason,
      amount: till.amount(20_000),
      date: till.pastDay(),
    })),
  ],
  'payment deleted': [5, forLiveRecord('payment', 'POST /payments/:id/void')],
  'old balance': [
    1,
    async (till) =>
      till.byManager('POST /ledger/parties/:id/opening-balance', {
        id: await till.pickParty(),
        party_owes: till.chance(0.5),
        amount: till.amount(9000),
        as_of: till.pastDay(),
      }),
  ],
  'old balance undone': [1, undoEntry('opening_balance', 'POST /ledger/opening-balances/:id/undo')],
  expense: [
    2,
    async (till) => {
      const answer = await till.byAnybody('POST /expenses', await randomExpense(till), { late: true })
      return {
        ...answer,
        undo: () => till.byManager('POST /expenses/:id/void', { id: answer.body.id, reason }),
      }
    },
  ],
  'expense edited': [
    2,
    forLiveRecord('expense', 'PUT /expenses/:id', async (till) => ({
      ...(await randomExpense(till)),
      date: till.pick([undefined, till.pastDay()]),
    })),
  ],
  'sheet of expenses or sales': [
    2,
    async (till) => {
      // Skip phones that another branch has had: the server may refuse to undo their sale.
      const isOnlyHereSql = sql`status = 'in_stock' and not exists (
        select from device other where other.shop_id <> device.shop_id and other.imei1 = device.imei1
      )`
      const unit = till.chance(0.6) && (await till.pickUnit(isOnlyHereSql))
      const [kind, file] = unit
        ? ['sales', csv('IMEI,Sale price,Paid,Date', `${unit.imei1},70000,70000,${till.pastDay()}`)]
        : ['expenses', csv('Date,Category,Amount', `${till.pastDay()},Tea and food,${till.amount(900)}`)]
      const answer = await uploadSheet(till, `import/${kind}`, file, { allow_below_cost: true })
      const [bulkImport] = await till.list(
        sql`select id from bulk_import where ${till.inBranchSql} order by at desc limit 1`,
      )
      return { ...answer, undo: () => till.byManager('POST /bulk/imports/:id/undo', { id: bulkImport!.id }) }
    },
  ],
  'expense deleted': [1, forLiveRecord('expense', 'POST /expenses/:id/void')],
  'opening money corrected': [
    1,
    async (till) =>
      till.byManager('PATCH /ledger/accounts/:id', {
        id: await till.pickAccount(),
        opening_balance: till.amount(9000),
      }),
  ],
  'bank account opened': [
    1,
    (till) =>
      till.byManager('POST /ledger/accounts', { kind: 'bank', name: `HBL ${till.integer(1_000_000)}` }),
  ],
  'money moved': [
    2,
    async (till) =>
      till.byManager('POST /ledger/transfers', {
        from_account_id: await till.pickAccount(),
        to_account_id: await till.pickAccount(),
        amount: till.amount(30_000),
      }),
  ],
  'move undone': [1, undoEntry('transfer', 'POST /ledger/groups/:id/reverse')],
}
