-- Purchases, sales, exchanges and returns; units on amanat; the bills at the tax authority.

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
  unique (shop_id, no),
  foreign key (shop_id, party_id) references party (shop_id, id)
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
  -- `paid_paisa`: the money that was paid with the bill. `trade_in_paisa`: the part of the old phone's price that pays for the new
  -- phone.
  paid_paisa bigint not null check (paid_paisa >= 0),
  trade_in_paisa bigint not null check (trade_in_paisa >= 0),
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
  -- The user who edited the bill last. `user_id` is the one who made its first version.
  edited_by uuid references app_user (id),
  voided_at timestamptz,
  voided_by uuid references app_user (id),
  void_reason text,
  primary key (shop_id, id),
  unique (shop_id, no),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, cash_account_id) references cash_account (shop_id, id),
  foreign key (shop_id, exchange_id) references exchange (shop_id, id),
  foreign key (shop_id, replaces_id) references purchase (shop_id, id),
  check (discount_paisa between 0 and subtotal_paisa),
  check (total_paisa = (subtotal_paisa - discount_paisa + extra_costs_paisa)),
  check (paid_paisa = 0 or cash_account_id is not null),
  check ((kind = 'trade_in') = (exchange_id is not null))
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
  tax_rate numeric not null check (tax_rate between 0 and 100),
  -- Includes tax that was already part of the prices and added nothing to the total.
  tax_paisa bigint not null check (tax_paisa >= 0),
  total_paisa bigint not null check (total_paisa > 0),
  -- The cost of all lines. The profit is the total minus the tax and this cost.
  cost_paisa bigint not null check (cost_paisa >= 0),
  -- `paid_paisa`: the money that was paid with the bill. `trade_in_paisa`: what the old phone paid in an exchange.
  paid_paisa bigint not null check (paid_paisa >= 0),
  trade_in_paisa bigint not null check (trade_in_paisa >= 0),
  -- The `net_total` of the returned lines.
  returned_paisa bigint not null default 0 check (returned_paisa >= 0),
  is_fully_returned boolean not null default false,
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
  -- The user who edited the bill last. `user_id` is the one who made its first version.
  edited_by uuid references app_user (id),
  voided_at timestamptz,
  voided_by uuid references app_user (id),
  void_reason text,
  primary key (shop_id, id),
  unique (shop_id, no),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, cash_account_id) references cash_account (shop_id, id),
  foreign key (shop_id, change_payment_id) references payment (shop_id, id),
  foreign key (shop_id, advance_payment_id) references payment (shop_id, id),
  foreign key (shop_id, exchange_id) references exchange (shop_id, id),
  foreign key (shop_id, replaces_id) references sale (shop_id, id),
  check (discount_paisa between 0 and subtotal_paisa),
  check (paid_paisa = 0 or cash_account_id is not null),
  check ((paid_paisa + trade_in_paisa) <= total_paisa),
  check (party_id is not null or paid_paisa = total_paisa)
);
create index sale_day on sale (shop_id, day, created_at, id);
create index sale_party on sale (shop_id, party_id, day) where party_id is not null;
create unique index sale_exchange on sale (shop_id, exchange_id) where exchange_id is not null;
create unique index sale_replaces on sale (shop_id, replaces_id) where replaces_id is not null;
create index sale_voided on sale (shop_id, voided_at) where voided_at is not null;
create index sale_live on sale (shop_id) where voided_at is null;
create index sale_advance on sale (shop_id) where advance_payment_id is not null;
-- For finding the few bills that count on another day than the one on which they were entered.
create index sale_dated_back on sale (shop_id, created_at)
  where day <> (created_at at time zone 'UTC' + interval '300 minutes')::date;
-- Users search for a bill by the last digits of its number: 303 finds INV-000303.
create index sale_number on sale (shop_id, right(no, 6));

