-- Money outside of bills: payments and what they pay, len-den, opening balances, expenses and closed days.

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
  open_paisa bigint not null default 0 check (open_paisa between 0 and amount_paisa),
  user_id uuid not null references app_user (id),
  created_at timestamptz not null default now(),
  -- The voided payment that this one replaces.
  replaces_id uuid,
  voided_at timestamptz,
  voided_by uuid references app_user (id),
  void_reason text,
  primary key (shop_id, id),
  unique (shop_id, no),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, cash_account_id) references cash_account (shop_id, id),
  foreign key (shop_id, replaces_id) references payment (shop_id, id),
  check (is_lending or (due_date is null and open_paisa = 0))
);
create index payment_day on payment (shop_id, day, created_at);
create index payment_party on payment (shop_id, party_id, day, created_at);
create index payment_due on payment (shop_id, due_date) where open_paisa > 0 and due_date is not null;

-- What a party or the shop owes on a bill or an old balance. Money that was paid with the bill is already subtracted.
create table debt (
  shop_id uuid not null references shop (id),
  document_type text not null check (document_type in ('opening_balance', 'invoice', 'purchase')),
  document_id uuid not null,
  document_no text not null,
  party_id uuid not null,
  -- The direction of the payments that settle the debt. `in`: the party owes. `out`: the shop owes.
  direction text not null check (direction in ('in', 'out')),
  day date not null,
  amount_paisa bigint not null check (amount_paisa >= 0),
  -- The sum of the debt's allocations.
  settled_paisa bigint not null default 0 check (settled_paisa between 0 and amount_paisa),
  created_at timestamptz not null default now(),
  primary key (shop_id, document_id),
  foreign key (shop_id, party_id) references party (shop_id, id)
);
create index debt_open on debt (shop_id, party_id, day, created_at) where settled_paisa < amount_paisa;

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
  foreign key (shop_id, payment_id) references payment (shop_id, id),
  foreign key (shop_id, document_id) references debt (shop_id, document_id)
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
  unique (shop_id, no),
  foreign key (shop_id, party_id) references party (shop_id, id)
);
create index opening_balance_party on opening_balance (shop_id, party_id);

-- Categories without a shop are built in, and the same for every shop.
create table expense_category (
  id uuid primary key default gen_random_uuid(),
  shop_id uuid references shop (id),
  key text not null,
  name text not null check (name <> ''),
  name_ur text,
  position int not null default 1000
);
create unique index expense_category_key on expense_category (shop_id, key) nulls not distinct;

insert into expense_category (key, name, name_ur, position) values
  ('rent', 'Shop rent', 'دکان کا کرایہ', 1),
  ('bills', 'Electricity and bills', 'بجلی اور بل', 2),
  ('salary', 'Salaries', 'تنخواہیں', 3),
  ('tea', 'Tea and food', 'چائے اور کھانا', 4),
  ('transport', 'Transport and fuel', 'کرایہ اور پیٹرول', 5),
  ('mobile', 'Phone and internet', 'فون اور انٹرنیٹ', 6),
  ('supplies', 'Shop supplies', 'دکان کا سامان', 7),
  ('repairs', 'Shop repairs', 'دکان کی مرمت', 8),
  ('advertising', 'Advertising', 'اشتہار', 9),
  ('taxes', 'Taxes and fees', 'ٹیکس اور فیس', 10),
  ('charity', 'Charity', 'صدقہ خیرات', 11),
  ('other', 'Other', 'دیگر', 12),
  ('owner_drawing', 'Owner took', 'مالک نے لیا', 13),
  ('stock_loss', 'Lost or damaged stock', 'گم یا خراب مال', 14),
  ('purchases', 'Small purchases, not in stock', 'چھوٹی خریداری، اسٹاک کے بغیر', 15);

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
  unique (shop_id, no),
  foreign key (shop_id, cash_account_id) references cash_account (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id)
);
create index expense_day on expense (shop_id, day, created_at);
create index expense_category_use on expense (category_id);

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
  primary key (shop_id, day)
);
