-- Businesses (the provider's customers), their shops, the people who sign in, and what every request leans on.

-- Money is kept in whole paisa, moments with their zone. This is how both leave the database for an answer.
create function rupees(paisa float8) returns float8 language sql immutable return paisa / 100;
create function moment(at timestamptz) returns text language sql stable
  return to_char(at at time zone 'UTC', 'YYYY-MM-DD"T"HH24:MI:SS.MS"Z"');

create table business (
  id uuid primary key default gen_random_uuid(),
  -- The lines it trades: laptops, accessories, no_mobiles. Null: all of them.
  modules text[],
  -- Sign-in security: neither rule ever holds the owner.
  device_approval boolean not null default false,
  hours_on boolean not null default false,
  hours_from time not null default '09:00',
  hours_to time not null default '23:00',
  -- Staff may sign in with a fingerprint or passkey. The owner always may.
  fingerprint_staff boolean not null default false,
  created_at timestamptz not null default now(),
  -- In the provider's bin: nobody signs in, everything is kept.
  deleted_at timestamptz
);

create table shop (
  id uuid primary key default gen_random_uuid(),
  business_id uuid not null references business (id),
  name text not null check (name <> ''),
  name_ur text,
  city text,
  -- What the owner has set; a setting that is missing has its default (contract/settings.ts).
  settings jsonb not null default '{}',
  -- Who is written to about what (contract/messages.ts).
  notification_settings jsonb not null default '{}',
  created_at timestamptz not null default now()
);
create index shop_business on shop (business_id);

create table app_user (
  id uuid primary key default gen_random_uuid(),
  -- Null for the provider's own accounts.
  business_id uuid references business (id),
  name text not null,
  -- The sign-in name, so one number is one person on the whole server.
  phone text not null unique,
  role text not null check (role in ('owner', 'manager', 'salesman', 'technician')),
  is_superuser boolean not null default false,
  is_active boolean not null default true,
  password_hash text not null,
  pin_hash text,
  created_at timestamptz not null default now(),
  last_login_at timestamptz,
  check (is_superuser or business_id is not null)
);
create index app_user_business on app_user (business_id);

-- The shops a user may work in.
create table shop_member (
  shop_id uuid not null references shop (id),
  user_id uuid not null references app_user (id),
  primary key (shop_id, user_id)
);
create index shop_member_user on shop_member (user_id);

-- One row a sign-in. Ending it takes effect at the next request.
create table sign_in (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references app_user (id),
  method text not null check (method in ('password', 'pin', 'fingerprint', 'passkey', 'signup', 'reset', 'resumed')),
  device_hash text,
  user_agent text,
  ip text,
  started_at timestamptz not null default now(),
  last_seen_at timestamptz not null default now(),
  ended_at timestamptz,
  end_reason text
);
create index sign_in_user on sign_in (user_id, started_at);

-- Tokens are random and kept as hashes. A replaced refresh token lives on for a moment: two tabs may hold the same one.
create table sign_in_token (
  hash text primary key,
  sign_in_id uuid not null references sign_in (id) on delete cascade,
  kind text not null check (kind in ('access', 'refresh', 'link')),
  expires_at timestamptz not null,
  -- A link opens this one address, in this shop, and nothing else.
  opens text,
  shop_id uuid references shop (id),
  check ((kind = 'link') = (opens is not null and shop_id is not null))
);
create index sign_in_token_sign_in on sign_in_token (sign_in_id);

-- Keys that sign in by touch: the Android app's own (a secret behind the phone's fingerprint) and browsers' passkeys.
create table fingerprint_key (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references app_user (id),
  kind text not null check (kind in ('device', 'passkey')),
  name text not null,
  secret_hash text,
  credential_id text unique,
  public_key text,
  -- How often the authenticator says it signed. One that goes back is a copy.
  counter bigint not null default 0,
  created_at timestamptz not null default now(),
  last_used_at timestamptz,
  check ((kind = 'device') = (secret_hash is not null)),
  check ((kind = 'passkey') = (credential_id is not null and public_key is not null))
);
create index fingerprint_key_user on fingerprint_key (user_id);

