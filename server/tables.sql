-- All tables as they are now, with the comments of the migrations. The command "npm run tables" writes this file. To change a
-- table, add a migration.

create table migration (
  name text not null primary key,
  ran_at timestamptz not null default now()
);

create table business (
  id uuid not null default gen_random_uuid() primary key,
  -- What the business sells: a list of `laptops`, `accessories` and `no_mobiles` (it sells no phones). Null: everything.
  modules text[],
  -- The owner's rules for sign-ins: approved devices, and permitted hours. They never apply to the owner himself.
  device_approval boolean not null default false,
  hours_on boolean not null default false,
  hours_from time not null default '09:00:00',
  hours_to time not null default '23:00:00',
  -- True if staff may sign in by fingerprint or passkey. The owner always may.
  fingerprint_staff boolean not null default false,
  created_at timestamptz not null default now(),
  -- When the provider deleted the business. Nobody can sign in then, but all data stays.
  deleted_at timestamptz,
  deployment text not null default 'cloud' check (deployment in ('cloud', 'local')),
  deleted_reason text,
  -- `clock_trusted_at`: when the owner confirmed that the server's clock is right, although some saved entries have a later date.
  -- `clock_trusted_until`: the latest of these dates.
  clock_trusted_at timestamptz,
  clock_trusted_until timestamptz
);

create table shop (
  id uuid not null default gen_random_uuid() primary key,
  business_id uuid not null references business (id),
  name text not null check (name <> ''),
  name_ur text,
  city text,
  -- What the owner has set. A missing setting has its default value (contract/settings/settings.ts).
  settings jsonb not null default '{}',
  -- Which messages are sent, and to whom (contract/settings/messages.ts).
  notification_settings jsonb not null default '{}',
  created_at timestamptz not null default now(),
  -- The valuation ('avg' or 'fifo') of movements that don't store their own. Null: the shop's present setting.
  valued_before text
);
create index shop_business on shop (business_id);

create table app_user (
  id uuid not null default gen_random_uuid() primary key,
  -- Null: an account of the provider's own staff.
  business_id uuid references business (id),
  name text not null,
  -- Users sign in with this number, so it is unique on the whole server.
  phone text not null unique,
  role text not null check (role in ('owner', 'manager', 'salesman', 'technician')),
  is_superuser boolean not null default false,
  is_active boolean not null default true,
  password_hash text not null,
  pin_hash text,
  created_at timestamptz not null default now(),
  last_login_at timestamptz,
  check (is_superuser or business_id is not null)
);
create index app_user_business on app_user (business_id);

-- The shops that a user may open.
create table shop_member (
  shop_id uuid not null references shop (id),
  user_id uuid not null references app_user (id),
  -- When a provider's visit to the shop ends. Null: the shop's own staff.
  visit_ends_at timestamptz,
  primary key (shop_id, user_id)
);
create index shop_member_user on shop_member (user_id);

-- One row for each sign-in. Ending a sign-in takes effect at the user's next request.
create table sign_in (
  id uuid not null default gen_random_uuid() primary key,
  user_id uuid not null references app_user (id),
  method text not null check (method in ('password', 'pin', 'fingerprint', 'passkey', 'signup', 'reset', 'resumed')),
  device_hash text,
  user_agent text,
  ip text,
  started_at timestamptz not null default now(),
  last_seen_at timestamptz not null default now(),
  ended_at timestamptz,
  end_reason text,
  -- `vouches`: the user's PIN works on this device. Existing sign-ins all get it, because until now a PIN worked on every device.
  vouches boolean not null default true
);
create index sign_in_user on sign_in (user_id, started_at);
-- For finding a user's last activity without reading all his sign-ins.
create index sign_in_last_seen on sign_in (user_id, last_seen_at);
create index sign_in_device on sign_in (user_id, device_hash);

-- Tokens are random, and only their hashes are stored.
create table sign_in_token (
  hash text not null primary key,
  sign_in_id uuid not null references sign_in (id) on delete cascade,
  kind text not null check (kind in ('access', 'refresh', 'link')),
  expires_at timestamptz not null,
  -- Only for links: the URL and the shop that the link opens.
  opens text,
  shop_id uuid references shop (id),
  -- The refresh token that was exchanged for this one. The old token stays valid until the new one is used.
  replaces text,
  check ((kind = 'link') = (opens is not null and shop_id is not null))
);
create index sign_in_token_sign_in on sign_in_token (sign_in_id);

-- Keys for signing in by fingerprint: a secret in the Android app, or a passkey in a browser.
create table fingerprint_key (
  id uuid not null default gen_random_uuid() primary key,
  user_id uuid not null references app_user (id),
  kind text not null check (kind in ('device', 'passkey')),
  name text not null,
  secret_hash text,
  credential_id text unique,
  public_key text,
  -- The number of signatures that the passkey reports. If it decreases, somebody has copied the key.
  counter bigint not null default 0,
  created_at timestamptz not null default now(),
  last_used_at timestamptz,
  check ((kind = 'device') = (secret_hash is not null)),
  check ((kind = 'passkey') = (credential_id is not null and public_key is not null))
);
create index fingerprint_key_user on fingerprint_key (user_id);

-- Challenges that browsers have to sign when somebody uses a passkey. Each is valid once, for a few minutes.
create table passkey_challenge (
  token_hash text not null primary key,
  challenge text not null,
  -- The user who registers a passkey. Null: somebody signs in with one.
  user_id uuid references app_user (id),
  expires_at timestamptz not null
);

-- Devices on which staff have signed in or tried to, while the owner's approval is required.
create table known_device (
  id uuid not null default gen_random_uuid() primary key,
  business_id uuid not null references business (id),
  device_hash text not null,
  status text not null check (status in ('pending', 'approved', 'rejected')),
  user_id uuid not null references app_user (id),
  label text,
  ip text,
  requested_at timestamptz not null default now(),
  last_used_at timestamptz,
  -- When the owner approved or rejected the device.
  decided_at timestamptz,
  unique (business_id, device_hash)
);

-- Wrong passwords, sent codes and sign-ups, counted by phone number or network address.
create table attempt (
  id uuid not null default gen_random_uuid() primary key,
  counted_for text not null,
  at timestamptz not null default now()
);
create index attempt_counted_for on attempt (counted_for, at);
create index attempt_at on attempt (at);

create table one_time_code (
  phone text not null,
  purpose text not null check (purpose in ('signup', 'reset')),
  code_hash text not null,
  attempts_left integer not null,
  expires_at timestamptz not null,
  -- Set once the right code was typed in: the hash of the token that proves this in the next request.
  proof_hash text,
  primary key (phone, purpose)
);

create table password_request (
  id uuid not null default gen_random_uuid() primary key,
  user_id uuid not null references app_user (id),
  routed_to text not null check (routed_to in ('admin', 'owner')),
  created_at timestamptz not null default now(),
  done_at timestamptz
);
-- A user can have only one open request.
create unique index password_request_open on password_request (user_id) where done_at is null;

-- Every change of a password or PIN: who made it and when, but never the value.
create table credential_event (
  id uuid not null default gen_random_uuid() primary key,
  user_id uuid not null references app_user (id),
  kind text not null check (kind in ('password', 'pin')),
  action text not null check (action in ('set', 'changed', 'removed', 'reset')),
  by_kind text not null check (by_kind in ('self', 'owner', 'super_admin', 'code')),
  by_user_id uuid references app_user (id),
  user_agent text,
  at timestamptz not null default now()
);
create index credential_event_user on credential_event (user_id, at);

-- Saved answers by idempotency key, so that a repeated request changes nothing.
create table answered_request (
  shop_id uuid not null references shop (id),
  key text not null,
  fingerprint text not null,
  answer jsonb,
  at timestamptz not null default now(),
  primary key (shop_id, key)
);

-- The last number that was given to each kind of document.
create table number_series (
  shop_id uuid not null references shop (id),
  kind text not null,
  last integer not null,
  primary key (shop_id, kind)
);

-- The activity log: who did what. Only the owner reads it.
create table activity (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  user_id uuid not null references app_user (id),
  action text not null,
  entity text not null,
  ref text,
  amount_paisa bigint,
  at timestamptz not null default now(),
  -- When a late write was made on the device. `at` is the time at which it reached the server.
  made_at timestamptz,
  -- The amount before somebody corrected it.
  before_paisa bigint,
  -- The name before and after a change: if a record was renamed, if a bill was moved to another party, or if an expense got another
  -- category.
  was text,
  becomes text,
  -- The day on which a backdated record counts. Null: it isn't backdated.
  counts_on date,
  -- The document that the log entry is about, and another user who was involved, for example the salesman whose price an owner
  -- approved.
  paper_id uuid,
  of_user_id uuid references app_user (id),
  primary key (shop_id, id)
);
create index activity_time on activity (shop_id, at);
create index activity_user on activity (shop_id, user_id, at);
create index activity_corrected on activity (shop_id, at) where before_paisa is not null;
create index activity_renamed on activity (shop_id, at) where was is not null;
create index activity_dated_back on activity (shop_id, at) where counts_on is not null;
create index activity_paper on activity (shop_id, paper_id) where action in ('approve', 'send');

