import { expect } from 'vitest'
import { sql } from '../core/database/database.ts'
import { testApp } from './shop.ts'

/** Fails unless a shop's books hold together: entries, stored balances, and every khata as the sum of its parts. */
export async function checkBooks(shop: string) {
  const { database } = await testApp()
  await database.transaction(async (tx) => {
    const unbalanced = await tx.list(sql`
      select entry_id from journal_line where shop_id = ${shop} group by entry_id having sum(debit_paisa) <> sum(credit_paisa)`)
    const accounts = await tx.list(sql`
      select name, balance_paisa, coalesce(sum(debit_paisa - credit_paisa), 0)::bigint as lines from cash_account account
      left join journal_line on journal_line.shop_id = account.shop_id and cash_account_id = account.id
      where account.shop_id = ${shop} group by account.shop_id, account.id
      having balance_paisa <> coalesce(sum(debit_paisa - credit_paisa), 0)`)
    const khatas = await tx.list(sql`
      select name, balance_paisa, coalesce(sum(debit_paisa - credit_paisa), 0)::bigint as lines from party
      left join journal_line on journal_line.shop_id = party.shop_id and party_id = party.id
      where party.shop_id = ${shop} group by party.shop_id, party.id
      having balance_paisa <> coalesce(sum(debit_paisa - credit_paisa), 0)`)
    const debts = await tx.list(sql`
      select document_no, settled_paisa, coalesce(sum(allocation.amount_paisa), 0)::bigint as allocated from debt
      left join allocation using (shop_id, document_id)
      where debt.shop_id = ${shop} group by debt.shop_id, document_id
      having settled_paisa <> coalesce(sum(allocation.amount_paisa), 0)`)
    // Free money is what a live payment was not set against. Open len-den is what of it neither was adjusted nor came back,
    // as len-den or as a plain payment.
    const parts = await tx.list(sql`
      with free as (
        select party_id, is_lending, open_paisa, case direction when 'out' then 1 else -1 end as side,
          amount_paisa - coalesce((
            select sum(amount_paisa) from allocation
            where allocation.shop_id = payment.shop_id and payment_id = payment.id
          ), 0) as paisa
        from payment where shop_id = ${shop} and voided_at is null
      )
      select name, balance_paisa from party
      where shop_id = ${shop} and (
        balance_paisa <> coalesce((select sum(side * paisa) from free where party_id = party.id), 0) + coalesce((
          select sum(case direction when 'in' then 1 else -1 end * (amount_paisa - settled_paisa)) from debt
          where debt.shop_id = party.shop_id and debt.party_id = party.id
        ), 0)
        or exists (select 1 from free where party_id = party.id and paisa < 0)
        or exists (
          select 1 from (
            select sum(side * paisa) as everything, coalesce(sum(side * paisa) filter (where is_lending), 0) as lent,
              sum(side * open_paisa) as open, max(side * open_paisa) as given, min(side * open_paisa) as taken
            from free where party_id = party.id
          ) sums
          where (given > 0 and taken < 0) or open <> case
            when lent > 0 then greatest(0, least(lent, everything))
            else least(0, greatest(lent, everything))
          end
        )
      )`)
    expect({ unbalanced, accounts, khatas, debts, parts }).toEqual({
      unbalanced: [],
      accounts: [],
      khatas: [],
      debts: [],
      parts: [],
    })
  })
}
