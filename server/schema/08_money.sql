-- Payments, and which debts they settle; old balances, expenses, and the closing of a day.

create table payment (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  no text not null,
  party_id uuid not null,
  -- `in`: the shop received money from the party. `out`: it paid the party.
  direction text not null check (direction in ('in', 'out')),
  is_lending boolean not null,
  amount_paisa bigint not null check (amount_paisa > 0),
  -- The sum of the payment's allocations.
  allocated_paisa bigint not null default 0,
  -- True if the user decided which bills the payment pays, if any. Editing the payment then keeps his choice.
  has_chosen_bills boolean not null default false,
  -- The khata's balance when the payment was saved. A receipt that is printed again later shows the same balance.
  balance_after_paisa bigint not null,
  day date not null,
  -- The timestamp by which payments are sorted. An edited payment keeps the timestamp of its first version.
  at timestamptz not null,
  method text not null check (method in ('cash', 'online', 'cheque', 'remittance')),
  -- The bank, cheque number, currency and so on, as the screen sent them.
  details jsonb,
  cash_account_id uuid not null,
  notes text,
  -- Only for len-den.
  due_date date,
  open_paisa bigint not null default 0,
  user_id uuid not null references app_user (id),
  created_at timestamptz not null default now(),
  -- The voided payment that this one replaces.
  replaces_id uuid,
  edited_by uuid references app_user (id),
  voided_at timestamptz,
  voided_by uuid references app_user (id),
  void_reason text,
  primary key (shop_id, id),
  unique (shop_id, no),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, cash_account_id) references cash_account (shop_id, id),
  foreign key (shop_id, replaces_id) references payment (shop_id, id),
  check (open_paisa between 0 and amount_paisa),
  check (is_lending or due_date is null and open_paisa = 0),
  check (allocated_paisa between 0 and amount_paisa)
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
  due_date date,
  amount_paisa bigint not null,
  -- The sum of the debt's allocations.
  settled_paisa bigint not null default 0,
  -- The sum of the debt's covers.
  covered_paisa bigint not null default 0 check (covered_paisa >= 0),
  -- `due_paisa`: what is still owed. `credit_paisa`: what was paid too much. At least one of the two is 0.
  due_paisa bigint not null generated always as (greatest(amount_paisa - settled_paisa - covered_paisa, 0)) stored,
  credit_paisa bigint not null generated always as (greatest(settled_paisa - amount_paisa - covered_paisa, 0)) stored,
  credit_since timestamptz,
  created_at timestamptz not null default now(),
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
  -- False: the allocation was made together with the payment.
  adjusted boolean not null,
  primary key (shop_id, payment_id, id),
  foreign key (shop_id, payment_id) references payment (shop_id, id),
  foreign key (shop_id, document_id) references debt (shop_id, document_id)
);
create index allocation_document on allocation (shop_id, document_id);

-- Covers: free money that automatically pays a repair, a lab's charge or a credit. They are recalculated whenever the party's
-- payments or debts change.
create table cover (
  shop_id uuid not null,
  document_id uuid not null,
  payment_id uuid not null,
  party_id uuid not null,
  amount_paisa bigint not null check (amount_paisa > 0),
  primary key (shop_id, document_id, payment_id),
  foreign key (shop_id, payment_id) references payment (shop_id, id),
  foreign key (shop_id, document_id) references debt (shop_id, document_id) on delete cascade
);
create index cover_party on cover (shop_id, party_id);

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

-- What the shop owes a party on one document (`payable_id`) can pay what the party owes on another (`receivable_id`).
-- `amount_paisa` is part of `settled_paisa` of both debts.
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
  foreign key (shop_id, party_id, receivable_id) references debt (shop_id, party_id, document_id),
  foreign key (shop_id, party_id, payable_id) references debt (shop_id, party_id, document_id),
  check (amount_paisa between 0 and agreed_paisa)
);
create index set_off_payable on set_off (shop_id, payable_id);
create index set_off_party on set_off (shop_id, party_id);

-- Only release 1.2.0 used this table: for parties whose len-den had to be counted anew.
create table stale_count (
  shop_id uuid not null,
  party_id uuid not null,
  primary key (shop_id, party_id)
);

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
  ('purchases', 'Small purchases, not in stock', 'چھوٹی خریداری، اسٹاک کے بغیر', 15),
  ('tax_payable', 'Sales tax paid to the government', 'حکومت کو جمع کرایا سیلز ٹیکس', 13);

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
create index expense_category_use on expense (category_id);
create index expense_day on expense (shop_id, day, created_at, id);

-- The cash that was counted on a closed day, and the amounts that the books expected.
create table day_close (
  shop_id uuid not null references shop (id),
  day date not null,
  opening_paisa bigint not null,
  in_paisa bigint not null,
  out_paisa bigint not null,
  -- Only for a day that was closed after midnight: this cash was counted with the rest. Negative: more went out than came in.
  after_midnight_paisa bigint not null default 0,
  counted_paisa bigint not null,
  user_id uuid not null references app_user (id),
  at timestamptz not null default now(),
  primary key (shop_id, day)
);
