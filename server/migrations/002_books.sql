-- The books: parties, money accounts, and the ledger that changes the balances of both.

create table party (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  name text not null check (name <> ''),
  name_ur text,
  phone text,
  whatsapp text,
  cnic text,
  city text,
  address text,
  notes text,
  kinds text[] not null check (cardinality(kinds) > 0 and kinds <@ array['customer', 'supplier', 'shop', 'technician']),
  wholesale boolean not null default false,
  -- Only the ledger's code writes these two columns. A positive balance: the party owes the shop.
  balance_paisa bigint not null default 0,
  last_entry_on date,
  -- When the party was added or last dealt with. Lists begin with the latest.
  dealt_at timestamptz not null default now(),
  created_at timestamptz not null default now(),
  -- When the party was deleted. It is no longer in lists and pickers, but old bills still show its name.
  hidden_at timestamptz,
  -- All digits of the party's numbers, for finding a typed number.
  digits text not null generated always as (
    regexp_replace(coalesce(phone, '') || ' ' || coalesce(whatsapp, '') || ' ' || coalesce(cnic, ''), '[^0-9 ]', '', 'g')
  ) stored,
  primary key (shop_id, id)
);
create unique index party_phone on party (shop_id, phone) where hidden_at is null;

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
  hidden_at timestamptz,
  primary key (shop_id, id)
);
create unique index cash_account_default on cash_account (shop_id) where is_default;

create table journal_entry (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  type text not null check (type in (
    'invoice', 'purchase', 'payment', 'lending', 'repair', 'loan', 'branch_transfer', 'opening_stock', 'opening_balance',
    'expense', 'sale_return', 'purchase_return', 'transfer', 'other',
    'invoice_void', 'purchase_void', 'sale_return_void', 'purchase_return_void'
  )),
  -- `day`: the day on which the entry counts, which can be before it was entered. `at`: a time on that day.
  day date not null,
  at timestamptz not null,
  -- The bill, payment or other record that the entry belongs to. A record can have several entries.
  document_id uuid not null,
  document_no text,
  party_id uuid,
  memo text,
  user_id uuid not null references app_user (id),
  -- A reversed entry and its reversal refer to each other. `correction`: another entry has replaced the reversed one.
  reverses_id uuid,
  reversed_by_id uuid,
  cause text check (cause in ('void', 'correction')),
  reason text,
  reversed boolean not null generated always as (reverses_id is not null or reversed_by_id is not null) stored,
  primary key (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, reverses_id) references journal_entry (shop_id, id),
  foreign key (shop_id, reversed_by_id) references journal_entry (shop_id, id),
  check ((reverses_id is null) = (cause is null))
);
create index journal_entry_document on journal_entry (shop_id, document_id);
create index journal_entry_type on journal_entry (shop_id, type, day);

create table journal_line (
  shop_id uuid not null,
  entry_id uuid not null,
  -- Gives the order of the lines of one day.
  id bigint not null generated always as identity,
  day date not null,
  account text not null check (account in (
    'cash', 'people', 'inventory', 'tax_payable', 'suspense', 'opening_cash', 'equity', 'owner_drawing',
    'sales', 'discounts', 'repair_income', 'other_income', 'cogs', 'purchases', 'branch_transfer'
  ) or account like 'expense:_%'),
  cash_account_id uuid,
  money_reason text check (replace(money_reason, 'reversal_of_', '') in (
    'sales_now', 'udhaar_received', 'repairs', 'borrowed', 'transfer_in', 'refund_from_supplier', 'opening', 'other_in',
    'stock_now', 'refunds', 'expenses', 'paid_to_people', 'lent', 'transfer_out', 'repair_parts', 'other_out'
  )),
  party_id uuid,
  khata_movement text check (khata_movement in (
    'udhaar_given', 'received', 'sale_returns', 'udhaar_taken', 'paid', 'purchase_returns', 'lent', 'borrowed', 'repairs', 'other'
  )),
  debit_paisa bigint not null default 0 check (debit_paisa >= 0),
  credit_paisa bigint not null default 0 check (credit_paisa >= 0),
  primary key (shop_id, entry_id, id),
  foreign key (shop_id, entry_id) references journal_entry (shop_id, id),
  foreign key (shop_id, cash_account_id) references cash_account (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id),
  check ((debit_paisa = 0) <> (credit_paisa = 0)),
  check ((account = 'cash') = (cash_account_id is not null) and (account = 'cash') = (money_reason is not null)),
  check ((account = 'people') = (party_id is not null) and (account = 'people') = (khata_movement is not null))
);
-- Each line is in exactly one of these three indexes.
create index journal_line_cash on journal_line (shop_id, cash_account_id, day, id) where cash_account_id is not null;
create index journal_line_khata on journal_line (shop_id, party_id, day, id) where party_id is not null;
create index journal_line_account on journal_line (shop_id, account, day, id) where cash_account_id is null and party_id is null;

-- Refuses an entry whose debits and credits differ. All lines of an entry must therefore be inserted by one statement.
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
  shop_id, id, type, day, at, document_id, document_no, party_id, memo, user_id, reverses_id, cause, reason on journal_entry
  for each statement execute function refuse_change();
