import { expect } from 'vitest'
import { sql } from '../core/database/database.ts'
import { labChargesSql } from '../repairs/repair-sql.ts'
import { testApp } from './shop.ts'
import { listStockErrors, listWrongLots } from './stock-books.ts'

/**
 * Fails if the books of a shop contain an error. Each entry must balance, stored balances must match the ledger, each khata must
 * be the sum of its parts, and the stock value must match the goods.
 */
export async function checkBooks(shop: string) {
  const { database } = await testApp()
  await database.transaction(async (tx) => {
    const unbalancedEntries = await tx.list(sql`
      select entry_id from journal_line where shop_id = ${shop} group by entry_id having sum(debit_paisa) <> sum(credit_paisa)`)
    const wrongAccounts = await tx.list(sql`
      select name, balance_paisa, coalesce(sum(debit_paisa - credit_paisa), 0)::bigint as lines from cash_account account
      left join journal_line on journal_line.shop_id = account.shop_id and cash_account_id = account.id
      where account.shop_id = ${shop} group by account.shop_id, account.id
      having balance_paisa <> coalesce(sum(debit_paisa - credit_paisa), 0)`)
    // A deleted money account must get no new documents. Undoing or editing older documents is allowed.
    const entriesAfterDeletion = await tx.list(sql`
      select account.name, document_no from cash_account account
      join journal_line line on line.shop_id = account.shop_id and cash_account_id = account.id
      join journal_entry entry on entry.shop_id = line.shop_id and entry.id = entry_id
      where account.shop_id = ${shop} and deleted_at is not null
        and not exists (
          select from sale bill join sale edited on edited.shop_id = bill.shop_id and edited.id = bill.replaces_id
          where bill.shop_id = account.shop_id and bill.id = document_id and edited.cash_account_id = account.id
          union all
          select from purchase bill join purchase edited on edited.shop_id = bill.shop_id and edited.id = bill.replaces_id
          where bill.shop_id = account.shop_id and bill.id = document_id and edited.cash_account_id = account.id
        )
      group by account.shop_id, account.id, document_id, document_no having min(written_at) > deleted_at`)
    const wrongKhatas = await tx.list(sql`
      select name, balance_paisa, coalesce(sum(debit_paisa - credit_paisa), 0)::bigint as lines from party
      left join journal_line on journal_line.shop_id = party.shop_id and party_id = party.id
      where party.shop_id = ${shop} group by party.shop_id, party.id
      having balance_paisa <> coalesce(sum(debit_paisa - credit_paisa), 0)`)
    // The settled part of a debt must match its settlements. A document's credit must not pay other debts while the document
    // itself is unpaid.
    const wrongDebts = await tx.list(sql`
      select document_no, amount_paisa, settled_paisa, paid, used from debt
      cross join lateral (
        select coalesce(sum(amount_paisa) filter (where (document_id = debit_id) = (direction = 'in')), 0) as paid,
          coalesce(sum(amount_paisa) filter (where (document_id = debit_id) <> (direction = 'in')), 0) as used
        from settlement where settlement.shop_id = debt.shop_id and document_id in (debit_id, credit_id)
      ) part
      where shop_id = ${shop} and (settled_paisa <> paid - used or used > 0 and due_paisa > 0)`)
    // A live payment must have a debt of the same amount, and must not pay more than that. A voided payment must have no debt.
    const wrongPayments = await tx.list(sql`
      select payment.no from payment left join debt on debt.shop_id = payment.shop_id and document_id = payment.id
      where payment.shop_id = ${shop}
        and (coalesce(debt.amount_paisa, 0) <> case when voided_at is null then payment.amount_paisa else 0 end or credit_paisa > 0)`)
    // A khata's balance must be the sum of its debts. The party can't owe len-den and be owed len-den at the same time.
    const wrongKhataParts = await tx.list(sql`
      select name, balance_paisa, sum(paisa) as parts from party left join (
        select party_id, case direction when 'in' then 1 else -1 end * (due_paisa - credit_paisa) as paisa,
          case when document_type = 'lending' and due_paisa > 0 then direction end as lender
        from debt where shop_id = ${shop}
      ) part on party_id = party.id
      where shop_id = ${shop} group by shop_id, id
      having balance_paisa <> coalesce(sum(paisa), 0) or count(distinct lender) > 1`)
    // The account `suspense` has the money of open repairs: what customers have paid in advance, minus what labs have charged.
    const wrongSuspense = await tx.list(sql`
      with booked as (
        select document_id as id, sum(credit_paisa - debit_paisa) as paisa from journal_line line
        join journal_entry entry on entry.shop_id = line.shop_id and entry.id = entry_id
        where line.shop_id = ${shop} and account = 'suspense' group by 1
      ),
      held as (
        select id, no, advance_paisa - ${labChargesSql} as paisa from repair_job
        where shop_id = ${shop} and party_id is not null and closed_on is null
      )
      select id, no, booked.paisa as booked, held.paisa as held from booked full join held using (id)
      where coalesce(booked.paisa, 0) <> coalesce(held.paisa, 0)`)
    expect(wrongSuspense).toEqual([])
    expect(wrongPayments).toEqual([])
    expect(await listStockErrors(tx, shop)).toEqual([])
    expect(await listWrongLots(tx, shop)).toEqual([])
    expect({
      unbalancedEntries,
      wrongAccounts,
      entriesAfterDeletion,
      wrongKhatas,
      wrongDebts,
      wrongKhataParts,
    }).toEqual({
      unbalancedEntries: [],
      wrongAccounts: [],
      entriesAfterDeletion: [],
      wrongKhatas: [],
      wrongDebts: [],
      wrongKhataParts: [],
    })
  })
}