-- Messages to owners, customers and suppliers. Those that the server can't send are sent by hand.
create table message (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  channel text not null check (channel in ('whatsapp', 'email')),
  -- The kind of message (a reminder, a receipt, a password request), and the record that it is about.
  topic text not null,
  about_id uuid,
  recipient text not null,
  body text not null,
  status text not null default 'queued' check (status in ('queued', 'sent', 'failed')),
  -- True if the message contains sales, cash or profit, so that only the owner may read it.
  for_owner boolean not null default false,
  error text,
  created_at timestamptz not null default now(),
  sent_at timestamptz,
  -- Only for e-mails.
  subject text,
  -- The user who bought the goods, if the message contains what the shop paid for them. Other salesmen and technicians can't read
  -- such a message.
  buyer_id uuid references app_user (id),
  -- The party whose khata a message mentions, and the sentence about the khata. If the khata changes before the message is sent,
  -- this sentence is removed.
  party_id uuid,
  khata_words text,
  primary key (shop_id, id)
);
create index message_time on message (shop_id, created_at);
create index message_about on message (shop_id, topic, about_id, created_at);
create index message_of_khata on message (shop_id, party_id) where status <> 'sent' and party_id is not null;
create index message_reminder on message (created_at) where status <> 'sent' and (topic in ('khata_reminder', 'lending_reminder', 'installment_reminder'));
create index message_queued on message (created_at) where status = 'queued';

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
  digits text not null generated always as (regexp_replace((((coalesce(phone, '') || ' ') || coalesce(whatsapp, '')) || ' ') || coalesce(cnic, ''), '[^0-9 ]', '', 'g')) stored,
  -- The names and places in which typed words are searched. Numbers are searched in `digits`.
  names text not null generated always as (folded((name || ' ') || coalesce(name_ur, ''))) stored,
  places text not null generated always as (folded((coalesce(city, '') || ' ') || coalesce(address, ''))) stored,
  -- `sounds` has a space before and after each word, so that a search finds only whole words.
  sounds text not null generated always as (sounds((name || ' ') || coalesce(name_ur, ''))) stored,
  primary key (shop_id, id)
);
create unique index party_phone on party (shop_id, phone) where hidden_at is null;
-- These indexes contain only what is still owed, which is a small part of all rows.
create index party_open on party (shop_id, balance_paisa) where balance_paisa <> 0;
create index party_kinds on party (shop_id, kinds, created_at) where hidden_at is null;
-- Lets the database find the few labs among thousands of customers.
create index party_lab on party (shop_id) where 'technician' = any (kinds);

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
  type text not null check (type in ('invoice', 'purchase', 'payment', 'lending', 'repair', 'loan', 'branch_transfer', 'opening_stock', 'opening_balance', 'expense', 'sale_return', 'purchase_return', 'transfer', 'other', 'invoice_void', 'purchase_void', 'sale_return_void', 'purchase_return_void')),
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
  -- When the entry was really made. `at` is earlier if the entry corrects an older record.
  written_at timestamptz not null default now(),
  -- The day on which the first version of a corrected record was entered. Null: the day of `written_at`.
  entered_on date,
  primary key (shop_id, id),
  check ((reverses_id is null) = (cause is null)),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, reversed_by_id) references journal_entry (shop_id, id),
  foreign key (shop_id, reverses_id) references journal_entry (shop_id, id)
);
create index journal_entry_document on journal_entry (shop_id, document_id);
create index journal_entry_type on journal_entry (shop_id, type, day);
create index journal_entry_undoing on journal_entry (shop_id, written_at) where reverses_id is not null;
-- For deleting a party. PostgreSQL searches each of these tables for rows that refer to the party, and without an index it would
-- read the whole table.
create index journal_entry_party on journal_entry (shop_id, party_id) where party_id is not null;
create trigger journal_entry_stays before delete or update of shop_id, id, type, day, at, document_id, document_no, party_id, memo, user_id, reverses_id, cause, reason on journal_entry for each statement execute function refuse_change();

create table journal_line (
  shop_id uuid not null,
  entry_id uuid not null,
  -- Gives the order of the lines of one day.
  id bigint not null generated always as identity,
  day date not null,
  account text not null check ((account in ('cash', 'people', 'inventory', 'tax_payable', 'suspense', 'opening_cash', 'equity', 'owner_drawing', 'sales', 'discounts', 'repair_income', 'other_income', 'cogs', 'purchases', 'branch_transfer')) or account like 'expense:_%'),
  cash_account_id uuid,
  money_reason text check (replace(money_reason, 'reversal_of_', '') in ('sales_now', 'udhaar_received', 'repairs', 'borrowed', 'transfer_in', 'refund_from_supplier', 'opening', 'other_in', 'stock_now', 'refunds', 'expenses', 'paid_to_people', 'lent', 'transfer_out', 'repair_parts', 'other_out')),
  party_id uuid,
  khata_movement text check (khata_movement in ('udhaar_given', 'received', 'sale_returns', 'udhaar_taken', 'paid', 'purchase_returns', 'lent', 'borrowed', 'repairs', 'other')),
  debit_paisa bigint not null default 0 check (debit_paisa >= 0),
  credit_paisa bigint not null default 0 check (credit_paisa >= 0),
  -- A journal line for stock refers to its unit or item, as a line for a khata refers to its party.
  device_id uuid,
  item_id uuid,
  primary key (shop_id, entry_id, id),
  check ((account = 'cash') = (cash_account_id is not null) and (account = 'cash') = (money_reason is not null)),
  check ((account = 'people') = (party_id is not null) and (account = 'people') = (khata_movement is not null)),
  check ((debit_paisa = 0) <> (credit_paisa = 0)),
  check (num_nonnulls(device_id, item_id) = (account = 'inventory')::integer),
  foreign key (shop_id, cash_account_id) references cash_account (shop_id, id),
  foreign key (shop_id, device_id) references device (shop_id, id),
  foreign key (shop_id, entry_id) references journal_entry (shop_id, id),
  foreign key (shop_id, item_id) references item (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id)
);
-- Each line is in exactly one of these three indexes.
create index journal_line_cash on journal_line (shop_id, cash_account_id, day, id) where cash_account_id is not null;
create index journal_line_account on journal_line (shop_id, account, day, id) where cash_account_id is null and party_id is null;
create index journal_line_unit on journal_line (shop_id, device_id) where device_id is not null;
create index journal_line_item on journal_line (shop_id, item_id) where item_id is not null;
create index journal_line_day on journal_line (shop_id, day, account);
create index journal_line_khata on journal_line (shop_id, party_id, day, id) include (debit_paisa, credit_paisa) where party_id is not null;
create index journal_line_khata_day on journal_line (shop_id, day) include (party_id, debit_paisa, credit_paisa) where account = 'people';
create trigger journal_line_balances after insert on journal_line referencing new table as added for each statement execute function refuse_unbalanced();
create trigger journal_line_stays before delete or update on journal_line for each statement execute function refuse_change();
create trigger journal_line_sums after insert on journal_line referencing new table as added for each statement execute function add_to_ledger_day();

create table payment (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  no text not null,
  party_id uuid not null,
  -- `in`: the shop received money from the party. `out`: it paid the party.
  direction text not null check (direction in ('in', 'out')),
  is_lending boolean not null,
  amount_paisa bigint not null check (amount_paisa > 0),
  day date not null,
  method text not null check (method in ('cash', 'online', 'cheque', 'remittance')),
  -- The bank, cheque number, currency and so on, as the screen sent them.
  details jsonb,
  cash_account_id uuid not null,
  notes text,
  -- Only for len-den: when the money should be returned, and how much of it is still owed.
  due_date date,
  open_paisa bigint not null default 0,
  user_id uuid not null references app_user (id),
  created_at timestamptz not null default now(),
  -- The voided payment that this one replaces.
  replaces_id uuid,
  voided_at timestamptz,
  voided_by uuid references app_user (id),
  void_reason text,
  -- The timestamp by which payments are sorted. An edited payment keeps the timestamp of its first version.
  at timestamptz not null,
  -- The sum of the payment's allocations.
  allocated_paisa bigint not null default 0,
  -- The khata's balance when the payment was saved. A receipt that is printed again later shows the same balance.
  balance_after_paisa bigint not null,
  edited_by uuid references app_user (id),
  -- True if the user decided which bills the payment pays, if any. Editing the payment then keeps his choice.
  has_purpose boolean not null default false,
  primary key (shop_id, id),
  check (allocated_paisa >= 0 and allocated_paisa <= amount_paisa),
  check (is_lending or due_date is null and open_paisa = 0),
  check (open_paisa >= 0 and open_paisa <= amount_paisa),
  foreign key (shop_id, cash_account_id) references cash_account (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, replaces_id) references payment (shop_id, id),
  unique (shop_id, no)
);
create index payment_party on payment (shop_id, party_id, day, created_at);
create index payment_due on payment (shop_id, due_date) where open_paisa > 0 and due_date is not null;
create index payment_free on payment (shop_id, party_id) where voided_at is null and allocated_paisa < amount_paisa;
create index payment_day on payment (shop_id, day, created_at, id);
create index payment_voided on payment (shop_id, voided_at) where voided_at is not null;
-- An index of its own for len-den, because only few payments are len-den.
create index payment_lending on payment (shop_id, day) where is_lending;
create index payment_open on payment (shop_id, party_id) where open_paisa > 0;
create index payment_replaces on payment (shop_id, replaces_id) where replaces_id is not null;

-- What a party or the shop owes on a bill or an old balance. Money that was paid with the bill is already subtracted.
create table debt (
  shop_id uuid not null references shop (id),
  document_type text not null check (document_type in ('opening_balance', 'invoice', 'purchase', 'repair', 'lab')),
  document_id uuid not null,
  document_no text not null,
  party_id uuid not null,
  -- The direction of the payments that settle the debt. `in`: the party owes. `out`: the shop owes.
  direction text not null check (direction in ('in', 'out')),
  day date not null,
  amount_paisa bigint not null,
  -- The sum of the debt's allocations.
  settled_paisa bigint not null default 0,
  created_at timestamptz not null default now(),
  due_date date,
  -- Since when the document has a credit. Null: it has none.
  credit_since timestamptz,
  -- The sum of the debt's covers.
  covered_paisa bigint not null default 0 check (covered_paisa >= 0),
  -- `due_paisa`: what is still owed. `credit_paisa`: what was paid too much. At least one of the two is 0.
  due_paisa bigint not null generated always as (greatest(amount_paisa - settled_paisa - covered_paisa, 0::bigint)) stored,
  credit_paisa bigint not null generated always as (greatest(settled_paisa - amount_paisa - covered_paisa, 0::bigint)) stored,
  primary key (shop_id, document_id),
  foreign key (shop_id, party_id) references party (shop_id, id)
);
create index debt_open on debt (shop_id, party_id) where settled_paisa <> amount_paisa or covered_paisa > 0;
-- For finding the debts of some days, when the books are checked.
create index debt_day on debt (shop_id, day);
create index debt_unpaid on debt (shop_id, direction, party_id) where due_paisa > 0;
create unique index debt_party on debt (shop_id, party_id, document_id);

-- The part of a payment that pays a debt. The row is deleted if the payment or the document is voided.
create table allocation (
  shop_id uuid not null,
  id bigint not null generated always as identity,
  payment_id uuid not null,
  document_id uuid not null,
  -- The phone that the money was meant for. Null: the money was for the whole bill.
  device_id uuid,
  amount_paisa bigint not null check (amount_paisa > 0),
  -- True if the allocation was made later, out of free money. False if it was made together with the payment.
  adjusted boolean not null,
  primary key (shop_id, payment_id, id),
  foreign key (shop_id, document_id) references debt (shop_id, document_id),
  foreign key (shop_id, payment_id) references payment (shop_id, id)
);
create index allocation_document on allocation (shop_id, document_id);

