-- Repair jobs, on a customer's phone or on a unit of the shop's own, and their trips to outside labs.

create table repair_job (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  no text not null,
  status text not null check (status in (
    'received', 'diagnosed', 'in_progress', 'waiting_parts', 'repaired', 'unclaimed',
    'delivered', 'returned_unrepaired', 'cancelled'
  )),
  -- One of the two: the customer, or the shop's own unit.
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
  -- Parts and labour.
  total_paisa bigint not null default 0 check (total_paisa >= 0),
  -- Taken when it was given back, beside the advance. What came later is in its debt.
  paid_paisa bigint not null default 0 check (paid_paisa >= 0),
  -- The book cost of the parts that left stock for it.
  parts_cost_paisa bigint not null default 0 check (parts_cost_paisa >= 0),
  -- Own units: what an outside technician was paid.
  outside_cost_paisa bigint not null default 0 check (outside_cost_paisa >= 0),
  warranty_days int check (warranty_days >= 0),
  -- Opens a customer's job without a sign-in.
  status_token text unique,
  day date not null,
  -- Since when it waits to be fetched.
  ready_on date,
  -- Given back, repaired or not, or cancelled: the day on which it counts in the profit.
  closed_on date,
  user_id uuid not null references app_user (id),
  created_at timestamptz not null default now(),
  voided_at timestamptz,
  voided_by uuid references app_user (id),
  void_reason text,
  primary key (shop_id, id),
  unique (shop_id, no),
  foreign key (shop_id, party_id) references party (shop_id, id),
  foreign key (shop_id, device_id) references device (shop_id, id),
  check ((party_id is null) <> (device_id is null)),
  check (party_id is not null or (advance_paisa = 0 and paid_paisa = 0 and status_token is null)),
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
  -- Null: a typed part.
  item_id uuid,
  qty int not null check (qty > 0),
  unit_price_paisa bigint not null check (unit_price_paisa >= 0),
  -- Of all its pieces, once they have left stock: when the phone is given back.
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
  -- Null: by the server itself.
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
  -- Cancelling the trip gives it back to the job.
  job_status_before text not null,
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
  check (status = 'back' or (final_cost_paisa = 0 and paid_now_paisa = 0))
);
create index lab_trip_job on lab_trip (shop_id, job_id);
create index lab_trip_lab on lab_trip (shop_id, lab_party_id, sent_on);
-- A phone is at one lab at a time.
create unique index lab_trip_open on lab_trip (shop_id, job_id) where status = 'at_lab';
