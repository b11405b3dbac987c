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
  check (is_lending or due_date is null)
);
create index payment_party on payment (shop_id, party_id, day, created_at);
create index payment_day on payment (shop_id, day, created_at, id);
create index payment_voided on payment (shop_id, voided_at) where voided_at is not null;
-- An index of its own for len-den, because only few payments are len-den.
create index payment_lending on payment (shop_id, day) where is_lending;
create index payment_replaces on payment (shop_id, replaces_id) where replaces_id is not null;

-- What one side of a khata owes the other: on a bill without the money that was paid with it, on a repair, a lab's charge or an old
-- balance. A payment is a debt, too: whoever got the money owes it, until it has paid something.
create table debt (
  shop_id uuid not null references shop (id),
  document_type text not null check (document_type in ('opening_balance', 'invoice', 'purchase', 'repair', 'lab', 'payment', 'lending')),
  document_id uuid not null,
  document_no text not null,
  party_id uuid not null,
  -- The direction of the payments that settle the debt. `in`: the party owes. `out`: the shop owes.
  direction text not null check (direction in ('in', 'out')),
  day date not null,
  due_date date,
  amount_paisa bigint not null,
  -- What other debts have paid, minus what this one has paid after more was paid on it than it owed. A trigger keeps it up to date.
  settled_paisa bigint not null default 0,
  -- `due_paisa`: what is still owed. `credit_paisa`: what was paid too much, so that the other side owes it.
  due_paisa bigint not null generated always as (greatest(amount_paisa - settled_paisa, 0)) stored,
  credit_paisa bigint not null generated always as (greatest(settled_paisa - amount_paisa, 0)) stored,
  created_at timestamptz not null default now(),
  primary key (shop_id, document_id),
  foreign key (shop_id, party_id) references party (shop_id, id)
);
create index debt_open on debt (shop_id, party_id) where settled_paisa <> amount_paisa;
-- For finding the debts of some days, when the books are checked.
create index debt_day on debt (shop_id, day);
create index debt_unpaid on debt (shop_id, direction, party_id) where due_paisa > 0;
create index debt_lending on debt (shop_id, party_id) where document_type = 'lending' and due_paisa > 0;
create unique index debt_party on debt (shop_id, party_id, document_id);

-- Two debts that were set against each other: the party owed the one, and the shop the other.
create table settlement (
  shop_id uuid not null,
  id bigint not null generated always as identity,
  party_id uuid not null,
  -- What the party owed.
  debit_id uuid not null,
  -- What the shop owed.
  credit_id uuid not null,
  amount_paisa bigint not null check (amount_paisa > 0),
  -- The document that has caused this settlement: a payment, or a bill that was paid from the khata. If it is deleted, the
  -- settlement goes, too. Null: a user has tapped "Adjust".
  made_by uuid,
  -- The phone that the money was meant for. Null: the money was for the whole bill.
  device_id uuid,
  at timestamptz not null,
  primary key (shop_id, id),
  foreign key (shop_id, party_id, debit_id) references debt (shop_id, party_id, document_id) on update cascade on delete cascade,
  foreign key (shop_id, party_id, credit_id) references debt (shop_id, party_id, document_id) on update cascade on delete cascade,
  foreign key (shop_id, made_by) references debt (shop_id, document_id) on update cascade on delete cascade
);
create index settlement_debit on settlement (shop_id, debit_id);
create index settlement_credit on settlement (shop_id, credit_id);
create index settlement_made_by on settlement (shop_id, made_by);

create function count_settled() returns trigger language plpgsql as $$
begin
  if tg_op <> 'INSERT' then
    update debt set settled_paisa = settled_paisa - case when (document_id = old.debit_id) = (direction = 'in') then old.amount_paisa else -old.amount_paisa end
    where shop_id = old.shop_id and document_id in (old.debit_id, old.credit_id);
  end if;
  if tg_op <> 'DELETE' then
    update debt set settled_paisa = settled_paisa + case when (document_id = new.debit_id) = (direction = 'in') then new.amount_paisa else -new.amount_paisa end
    where shop_id = new.shop_id and document_id in (new.debit_id, new.credit_id);
  end if;
  return null;
end $$;
create trigger settlement_counts after insert or delete or update of amount_paisa on settlement
  for each row execute function count_settled();

-- Len-den that was paid back until one of the two entries was deleted. Only reports of past days need it.
create table undone_repayment (
  shop_id uuid not null,
  id bigint not null generated always as identity,
  lending_id uuid not null,
  amount_paisa bigint not null,
  at timestamptz not null,
  undone_at timestamptz not null,
  primary key (shop_id, id)
);
create index undone_repayment_lending on undone_repayment (shop_id, lending_id);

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