-- Balances from people's paper khatas, from the time before the shop used this program.
create table opening_balance (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  no text not null,
  party_id uuid not null,
  party_owes boolean not null,
  amount_paisa bigint not null check (amount_paisa > 0),
  -- For the printed ledger: the goods behind this balance, and how much of them was already paid.
  items jsonb,
  settled_paisa bigint,
  memo text,
  day date not null,
  user_id uuid not null references app_user (id),
  created_at timestamptz not null default now(),
  voided_at timestamptz,
  voided_by uuid references app_user (id),
  void_reason text,
  primary key (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id),
  unique (shop_id, no)
);
create index opening_balance_party on opening_balance (shop_id, party_id);

-- Categories without a shop are built in, and the same for every shop.
create table expense_category (
  id uuid not null default gen_random_uuid() primary key,
  shop_id uuid references shop (id),
  key text not null,
  name text not null check (name <> ''),
  name_ur text,
  "position" integer not null default 1000
);
create unique index expense_category_key on expense_category (shop_id, key) nulls not distinct;

create table expense (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  no text not null,
  category_id uuid not null references expense_category (id),
  amount_paisa bigint not null check (amount_paisa > 0),
  day date not null,
  description text,
  notes text,
  cash_account_id uuid not null,
  -- The person that the expense is about, such as the employee who got the salary.
  staff_user_id uuid references app_user (id),
  party_id uuid,
  user_id uuid not null references app_user (id),
  created_at timestamptz not null default now(),
  voided_at timestamptz,
  voided_by uuid references app_user (id),
  void_reason text,
  primary key (shop_id, id),
  foreign key (shop_id, cash_account_id) references cash_account (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id),
  unique (shop_id, no)
);
create index expense_category_use on expense (category_id);
create index expense_day on expense (shop_id, day, created_at, id);

-- The cash that was counted on a closed day, and the amounts that the books expected.
create table day_close (
  shop_id uuid not null references shop (id),
  day date not null,
  opening_paisa bigint not null,
  in_paisa bigint not null,
  out_paisa bigint not null,
  counted_paisa bigint not null,
  user_id uuid not null references app_user (id),
  at timestamptz not null default now(),
  -- Only for a day that was closed after midnight: the cash that moved after midnight, and was counted with the rest. Negative:
  -- more went out than came in.
  later_paisa bigint not null default 0,
  primary key (shop_id, day)
);

create table brand (
  id uuid not null default gen_random_uuid() primary key,
  shop_id uuid references shop (id),
  name text not null check (name <> ''),
  name_ur text,
  "position" integer,
  key text not null generated always as (lower(regexp_replace(name, '\s', '', 'g'))) stored,
  -- The text in which typed words are searched: the goods' own name, a tab, and the other details that a row shows.
  words text not null generated always as (goods_text((name || ' ') || coalesce(name_ur, ''))) stored
);
create unique index brand_key on brand (shop_id, key) nulls not distinct;
create trigger brand_renamed after update on brand for each row when (old.name is distinct from new.name or old.name_ur is distinct from new.name_ur) execute function rename_units();

create table model (
  id uuid not null default gen_random_uuid() primary key,
  shop_id uuid references shop (id),
  brand_id uuid not null references brand (id),
  -- Null: the model is offered in every category.
  category text check (category in ('phone', 'tablet', 'watch', 'laptop')),
  name text not null check (name <> ''),
  "position" integer,
  key text not null generated always as (lower(regexp_replace(name, '\s', '', 'g'))) stored,
  words text not null generated always as (goods_text(name)) stored
);
create unique index model_key on model (shop_id, brand_id, key) nulls not distinct;
create index model_brand on model (brand_id);
create trigger model_renamed after update on model for each row when (old.name <> new.name) execute function rename_units();

create table storage (
  id uuid not null default gen_random_uuid() primary key,
  shop_id uuid references shop (id),
  name text not null check (name <> ''),
  gigabytes integer not null check (gigabytes > 0),
  "position" integer,
  key text not null generated always as (lower(regexp_replace(name, '\s', '', 'g'))) stored
);
create unique index storage_key on storage (shop_id, key) nulls not distinct;
create trigger storage_renamed after update on storage for each row when (old.name <> new.name) execute function rename_units();

create table colour (
  id uuid not null default gen_random_uuid() primary key,
  shop_id uuid references shop (id),
  name text not null check (name <> ''),
  name_ur text,
  "position" integer,
  key text not null generated always as (lower(regexp_replace(name, '\s', '', 'g'))) stored
);
create unique index colour_key on colour (shop_id, key) nulls not distinct;
create trigger colour_renamed after update on colour for each row when (old.name is distinct from new.name or old.name_ur is distinct from new.name_ur) execute function rename_units();

-- The hash of the built-in lists of models, storage sizes and colours that the server has saved in the tables above. If a new
-- release changes the lists, the server saves them again.
create table catalogue_list (
  fingerprint text not null
);

-- Covers: free money that automatically pays a repair, a lab's charge or a credit. They are recalculated whenever the party's
-- payments or debts change.
create table cover (
  shop_id uuid not null,
  document_id uuid not null,
  payment_id uuid not null,
  party_id uuid not null,
  amount_paisa bigint not null check (amount_paisa > 0),
  primary key (shop_id, document_id, payment_id),
  foreign key (shop_id, document_id) references debt (shop_id, document_id) on delete cascade,
  foreign key (shop_id, payment_id) references payment (shop_id, id)
);
create index cover_party on cover (shop_id, party_id);

-- Parties whose len-den was calculated by an older rule. The server recalculates them when it starts.
create table stale_count (
  shop_id uuid not null,
  party_id uuid not null,
  primary key (shop_id, party_id)
);

-- How much a shop has uploaded in the hour that began at `since`.
create table upload_tally (
  shop_id uuid not null primary key references shop (id) on delete cascade,
  since timestamptz not null,
  files integer not null,
  bytes bigint not null
);

-- Jobs (core/jobs.ts). A finished job stays, so that the same job isn't done twice.
create table later_job (
  shop_id uuid not null references shop (id) on delete cascade,
  kind text not null,
  key text not null,
  -- When the job is due. Null: it is finished, or was given up.
  due_at timestamptz,
  tries integer not null default 0,
  -- Set while a server works on the job.
  claim uuid,
  error text,
  primary key (shop_id, kind, key)
);
create index later_job_due on later_job (due_at) where due_at is not null;

-- A shop without a row has the default settings (server/settings/own-barcodes.ts).
create table barcode_setting (
  shop_id uuid not null primary key references shop (id),
  type text not null check (type in ('code128', 'ean13', 'qr')),
  prefix text not null check (prefix ~ '^[A-Z0-9]{0,6}$'),
  value_mode text not null check (value_mode in ('sequence', 'imei')),
  start_number bigint not null check (start_number >= 1)
);

-- The last number of the business's own barcodes. All branches share it, because goods keep their barcode in another branch.
create table barcode_series (
  business_id uuid not null primary key references business (id),
  last bigint not null
);

-- Every barcode that the business has used. It is never given to other goods.
create table own_barcode (
  business_id uuid not null references business (id),
  code text not null,
  primary key (business_id, code)
);

create table item (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  -- The colours or sizes of one product have the same id here.
  product_id uuid not null,
  variant text,
  -- An item has the same code in every branch.
  sku text not null,
  barcode text not null,
  name text not null check (name <> ''),
  name_ur text,
  category text not null check (category <> ''),
  brand text,
  color text,
  size text,
  capacity text,
  connector text,
  wattage text,
  compatible text,
  grade text not null default 'unspecified',
  location text,
  description text,
  -- The number of pieces in a box and in a carton of this item. A missing value: the shop's setting.
  pack_units jsonb,
  reorder_level integer not null default 3 check (reorder_level >= 0),
  max_stock integer check (max_stock >= 0),
  show_in_sale boolean not null default true,
  warranty_days integer not null default 0 check (warranty_days >= 0),
  warranty_by text not null default 'shop' check (warranty_by in ('shop', 'supplier')),
  warranty_terms text,
  price_paisa bigint not null check (price_paisa >= 0),
  wholesale_price_paisa bigint check (wholesale_price_paisa >= 0),
  min_price_paisa bigint check (min_price_paisa >= 0),
  promo_price_paisa bigint check (promo_price_paisa >= 0),
  promo_from date,
  promo_to date,
  -- If set, every purchase recalculates the price from the cost.
  markup_pct numeric check (markup_pct >= 0::numeric),
  tax_rate numeric check (tax_rate >= 0::numeric and tax_rate <= 100::numeric),
  tax_inclusive boolean,
  -- Only `moveItems` writes these three columns. `value_paisa` is the item's part of the stock value in the books.
  qty integer not null default 0,
  value_paisa bigint not null default 0,
  -- The average cost of one piece. It is kept when no pieces are left.
  avg_cost_paisa bigint not null default 0 check (avg_cost_paisa >= 0),
  created_at timestamptz not null default now(),
  -- When the item was deleted. It is no longer in lists and pickers, but old bills still show its name.
  hidden_at timestamptz,
  -- The text in which typed words are searched.
  search text not null generated always as (lower((((((((((((name || ' ') || coalesce(variant, '')) || ' ') || coalesce(name_ur, '')) || ' ') || coalesce(brand, '')) || ' ') || coalesce(compatible, '')) || ' ') || sku) || ' ') || barcode)) stored,
  words text not null generated always as ((goods_text((((((name || ' ') || coalesce(variant, '')) || ' ') || coalesce(brand, '')) || ' ') || coalesce(name_ur, '')) || '	') || goods_text((((((((((((((coalesce(color, '') || ' ') || coalesce(size, '')) || ' ') || coalesce(capacity, '')) || ' ') || coalesce(connector, '')) || ' ') || coalesce(wattage || 'w', '')) || ' ') || coalesce(compatible, '')) || ' ') || coalesce(location, '')) || ' ') || replace(category, '_', ' '))) stored,
  primary key (shop_id, id),
  check (promo_from <= promo_to),
  check (tax_rate is not null or tax_inclusive is null),
  check (value_paisa = 0 or sign(value_paisa::double precision) = sign(qty::double precision)),
  unique (shop_id, barcode),
  unique (shop_id, sku)
);
create index item_product on item (shop_id, product_id);

