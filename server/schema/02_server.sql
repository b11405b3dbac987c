-- What all subjects use: answers, numbers, jobs, the activity log, messages. Also what the provider is asked for.

-- Saved answers by idempotency key, so that a repeated request changes nothing.
create table answered_request (
  shop_id uuid not null references shop (id),
  key text not null,
  -- The same key with another request is refused.
  request_hash text not null,
  answer jsonb,
  at timestamptz not null default now(),
  primary key (shop_id, key)
);

-- The last number that was given to each kind of document.
create table number_series (
  shop_id uuid not null references shop (id),
  kind text not null,
  last_number int not null,
  primary key (shop_id, kind)
);

-- Jobs (core/jobs.ts). A finished job stays, so that the same job isn't done twice.
create table later_job (
  shop_id uuid not null references shop (id) on delete cascade,
  kind text not null,
  -- What the job is about: the id of a bill, or a day.
  key text not null,
  -- When the job is due. Null: it is finished, or was given up.
  due_at timestamptz,
  tries int not null default 0,
  -- Set while a server works on the job: identifies its attempt.
  claim_id uuid,
  error text,
  primary key (shop_id, kind, key)
);
create index later_job_due on later_job (due_at) where due_at is not null;

-- How much a shop has uploaded in the hour that began at `started_at`.
create table upload_tally (
  shop_id uuid primary key references shop (id) on delete cascade,
  started_at timestamptz not null,
  files int not null,
  bytes bigint not null
);

-- The activity log: who did what. Only the owner reads it.
create table activity (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  user_id uuid not null references app_user (id),
  action text not null,
  entity text not null,
  -- What the log entry is about: the number of a document, or a name.
  ref text,
  amount_paisa bigint,
  at timestamptz not null default now(),
  -- Only for a late write. `at` is the time at which it reached the server.
  made_offline_at timestamptz,
  primary key (shop_id, id)
);
create index activity_time on activity (shop_id, at);
create index activity_user on activity (shop_id, user_id, at);

-- What the owner should see: changed prices, broken rules, and records that were reversed. Each write saves its own entries, and
-- nothing changes them.
create table security_event (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  at timestamptz not null default now(),
  user_id uuid not null references app_user (id),
  kind text not null,
  -- What the entry is about: the name of a unit, an item or a party. Null: `ref`, the number or code of the record.
  label text,
  ref text,
  -- The old and the new value: an amount in rupees, a number of pieces, or a text.
  before jsonb,
  after jsonb,
  reason text,
  approved_by text,
  -- Negative: the shop lost this amount.
  amount_paisa bigint,
  -- The type and the id of the record whose screen the entry opens.
  link jsonb,
  -- The action and the entity, if the entry is also one of the activity log.
  log_entry jsonb,
  primary key (shop_id, id)
);
create index security_event_time on security_event (shop_id, at);

-- Messages to owners, customers and suppliers. Those that the server can't send are sent by hand.
create table message (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  channel text not null check (channel in ('whatsapp', 'email')),
  -- The kind of message (a reminder, a receipt, a password request), and the record that it is about.
  topic text not null,
  record_id uuid,
  recipient text not null,
  -- Only for e-mails.
  subject text,
  body text not null,
  -- The party whose khata a message mentions, and the sentence about the khata. If the khata changes before the message is sent,
  -- this sentence is removed.
  party_id uuid,
  khata_sentence text,
  status text not null default 'queued' check (status in ('queued', 'sent', 'failed')),
  -- True if the message contains sales, cash or profit, so that only the owner may read it.
  owner_only boolean not null default false,
  -- The user who bought the goods, if the message contains what the shop paid for them. Other salesmen and technicians can't read
  -- such a message.
  bought_by uuid references app_user (id),
  error text,
  created_at timestamptz not null default now(),
  sent_at timestamptz,
  primary key (shop_id, id)
);
create index message_time on message (shop_id, created_at);
create index message_about on message (shop_id, topic, record_id, created_at);
create index message_of_khata on message (shop_id, party_id) where status <> 'sent' and party_id is not null;
create index message_reminder on message (created_at)
  where status <> 'sent' and topic in ('khata_reminder', 'lending_reminder', 'installment_reminder');
create index message_queued on message (created_at) where status = 'queued';

-- The channels by which a server can send messages. Messages for other channels are sent by hand.
create table message_channel (
  channel text primary key check (channel in ('whatsapp', 'email')),
  -- When a running server last reported that it sends by this channel.
  last_reported_at timestamptz not null default now()
);

-- The number of messages that the server has sent for a shop by one channel, in the day that began at `started_at`.
create table message_tally (
  shop_id uuid not null references shop (id) on delete cascade,
  channel text not null,
  started_at timestamptz not null,
  sent int not null,
  primary key (shop_id, channel)
);

-- The nights without a backup since the last complete backup of the embedded database. While there are any, the owner sees a
-- warning.
create table missing_backup (day date primary key);

-- The number of questions and photos that the assistant has answered for a shop on a day. The questions themselves are not saved.
create table assistant_use (
  shop_id uuid not null references shop (id),
  day date not null,
  question_count int not null check (question_count >= 0),
  primary key (shop_id, day)
);

-- Shops that somebody has asked the provider for.
create table shop_request (
  id uuid primary key default gen_random_uuid(),
  shop_name text not null,
  city text,
  name text not null,
  phone text not null,
  note text,
  created_at timestamptz not null default now(),
  -- The shop that the provider created for this request.
  opened_shop_id uuid references shop (id),
  done_at timestamptz
);
create index shop_request_open on shop_request (created_at) where done_at is null;
