-- The ledger: money accounts, journal entries with their lines, and the sums of each day.

create table cash_account (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  kind text not null check (kind in ('cash', 'bank', 'easypaisa', 'jazzcash', 'cheque', 'remittance')),
  name text not null check (name <> ''),
  name_ur text,
  account_no text,
  is_default boolean not null default false,
  -- The day on which the opening balance counts.
  opened_on date not null,
  opening_paisa bigint not null default 0,
  -- Only the ledger's code writes this column.
  balance_paisa bigint not null default 0,
  created_at timestamptz not null default now(),
  deleted_at timestamptz,
  primary key (shop_id, id)
);
create unique index cash_account_default on cash_account (shop_id) where is_default;

create table journal_entry (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  type text not null check (type in (
    'invoice', 'purchase', 'payment', 'lending', 'repair', 'loan', 'branch_transfer', 'opening_stock', 'opening_balance',
    'expense', 'sale_return', 'purchase_return', 'transfer', 'other', 'invoice_void', 'purchase_void', 'sale_return_void',
    'purchase_return_void'
  )),
  -- `day`: the day on which the entry counts, which can be before it was entered. `at`: a time on that day.
  day date not null,
  at timestamptz not null,
  -- When the entry was really made. `at` is earlier if the entry corrects an older record.
  written_at timestamptz not null default now(),
  -- Only for a corrected record. Null: the day of `written_at`.
  first_entered_on date,
  -- The bill, payment or other record that the entry belongs to. A record can have several entries.
  document_id uuid not null,
  document_no text,
  party_id uuid,
  memo text,
  user_id uuid not null references app_user (id),
  -- A reversed entry and its reversal refer to each other. `correction`: another entry has replaced the reversed one.
  reverses_id uuid,
  reversed_by_id uuid,
  reversal_kind text check (reversal_kind in ('void', 'correction')),
  reason text,
  reversed boolean not null generated always as (reverses_id is not null or reversed_by_id is not null) stored,
  primary key (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, reverses_id) references journal_entry (shop_id, id),
  foreign key (shop_id, reversed_by_id) references journal_entry (shop_id, id),
  check ((reverses_id is null) = (reversal_kind is null))
);
create index journal_entry_document on journal_entry (shop_id, document_id);
create index journal_entry_type on journal_entry (shop_id, type, day);
create index journal_entry_undoing on journal_entry (shop_id, written_at) where reverses_id is not null;
-- For deleting a party: PostgreSQL then looks for rows that refer to it.
create index journal_entry_party on journal_entry (shop_id, party_id) where party_id is not null;

create table journal_line (
  shop_id uuid not null,
  entry_id uuid not null,
  -- Gives the order of the lines of one day.
  id bigint not null generated always as identity,
  day date not null,
  account text not null check (account in (
    'cash', 'people', 'inventory', 'tax_payable', 'suspense', 'opening_cash', 'equity', 'owner_drawing', 'sales', 'discounts',
    'repair_income', 'other_income', 'cogs', 'purchases', 'branch_transfer'
  ) or account like 'expense:_%'),
  cash_account_id uuid,
  money_reason text check (replace(money_reason, 'reversal_of_', '') in (
    'sales_now', 'udhaar_received', 'repairs', 'borrowed', 'transfer_in', 'refund_from_supplier', 'opening', 'other_in',
    'stock_now', 'refunds', 'expenses', 'paid_to_people', 'lent', 'transfer_out', 'repair_parts', 'other_out'
  )),
  party_id uuid,
  khata_movement text check (khata_movement in (
    'udhaar_given', 'received', 'sale_returns', 'udhaar_taken', 'paid', 'purchase_returns', 'lent', 'borrowed', 'repairs',
    'other'
  )),
  -- Only for stock: its unit or item.
  device_id uuid,
  item_id uuid,
  debit_paisa bigint not null default 0 check (debit_paisa >= 0),
  credit_paisa bigint not null default 0 check (credit_paisa >= 0),
  primary key (shop_id, entry_id, id),
  foreign key (shop_id, entry_id) references journal_entry (shop_id, id),
  foreign key (shop_id, cash_account_id) references cash_account (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, device_id) references device (shop_id, id),
  foreign key (shop_id, item_id) references item (shop_id, id),
  check ((debit_paisa = 0) <> (credit_paisa = 0)),
  check ((account = 'cash') = (cash_account_id is not null) and (account = 'cash') = (money_reason is not null)),
  check ((account = 'people') = (party_id is not null) and (account = 'people') = (khata_movement is not null)),
  check (num_nonnulls(device_id, item_id) = (account = 'inventory')::int)
);
-- Each line is in exactly one of these three indexes.
create index journal_line_cash on journal_line (shop_id, cash_account_id, day, id) where cash_account_id is not null;
create index journal_line_khata on journal_line (shop_id, party_id, day, id) include (debit_paisa, credit_paisa)
  where party_id is not null;