-- The codes that dealers use for an item on their bills and boxes.
create table item_supplier_code (
  shop_id uuid not null,
  item_id uuid not null,
  "position" integer not null,
  party_id uuid,
  sku text not null check (sku <> ''),
  primary key (shop_id, item_id, "position"),
  foreign key (shop_id, item_id) references item (shop_id, id) on delete cascade,
  foreign key (shop_id, party_id) references party (shop_id, id)
);
create index item_supplier_code_sku on item_supplier_code (shop_id, upper(sku));

-- Pieces that came in together. The oldest batch is always used up first.
create table item_batch (
  shop_id uuid not null,
  id uuid not null,
  seq bigint not null generated always as identity,
  item_id uuid not null,
  source text not null check (source in ('opening', 'purchase', 'adjust', 'transfer', 'return')),
  day date not null,
  party_id uuid,
  batch_ref text,
  -- How the batch was bought, for example 2 dozen.
  pack_unit text check (pack_unit in ('piece', 'dozen', 'box', 'carton')),
  pack_qty integer,
  qty_in integer not null check (qty_in > 0),
  value_in_paisa bigint not null check (value_in_paisa >= 0),
  qty_left integer not null,
  value_left_paisa bigint not null check (value_left_paisa >= 0),
  -- Only for a batch of an edited purchase: the `seq` of the batch from the first version of the purchase. The new batch takes its
  -- place in the order of batches.
  came_seq bigint,
  primary key (shop_id, id),
  check (qty_left > 0 or value_left_paisa = 0),
  check (qty_left >= 0 and qty_left <= qty_in),
  foreign key (shop_id, item_id) references item (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id)
);
create index item_batch_item on item_batch (shop_id, item_id, seq);
create index item_batch_open on item_batch (shop_id, item_id, seq) where qty_left > 0;

-- Every change of an item's count. The count on a past day is the sum of the changes up to that day.
create table item_movement (
  shop_id uuid not null,
  id uuid not null,
  seq bigint not null generated always as identity,
  item_id uuid not null,
  reason text not null check (reason in ('purchase', 'sale', 'return', 'adjust', 'void', 'repair')),
  day date not null,
  at timestamptz not null,
  qty_delta integer not null,
  qty_after integer not null,
  -- The stock value that the movement's document posts. Positive: the value came in.
  value_paisa bigint not null,
  -- The batches that the movement filled or emptied, for undoing it: [{ batch, qty, value }].
  takings jsonb not null,
  document_type text not null,
  document_id uuid not null,
  document_no text,
  party_id uuid,
  note text,
  user_id uuid not null references app_user (id),
  undoes_id uuid,
  -- What is needed to undo a movement, in addition to its batches.
  -- Corrects the cost of earlier sales. Positive: the sold pieces cost more than was booked.
  difference_paisa bigint not null default 0,
  -- Only for a sale: the pieces that it took from the customer's reservations, as [{ id, qty }].
  reservations jsonb,
  -- The average cost and the sale price of the item before the movement changed them. Undoing the movement restores them. Null: the
  -- movement is older than these columns.
  average_before_paisa bigint,
  price_before_paisa bigint,
  -- Only for an edited purchase: the `seq` of the movement in its first version. The new movement counts as if it had happened
  -- then.
  came_seq bigint,
  -- How the cost of the pieces that left was calculated: 'avg' or 'fifo'. Null: by the shop's present setting.
  valuation text,
  primary key (shop_id, id),
  foreign key (shop_id, item_id) references item (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, undoes_id) references item_movement (shop_id, id)
);
create index item_movement_item on item_movement (shop_id, item_id, seq);
create index item_movement_document on item_movement (shop_id, document_id);
create index item_movement_adjusted on item_movement (shop_id, day) where reason = 'adjust';
create index item_movement_undone on item_movement (shop_id, undoes_id) where undoes_id is not null;
create index item_movement_opening on item_movement (shop_id, day) where document_type = 'opening_stock';
create index item_movement_party on item_movement (shop_id, party_id) where party_id is not null;

create table item_price_change (
  shop_id uuid not null,
  item_id uuid not null,
  seq bigint not null generated always as identity,
  field text not null check (field in ('price', 'wholesale_price', 'min_price', 'promo_price', 'avg_cost')),
  old_paisa bigint,
  new_paisa bigint,
  at timestamptz not null,
  user_id uuid not null references app_user (id),
  primary key (shop_id, item_id, seq),
  foreign key (shop_id, item_id) references item (shop_id, id) on delete cascade
);
create index item_price_lowest on item_price_change (shop_id, at) where field = 'min_price';

-- Pieces that are reserved for a customer. A reservation posts nothing in the books.
create table item_reservation (
  shop_id uuid not null,
  id uuid not null default gen_random_uuid(),
  item_id uuid not null,
  party_id uuid not null,
  qty integer not null check (qty > 0),
  -- The number of pieces that are still reserved. A sale to this customer reduces it.
  qty_left integer not null,
  status text not null default 'open' check (status in ('open', 'released', 'sold')),
  until date,
  note text,
  user_id uuid not null references app_user (id),
  created_at timestamptz not null default now(),
  primary key (shop_id, id),
  check ((status = 'sold') = (qty_left = 0)),
  check (qty_left >= 0 and qty_left <= qty),
  foreign key (shop_id, item_id) references item (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id)
);
create index item_reservation_item on item_reservation (shop_id, item_id, status);

-- One row for each physical unit, however often the shop buys it. The row describes the unit in its present round.
create table device (
  shop_id uuid not null references shop (id),
  id uuid not null,
  -- `removed`: the purchase or old stock that brought the unit was voided. No screen shows such units.
  status text not null check (status in ('in_stock', 'faulty', 'on_loan', 'with_customer_for_approval', 'in_repair', 'sold', 'returned_to_supplier', 'transferred', 'used_for_parts', 'removed')),
  category text not null check (category in ('phone', 'tablet', 'watch', 'laptop')),
  cellular boolean,
  -- The IMEI. A unit without one has its serial number here, or else its barcode.
  imei1 text not null check (imei1 <> ''),
  imei2 text,
  serial text,
  barcode text not null,
  -- The manufacturer's barcode, which is the same on every box of a model.
  manufacturer_code text,
  brand_id uuid not null references brand (id),
  model_id uuid not null references model (id),
  storage_id uuid references storage (id),
  colour_id uuid references colour (id),
  model_number text,
  ram_gb numeric,
  size_mm numeric,
  region_code text,
  sim_type text,
  specs jsonb,
  condition text not null check (condition in ('box_pack', 'open_box', 'used', 'patched')),
  patch_details text,
  grade text,
  battery_health integer check (battery_health >= 1 and battery_health <= 100),
  battery_cycles integer check (battery_cycles >= 0 and battery_cycles <= 5000),
  pta_status text not null check (pta_status in ('pta_approved', 'non_pta', 'jv', 'cpid', 'unknown')),
  sim_lock text check (sim_lock in ('unlocked', 'locked')),
  sim_lock_carrier text,
  sim_time_months integer,
  warranty_months integer not null check (warranty_months >= 0 and warranty_months <= 60),
  warranty_by text check (warranty_by in ('shop', 'supplier', 'brand')),
  faults text[] not null,
  lock_type text check (lock_type in ('icloud', 'google', 'other')),
  -- Null: the locks were never checked.
  lock_checks jsonb,
  verification_status text not null check (verification_status in ('not_required', 'pending', 'clear', 'flagged')),
  location text,
  notes text,
  -- The unit's cost in the books. While the shop owns the unit, this is its part of the stock value.
  cost_paisa bigint not null check (cost_paisa >= 0),
  asking_paisa bigint check (asking_paisa > 0),
  -- The `seq` of the event that began the present round. Other tables identify the round by this number.
  round integer not null,
  times_bought integer not null,
  source_type text not null check (source_type in ('purchase', 'opening_stock', 'branch_transfer', 'other')),
  -- The purchase or transfer that brought the unit.
  source_id uuid not null,
  source_party_id uuid,
  -- The asking price on the day on which the unit came in.
  first_asking_paisa bigint,
  -- When the unit was bought, or last brought back by a customer. Its days in stock are counted from here.
  came_in_at timestamptz not null,
  -- The party that bought the unit, or has it on amanat.
  current_party_id uuid,
  reserved_party_id uuid,
  reserved_until date,
  reserved_note text,
  last_seq integer not null default 0,
  last_event_at timestamptz not null default now(),
  -- The serial number without spaces and dashes, for comparing.
  serial_key text generated always as (upper(regexp_replace(serial, '[\s-]', '', 'g'))) stored,
  -- The numbers and the location of the unit, for the search. It also searches the names of the brand and the model.
  search text not null generated always as (lower((((((((((imei1 || ' ') || coalesce(imei2, '')) || ' ') || coalesce(replace(serial, '-', ''), '')) || ' ') || coalesce(serial, '')) || ' ') || barcode) || ' ') || coalesce(location, ''))) stored,
  words text not null,
  primary key (shop_id, id),
  check (imei2 ~ '^\d{15}$' and imei2 <> imei1),
  check (reserved_party_id is not null or reserved_until is null and reserved_note is null),
  foreign key (shop_id, current_party_id) references party (shop_id, id),
  foreign key (shop_id, reserved_party_id) references party (shop_id, id),
  foreign key (shop_id, source_party_id) references party (shop_id, id),
  unique (shop_id, barcode)
);
-- An IMEI can be in stock only once.
create unique index device_held_imei on device (shop_id, imei1) where status <> all (array['sold', 'returned_to_supplier', 'transferred', 'removed']);
create index device_imei1 on device (shop_id, imei1);
create index device_imei2 on device (shop_id, imei2) where imei2 is not null;
create index device_serial on device (shop_id, serial_key) where serial_key is not null;
create index device_maker_code on device (shop_id, manufacturer_code) where manufacturer_code is not null;
create index device_model on device (shop_id, model_id, came_in_at);
create index device_source on device (shop_id, source_party_id) where source_party_id is not null;
create index device_holder on device (shop_id, current_party_id) where current_party_id is not null;
create index device_checked on device (shop_id, verification_status) where status <> 'removed';
create index device_status on device (shop_id, status, came_in_at);
create index device_latest on device (shop_id, came_in_at);
create index device_reserved on device (shop_id, reserved_party_id) where reserved_party_id is not null;
-- For the list of goods that a customer can return. Before the user types anything, it shows the units that were sold last.
create index device_sold on device (shop_id, last_event_at) where status = 'sold';
create trigger device_changed after update on device referencing old table as was new table as changed for each statement execute function count_other_model();
create trigger device_named before insert on device for each row execute function keep_unit_words();
create trigger device_renamed before update on device for each row when (old.category is distinct from new.category or old.brand_id is distinct from new.brand_id or old.model_id is distinct from new.model_id or old.storage_id is distinct from new.storage_id or old.colour_id is distinct from new.colour_id or old.ram_gb is distinct from new.ram_gb or old.size_mm is distinct from new.size_mm or old.specs is distinct from new.specs or old.region_code is distinct from new.region_code or old.location is distinct from new.location or old.condition is distinct from new.condition or old.pta_status is distinct from new.pta_status or old.battery_health is distinct from new.battery_health or old.faults is distinct from new.faults or (old.status = 'faulty') is distinct from (new.status = 'faulty')) execute function keep_unit_words();

