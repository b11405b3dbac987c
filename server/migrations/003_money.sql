-- Money outside of bills: payments and what they pay, len-den, opening balances, expenses, closed days.

create table payment (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  no text not null,
  party_id uuid not null,
  -- `in`: received from the party, `out`: paid to it.
  direction text not null check (direction in ('in', 'out')),
  -- Money given or taken without a bill.
  is_lending boolean not null,
  amount_paisa bigint not null check (amount_paisa > 0),
  day date not null,
  method text not null check (method in ('cash', 'online', 'cheque', 'remittance')),
  -- Bank, cheque number, currency and the like, as the screen sent them.
  details jsonb,
  cash_account_id uuid not null,
  notes text,
  -- Len-den only: when it is to come back, and how much neither came back nor went against a bill.
  due_date date,
  open_paisa bigint not null default 0 check (open_paisa between 0 and amount_paisa),
  user_id uuid not null references app_user (id),
  created_at timestamptz not null default now(),
  -- The deleted payment that this one corrects.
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

-- What is owed on one document beyond what was paid with it: an old balance, a bill. Payments are set against these.
create table debt (
  shop_id uuid not null references shop (id),
  document_type text not null check (document_type in ('opening_balance', 'invoice', 'purchase')),
  document_id uuid not null,
  document_no text not null,
  party_id uuid not null,
  -- The payments that settle it: `in` when the party owes, `out` when the shop does.
  direction text not null check (direction in ('in', 'out')),
  day date not null,
  amount_paisa bigint not null check (amount_paisa >= 0),
  -- The sum of its allocations.
  settled_paisa bigint not null default 0 check (settled_paisa between 0 and amount_paisa),
  created_at timestamptz not null default now(),
  primary key (shop_id, document_id),
  foreign key (shop_id, party_id) references party (shop_id, id)
);
create index debt_open on debt (shop_id, party_id, day, created_at) where settled_paisa < amount_paisa;

-- The money that pays a debt now. Undoing the payment or the document takes it away.
create table allocation (
  shop_id uuid not null,
  id bigint not null generated always as identity,
  payment_id uuid not null,
  document_id uuid not null,
  -- Money meant for one phone of the bill.
  device_id uuid,
  amount_paisa bigint not null check (amount_paisa > 0),
  -- Set against it later, by adjusting free money, not when the money moved.
  adjusted boolean not null,
  primary key (shop_id, payment_id, id),
  foreign key (shop_id, payment_id) references payment (shop_id, id),
  foreign key (shop_id, document_id) references debt (shop_id, document_id)
);
create index allocation_document on allocation (shop_id, document_id);

-- What was open on a party's paper khata before the shop began here.
create table opening_balance (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  no text not null,
  party_id uuid not null,
  party_owes boolean not null,
  amount_paisa bigint not null check (amount_paisa > 0),
  -- The goods that went, and what had been settled of them: for the printed ledger.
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

-- Without a shop: built in, the same for every shop. Profit and loss names its lines after these, so lost stock is one of
-- them although nobody pays for it.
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
  -- Whom it concerns, such as a salary's employee.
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

-- A closed day keeps what was counted beside what the books expected. Nothing is booked for the difference.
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
