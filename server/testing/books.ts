import { expect } from 'vitest'
import { sql } from '../core/database/database.ts'
import { laterPayments } from '../money/debts.ts'
import { labChargesSql } from '../repairs/repair-sql.ts'
import { testApp } from './shop.ts'
import { listStockFaults, listWrongLots } from './stock-books.ts'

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
      where account.shop_id = ${shop} and hidden_at is not null
        and not exists (
          select from sale bill join sale edited on edited.shop_id = bill.shop_id and edited.id = bill.replaces_id
          where bill.shop_id = account.shop_id and bill.id = document_id and edited.cash_account_id = account.id
          union all
          select from purchase bill join purchase edited on edited.shop_id = bill.shop_id and edited.id = bill.replaces_id
          where bill.shop_id = account.shop_id and bill.id = document_id and edited.cash_account_id = account.id
        )
      group by account.shop_id, account.id, document_id, document_no having min(written_at) > hidden_at`)
    const wrongKhatas = await tx.list(sql`
      select name, balance_paisa, coalesce(sum(debit_paisa - credit_paisa), 0)::bigint as lines from party
      left join journal_line on journal_line.shop_id = party.shop_id and party_id = party.id
      where party.shop_id = ${shop} group by party.shop_id, party.id
      having balance_paisa <> coalesce(sum(debit_paisa - credit_paisa), 0)`)
    const wrongDebts = await tx.list(sql`
      select document_no from debt
      cross join lateral (
        select coalesce(sum(amount_paisa) filter (where not is_cover), 0) as allocated,
          coalesce(sum(amount_paisa) filter (where is_cover), 0) as covered
        from ${laterPayments} later where later.shop_id = debt.shop_id and later.document_id = debt.document_id
      ) paid
      cross join lateral (
        select coalesce(sum(use.amount_paisa), 0) as given,
          coalesce(bool_or((paid.party_id, paid.direction) is distinct from (debt.party_id, debt.direction)), false) as strayed
        from credit_use use left join debt paid on paid.shop_id = use.shop_id and paid.document_id = use.document_id
        where use.shop_id = debt.shop_id and credit_id = debt.document_id
      ) credit
      where shop_id = ${shop}
        and (settled_paisa <> allocated - given or covered_paisa <> covered or covered > abs(amount_paisa - settled_paisa)
          or strayed or (given > 0 and settled_paisa < amount_paisa) or (settled_paisa > amount_paisa and credit_since is null))`)
    // A payment must not pay more than its amount, a voided payment must pay nothing, and no payment may pay another party's
    // debt.
    const wrongPayments = await tx.list(sql`
      select payment.no from payment
      left join ${laterPayments} later on later.shop_id = payment.shop_id and payment_id = payment.id
      left join debt on debt.shop_id = later.shop_id and debt.document_id = later.document_id
      where payment.shop_id = ${shop} group by payment.shop_id, payment.id
      having allocated_paisa <> coalesce(sum(later.amount_paisa) filter (where not is_cover), 0)
        or open_paisa + coalesce(sum(later.amount_paisa), 0) > case when voided_at is null then payment.amount_paisa else 0 end
        or bool_or(debt.party_id <> payment.party_id)`)
    // A khata's balance must be the sum of its open documents and its free money. The party can't owe len-den and be owed len-den
    // at the same time.
    const wrongKhataParts = await tx.list(sql`
      with part as (
        select party_id, case direction when 'in' then 1 else -1 end * (due_paisa - credit_paisa) as paisa, null as loan
        from debt where shop_id = ${shop}
        union all
        select party_id, case direction when 'out' then 1 else -1 end * (amount_paisa - allocated_paisa - coalesce((
          select sum(amount_paisa) from cover where cover.shop_id = payment.shop_id and payment_id = payment.id
        ), 0)), case when open_paisa > 0 then direction end
        from payment where shop_id = ${shop} and voided_at is null
      )
      select name, balance_paisa, sum(paisa) as parts from party left join part on party_id = party.id
      where shop_id = ${shop} group by shop_id, id
      having balance_paisa <> coalesce(sum(paisa), 0) or count(distinct loan) > 1`)
    // A party must not have a credit and an open bill that the credit could pay.
    const unusedCredits = await tx.list(sql`
      select party_id, direction from debt where shop_id = ${shop} group by 1, 2
      having sum(credit_paisa) > 0 and sum(due_paisa) > 0`)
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
    expect({ wrongSuspense, unusedCredits }).toEqual({ wrongSuspense: [], unusedCredits: [] })
    expect(wrongPayments).toEqual([])
    expect(await listStockFaults(tx, shop)).toEqual([])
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