-- A unit's history. The stock of a past day is what came into stock up to that day, minus what left it.
create table device_event (
  shop_id uuid not null,
  device_id uuid not null,
  seq integer not null,
  round integer not null,
  type text not null check (type in ('purchased', 'verified', 'loaned_out', 'loan_returned', 'approval_out', 'approval_returned', 'sold', 'sale_returned', 'sent_to_repair', 'repair_returned', 'marked_faulty', 'faulty_cleared', 'returned_to_supplier', 'price_changed', 'note', 'barcode_assigned', 'label_printed', 'transferred_out', 'transferred_in', 'corrected', 'lock_checked', 'reclassified', 'reserved', 'unreserved', 'pta_checked', 'used_for_parts')),
  -- The day on which the event counts in the books.
  day date not null,
  at timestamptz not null,
  from_status text not null,
  to_status text not null,
  document_type text,
  document_id uuid,
  document_no text,
  party_id uuid,
  amount_paisa bigint,
  -- Details for the screens, with amounts in rupees: from, to, reason, approved_by, note.
  data jsonb not null,
  -- The old values of the columns that the event changed. Undoing the event restores them.
  before jsonb not null,
  user_id uuid not null references app_user (id),
  -- True if the event was undone, or undoes another one.
  reversed boolean not null,
  undoes_seq integer,
  primary key (shop_id, device_id, seq),
  check (reversed or undoes_seq is null),
  foreign key (shop_id, device_id) references device (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id)
);
create index device_event_document on device_event (shop_id, document_id) where document_id is not null;
create index device_event_price on device_event (shop_id, day) where type = 'price_changed';
create index device_event_move on device_event (shop_id, day) include (device_id, from_status, to_status) where from_status <> to_status;
create index device_event_corrected on device_event (shop_id, day) where type = 'corrected';
create index device_event_party on device_event (shop_id, party_id) where party_id is not null;

-- Words that users have typed for the shop's units, such as a fault. Forms suggest them again.
create table device_word (
  shop_id uuid not null references shop (id),
  kind text not null check (kind in ('fault', 'region_code', 'sim_type')),
  word text not null check (word <> ''),
  primary key (shop_id, kind, word)
);

-- What is in a unit's box, and what is still missing: owed by the seller, or promised to the buyer.
create table device_accessory (
  shop_id uuid not null,
  id uuid not null default gen_random_uuid(),
  device_id uuid not null,
  round integer not null,
  kind text not null check (kind in ('box', 'charger', 'cable', 'earphones', 'airpods', 'stylus', 'keyboard', 'strap', 'other')),
  label text,
  came_with boolean not null,
  -- The shop can promise its buyer a charger that the seller still owes: then both columns are true.
  owed_by_seller boolean not null default false,
  expected_at date,
  owed_to_buyer boolean not null default false,
  promised_at date,
  given_at_sale boolean not null default false,
  -- Only for a unit from another branch: the name and number of the seller who still owes this accessory. His khata is in that
  -- branch.
  seller_name text,
  seller_phone text,
  primary key (shop_id, id),
  check (not (came_with and owed_by_seller) and not (given_at_sale and owed_to_buyer)),
  foreign key (shop_id, device_id) references device (shop_id, id)
);
create index device_accessory_unit on device_accessory (shop_id, device_id, round);
create index device_accessory_owed on device_accessory (shop_id) where owed_by_seller or owed_to_buyer;

-- The ID check of a used phone: who sold it, with the proof. Each round of a unit has its own check.
create table id_check (
  shop_id uuid not null,
  device_id uuid not null,
  round integer not null,
  seller_party_id uuid,
  cnic_no text,
  cnic_front_path text,
  cnic_back_path text,
  seller_photo_path text,
  thumb_path text,
  device_photos text[] not null default '{}',
  egadget_result text not null default 'not_checked' check (egadget_result in ('clear', 'flagged', 'not_checked')),
  egadget_ref text,
  pta_checked boolean not null default false,
  pta_result text check (pta_result in ('pta_approved', 'non_pta', 'jv', 'cpid', 'unknown')),
  declaration_signed boolean not null default false,
  declaration_path text,
  physical_notes text,
  -- The result of the check. It stays the same if a user later releases or sells the unit in spite of it.
  result text not null check (result in ('clear', 'flagged', 'pending')),
  day date not null,
  at timestamptz not null,
  user_id uuid not null references app_user (id),
  primary key (shop_id, device_id, round),
  foreign key (shop_id, device_id) references device (shop_id, id),
  foreign key (shop_id, seller_party_id) references party (shop_id, id)
);
create index id_check_day on id_check (shop_id, day);

-- The units that users released or sold without a finished ID check.
create table id_check_skip (
  shop_id uuid not null,
  id uuid not null default gen_random_uuid(),
  device_id uuid not null,
  round integer,
  previous text not null check (previous in ('pending', 'flagged')),
  reason text not null check (reason <> ''),
  -- The seller of the unit.
  party_id uuid,
  day date not null,
  at timestamptz not null,
  user_id uuid not null references app_user (id),
  -- When the skip of an ID check was entered. The owner's security list shows the skip on this day, even if the bill has an older
  -- date.
  entered_at timestamptz not null default now(),
  primary key (shop_id, id),
  foreign key (shop_id, device_id) references device (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id)
);
create index id_check_skip_unit on id_check_skip (shop_id, device_id, round);
create index id_check_skip_day on id_check_skip (shop_id, day);
create index id_check_skip_entered on id_check_skip (shop_id, entered_at);

-- Units on amanat. They still belong to the shop, so nothing is posted until they are sold.
create table loan (
  shop_id uuid not null,
  id uuid not null default gen_random_uuid(),
  device_id uuid not null,
  party_id uuid not null,
  status text not null default 'out' check (status in ('out', 'returned', 'sold', 'cancelled')),
  out_at timestamptz not null,
  expected_back_at date,
  notes text,
  settled_at timestamptz,
  -- The sale to the party that had the unit.
  invoice_id uuid,
  cancel_reason text,
  user_id uuid not null references app_user (id),
  primary key (shop_id, id),
  check ((status = 'out') = (settled_at is null) and (status = 'sold') = (invoice_id is not null)),
  foreign key (shop_id, device_id) references device (shop_id, id),
  foreign key (shop_id, invoice_id) references sale (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id)
);
create unique index loan_out on loan (shop_id, device_id) where status = 'out';
create index loan_status on loan (shop_id, status, out_at);
create index loan_invoice on loan (shop_id, invoice_id) where invoice_id is not null;

-- Goods that went from `shop_id` to another branch, at cost.
create table branch_transfer (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  no text not null,
  to_shop_id uuid not null references shop (id),
  day date not null,
  at timestamptz not null,
  note text,
  user_id uuid not null references app_user (id),
  -- If all goods were sent back: the transfer that returned them, a record of the other shop.
  undone_by_id uuid,
  undo_reason text,
  primary key (shop_id, id),
  check (to_shop_id <> shop_id),
  foreign key (to_shop_id, undone_by_id) references branch_transfer (shop_id, id),
  unique (shop_id, no)
);
create index branch_transfer_sent on branch_transfer (shop_id, at);
create index branch_transfer_received on branch_transfer (to_shop_id, at);

-- Each shop has its own record of the same goods. The columns `to_…` refer to the receiver's records.
create table branch_transfer_line (
  shop_id uuid not null,
  transfer_id uuid not null,
  "position" integer not null,
  to_shop_id uuid not null,
  label text not null,
  device_id uuid,
  to_device_id uuid,
  item_id uuid,
  to_item_id uuid,
  qty integer not null check (qty > 0),
  cost_paisa bigint not null check (cost_paisa >= 0),
  primary key (shop_id, transfer_id, "position"),
  check ((device_id is null) <> (item_id is null)),
  check ((device_id is null) = (to_device_id is null) and (item_id is null) = (to_item_id is null)),
  foreign key (shop_id, device_id) references device (shop_id, id),
  foreign key (shop_id, item_id) references item (shop_id, id),
  foreign key (shop_id, transfer_id) references branch_transfer (shop_id, id),
  foreign key (to_shop_id, to_device_id) references device (shop_id, id),
  foreign key (to_shop_id, to_item_id) references item (shop_id, id)
);

-- Requests of staff to open the stock tally, which the owner approves or rejects.
create table staff_access (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  user_id uuid not null references app_user (id),
  feature text not null check (feature = 'stock_tally'),
  status text not null check (status in ('pending', 'approved', 'rejected', 'revoked')),
  requested_at timestamptz not null default now(),
  decided_at timestamptz,
  primary key (shop_id, id),
  unique (shop_id, user_id, feature)
);

-- An exchange of an old phone for a new one. Its purchase and its sale refer to this row.
create table exchange (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  no text not null,
  party_id uuid not null,
  day date not null,
  user_id uuid not null references app_user (id),
  voided_at timestamptz,
  voided_by uuid references app_user (id),
  void_reason text,
  primary key (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id),
  unique (shop_id, no)
);

