-- Daily sums of the ledger, for reports: a few dozen rows a day, however much the shop sells.

-- Only the trigger below writes this table, so the sums always match the lines of the ledger.
create table ledger_day (
  shop_id uuid not null,
  day date not null,
  account text not null,
  -- Why the account has changed, for example `invoice`.
  why text not null,
  cash_account_id uuid,
  -- The sums of all entries of the day, including reversed ones.
  debit_paisa bigint not null,
  credit_paisa bigint not null,
  -- Debits minus credits, as if entries that were reversed later had never been booked.
  live_paisa bigint not null
) with (fillfactor = 90);
create unique index ledger_day_key on ledger_day (shop_id, day, account, why, cash_account_id) nulls not distinct;

create function add_to_ledger_day() returns trigger language plpgsql as $$
begin
  insert into ledger_day as kept
  select line.shop_id, part.day, line.account, part.why, line.cash_account_id, sum(part.debit), sum(part.credit), sum(part.live)
  from added line
  -- `offset 0` makes PostgreSQL use the index.
  cross join lateral (
    select coalesce(line.money_reason, line.khata_movement, replace(type, '_void', '')) as why, (
      select day from journal_entry first where first.shop_id = entry.shop_id and first.id = entry.reverses_id
    ) as first_day
    from journal_entry entry where entry.shop_id = line.shop_id and entry.id = line.entry_id offset 0
  ) entry
  cross join lateral (values
    (line.day, entry.why, line.debit_paisa, line.credit_paisa, 0),
    (coalesce(first_day, line.day), replace(entry.why, 'reversal_of_', ''), 0, 0, line.debit_paisa - line.credit_paisa)
  ) part (day, why, debit, credit, live)
  group by 1, 2, 3, 4, 5
  on conflict (shop_id, day, account, why, cash_account_id) do update set
    debit_paisa = kept.debit_paisa + excluded.debit_paisa,
    credit_paisa = kept.credit_paisa + excluded.credit_paisa,
    live_paisa = kept.live_paisa + excluded.live_paisa;
  return null;
end $$;
create trigger journal_line_sums after insert on journal_line
  referencing new table as added for each statement execute function add_to_ledger_day();

-- Fill the table with the sums of the journal lines that already exist.
insert into ledger_day
select line.shop_id, line.day, account, coalesce(money_reason, khata_movement, replace(type, '_void', '')), cash_account_id,
  sum(debit_paisa), sum(credit_paisa), coalesce(sum(debit_paisa - credit_paisa) filter (where not reversed), 0)
from journal_line line join journal_entry entry on entry.shop_id = line.shop_id and entry.id = line.entry_id
group by 1, 2, 3, 4, 5;

create index journal_line_day on journal_line (shop_id, day, account);

-- For finding the debts of some days, when the books are checked.
create index debt_day on debt (shop_id, day);
