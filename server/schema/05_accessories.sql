-- Accessories, which are kept by count, and their cost. Also the barcodes that the shop gives to accessories and units.

-- A shop without a row has the default settings (server/settings/own-barcodes.ts).
create table barcode_setting (
  shop_id uuid primary key references shop (id),
  type text not null check (type in ('code128', 'ean13', 'qr')),
  prefix text not null check (prefix ~ '^[A-Z0-9]{0,6}$'),
  value_mode text not null check (value_mode in ('sequence', 'imei')),
  start_number bigint not null check (start_number >= 1)
);

-- The last number of the business's own barcodes. All branches share it, because goods keep their barcode in another branch.
create table barcode_series (
  business_id uuid primary key references business (id),
  last_number bigint not null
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
  reorder_level int not null default 3 check (reorder_level >= 0),
  max_stock int check (max_stock >= 0),
  show_in_sale boolean not null default true,
  warranty_days int not null default 0 check (warranty_days >= 0),
  warranty_by text not null default 'shop' check (warranty_by in ('shop', 'supplier')),
  warranty_terms text,
  price_paisa bigint not null check (price_paisa >= 0),
  wholesale_price_paisa bigint check (wholesale_price_paisa >= 0),
  min_price_paisa bigint check (min_price_paisa >= 0),
  promo_price_paisa bigint check (promo_price_paisa >= 0),
  promo_from date,
  promo_to date,
  -- If set, every purchase recalculates the price from the cost.
  markup_pct numeric check (markup_pct >= 0),
  tax_rate numeric check (tax_rate between 0 and 100),
  tax_inclusive boolean,
  -- Only `moveItems` writes these three columns. `value_paisa` is the item's part of the stock value in the books.
  qty int not null default 0,
  value_paisa bigint not null default 0,
  -- The average cost of one piece. It is kept when no pieces are left.
  avg_cost_paisa bigint not null default 0 check (avg_cost_paisa >= 0),
  created_at timestamptz not null default now(),
  -- A deleted item is no longer in lists and pickers, but old bills still show its name.
  deleted_at timestamptz,
  -- The texts in which typed numbers (`search`) and words (`words`) are looked for.
  search text not null generated always as (lower(
    name || ' ' || coalesce(variant, '') || ' ' || coalesce(name_ur, '') || ' ' || coalesce(brand, '') || ' '
      || coalesce(compatible, '') || ' ' || sku || ' ' || barcode
  )) stored,
  words text not null generated always as (
    goods_text(name || ' ' || coalesce(variant, '') || ' ' || coalesce(brand, '') || ' ' || coalesce(name_ur, '')) || E'\t'
    || goods_text(
      coalesce(color, '') || ' ' || coalesce(size, '') || ' ' || coalesce(capacity, '') || ' ' || coalesce(connector, '') || ' '
        || coalesce(wattage || 'w', '') || ' ' || coalesce(compatible, '') || ' ' || coalesce(location, '') || ' '
        || replace(category, '_', ' ')
    )
  ) stored,
  primary key (shop_id, id),
  unique (shop_id, sku),
  unique (shop_id, barcode),
  check (promo_from <= promo_to),
  check (tax_rate is not null or tax_inclusive is null),
  check (value_paisa = 0 or sign(value_paisa) = sign(qty))
);
create index item_product on item (shop_id, product_id);

-- The codes that dealers use for an item on their bills and boxes.
create table item_supplier_code (
  shop_id uuid not null,
  item_id uuid not null,
  position int not null,
  party_id uuid,
  sku text not null check (sku <> ''),
  primary key (shop_id, item_id, position),
  foreign key (shop_id, item_id) references item (shop_id, id) on delete cascade,
  foreign key (shop_id, party_id) references party (shop_id, id)
);
create index item_supplier_code_sku on item_supplier_code (shop_id, upper(sku));

-- Pieces that came in together. The oldest batch is always used up first.
create table item_batch (
  shop_id uuid not null,
  id uuid not null,
  seq bigint not null generated always as identity,
  -- Only for a batch that was added when its purchase was edited: the `seq` of an earlier batch of this purchase, whose place in the
  -- order it shares.
  original_seq bigint,
  item_id uuid not null,
  source text not null check (source in ('opening', 'purchase', 'adjust', 'transfer', 'return')),
  day date not null,
  party_id uuid,
  batch_ref text,
  -- How the batch was bought, for example 2 dozen.
  pack_unit text check (pack_unit in ('piece', 'dozen', 'box', 'carton')),
  pack_qty int,
  qty_in int not null check (qty_in > 0),
  value_in_paisa bigint not null check (value_in_paisa >= 0),
  qty_left int not null,
  value_left_paisa bigint not null check (value_left_paisa >= 0),
  primary key (shop_id, id),
  foreign key (shop_id, item_id) references item (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id),
  check (qty_left between 0 and qty_in),
  check (qty_left > 0 or value_left_paisa = 0)
);
create index item_batch_item on item_batch (shop_id, item_id, seq);
create index item_batch_open on item_batch (shop_id, item_id, seq) where qty_left > 0;

-- Every change of an item's count. The count on a past day is the sum of the changes up to that day.
create table item_movement (
  shop_id uuid not null,
  id uuid not null,
  seq bigint not null generated always as identity,
  -- Only for an edited purchase: the `seq` of the movement in its first version. The new movement counts as if it had happened
  -- then.
  original_seq bigint,
  item_id uuid not null,
  reason text not null check (reason in ('purchase', 'sale', 'return', 'adjust', 'void', 'repair')),
  day date not null,
  at timestamptz not null,
  qty_delta int not null,
  qty_after int not null,
  -- The stock value that the movement's document posts. Positive: the value came in.
  value_paisa bigint not null,
  -- How the cost of the pieces that left was calculated: 'avg' or 'fifo'.
  valuation text not null,
  -- Corrects the cost of earlier sales. Positive: the sold pieces cost more than was booked.
  cost_correction_paisa bigint not null default 0,
  -- The batches that the movement filled or emptied, for undoing it: [{ batch, qty, value }].
  pieces_by_batch jsonb not null,
  -- Only for a sale: the pieces that it took from the customer's reservations, as [{ id, qty }].
  reservations jsonb,
  -- The average cost and the sale price of the item before the movement changed them. Undoing the movement restores them.
  average_before_paisa bigint,
  price_before_paisa bigint,
  document_type text not null,
  document_id uuid not null,
  document_no text,
  party_id uuid,
  note text,
  user_id uuid not null references app_user (id),
  undoes_id uuid,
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

-- Every change of an item's prices and of its average cost.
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
  qty int not null check (qty > 0),
  -- The number of pieces that are still reserved. A sale to this customer reduces it.
  qty_left int not null,
  status text not null default 'open' check (status in ('open', 'released', 'sold')),
  until date,
  note text,
  user_id uuid not null references app_user (id),
  created_at timestamptz not null default now(),
  primary key (shop_id, id),
  foreign key (shop_id, item_id) references item (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id),
  check (qty_left between 0 and qty),
  check ((status = 'sold') = (qty_left = 0))
);
create index item_reservation_item on item_reservation (shop_id, item_id, status);