create table purchase (
  shop_id uuid not null references shop (id),
  id uuid not null,
  no text not null,
  kind text not null check (kind in ('supplier', 'walk_in', 'shop', 'trade_in')),
  party_id uuid not null,
  day date not null,
  -- When the goods were bought. They may have been entered much later.
  at timestamptz not null,
  subtotal_paisa bigint not null check (subtotal_paisa >= 0),
  discount_paisa bigint not null,
  extra_costs_paisa bigint not null check (extra_costs_paisa >= 0),
  extra_costs_note text,
  total_paisa bigint not null,
  -- `paid_paisa`: the money that was paid with the bill. `set_off_paisa`: only in an exchange, the part of the old phone's price
  -- that pays for the new phone.
  paid_paisa bigint not null check (paid_paisa >= 0),
  set_off_paisa bigint not null check (set_off_paisa >= 0),
  -- The value of the live returns of this bill, minus what the seller kept.
  returned_paisa bigint not null default 0 check (returned_paisa >= 0),
  -- The bank, cheque number and so on, as the screen sent them. Null: cash.
  payment jsonb,
  cash_account_id uuid,
  reference text,
  supplier_invoice_no text,
  exchange_id uuid,
  user_id uuid not null references app_user (id),
  created_at timestamptz not null default now(),
  -- The voided bill that this one replaces.
  replaces_id uuid,
  voided_at timestamptz,
  voided_by uuid references app_user (id),
  void_reason text,
  edited_by uuid references app_user (id),
  goods_before text,
  goods_after text,
  primary key (shop_id, id),
  check ((kind = 'trade_in') = (exchange_id is not null)),
  check (discount_paisa >= 0 and discount_paisa <= subtotal_paisa),
  check (paid_paisa = 0 or cash_account_id is not null),
  check (total_paisa = (subtotal_paisa - discount_paisa + extra_costs_paisa)),
  foreign key (shop_id, cash_account_id) references cash_account (shop_id, id),
  foreign key (shop_id, exchange_id) references exchange (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, replaces_id) references purchase (shop_id, id),
  unique (shop_id, no)
);
create index purchase_day on purchase (shop_id, day, created_at, id);
create index purchase_party on purchase (shop_id, party_id, day);
create unique index purchase_exchange on purchase (shop_id, exchange_id) where exchange_id is not null;
create unique index purchase_replaces on purchase (shop_id, replaces_id) where replaces_id is not null;
create index purchase_voided on purchase (shop_id, voided_at) where voided_at is not null;

create table sale (
  shop_id uuid not null references shop (id),
  id uuid not null,
  no text not null,
  -- Null: a walk-in customer, who pays the whole bill immediately.
  party_id uuid,
  day date not null,
  at timestamptz not null,
  subtotal_paisa bigint not null check (subtotal_paisa > 0),
  discount_paisa bigint not null,
  tax_rate numeric not null check (tax_rate >= 0::numeric and tax_rate <= 100::numeric),
  -- Includes tax that was already part of the prices and added nothing to the total.
  tax_paisa bigint not null check (tax_paisa >= 0),
  total_paisa bigint not null check (total_paisa > 0),
  -- The cost of all lines. The profit is the total minus the tax and this cost.
  cost_paisa bigint not null check (cost_paisa >= 0),
  -- `paid_paisa`: the money that was paid with the bill. `set_off_paisa`: in an exchange, the part that the old phone paid.
  paid_paisa bigint not null check (paid_paisa >= 0),
  set_off_paisa bigint not null check (set_off_paisa >= 0),
  -- The `net_total` of the returned lines, and whether every line was returned.
  returned_paisa bigint not null default 0 check (returned_paisa >= 0),
  is_returned boolean not null default false,
  -- The bank, cheque number and so on, as the screen sent them. Null: cash.
  payment jsonb,
  cash_account_id uuid,
  tendered_paisa bigint,
  -- Payments that were saved with the sale. `change_payment_id`: the customer's change, which he left to pay old udhaar.
  -- `advance_payment_id`: the part of money from abroad that exceeded the bill.
  change_payment_id uuid,
  advance_payment_id uuid,
  -- Why a unit was sold without its ID check.
  override_reason text,
  -- The owner whose PIN approved the prices.
  approved_by uuid references app_user (id),
  -- Opens the bill without a sign-in. It is part of the link in the bill's QR code.
  public_token text not null unique,
  exchange_id uuid,
  user_id uuid not null references app_user (id),
  created_at timestamptz not null default now(),
  -- The voided bill that this one replaces.
  replaces_id uuid,
  voided_at timestamptz,
  voided_by uuid references app_user (id),
  void_reason text,
  -- An edited document keeps the user who made its first version. `edited_by` is the user who edited it last.
  edited_by uuid references app_user (id),
  -- The goods that an edit removed from the bill, and the goods that it added. Null: the goods stayed the same.
  goods_before text,
  goods_after text,
  primary key (shop_id, id),
  check ((paid_paisa + set_off_paisa) <= total_paisa),
  check (discount_paisa >= 0 and discount_paisa <= subtotal_paisa),
  check (paid_paisa = 0 or cash_account_id is not null),
  check (party_id is not null or paid_paisa = total_paisa),
  foreign key (shop_id, advance_payment_id) references payment (shop_id, id),
  foreign key (shop_id, cash_account_id) references cash_account (shop_id, id),
  foreign key (shop_id, change_payment_id) references payment (shop_id, id),
  foreign key (shop_id, exchange_id) references exchange (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, replaces_id) references sale (shop_id, id),
  unique (shop_id, no)
);
create index sale_day on sale (shop_id, day, created_at, id);
create index sale_party on sale (shop_id, party_id, day) where party_id is not null;
create unique index sale_exchange on sale (shop_id, exchange_id) where exchange_id is not null;
create unique index sale_replaces on sale (shop_id, replaces_id) where replaces_id is not null;
create index sale_voided on sale (shop_id, voided_at) where voided_at is not null;
create index sale_live on sale (shop_id) where voided_at is null;
-- For finding the few bills that count on another day than the one on which they were entered.
create index sale_dated_back on sale (shop_id, created_at) where day <> ((created_at at time zone 'UTC') + '05:00:00'::interval)::date;
-- Users search for a bill by the last digits of its number: 303 finds INV-000303.
create index sale_number on sale (shop_id, "right"(no, 6));

-- Goods that a customer brought back (`sale`), or that the shop returned to the seller (`purchase`).
create table bill_return (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  no text not null,
  kind text not null check (kind in ('sale', 'purchase')),
  sale_id uuid,
  purchase_id uuid,
  -- The party of the bill. For a walk-in sale: who brought the goods back, if he is known.
  party_id uuid,
  day date not null,
  at timestamptz not null,
  -- The value of the returned goods on the bill: the sum of the next three columns.
  amount_paisa bigint not null check (amount_paisa >= 0),
  refund_paisa bigint not null check (refund_paisa >= 0),
  kept_paisa bigint not null check (kept_paisa >= 0),
  to_khata_paisa bigint not null check (to_khata_paisa >= 0),
  -- The unpaid part of the bill that the returned goods cancelled. It is included in `to_khata_paisa`.
  cleared_paisa bigint not null default 0,
  tax_paisa bigint not null default 0,
  -- The cost of the goods in the books.
  cost_paisa bigint not null,
  cash_account_id uuid,
  settlement text check (settlement in ('refund', 'income', 'credit')),
  item_condition text check (item_condition in ('ok', 'damaged')),
  reason_code text check (reason_code in ('changed_mind', 'fault', 'not_as_told', 'price', 'another_phone', 'not_selling', 'other')),
  reason text,
  user_id uuid not null references app_user (id),
  created_at timestamptz not null default now(),
  replaces_id uuid,
  voided_at timestamptz,
  voided_by uuid references app_user (id),
  void_reason text,
  edited_by uuid references app_user (id),
  primary key (shop_id, id),
  check ((kind = 'sale') = (sale_id is not null) and (kind = 'purchase') = (purchase_id is not null)),
  check (amount_paisa = (refund_paisa + kept_paisa + to_khata_paisa)),
  check (cleared_paisa >= 0 and cleared_paisa <= to_khata_paisa),
  check (refund_paisa = 0 or cash_account_id is not null),
  foreign key (shop_id, cash_account_id) references cash_account (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, purchase_id) references purchase (shop_id, id),
  foreign key (shop_id, replaces_id) references bill_return (shop_id, id),
  foreign key (shop_id, sale_id) references sale (shop_id, id),
  unique (shop_id, no)
);
create index bill_return_day on bill_return (shop_id, day, created_at);
create index bill_return_sale on bill_return (shop_id, sale_id) where sale_id is not null;
create index bill_return_purchase on bill_return (shop_id, purchase_id) where purchase_id is not null;
create index bill_return_party on bill_return (shop_id, party_id) where party_id is not null;
create index bill_return_replaces on bill_return (shop_id, replaces_id) where replaces_id is not null;

-- A line is a unit, an item, or a typed text whose goods never enter the stock.
create table purchase_line (
  shop_id uuid not null,
  id uuid not null,
  purchase_id uuid not null,
  "position" integer not null,
  device_id uuid,
  round integer,
  item_id uuid,
  movement_id uuid,
  -- The text on the printed bill: the name of the unit or item on that day, or what was typed.
  label text not null,
  -- Quantity and price are for whole packs, for example 2 dozen at 1,200.
  pack_unit text not null check (pack_unit in ('piece', 'dozen', 'box', 'carton')),
  qty integer not null check (qty > 0),
  pieces integer not null check (pieces > 0),
  unit_cost_paisa bigint not null check (unit_cost_paisa >= 0),
  -- The price minus the line's share of the discount. A return to the seller counts at this value.
  net_cost_paisa bigint not null check (net_cost_paisa >= 0),
  -- `net_cost_paisa` plus the line's share of the freight: the cost in the books. The lines add up to the total of the bill.
  landed_cost_paisa bigint not null check (landed_cost_paisa >= 0),
  -- The live return that contains the line.
  return_id uuid,
  -- Copied from the bill, so that reports by line don't have to read the bill.
  day date not null,
  is_void boolean not null default false,
  primary key (shop_id, id),
  check ((device_id is null) = (round is null) and (item_id is null) = (movement_id is null)),
  check (device_id is null or item_id is null and pieces = 1),
  foreign key (shop_id, device_id) references device (shop_id, id),
  foreign key (shop_id, item_id) references item (shop_id, id),
  foreign key (shop_id, movement_id) references item_movement (shop_id, id),
  foreign key (shop_id, purchase_id) references purchase (shop_id, id),
  foreign key (shop_id, return_id) references bill_return (shop_id, id),
  unique (shop_id, purchase_id, "position")
);
create unique index purchase_line_unit on purchase_line (shop_id, device_id, round) where device_id is not null;
create index purchase_line_item on purchase_line (shop_id, item_id, day) where item_id is not null;
create index purchase_line_day on purchase_line (shop_id, day);
create trigger purchase_line_added after insert on purchase_line referencing new table as changed for each statement execute function count_changed_lines();
create trigger purchase_line_changed after update on purchase_line referencing new table as changed for each statement execute function count_changed_lines();
create trigger purchase_line_left after update on purchase_line referencing old table as changed for each statement execute function count_changed_lines();

