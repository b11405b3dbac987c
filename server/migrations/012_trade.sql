-- Buying and selling. A bill keeps what was agreed and paid at the counter; what is still owed on it is its debt.

-- An old phone for a new one: a purchase and a sale that name it.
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
  -- When the goods were bought, which may be long before they were entered.
  at timestamptz not null,
  subtotal_paisa bigint not null check (subtotal_paisa >= 0),
  discount_paisa bigint not null check (discount_paisa between 0 and subtotal_paisa),
  extra_costs_paisa bigint not null check (extra_costs_paisa >= 0),
  extra_costs_note text,
  total_paisa bigint not null check (total_paisa = subtotal_paisa - discount_paisa + extra_costs_paisa),
  -- Money that left with the bill, and in an exchange what the new phone paid of it.
  paid_paisa bigint not null check (paid_paisa >= 0),
  set_off_paisa bigint not null check (set_off_paisa >= 0),
  -- What its live returns brought back: their value less the seller's cut.
  returned_paisa bigint not null default 0 check (returned_paisa >= 0),
  -- Bank, cheque number and the like, as the screen sent them. Null: cash.
  payment jsonb,
  cash_account_id uuid,
  reference text,
  supplier_invoice_no text,
  exchange_id uuid,
  user_id uuid not null references app_user (id),
  created_at timestamptz not null default now(),
  -- The deleted bill that this one corrects.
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
  -- Null: a walk-in customer, who pays at once.
  party_id uuid,
  day date not null,
  at timestamptz not null,
  subtotal_paisa bigint not null check (subtotal_paisa > 0),
  discount_paisa bigint not null check (discount_paisa between 0 and subtotal_paisa),
  tax_rate numeric not null check (tax_rate between 0 and 100),
  -- Also the tax that prices held, which adds nothing to the total.
  tax_paisa bigint not null check (tax_paisa >= 0),
  total_paisa bigint not null check (total_paisa > 0),
  -- Of all its lines. Its profit is the total less tax and this.
  cost_paisa bigint not null check (cost_paisa >= 0),
  -- Money that came with the bill, and in an exchange what the old phone paid of it.
  paid_paisa bigint not null check (paid_paisa >= 0),
  set_off_paisa bigint not null check (set_off_paisa >= 0),
  -- The `net_total` of the lines that came back, and whether those are all.
  returned_paisa bigint not null default 0 check (returned_paisa >= 0),
  is_returned boolean not null default false,
  -- Bank, cheque number and the like, as the screen sent them. Null: cash.
  payment jsonb,
  cash_account_id uuid,
  tendered_paisa bigint,
  -- Payments that came with it: change kept against old udhaar, and what money from abroad held above the bill.
  change_payment_id uuid,
  advance_payment_id uuid,
  -- Why a unit was sold without its ID check.
  override_reason text,
  -- The owner whose PIN allowed its prices.
  approved_by uuid references app_user (id),
  -- Opens the bill without a sign-in: its QR code holds it.
  public_token text not null unique,
  exchange_id uuid,
  user_id uuid not null references app_user (id),
  created_at timestamptz not null default now(),
  -- The deleted bill that this one corrects.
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

