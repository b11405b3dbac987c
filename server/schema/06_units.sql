-- Units: phones, tablets, watches and laptops, of which each has its own number and history.

-- One row for each physical unit, however often the shop buys it. The row describes the unit in its present round.
create table device (
  shop_id uuid not null references shop (id),
  id uuid not null,
  -- `removed`: the purchase or old stock that brought the unit was voided. No screen shows such units.
  status text not null check (status in (
    'in_stock', 'faulty', 'on_loan', 'with_customer_for_approval', 'in_repair', 'sold', 'returned_to_supplier', 'transferred',
    'used_for_parts', 'removed'
  )),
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
  battery_health int check (battery_health between 1 and 100),
  battery_cycles int check (battery_cycles between 0 and 5000),
  pta_status text not null check (pta_status in ('pta_approved', 'non_pta', 'jv', 'cpid', 'unknown')),
  sim_lock text check (sim_lock in ('unlocked', 'locked')),
  sim_lock_carrier text,
  sim_time_months int,
  warranty_months int not null check (warranty_months between 0 and 60),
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
  round int not null,
  times_bought int not null,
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
  -- The unit's latest event.
  last_seq int not null default 0,
  last_event_at timestamptz not null default now(),
  -- The serial number without spaces and dashes, for comparing.
  serial_key text generated always as (upper(regexp_replace(serial, '[\s-]', '', 'g'))) stored,
  -- The numbers and the location of the unit, for the search.
  search text not null generated always as (lower(
    imei1 || ' ' || coalesce(imei2, '') || ' ' || coalesce(replace(serial, '-', ''), '') || ' ' || coalesce(serial, '') || ' '
      || barcode || ' ' || coalesce(location, '')
  )) stored,
  -- The names of the unit and what else a row shows, for the search. A trigger writes it, because names are in other tables.
  words text not null,
  primary key (shop_id, id),
  unique (shop_id, barcode),
  foreign key (shop_id, source_party_id) references party (shop_id, id),
  foreign key (shop_id, current_party_id) references party (shop_id, id),
  foreign key (shop_id, reserved_party_id) references party (shop_id, id),
  check (imei2 ~ '^\d{15}$' and imei2 <> imei1),
  check (reserved_party_id is not null or reserved_until is null and reserved_note is null)
);
-- An IMEI can be in stock only once.
create unique index device_held_imei on device (shop_id, imei1)
  where status not in ('sold', 'returned_to_supplier', 'transferred', 'removed');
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

-- The text in which a search looks for a unit. The faults themselves are left out: a search for a battery must not find a phone
-- with a bad one.
create function unit_words(unit device) returns text language sql stable as $$
  select goods_text(concat_ws(' ', brand.name, model.name, storage.name, colour.name)) || E'\t'
    || goods_text(concat_ws(' ', brand.name_ur, colour.name_ur, unit.ram_gb || 'GB', unit.size_mm || 'mm', unit.specs ->> 'cpu',
      unit.specs ->> 'cpu_gen', unit.specs ->> 'storage_type', unit.specs ->> 'storage2', unit.specs ->> 'gpu', unit.region_code,
      unit.location)) || coalesce(E'\n' || unit.battery_health || '%', '')
    || goods_mark(unit.category) || goods_mark(unit.condition) || goods_mark(unit.pta_status)
    || case when unit.status = 'faulty' or unit.faults <> '{}' then goods_mark('faulty') else '' end
  from brand join model on model.id = unit.model_id
  left join storage on storage.id = unit.storage_id left join colour on colour.id = unit.colour_id
  where brand.id = unit.brand_id
$$;

create function keep_unit_words() returns trigger language plpgsql as $$
begin
  new.words := unit_words(new);
  return new;
end $$;
create trigger device_named before insert on device for each row execute function keep_unit_words();
create trigger device_renamed before update on device for each row
  when (
    (old.category, old.brand_id, old.model_id, old.storage_id, old.colour_id, old.ram_gb, old.size_mm, old.specs, old.region_code,
      old.location, old.condition, old.pta_status, old.battery_health, old.faults, old.status = 'faulty')
    is distinct from
    (new.category, new.brand_id, new.model_id, new.storage_id, new.colour_id, new.ram_gb, new.size_mm, new.specs, new.region_code,
      new.location, new.condition, new.pta_status, new.battery_health, new.faults, new.status = 'faulty')
  )
  execute function keep_unit_words();

-- If a name of the catalogue changes, the units with this name get their text again.
create function rename_units() returns trigger language plpgsql as $$
begin
  update device set words = unit_words(device)
  where new.id in (brand_id, model_id, storage_id, colour_id) and (new.shop_id is null or shop_id = new.shop_id);
  return null;
end $$;
create trigger brand_renamed after update on brand for each row
  when ((old.name, old.name_ur) is distinct from (new.name, new.name_ur)) execute function rename_units();