-- The line stores all figures that its profit is calculated from, because the unit's own row changes when the shop buys the unit
-- again.
create table sale_line (
  shop_id uuid not null,
  id uuid not null,
  sale_id uuid not null,
  "position" integer not null,
  device_id uuid,
  round integer,
  item_id uuid,
  movement_id uuid,
  label text not null,
  qty integer not null check (qty > 0),
  unit_price_paisa bigint not null check (unit_price_paisa > 0),
  discount_paisa bigint not null,
  tax_rate numeric not null,
  -- True if the price already included the tax.
  tax_inclusive boolean not null,
  tax_paisa bigint not null,
  -- What the customer pays for the line, after the discount and with tax. The lines add up to the total of the bill.
  net_total_paisa bigint not null,
  -- The cost of all pieces of the line.
  cost_paisa bigint not null check (cost_paisa >= 0),
  -- The price that the shop wanted at least: the asking price of a unit, or the lowest price of an item.
  asking_paisa bigint,
  warranty_days integer not null check (warranty_days >= 0),
  -- Only for units: the box items as { given: [kind], pending: [{ kind, promised_at }] }, and the unit's condition when it was
  -- sold.
  accessories jsonb,
  faults text[],
  lock_type text,
  condition text,
  days_in_stock integer,
  -- The live return that contains the line.
  return_id uuid,
  -- Copied from the bill, so that reports by line don't have to read the bill.
  day date not null,
  is_void boolean not null default false,
  -- The item's warranty terms when it was sold, as the customer has them on his bill.
  warranty_terms text,
  primary key (shop_id, id),
  check ((device_id is null) = (round is null) and (item_id is null) = (movement_id is null)),
  check (device_id is null or item_id is null and qty = 1),
  foreign key (shop_id, device_id) references device (shop_id, id),
  foreign key (shop_id, item_id) references item (shop_id, id),
  foreign key (shop_id, movement_id) references item_movement (shop_id, id),
  foreign key (shop_id, return_id) references bill_return (shop_id, id),
  foreign key (shop_id, sale_id) references sale (shop_id, id),
  unique (shop_id, sale_id, "position")
);
-- A phone can't be sold twice.
create unique index sale_line_sold on sale_line (shop_id, device_id, round) where device_id is not null and return_id is null and not is_void;
create index sale_line_unit on sale_line (shop_id, device_id) where device_id is not null;
create index sale_line_item on sale_line (shop_id, item_id, day) where item_id is not null;
create index sale_line_day on sale_line (shop_id, day);
create trigger sale_line_added after insert on sale_line referencing new table as changed for each statement execute function count_changed_lines();
create trigger sale_line_changed after update on sale_line referencing new table as changed for each statement execute function count_changed_lines();
create trigger sale_line_left after update on sale_line referencing old table as changed for each statement execute function count_changed_lines();

-- The lines of a return. They stay if the return is undone.
create table bill_return_line (
  shop_id uuid not null,
  return_id uuid not null,
  "position" integer not null,
  sale_line_id uuid,
  purchase_line_id uuid,
  -- Only for items: the movement with which the pieces came back or left.
  movement_id uuid,
  amount_paisa bigint not null,
  cost_paisa bigint not null,
  -- Only for a unit that a customer returned: the accessories that he had got with it (`given`), and those that the shop still
  -- owed him (`pending`). Undoing the return restores them.
  accessories jsonb,
  primary key (shop_id, return_id, "position"),
  check ((sale_line_id is null) <> (purchase_line_id is null)),
  foreign key (shop_id, movement_id) references item_movement (shop_id, id),
  foreign key (shop_id, purchase_line_id) references purchase_line (shop_id, id),
  foreign key (shop_id, return_id) references bill_return (shop_id, id),
  foreign key (shop_id, sale_line_id) references sale_line (shop_id, id)
);

-- The installment plan of a sale. Which installments are paid follows from the debt of the bill.
create table installment_plan (
  shop_id uuid not null,
  id uuid not null default gen_random_uuid(),
  sale_id uuid not null,
  -- The total of the bill minus the down payment: the sum of all installments.
  rest_paisa bigint not null,
  months integer not null check (months > 0),
  monthly_paisa bigint not null,
  due_day integer not null check (due_day >= 1 and due_day <= 31),
  first_due date not null,
  guarantor_name text,
  guarantor_phone text,
  guarantor_cnic text,
  notes text,
  cancelled_at timestamptz,
  cancelled_by uuid references app_user (id),
  cancel_reason text,
  primary key (shop_id, id),
  check (monthly_paisa > 0 and (monthly_paisa * (months - 1)) < rest_paisa),
  foreign key (shop_id, sale_id) references sale (shop_id, id),
  unique (shop_id, sale_id)
);

-- A held sale. It reserves no goods.
create table held_sale (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  label text,
  total_paisa bigint not null,
  items integer not null,
  cart jsonb not null,
  user_id uuid not null references app_user (id),
  created_at timestamptz not null default now(),
  primary key (shop_id, id)
);

create table repair_job (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  no text not null,
  status text not null check (status in ('received', 'diagnosed', 'in_progress', 'waiting_parts', 'repaired', 'unclaimed', 'delivered', 'returned_unrepaired', 'cancelled')),
  -- Exactly one of the two is set: the customer, or the shop's own unit.
  party_id uuid,
  device_id uuid,
  device_desc text not null check (device_desc <> ''),
  imei text,
  fault_codes text[] not null default '{}',
  fault_text text,
  received_accessories text[] not null default '{}',
  technician_id uuid references app_user (id),
  promised_at date,
  estimate_paisa bigint not null default 0 check (estimate_paisa >= 0),
  advance_paisa bigint not null default 0 check (advance_paisa >= 0),
  labour_paisa bigint not null default 0 check (labour_paisa >= 0),
  -- The price of parts and labour.
  total_paisa bigint not null default 0 check (total_paisa >= 0),
  -- What the customer paid when he collected the phone. What he paid earlier or later is not included.
  paid_paisa bigint not null default 0 check (paid_paisa >= 0),
  -- The cost of the parts that were taken out of stock for this repair.
  parts_cost_paisa bigint not null default 0 check (parts_cost_paisa >= 0),
  -- Only for the shop's own units: what a technician outside the shop was paid.
  outside_cost_paisa bigint not null default 0 check (outside_cost_paisa >= 0),
  warranty_days integer check (warranty_days >= 0),
  -- Opens the status page of a customer's repair without a sign-in.
  status_token text unique,
  day date not null,
  -- The day since which the phone is ready to be collected.
  ready_on date,
  -- The day on which the phone was given back, or the repair was cancelled. The repair's profit counts on this day.
  closed_on date,
  user_id uuid not null references app_user (id),
  created_at timestamptz not null default now(),
  voided_at timestamptz,
  voided_by uuid references app_user (id),
  void_reason text,
  -- The day since which a phone that could not be repaired waits for its owner. The repair stays open until he has collected it.
  unfixed_on date,
  -- If a repair is reopened: what the customer had paid when he collected the phone. This money counts again when he collects it the
  -- next time.
  taken_before_paisa bigint check (taken_before_paisa >= 0),
  words text not null generated always as ((goods_text(device_desc) || '	') || goods_text(coalesce(fault_text, ''))) stored,
  primary key (shop_id, id),
  check ((closed_on is not null) = (status in ('delivered', 'returned_unrepaired', 'cancelled'))),
  check ((party_id is null) <> (device_id is null)),
  check ((voided_at is not null) = (status = 'cancelled')),
  check (party_id is not null or advance_paisa = 0 and paid_paisa = 0 and status_token is null),
  check (unfixed_on is null or closed_on is null),
  foreign key (shop_id, device_id) references device (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id),
  unique (shop_id, no)
);
create index repair_job_day on repair_job (shop_id, day, created_at, id);
create index repair_job_open on repair_job (shop_id, day, created_at, id) where closed_on is null;
create index repair_job_closed on repair_job (shop_id, closed_on) where closed_on is not null;
create index repair_job_party on repair_job (shop_id, party_id) where party_id is not null;
create index repair_job_unit on repair_job (shop_id, device_id) where device_id is not null;
create unique index repair_job_open_unit on repair_job (shop_id, device_id) where device_id is not null and closed_on is null;

create table repair_part (
  shop_id uuid not null,
  job_id uuid not null,
  "position" integer not null,
  description text not null check (description <> ''),
  -- Null: the part was only typed, and isn't an item of the shop.
  item_id uuid,
  qty integer not null check (qty > 0),
  unit_price_paisa bigint not null check (unit_price_paisa >= 0),
  -- The cost of all pieces. Null until the phone is given back: only then do the parts leave the stock.
  cost_paisa bigint,
  primary key (shop_id, job_id, "position"),
  foreign key (shop_id, item_id) references item (shop_id, id),
  foreign key (shop_id, job_id) references repair_job (shop_id, id)
);
create index repair_part_item on repair_part (shop_id, item_id) where item_id is not null;

create table repair_log (
  shop_id uuid not null,
  job_id uuid not null,
  seq bigint not null generated always as identity,
  to_status text not null,
  note text,
  at timestamptz not null,
  -- Null: the server itself made the entry.
  user_id uuid references app_user (id),
  -- True for the step in which the repair was given up and the phone began to wait for its owner. Until now, the note ✗ marked such
  -- a step.
  unfixed boolean not null default false,
  primary key (shop_id, job_id, seq),
  foreign key (shop_id, job_id) references repair_job (shop_id, id)
);