-- Goods that came back from a customer (`sale`), or went back to their seller (`purchase`).
create table bill_return (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  no text not null,
  kind text not null check (kind in ('sale', 'purchase')),
  sale_id uuid,
  purchase_id uuid,
  -- The bill's party; of a walk-in bill who brought the goods, if he is known.
  party_id uuid,
  day date not null,
  at timestamptz not null,
  -- What its lines were worth on the bill. It is handed back, kept (by the shop or the seller), or goes on the khata.
  amount_paisa bigint not null check (amount_paisa >= 0),
  refund_paisa bigint not null check (refund_paisa >= 0),
  kept_paisa bigint not null check (kept_paisa >= 0),
  to_khata_paisa bigint not null check (to_khata_paisa >= 0),
  -- The part of `to_khata` that cleared what was still due on the bill: undoing the return makes it due again.
  cleared_paisa bigint not null default 0 check (cleared_paisa between 0 and to_khata_paisa),
  tax_paisa bigint not null default 0,
  -- The book cost of the goods.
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

-- A unit, an item, or a typed line, which names neither and never enters stock.
create table purchase_line (
  shop_id uuid not null,
  id uuid not null,
  purchase_id uuid not null,
  position int not null,
  device_id uuid,
  round int,
  item_id uuid,
  movement_id uuid,
  -- As the bill prints it: a unit's or item's name on that day, or what was typed.
  label text not null,
  -- Quantity and price count the pack: 2 dozen at 1,200.
  pack_unit text not null check (pack_unit in ('piece', 'dozen', 'box', 'carton')),
  qty int not null check (qty > 0),
  pieces int not null check (pieces > 0),
  unit_cost_paisa bigint not null check (unit_cost_paisa >= 0),
  -- Less its share of the discount: what a return to the seller counts.
  net_cost_paisa bigint not null check (net_cost_paisa >= 0),
  -- With its share of the freight: what it entered the books at. These add up to the bill.
  landed_cost_paisa bigint not null check (landed_cost_paisa >= 0),
  -- The live return that took it.
  return_id uuid,
  -- The bill's, so that figures by line need no bill.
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

-- All that a sale's profit is made of stands still here: the unit's record goes on to its next round.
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
  -- The price held its tax.
  tax_inclusive boolean not null,
  tax_paisa bigint not null,
  -- What the customer pays for it, after the discount and with tax. These add up to the bill.
  net_total_paisa bigint not null,
  -- Of all its pieces.
  cost_paisa bigint not null check (cost_paisa >= 0),
  -- What it should have brought at least: a unit's asking price, an item's lowest price.
  asking_paisa bigint,
  warranty_days int not null check (warranty_days >= 0),
  -- Of a unit: { given: [kind], pending: [{ kind, promised_at }] }, and what the bill says of its state.
  accessories jsonb,
  faults text[],
  lock_type text,
  condition text,
  days_in_stock int,
  -- The live return that took it.
  return_id uuid,
  -- The bill's, so that figures by line need no bill.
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
-- No phone is sold twice.
create unique index sale_line_sold on sale_line (shop_id, device_id, round)
  where device_id is not null and return_id is null and not is_void;
create index sale_line_unit on sale_line (shop_id, device_id) where device_id is not null;
create index sale_line_item on sale_line (shop_id, item_id, day) where item_id is not null;
create index sale_line_day on sale_line (shop_id, day);

-- The lines of a return, also of one that was undone.
create table bill_return_line (
  shop_id uuid not null,
  return_id uuid not null,
  position int not null,
  sale_line_id uuid,
  purchase_line_id uuid,
  -- Of an item: the movement by which its pieces came back or left.
  movement_id uuid,
  amount_paisa bigint not null,
  cost_paisa bigint not null,
  -- Of a customer's unit: { given, pending } of its box as they stood, which undoing the return puts back.
  accessories jsonb,
  primary key (shop_id, return_id, position),
  foreign key (shop_id, return_id) references bill_return (shop_id, id),
  foreign key (shop_id, sale_line_id) references sale_line (shop_id, id),
  foreign key (shop_id, purchase_line_id) references purchase_line (shop_id, id),
  foreign key (shop_id, movement_id) references item_movement (shop_id, id),
  check ((sale_line_id is null) <> (purchase_line_id is null))
);

-- How the udhaar of a bill is to be paid. Which dues are paid is never stored: it follows from the bill's debt.
create table installment_plan (
  shop_id uuid not null,
  id uuid not null default gen_random_uuid(),
  sale_id uuid not null,
  -- The bill less its advance. The last month takes what the others leave of it.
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

-- A cart that was put aside. It holds no goods.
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