create trigger model_renamed after update on model for each row
  when (old.name <> new.name) execute function rename_units();
create trigger storage_renamed after update on storage for each row
  when (old.name <> new.name) execute function rename_units();
create trigger colour_renamed after update on colour for each row
  when ((old.name, old.name_ur) is distinct from (new.name, new.name_ur)) execute function rename_units();

-- A unit's history. The stock of a past day is what came into stock up to that day, minus what left it.
create table device_event (
  shop_id uuid not null,
  device_id uuid not null,
  seq int not null,
  round int not null,
  type text not null check (type in (
    'purchased', 'verified', 'loaned_out', 'loan_returned', 'approval_out', 'approval_returned', 'sold', 'sale_returned',
    'sent_to_repair', 'repair_returned', 'marked_faulty', 'faulty_cleared', 'returned_to_supplier', 'price_changed', 'note',
    'barcode_assigned', 'label_printed', 'transferred_out', 'transferred_in', 'corrected', 'lock_checked', 'reclassified',
    'reserved', 'unreserved', 'pta_checked', 'used_for_parts'
  )),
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
  undoes_seq int,
  primary key (shop_id, device_id, seq),
  foreign key (shop_id, device_id) references device (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id),
  check (reversed or undoes_seq is null)
);
create index device_event_document on device_event (shop_id, document_id) where document_id is not null;
create index device_event_price on device_event (shop_id, day) where type = 'price_changed';
create index device_event_move on device_event (shop_id, day) include (device_id, from_status, to_status)
  where from_status <> to_status;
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
  round int not null,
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
  foreign key (shop_id, device_id) references device (shop_id, id),
  check (not (came_with and owed_by_seller) and not (given_at_sale and owed_to_buyer))
);
create index device_accessory_unit on device_accessory (shop_id, device_id, round);
create index device_accessory_owed on device_accessory (shop_id) where owed_by_seller or owed_to_buyer;

-- The ID check of a used phone: who sold it, with the proof. Each round of a unit has its own check.
create table id_check (
  shop_id uuid not null,
  device_id uuid not null,
  round int not null,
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
  round int,
  -- The result of the check that was skipped.
  previous text not null check (previous in ('pending', 'flagged')),
  reason text not null check (reason <> ''),
  -- The seller of the unit.
  party_id uuid,
  day date not null,
  at timestamptz not null,
  -- When the skip of an ID check was entered. The owner's security list shows the skip on this day, even if the bill has an older
  -- date.
  entered_at timestamptz not null default now(),
  user_id uuid not null references app_user (id),
  primary key (shop_id, id),
  foreign key (shop_id, device_id) references device (shop_id, id),
  foreign key (shop_id, party_id) references party (shop_id, id)
);
create index id_check_skip_unit on id_check_skip (shop_id, device_id, round);
create index id_check_skip_day on id_check_skip (shop_id, day);
create index id_check_skip_entered on id_check_skip (shop_id, entered_at);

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
  unique (shop_id, no),
  foreign key (to_shop_id, undone_by_id) references branch_transfer (shop_id, id),
  check (to_shop_id <> shop_id)
);
create index branch_transfer_sent on branch_transfer (shop_id, at);
create index branch_transfer_received on branch_transfer (to_shop_id, at);

-- Each shop has its own record of the same goods. The columns `to_…` refer to the receiver's records.
create table branch_transfer_line (
  shop_id uuid not null,
  transfer_id uuid not null,
  position int not null,
  to_shop_id uuid not null,
  label text not null,
  device_id uuid,
  to_device_id uuid,
  item_id uuid,
  to_item_id uuid,
  qty int not null check (qty > 0),
  cost_paisa bigint not null check (cost_paisa >= 0),
  primary key (shop_id, transfer_id, position),
  foreign key (shop_id, transfer_id) references branch_transfer (shop_id, id),
  foreign key (shop_id, device_id) references device (shop_id, id),
  foreign key (to_shop_id, to_device_id) references device (shop_id, id),
  foreign key (shop_id, item_id) references item (shop_id, id),
  foreign key (to_shop_id, to_item_id) references item (shop_id, id),
  check ((device_id is null) <> (item_id is null)),
  check ((device_id is null) = (to_device_id is null) and (item_id is null) = (to_item_id is null))
);

-- For finding the ID check of a unit in another branch: the check belongs to the home round, in which the business bought the
-- unit.
create table branch_round (
  shop_id uuid not null,
  device_id uuid not null,
  round int not null,
  home_shop_id uuid not null,
  home_device_id uuid not null,
  home_round int not null,
  primary key (shop_id, device_id, round),
  foreign key (shop_id, device_id) references device (shop_id, id),
  foreign key (home_shop_id, home_device_id) references device (shop_id, id)
);
create index branch_round_home on branch_round (home_shop_id, home_device_id, home_round);