-- The installment plan of a sale. Which installments are paid follows from the debt of the bill.
create table installment_plan (
  shop_id uuid not null,
  id uuid not null default gen_random_uuid(),
  sale_id uuid not null,
  -- The total of the bill minus the down payment: the sum of all installments.
  financed_paisa bigint not null,
  months int not null check (months > 0),
  monthly_paisa bigint not null,
  due_day int not null check (due_day between 1 and 31),
  first_due date not null,
  guarantor_name text,
  guarantor_phone text,
  guarantor_cnic text,
  notes text,
  cancelled_at timestamptz,
  cancelled_by uuid references app_user (id),
  cancel_reason text,
  primary key (shop_id, id),
  unique (shop_id, sale_id),
  foreign key (shop_id, sale_id) references sale (shop_id, id),
  check (monthly_paisa > 0 and (monthly_paisa * (months - 1)) < financed_paisa)
);

-- A held sale. It reserves no goods.
create table held_sale (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  label text,
  total_paisa bigint not null,
  items int not null,
  cart jsonb not null,
  user_id uuid not null references app_user (id),
  created_at timestamptz not null default now(),
  primary key (shop_id, id)
);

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
  -- Paid back in money.
  refund_paisa bigint not null check (refund_paisa >= 0),
  -- The cut: what the shop doesn't give back to the customer, or the seller to the shop.
  cut_paisa bigint not null check (cut_paisa >= 0),
  -- Credited to the party's khata.
  to_khata_paisa bigint not null check (to_khata_paisa >= 0),
  -- The part of `to_khata_paisa` that was still owed on the bill.
  cancelled_debt_paisa bigint not null default 0,
  tax_paisa bigint not null default 0,
  -- The cost of the goods in the books.
  cost_paisa bigint not null,
  cash_account_id uuid,
  settlement text check (settlement in ('refund', 'income', 'credit')),
  item_condition text check (item_condition in ('ok', 'damaged')),
  reason_code text check (reason_code in (
    'changed_mind', 'fault', 'not_as_told', 'price', 'another_phone', 'not_selling', 'other'
  )),
  reason text,
  user_id uuid not null references app_user (id),
  created_at timestamptz not null default now(),
  replaces_id uuid,
  edited_by uuid references app_user (id),
  voided_at timestamptz,
  voided_by uuid references app_user (id),
  void_reason text,
  primary key (shop_id, id),
  unique (shop_id, no),
  foreign key (shop_id, sale_id) references sale (shop_id, id),
  foreign key (shop_id, purchase_id) references purchase (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, cash_account_id) references cash_account (shop_id, id),
  foreign key (shop_id, replaces_id) references bill_return (shop_id, id),
  check (cancelled_debt_paisa between 0 and to_khata_paisa),
  check ((kind = 'sale') = (sale_id is not null) and (kind = 'purchase') = (purchase_id is not null)),
  check (amount_paisa = (refund_paisa + cut_paisa + to_khata_paisa)),
  check (refund_paisa = 0 or cash_account_id is not null)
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
  position int not null,
  device_id uuid,
  round int,
  item_id uuid,
  movement_id uuid,
  -- The text on the printed bill: the name of the unit or item on that day, or what was typed.
  label text not null,
  -- Quantity and price are for whole packs, for example 2 dozen at 1,200.
  pack_unit text not null check (pack_unit in ('piece', 'dozen', 'box', 'carton')),
  qty int not null check (qty > 0),
  pieces int not null check (pieces > 0),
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
  unique (shop_id, purchase_id, position),
  foreign key (shop_id, purchase_id) references purchase (shop_id, id),
  foreign key (shop_id, device_id) references device (shop_id, id),
  foreign key (shop_id, item_id) references item (shop_id, id),
  foreign key (shop_id, movement_id) references item_movement (shop_id, id),
  foreign key (shop_id, return_id) references bill_return (shop_id, id),
  check (device_id is null or item_id is null and pieces = 1),
  check ((device_id is null) = (round is null) and (item_id is null) = (movement_id is null))
);
create unique index purchase_line_unit on purchase_line (shop_id, device_id, round) where device_id is not null;
create index purchase_line_item on purchase_line (shop_id, item_id, day) where item_id is not null;
create index purchase_line_day on purchase_line (shop_id, day);

