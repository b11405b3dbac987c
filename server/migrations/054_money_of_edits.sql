-- Changes how `ledger_day` sums up corrections: money that a correction takes back has the reason `correction_of_…`.
create or replace function add_to_ledger_day() returns trigger language plpgsql as $$
begin
  insert into ledger_day as kept
  select line.shop_id, part.day, line.account, part.why, line.cash_account_id, sum(part.debit), sum(part.credit), sum(part.live)
  from added line
  -- The `offset 0` at the end of this subquery makes PostgreSQL find the journal entry by its index.
  cross join lateral (
    select entry.day,
      case when cause = 'correction' and line.account = 'cash' then replace(line.money_reason, 'reversal_of_', 'correction_of_')
        else coalesce(line.money_reason, line.khata_movement, replace(type, '_void', '')) end as why, (
      select day from journal_entry first where first.shop_id = entry.shop_id and first.id = entry.reverses_id
    ) as first_day
    from journal_entry entry where entry.shop_id = line.shop_id and entry.id = line.entry_id offset 0
  ) entry
  cross join lateral (values
    (line.day, entry.why, line.debit_paisa, line.credit_paisa, 0),
    (coalesce(first_day, entry.day), regexp_replace(entry.why, '^(reversal|correction)_of_', ''), 0, 0, line.debit_paisa - line.credit_paisa)
  ) part (day, why, debit, credit, live)
  group by 1, 2, 3, 4, 5
  on conflict (shop_id, day, account, why, cash_account_id) do update set
    debit_paisa = kept.debit_paisa + excluded.debit_paisa,
    credit_paisa = kept.credit_paisa + excluded.credit_paisa,
    live_paisa = kept.live_paisa + excluded.live_paisa;
  return null;
end $$;

-- The amount before somebody corrected it.
alter table activity add column before_paisa bigint;
create index activity_corrected on activity (shop_id, at) where before_paisa is not null;

create index payment_replaces on payment (shop_id, replaces_id) where replaces_id is not null;
create index bill_return_replaces on bill_return (shop_id, replaces_id) where replaces_id is not null;