create table lab_trip (
  shop_id uuid not null,
  id uuid not null default gen_random_uuid(),
  job_id uuid not null,
  lab_party_id uuid not null,
  status text not null default 'at_lab' check (status in ('at_lab', 'back', 'cancelled')),
  -- The repair's status before the trip. Cancelling the trip restores it.
  job_status_before text not null,
  problem text,
  notes text,
  quoted_cost_paisa bigint not null default 0 check (quoted_cost_paisa >= 0),
  sent_on date not null,
  expected_back date,
  back_on date,
  outcome text check (outcome in ('fixed', 'not_fixed')),
  back_note text,
  final_cost_paisa bigint not null default 0 check (final_cost_paisa >= 0),
  paid_now_paisa bigint not null default 0 check (paid_now_paisa >= 0),
  cancel_reason text,
  user_id uuid not null references app_user (id),
  created_at timestamptz not null default now(),
  -- Whether the repair was already given up (`unfixed`) before this trip to the lab. Cancelling the trip restores that state.
  unfixed_before boolean not null default false,
  primary key (shop_id, id),
  check ((status = 'back') = (outcome is not null) and (status = 'back') = (back_on is not null)),
  check (status = 'back' or final_cost_paisa = 0 and paid_now_paisa = 0),
  foreign key (shop_id, job_id) references repair_job (shop_id, id),
  foreign key (shop_id, lab_party_id) references party (shop_id, id)
);
create index lab_trip_job on lab_trip (shop_id, job_id);
create index lab_trip_lab on lab_trip (shop_id, lab_party_id, sent_on);
-- A phone can be at only one lab at a time.
create unique index lab_trip_open on lab_trip (shop_id, job_id) where status = 'at_lab';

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
);
create unique index ledger_day_key on ledger_day (shop_id, day, account, why, cash_account_id) nulls not distinct;
-- For reading one account over all its days.
create index ledger_day_account on ledger_day (shop_id, account, day);
-- For reading one cash drawer or bank account over all its days.
create index ledger_day_cash on ledger_day (shop_id, cash_account_id, day) where cash_account_id is not null;

create table fbr_setting (
  shop_id uuid not null primary key references shop (id),
  enabled boolean not null,
  env text not null check (env in ('sandbox', 'production')),
  -- The shop's token for the tax authority, encrypted with the key in the data folder (core/vault.ts).
  sealed_token text,
  -- The sale type and HS code for each kind of goods.
  kinds jsonb not null
);

create table fbr_submission (
  shop_id uuid not null,
  id uuid not null default gen_random_uuid(),
  sale_id uuid not null,
  env text not null check (env in ('sandbox', 'production')),
  status text not null default 'pending' check (status in ('pending', 'sent', 'rejected')),
  -- When the bill was sent. Cleared when the outcome is known: if it is still set, the bill may have arrived.
  left_at timestamptz,
  fbr_invoice_no text,
  last_error text not null default '',
  created_at timestamptz not null default now(),
  -- The amounts that the tax authority has for a bill. If the bill was voided, edited or returned since, somebody must correct them
  -- there by hand.
  filed_paisa bigint,
  filed_tax_paisa bigint,
  -- When a user corrected the bill at the tax authority by hand, and the amounts that the authority has since then.
  corrected_at timestamptz,
  corrected_by uuid references app_user (id),
  corrected_paisa bigint,
  corrected_tax_paisa bigint,
  primary key (shop_id, id),
  check ((status = 'sent') = (fbr_invoice_no is not null)),
  check ((status = 'sent') = (filed_paisa is not null) and (status = 'sent') = (filed_tax_paisa is not null)),
  check (num_nulls(corrected_at, corrected_by, corrected_paisa, corrected_tax_paisa) in (0, 4)),
  foreign key (shop_id, sale_id) references sale (shop_id, id),
  unique (shop_id, sale_id)
);
create index fbr_submission_newest on fbr_submission (shop_id, created_at);
create trigger filed_by_an_old_server before update on fbr_submission for each row when ((new.status = 'sent') <> (new.filed_paisa is not null)) execute function say_what_was_filed();

create table attendance (
  shop_id uuid not null references shop (id),
  user_id uuid not null references app_user (id),
  day date not null,
  id uuid not null default gen_random_uuid(),
  status text not null check (status in ('present', 'half', 'leave', 'absent')),
  in_at timestamptz,
  -- A check-out after midnight belongs to the evening before.
  out_at timestamptz,
  note text,
  primary key (shop_id, user_id, day),
  check (out_at is null or in_at is not null and out_at >= in_at)
);

-- The channels by which a server can send messages. Messages for other channels are sent by hand.
create table message_channel (
  channel text not null primary key check (channel in ('whatsapp', 'email')),
  -- When a running server last reported that it sends by this channel.
  declared_at timestamptz not null default now()
);

-- Imported sheets. The records that an import creates are ordinary ones, and don't refer to the import.
create table bulk_import (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  kind text not null check (kind in ('stock', 'people', 'items', 'sales', 'expenses')),
  file_name text not null,
  -- The hash of the file's content. The check warns if the same file was already imported, even under another name.
  digest text not null,
  -- `json`, because `jsonb` would not keep the order of the counts.
  created json not null,
  rows_ok integer not null,
  user_id uuid not null references app_user (id),
  at timestamptz not null,
  -- A sheet is booked in chunks. If an import is cut off, `rows_in` lists the rows that are already saved, and a second import of
  -- the same file adds the others.
  rows_in integer[] not null,
  is_whole boolean not null,
  -- Identifies the run that works on the import. If two runs work on the same import, only the later one continues.
  run uuid,
  -- When the import was undone.
  taken_back_at timestamptz,
  -- When the import last saved rows. An unfinished import that saved rows in the last minute is still running, perhaps on another
  -- server.
  moved_at timestamptz not null default now(),
  primary key (shop_id, id)
);
create index bulk_import_latest on bulk_import (shop_id, at);
create unique index bulk_import_cut_off on bulk_import (shop_id, kind, digest) where not is_whole;

create table shop_request (
  id uuid not null default gen_random_uuid() primary key,
  shop_name text not null,
  city text,
  name text not null,
  phone text not null,
  note text,
  created_at timestamptz not null default now(),
  -- The shop that the provider created for this request.
  opened_shop_id uuid references shop (id),
  done_at timestamptz
);
create index shop_request_open on shop_request (created_at) where done_at is null;

-- The number of questions and photos that the assistant has answered for a shop on a day. The questions themselves are not saved.
create table assistant_use (
  shop_id uuid not null references shop (id),
  day date not null,
  used integer not null check (used >= 0),
  primary key (shop_id, day)
);

-- The part of a document's credit that pays another document of the same party. A return, for example, can leave a credit.
create table credit_use (
  shop_id uuid not null,
  id bigint not null generated always as identity,
  credit_id uuid not null,
  document_id uuid not null,
  amount_paisa bigint not null check (amount_paisa > 0),
  -- The later of two times: when the credit arose, and when the document that it pays was created.
  at timestamptz not null,
  primary key (shop_id, credit_id, id),
  foreign key (shop_id, credit_id) references debt (shop_id, document_id),
  foreign key (shop_id, document_id) references debt (shop_id, document_id)
);
create index credit_use_document on credit_use (shop_id, document_id);

-- The nights without a backup since the last complete backup of the embedded database. The owner sees a warning while there are
-- any.
create table missing_backup (
  day date not null primary key
);

-- The records that an import has created: for undoing it, and for skipping them when a corrected sheet is imported.
create table bulk_import_record (
  shop_id uuid not null,
  import_id uuid not null,
  "position" bigint not null generated always as identity,
  kind text not null check (kind in ('party', 'known_party', 'opening_balance', 'item', 'device', 'purchase', 'sale', 'expense')),
  -- The id of the created record, which may have been deleted since.
  record_id uuid not null,
  -- The name, number and balance of a person as the imported sheet had them, even if his khata differs today. Null for other
  -- records.
  said jsonb,
  primary key (shop_id, import_id, "position"),
  foreign key (shop_id, import_id) references bulk_import (shop_id, id)
);

-- The number of phones of each model on each bill. A wholesaler's page reads these rows instead of a hundred thousand phones.
-- Only the triggers below write this table.
create table bill_model (
  shop_id uuid not null,
  -- The id of a purchase or a sale.
  bill_id uuid not null,
  model_id uuid not null,
  count integer not null,
  -- The agreed price of the phones, then the number and price of those that were returned.
  agreed_paisa bigint not null,
  returned integer not null,
  returned_paisa bigint not null,
  primary key (shop_id, bill_id, model_id)
);

-- For finding the ID check of a unit in another branch: the check belongs to the home round, in which the business bought the
-- unit.
create table branch_round (
  shop_id uuid not null,
  device_id uuid not null,
  round integer not null,
  home_shop_id uuid not null,
  home_device_id uuid not null,
  home_round integer not null,
  primary key (shop_id, device_id, round),
  foreign key (home_shop_id, home_device_id) references device (shop_id, id),
  foreign key (shop_id, device_id) references device (shop_id, id)
);
create index branch_round_home on branch_round (home_shop_id, home_device_id, home_round);

-- Parts that were written off as missing, although they are built into the phone of this repair. They were put back into stock.
create table found_part (
  shop_id uuid not null,
  job_id uuid not null,
  item_id uuid not null,
  qty integer not null check (qty >= 0),
  primary key (shop_id, job_id, item_id),
  foreign key (shop_id, item_id) references item (shop_id, id),
  foreign key (shop_id, job_id) references repair_job (shop_id, id)
);

-- Items that were built into a customer's phone during a repair, so that the repair can be undone. `reservations`: the pieces that
-- were reserved for this customer. `others`: how many pieces weren't.
create table kept_part (
  shop_id uuid not null,
  job_id uuid not null,
  item_id uuid not null,
  others integer not null check (others >= 0),
  reservations jsonb not null,
  primary key (shop_id, job_id, item_id),
  foreign key (shop_id, item_id) references item (shop_id, id),
  foreign key (shop_id, job_id) references repair_job (shop_id, id)
);

-- The number of messages that the server has sent for a shop by one channel, in the day that began at `since`.
create table message_tally (
  shop_id uuid not null references shop (id) on delete cascade,
  channel text not null,
  since timestamptz not null,
  sent integer not null,
  primary key (shop_id, channel)
);

-- What the shop owes a party on one document (`payable_id`) can pay what the party owes on another (`receivable_id`). `amount_paisa`
-- is part of `settled_paisa` of both debts. The foreign keys also protect the debts from servers of an older release, which don't
-- know this table: they can't delete one of the two documents, or give it to another party, and leave the other one paid.
create table set_off (
  shop_id uuid not null,
  id bigint not null generated always as identity,
  party_id uuid not null,
  receivable_id uuid not null,
  payable_id uuid not null,
  agreed_paisa bigint not null,
  -- Less than `agreed_paisa` while one of the documents owes less, for example because its goods were returned.
  amount_paisa bigint not null,
  -- When the later of the two documents was created.
  at timestamptz not null,
  primary key (shop_id, receivable_id, id),
  check (amount_paisa >= 0 and amount_paisa <= agreed_paisa),
  foreign key (shop_id, party_id, payable_id) references debt (shop_id, party_id, document_id),
  foreign key (shop_id, party_id, receivable_id) references debt (shop_id, party_id, document_id)
);
create index set_off_payable on set_off (shop_id, payable_id);
create index set_off_party on set_off (shop_id, party_id);