-- The line stores all figures that its profit is calculated from, because the unit's own row changes when the shop buys the unit
-- again.
create table sale_line (
  shop_id uuid not null,
  id uuid not null,
  sale_id uuid not null,
  position int not null,
  device_id uuid,
  round int,
  item_id uuid,
  movement_id uuid,
  label text not null,
  qty int not null check (qty > 0),
  unit_price_paisa bigint not null check (unit_price_paisa > 0),
  discount_paisa bigint not null,
  tax_rate numeric not null,
  tax_inclusive boolean not null,
  tax_paisa bigint not null,
  -- What the customer pays for the line, after the discount and with tax. The lines add up to the total of the bill.
  net_total_paisa bigint not null,
  -- The cost of all pieces of the line.
  cost_paisa bigint not null check (cost_paisa >= 0),
  -- The price that the shop wanted at least: the asking price of a unit, or the lowest price of an item.
  asking_paisa bigint,
  warranty_days int not null check (warranty_days >= 0),
  -- The item's warranty terms when it was sold, as the customer has them on his bill.
  warranty_terms text,
  -- Only for units: the box items as { given: [kind], pending: [{ kind, promised_at }] }, and the unit's condition when it was
  -- sold.
  accessories jsonb,
  faults text[],
  lock_type text,
  condition text,
  days_in_stock int,
  -- The live return that contains the line.
  return_id uuid,
  -- Copied from the bill, so that reports by line don't have to read the bill.
  day date not null,
  is_void boolean not null default false,
  primary key (shop_id, id),
  unique (shop_id, sale_id, position),
  foreign key (shop_id, sale_id) references sale (shop_id, id),
  foreign key (shop_id, device_id) references device (shop_id, id),
  foreign key (shop_id, item_id) references item (shop_id, id),
  foreign key (shop_id, movement_id) references item_movement (shop_id, id),
  foreign key (shop_id, return_id) references bill_return (shop_id, id),
  check (device_id is null or item_id is null and qty = 1),
  check ((device_id is null) = (round is null) and (item_id is null) = (movement_id is null))
);
-- A phone can't be sold twice.
create unique index sale_line_sold on sale_line (shop_id, device_id, round)
  where device_id is not null and return_id is null and not is_void;
create index sale_line_unit on sale_line (shop_id, device_id) where device_id is not null;
create index sale_line_item on sale_line (shop_id, item_id, day) where item_id is not null;
create index sale_line_day on sale_line (shop_id, day);

-- The lines of a return. They stay if the return is undone.
create table bill_return_line (
  shop_id uuid not null,
  return_id uuid not null,
  position int not null,
  sale_line_id uuid,
  purchase_line_id uuid,
  -- Only for items: the movement with which the pieces came back or left.
  movement_id uuid,
  amount_paisa bigint not null,
  cost_paisa bigint not null,
  -- Only for a unit that a customer returned: the accessories that he had got with it (`given`), and those that the shop still
  -- owed him (`pending`). Undoing the return restores them.
  accessories jsonb,
  primary key (shop_id, return_id, position),
  foreign key (shop_id, return_id) references bill_return (shop_id, id),
  foreign key (shop_id, sale_line_id) references sale_line (shop_id, id),
  foreign key (shop_id, purchase_line_id) references purchase_line (shop_id, id),
  foreign key (shop_id, movement_id) references item_movement (shop_id, id),
  check ((sale_line_id is null) <> (purchase_line_id is null))
);

-- The number of phones of each model on each bill. A wholesaler's page reads these rows instead of a hundred thousand phones.
-- Only the triggers below write this table.
create table bill_model (
  shop_id uuid not null,
  -- The id of a purchase or a sale.
  bill_id uuid not null,
  model_id uuid not null,
  count int not null,
  -- The agreed price of the phones, then the number and price of those that were returned.
  agreed_paisa bigint not null,
  returned int not null,
  returned_paisa bigint not null,
  primary key (shop_id, bill_id, model_id)
);

create view unit_on_bill as
select shop_id, purchase_id as bill_id, device_id, landed_cost_paisa as agreed_paisa, return_id is not null as is_back
from purchase_line where device_id is not null
union all
select shop_id, sale_id, device_id, net_total_paisa, return_id is not null from sale_line where device_id is not null;

