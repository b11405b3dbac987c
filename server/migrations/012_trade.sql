-- Purchases and sales. What is still owed on a bill is in the table `debt`.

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
  discount_paisa bigint not null check (discount_paisa between 0 and subtotal_paisa),
  extra_costs_paisa bigint not null check (extra_costs_paisa >= 0),
  extra_costs_note text,
  total_paisa bigint not null check (total_paisa = subtotal_paisa - discount_paisa + extra_costs_paisa),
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
  primary key (shop_id, id),
  unique (shop_id, no),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, cash_account_id) references cash_account (shop_id, id),
  foreign key (shop_id, exchange_id) references exchange (shop_id, id),
  foreign key (shop_id, replaces_id) references purchase (shop_id, id),
  check (paid_paisa = 0 or cash_account_id is not null),
  check ((kind = 'trade_in') = (exchange_id is not null))
);
create index purchase_day on purchase (shop_id, day, created_at, id);
create index purchase_party on purchase (shop_id, party_id, day);
create unique index purchase_exchange on purchase (shop_id, exchange_id) where exchange_id is not null;
create unique index purchase_replaces on purchase (shop_id, replaces_id) where replaces_id is not null;

create table sale (
  shop_id uuid not null references shop (id),
  id uuid not null,
  no text not null,
  -- Null: a walk-in customer, who pays the whole bill immediately.
  party_id uuid,
  day date not null,
  at timestamptz not null,
  subtotal_paisa bigint not null check (subtotal_paisa > 0),
  discount_paisa bigint not null check (discount_paisa between 0 and subtotal_paisa),
  tax_rate numeric not null check (tax_rate between 0 and 100),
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
  primary key (shop_id, id),
  unique (shop_id, no),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, cash_account_id) references cash_account (shop_id, id),
  foreign key (shop_id, change_payment_id) references payment (shop_id, id),
  foreign key (shop_id, advance_payment_id) references payment (shop_id, id),
  foreign key (shop_id, exchange_id) references exchange (shop_id, id),
  foreign key (shop_id, replaces_id) references sale (shop_id, id),
  check (paid_paisa = 0 or cash_account_id is not null),
  check (paid_paisa + set_off_paisa <= total_paisa),
  check (party_id is not null or paid_paisa = total_paisa)
);
create index sale_day on sale (shop_id, day, created_at, id);
create index sale_party on sale (shop_id, party_id, day) where party_id is not null;
create unique index sale_exchange on sale (shop_id, exchange_id) where exchange_id is not null;
create unique index sale_replaces on sale (shop_id, replaces_id) where replaces_id is not null;

alter table loan add foreign key (shop_id, invoice_id) references sale (shop_id, id);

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
  cleared_paisa bigint not null default 0 check (cleared_paisa between 0 and to_khata_paisa),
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
  primary key (shop_id, id),
  unique (shop_id, no),
  foreign key (shop_id, sale_id) references sale (shop_id, id),
  foreign key (shop_id, purchase_id) references purchase (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, cash_account_id) references cash_account (shop_id, id),
  foreign key (shop_id, replaces_id) references bill_return (shop_id, id),
  check ((kind = 'sale') = (sale_id is not null) and (kind = 'purchase') = (purchase_id is not null)),
  check (amount_paisa = refund_paisa + kept_paisa + to_khata_paisa),
  check (refund_paisa = 0 or cash_account_id is not null)
);
create index bill_return_day on bill_return (shop_id, day, created_at);
create index bill_return_sale on bill_return (shop_id, sale_id) where sale_id is not null;
create index bill_return_purchase on bill_return (shop_id, purchase_id) where purchase_id is not null;
create index bill_return_party on bill_return (shop_id, party_id) where party_id is not null;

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
  check (device_id is null or (item_id is null and pieces = 1)),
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
  -- True if the price already included the tax.
  tax_inclusive boolean not null,
  tax_paisa bigint not null,
  -- What the customer pays for the line, after the discount and with tax. The lines add up to the total of the bill.
  net_total_paisa bigint not null,
  -- The cost of all pieces of the line.
  cost_paisa bigint not null check (cost_paisa >= 0),
  -- The price that the shop wanted at least: the asking price of a unit, or the lowest price of an item.
  asking_paisa bigint,
  warranty_days int not null check (warranty_days >= 0),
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
  check (device_id is null or (item_id is null and qty = 1)),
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

-- The installment plan of a sale. Which installments are paid follows from the debt of the bill.
create table installment_plan (
  shop_id uuid not null,
  id uuid not null default gen_random_uuid(),
  sale_id uuid not null,
  -- The total of the bill minus the down payment: the sum of all installments.
  rest_paisa bigint not null,
  months int not null check (months > 0),
  monthly_paisa bigint not null check (monthly_paisa > 0 and monthly_paisa * (months - 1) < rest_paisa),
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
  foreign key (shop_id, sale_id) references sale (shop_id, id)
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