create index journal_line_account on journal_line (shop_id, account, day, id) where cash_account_id is null and party_id is null;
create index journal_line_unit on journal_line (shop_id, device_id) where device_id is not null;
create index journal_line_item on journal_line (shop_id, item_id) where item_id is not null;
create index journal_line_day on journal_line (shop_id, day, account);
create index journal_line_khata_day on journal_line (shop_id, day) include (party_id, debit_paisa, credit_paisa)
  where account = 'people';

-- The debits and credits of an entry must be equal.
create function refuse_unbalanced() returns trigger language plpgsql as $$
declare
  wrong uuid;
begin
  select entry_id into wrong from added group by entry_id having sum(debit_paisa) <> sum(credit_paisa) limit 1;
  if found then
    raise exception 'The ledger entry % does not balance', wrong;
  end if;
  return null;
end $$;
create trigger journal_line_balances after insert on journal_line
  referencing new table as added for each statement execute function refuse_unbalanced();

-- Refuses changes: entries can only be added. An existing entry may only be marked as reversed.
create function refuse_change() returns trigger language plpgsql as $$
begin
  raise exception 'The ledger is never changed: post a further entry';
end $$;
create trigger journal_line_stays before update or delete on journal_line
  for each statement execute function refuse_change();
create trigger journal_entry_stays before delete or update of
  shop_id, id, type, day, at, document_id, document_no, party_id, memo, user_id, reverses_id, reversal_kind, reason on journal_entry
  for each statement execute function refuse_change();

-- Daily sums for reports: a few dozen rows a day, however much the shop sells. Only the trigger below writes them, so they always
-- match the lines of the ledger.
create table ledger_day (
  shop_id uuid not null,
  day date not null,
  account text not null,
  -- The kind of document or movement that changed the account, for example `invoice`.
  reason text not null,
  cash_account_id uuid,
  -- The sums of all entries of the day, including reversed ones.
  debit_paisa bigint not null,
  credit_paisa bigint not null,
  -- Debits minus credits, as if entries that were reversed later had never been booked.
  live_net_paisa bigint not null
) with (fillfactor = 90);
create unique index ledger_day_key on ledger_day (shop_id, day, account, reason, cash_account_id) nulls not distinct;
-- For reading one account over all its days.
create index ledger_day_account on ledger_day (shop_id, account, day);
-- For reading one cash drawer or bank account over all its days.
create index ledger_day_cash on ledger_day (shop_id, cash_account_id, day) where cash_account_id is not null;

create function add_to_ledger_day() returns trigger language plpgsql as $$
begin
  insert into ledger_day as kept
  select line.shop_id, part.day, line.account, part.reason, line.cash_account_id, sum(part.debit), sum(part.credit), sum(part.live)
  from added line
  -- The `offset 0` at the end of this subquery makes PostgreSQL find the journal entry by its index.
  cross join lateral (
    select entry.day,
      case when reversal_kind = 'correction' and line.account = 'cash' then replace(line.money_reason, 'reversal_of_', 'correction_of_')
        else coalesce(line.money_reason, line.khata_movement, replace(type, '_void', '')) end as reason, (
      select day from journal_entry first where first.shop_id = entry.shop_id and first.id = entry.reverses_id
    ) as first_day
    from journal_entry entry where entry.shop_id = line.shop_id and entry.id = line.entry_id offset 0
  ) entry
  cross join lateral (values
    (line.day, entry.reason, line.debit_paisa, line.credit_paisa, 0),
    (coalesce(first_day, entry.day), regexp_replace(entry.reason, '^(reversal|correction)_of_', ''), 0, 0, line.debit_paisa - line.credit_paisa)
  ) part (day, reason, debit, credit, live)
  group by 1, 2, 3, 4, 5
  on conflict (shop_id, day, account, reason, cash_account_id) do update set
    debit_paisa = kept.debit_paisa + excluded.debit_paisa,
    credit_paisa = kept.credit_paisa + excluded.credit_paisa,
    live_net_paisa = kept.live_net_paisa + excluded.live_net_paisa;
  return null;
end $$;
create trigger journal_line_sums after insert on journal_line
  referencing new table as added for each statement execute function add_to_ledger_day();
