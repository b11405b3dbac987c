-- Repairs, the parts that they use, and trips to a lab.

create table repair_job (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  no text not null,
  status text not null check (status in (
    'received', 'diagnosed', 'in_progress', 'waiting_parts', 'repaired', 'unclaimed', 'delivered', 'returned_unrepaired',
    'cancelled'
  )),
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
  -- What the customer had paid when he collected the phone. This money counts again when he collects it the next time.
  paid_before_reopening_paisa bigint check (paid_before_reopening_paisa >= 0),
  -- The cost of the parts that were taken out of stock for this repair.
  parts_cost_paisa bigint not null default 0 check (parts_cost_paisa >= 0),
  -- Only for the shop's own units: what a technician outside the shop was paid.
  outside_cost_paisa bigint not null default 0 check (outside_cost_paisa >= 0),
  warranty_days int check (warranty_days >= 0),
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
  words text not null generated always as (goods_text(device_desc) || E'\t' || goods_text(coalesce(fault_text, ''))) stored,
  primary key (shop_id, id),
  unique (shop_id, no),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, device_id) references device (shop_id, id),
  check ((party_id is null) <> (device_id is null)),
  check (party_id is not null or advance_paisa = 0 and paid_paisa = 0 and status_token is null),
  check ((closed_on is not null) = (status in ('delivered', 'returned_unrepaired', 'cancelled'))),
  check ((voided_at is not null) = (status = 'cancelled'))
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
  position int not null,
  description text not null check (description <> ''),
  -- Null: the part was only typed, and isn't an item of the shop.
  item_id uuid,
  qty int not null check (qty > 0),
  unit_price_paisa bigint not null check (unit_price_paisa >= 0),
  -- The cost of all pieces. Null until the phone is given back: only then do the parts leave the stock.
  cost_paisa bigint,
  primary key (shop_id, job_id, position),
  foreign key (shop_id, job_id) references repair_job (shop_id, id),
  foreign key (shop_id, item_id) references item (shop_id, id)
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
  repair_status_before text not null,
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
  primary key (shop_id, id),
  foreign key (shop_id, job_id) references repair_job (shop_id, id),
  foreign key (shop_id, lab_party_id) references party (shop_id, id),
  check ((status = 'back') = (outcome is not null) and (status = 'back') = (back_on is not null)),
  check (status = 'back' or final_cost_paisa = 0 and paid_now_paisa = 0)
);
create index lab_trip_job on lab_trip (shop_id, job_id);
create index lab_trip_lab on lab_trip (shop_id, lab_party_id, sent_on);
-- A phone can be at only one lab at a time.
create unique index lab_trip_open on lab_trip (shop_id, job_id) where status = 'at_lab';