-- What a browser was asked to sign, until it answers: once, within minutes, at whichever server it reaches.
create table passkey_challenge (
  token_hash text primary key,
  challenge text not null,
  -- Who registers a passkey; null while somebody signs in.
  user_id uuid references app_user (id),
  expires_at timestamptz not null
);

-- Devices that staff signed in on, or asked to, while the owner approves devices.
create table known_device (
  id uuid primary key default gen_random_uuid(),
  business_id uuid not null references business (id),
  device_hash text not null,
  status text not null check (status in ('pending', 'approved', 'rejected')),
  user_id uuid not null references app_user (id),
  label text,
  ip text,
  requested_at timestamptz not null default now(),
  last_used_at timestamptz,
  unique (business_id, device_hash)
);

-- Wrong passwords, sent codes and sign-ups of the last day, by what they are counted for: a phone, an address.
create table attempt (
  id uuid primary key default gen_random_uuid(),
  counted_for text not null,
  at timestamptz not null default now()
);
create index attempt_counted_for on attempt (counted_for, at);
create index attempt_at on attempt (at);

create table one_time_code (
  phone text not null,
  purpose text not null check (purpose in ('signup', 'reset')),
  code_hash text not null,
  attempts_left int not null,
  expires_at timestamptz not null,
  -- Set once the code was right: the token that the next request brings as proof.
  proof_hash text,
  primary key (phone, purpose)
);

create table password_request (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references app_user (id),
  routed_to text not null check (routed_to in ('admin', 'owner')),
  created_at timestamptz not null default now(),
  done_at timestamptz
);
-- One open request a user is enough.
create unique index password_request_open on password_request (user_id) where done_at is null;

-- Every change of a password or PIN: who and when, never the value.
create table credential_event (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references app_user (id),
  kind text not null check (kind in ('password', 'pin')),
  action text not null check (action in ('set', 'changed', 'removed', 'reset')),
  by_kind text not null check (by_kind in ('self', 'owner', 'super_admin', 'code')),
  by_user_id uuid references app_user (id),
  user_agent text,
  at timestamptz not null default now()
);
create index credential_event_user on credential_event (user_id, at);

-- Answers kept under the key of their request, so that a repeated one changes nothing.
create table answered_request (
  shop_id uuid not null references shop (id),
  key text not null,
  fingerprint text not null,
  answer jsonb,
  at timestamptz not null default now(),
  primary key (shop_id, key)
);

-- The last number given to each kind of document.
create table number_series (
  shop_id uuid not null references shop (id),
  kind text not null,
  last int not null,
  primary key (shop_id, kind)
);

-- Who did what, for the owner.
create table activity (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  user_id uuid not null references app_user (id),
  action text not null,
  entity text not null,
  ref text,
  amount_paisa bigint,
  at timestamptz not null default now(),
  primary key (shop_id, id)
);
create index activity_time on activity (shop_id, at);
create index activity_user on activity (shop_id, user_id, at);

-- Messages to owners, customers and sellers: sent by the server where it can, else by hand from the shop's list.
create table message (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  channel text not null check (channel in ('whatsapp', 'email')),
  -- What it is about (a reminder, a receipt, a password request) and whom, to find it again.
  topic text not null,
  about_id uuid,
  recipient text not null,
  body text not null,
  status text not null default 'queued' check (status in ('queued', 'sent', 'failed')),
  -- Holds sales, cash or profit: nobody else may read it.
  for_owner boolean not null default false,
  error text,
  created_at timestamptz not null default now(),
  sent_at timestamptz,
  primary key (shop_id, id)
);
create index message_time on message (shop_id, created_at);
create index message_about on message (shop_id, topic, about_id, created_at);