-- Use plpgsql, because it reuses query plans. New plans would take a millisecond for each sale.
create function count_units(shop uuid, bills uuid[]) returns void language plpgsql as $$
begin
  delete from bill_model where shop_id = shop and bill_id = any(bills);
  insert into bill_model
  select shop, bill_id, model_id, count(*), sum(agreed_paisa), count(*) filter (where is_back), coalesce(sum(agreed_paisa) filter (where is_back), 0)
  from unit_on_bill line join device on device.shop_id = shop and device.id = device_id
  where line.shop_id = shop and bill_id = any(bills) group by bill_id, model_id;
end $$;

-- Counts the phones again on each bill whose lines have changed. An edit moves returned lines to the new bill, so it changes both
-- bills.
create function count_changed_lines() returns trigger language plpgsql as $$
begin
  if tg_table_name = 'sale_line' then
    perform count_units(shop_id, array_agg(distinct sale_id)) from changed where device_id is not null group by shop_id;
  else
    perform count_units(shop_id, array_agg(distinct purchase_id)) from changed where device_id is not null group by shop_id;
  end if;
  return null;
end $$;
create trigger purchase_line_added after insert on purchase_line
  referencing new table as changed for each statement execute function count_changed_lines();
create trigger purchase_line_changed after update on purchase_line
  referencing new table as changed for each statement execute function count_changed_lines();
create trigger purchase_line_left after update on purchase_line
  referencing old table as changed for each statement execute function count_changed_lines();
create trigger sale_line_added after insert on sale_line
  referencing new table as changed for each statement execute function count_changed_lines();
create trigger sale_line_changed after update on sale_line
  referencing new table as changed for each statement execute function count_changed_lines();
create trigger sale_line_left after update on sale_line
  referencing old table as changed for each statement execute function count_changed_lines();

-- If a unit's model is corrected, all bills with this unit are counted again.
create function count_other_model() returns trigger language plpgsql as $$
begin
  perform count_units(line.shop_id, array_agg(distinct bill_id))
  from (select shop_id, id, model_id from changed except select shop_id, id, model_id from was) device
  join unit_on_bill line on line.shop_id = device.shop_id and device_id = device.id
  group by line.shop_id;
  return null;
end $$;
create trigger device_changed after update on device
  referencing old table as was new table as changed for each statement execute function count_other_model();

-- Units on amanat: a dealer or customer has them on approval. They still belong to the shop, so nothing is posted until they are
-- sold. (Lent money, len-den, is in `payment`.)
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
  foreign key (shop_id, device_id) references device (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, invoice_id) references sale (shop_id, id),
  check ((status = 'out') = (settled_at is null) and (status = 'sold') = (invoice_id is not null))
);
create unique index loan_out on loan (shop_id, device_id) where status = 'out';
create index loan_status on loan (shop_id, status, out_at);
create index loan_invoice on loan (shop_id, invoice_id) where invoice_id is not null;

-- How the shop sends its bills to FBR, the tax authority.
create table fbr_setting (
  shop_id uuid primary key references shop (id),
  enabled boolean not null,
  env text not null check (env in ('sandbox', 'production')),
  -- The shop's token for the tax authority, encrypted with the key in the data folder (core/vault.ts).
  sealed_token text,
  -- The sale type and HS code for each kind of goods.
  kinds jsonb not null
);

-- The sales that were or will be sent to the tax authority.
create table fbr_submission (
  shop_id uuid not null,
  id uuid not null default gen_random_uuid(),
  sale_id uuid not null,
  env text not null check (env in ('sandbox', 'production')),
  status text not null default 'pending' check (status in ('pending', 'sent', 'rejected')),
  -- When the bill was sent. Cleared when the outcome is known: if it is still set, the bill may have arrived.
  left_at timestamptz,
  -- The authority's number. Empty: a user has entered the bill there himself.
  fbr_invoice_no text,
  last_error text not null default '',
  created_at timestamptz not null default now(),
  -- The total that was sent. If the bill was voided, edited or returned since, somebody must correct it there by hand.
  filed_paisa bigint,
  primary key (shop_id, id),
  unique (shop_id, sale_id),
  foreign key (shop_id, sale_id) references sale (shop_id, id),
  check ((status = 'sent') = (fbr_invoice_no is not null)),
  check ((status = 'sent') = (filed_paisa is not null))
);
create index fbr_submission_newest on fbr_submission (shop_id, created_at);
