-- In `ledger_day`, the cash of older edits is still under the reason `reversal_of_…`. Move it to `correction_of_…`, where the
-- cash of newer edits is.
with edits as (
  select line.shop_id, line.day, line.cash_account_id, replace(line.money_reason, 'reversal_of_', 'correction_of_') as why,
    sum(line.debit_paisa) as debit, sum(line.credit_paisa) as credit
  from journal_entry entry
  join journal_line line on line.shop_id = entry.shop_id and line.entry_id = entry.id and line.account = 'cash'
  where entry.cause = 'correction' group by 1, 2, 3, 4
),
missing as (
  select edits.shop_id, edits.day, edits.cash_account_id, edits.why,
    debit - coalesce(debit_paisa, 0) as debit, credit - coalesce(credit_paisa, 0) as credit
  from edits left join ledger_day kept on kept.shop_id = edits.shop_id and kept.day = edits.day and kept.account = 'cash'
    and kept.why = edits.why and kept.cash_account_id = edits.cash_account_id
  where debit <> coalesce(debit_paisa, 0) or credit <> coalesce(credit_paisa, 0)
),
taken as (
  update ledger_day kept set debit_paisa = debit_paisa - debit, credit_paisa = credit_paisa - credit
  from missing
  where kept.shop_id = missing.shop_id and kept.day = missing.day and kept.account = 'cash'
    and kept.why = replace(missing.why, 'correction_of_', 'reversal_of_') and kept.cash_account_id = missing.cash_account_id
)
insert into ledger_day as kept (shop_id, day, account, why, cash_account_id, debit_paisa, credit_paisa, live_paisa)
select shop_id, day, 'cash', why, cash_account_id, debit, credit, 0 from missing
on conflict (shop_id, day, account, why, cash_account_id) do update set
  debit_paisa = kept.debit_paisa + excluded.debit_paisa, credit_paisa = kept.credit_paisa + excluded.credit_paisa;
