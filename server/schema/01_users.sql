-- Businesses (the provider's customers), their shops and users, and how users sign in.

-- Convert amounts and timestamps for answers.
create function rupees(paisa float8) returns float8 language sql immutable return paisa / 100;
create function moment(at timestamptz) returns text language sql stable
  return to_char(at at time zone 'UTC', 'YYYY-MM-DD"T"HH24:MI:SS.MS"Z"');

create table business (
  id uuid primary key default gen_random_uuid(),
  deployment text not null default 'cloud' check (deployment in ('cloud', 'local')),
  -- What the business sells: a list of `laptops`, `accessories` and `no_mobiles` (it sells no phones). Null: everything.
  modules text[],
  -- The owner's rules for sign-ins: approved devices, and permitted hours. They never apply to the owner himself.
  device_approval boolean not null default false,
  -- True if staff may sign in only from `hours_from` to `hours_to`.
  hours_on boolean not null default false,
  hours_from time not null default '09:00',
  hours_to time not null default '23:00',
  -- True if staff may sign in by fingerprint or passkey. The owner always may.
  fingerprint_staff boolean not null default false,
  -- When the owner confirmed that the server's clock is right, although some saved entries have a later date.
  clock_trusted_at timestamptz,
  created_at timestamptz not null default now(),
  -- When the provider deleted the business. Nobody can sign in then, but all data stays.
  deleted_at timestamptz,
  deleted_reason text
);

create table shop (
  id uuid primary key default gen_random_uuid(),
  business_id uuid not null references business (id),
  name text not null check (name <> ''),
  name_ur text,
  city text,
  -- What the owner has set. A missing setting has its default value (contract/settings/settings.ts).
  settings jsonb not null default '{}',
  -- Which messages are sent, and to whom (contract/settings/messages.ts).
  notification_settings jsonb not null default '{}',
  created_at timestamptz not null default now()
);
create index shop_business on shop (business_id);

create table app_user (
  id uuid primary key default gen_random_uuid(),
  -- Null: an account of the provider's own staff.
  business_id uuid references business (id),
  name text not null,
  -- Users sign in with this number, so it is unique on the whole server.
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

-- The shops that a user may open.
create table shop_member (
  shop_id uuid not null references shop (id),
  user_id uuid not null references app_user (id),
  -- When a provider's visit to the shop ends. Null: the shop's own staff.
  visit_ends_at timestamptz,
  primary key (shop_id, user_id)
);
create index shop_member_user on shop_member (user_id);

create table attendance (
  shop_id uuid not null references shop (id),
  user_id uuid not null references app_user (id),
  day date not null,
  id uuid not null default gen_random_uuid(),
  status text not null check (status in ('present', 'half', 'leave', 'absent')),
  in_at timestamptz,
  -- A check-out after midnight belongs to the evening before.
  out_at timestamptz,
  note text,
  primary key (shop_id, user_id, day),
  check (out_at is null or in_at is not null and out_at >= in_at)
);

-- Requests of staff to open the stock tally, which the owner approves or rejects.
create table staff_access (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  user_id uuid not null references app_user (id),
  feature text not null check (feature = 'stock_tally'),
  status text not null check (status in ('pending', 'approved', 'rejected', 'revoked')),
  requested_at timestamptz not null default now(),
  decided_at timestamptz,
  primary key (shop_id, id),
  unique (shop_id, user_id, feature)
);

-- One row for each sign-in. Ending a sign-in takes effect at the user's next request.
create table sign_in (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references app_user (id),
  method text not null check (method in ('password', 'pin', 'fingerprint', 'passkey', 'signup', 'reset', 'resumed')),
  device_hash text,
  -- True if this sign-in makes the user's PIN work on its device.
  allows_pin boolean not null default true,
  user_agent text,
  ip text,
  started_at timestamptz not null default now(),
  last_seen_at timestamptz not null default now(),
  ended_at timestamptz,
  end_reason text
);
create index sign_in_user on sign_in (user_id, started_at);
-- For finding a user's last activity without reading all his sign-ins.
create index sign_in_last_seen on sign_in (user_id, last_seen_at);
create index sign_in_device on sign_in (user_id, device_hash);

-- Tokens are random, and only their hashes are stored.
create table sign_in_token (
  hash text primary key,
  sign_in_id uuid not null references sign_in (id) on delete cascade,
  kind text not null check (kind in ('access', 'refresh', 'link')),
  expires_at timestamptz not null,
  -- The refresh token that was exchanged for this one. The old token stays valid until the new one is used.
  replaced_hash text,
  -- Only for links.
  linked_url text,
  shop_id uuid references shop (id),
  check ((kind = 'link') = (linked_url is not null and shop_id is not null))
);
create index sign_in_token_sign_in on sign_in_token (sign_in_id);

-- Keys for signing in by fingerprint: a secret in the Android app, or a passkey in a browser.
create table fingerprint_key (
  id uuid primary key default gen_random_uuid(),
  user_id uuid not null references app_user (id),
  kind text not null check (kind in ('device', 'passkey')),
  name text not null,
  secret_hash text,
  credential_id text unique,
  public_key text,
  -- The number of signatures that the passkey reports. If it decreases, somebody has copied the key.
  counter bigint not null default 0,
  created_at timestamptz not null default now(),
  last_used_at timestamptz,
  check ((kind = 'device') = (secret_hash is not null)),
  check ((kind = 'passkey') = (credential_id is not null and public_key is not null))
);
create index fingerprint_key_user on fingerprint_key (user_id);

-- Challenges that browsers have to sign when somebody uses a passkey. Each is valid once, for a few minutes.
create table passkey_challenge (
  token_hash text primary key,
  challenge text not null,
  -- The user who registers a passkey. Null: somebody signs in with one.
  user_id uuid references app_user (id),
  expires_at timestamptz not null
);

-- Devices on which staff have signed in or tried to, while the owner's approval is required.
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
  -- When the owner approved or rejected the device.
  decided_at timestamptz,
  unique (business_id, device_hash)
);

-- Wrong passwords, sent codes and sign-ups, counted by phone number or network address.
create table attempt (
  id uuid primary key default gen_random_uuid(),
  limit_key text not null,
  at timestamptz not null default now()
);
create index attempt_counted_for on attempt (limit_key, at);
create index attempt_at on attempt (at);

create table one_time_code (
  phone text not null,
  purpose text not null check (purpose in ('signup', 'reset')),
  code_hash text not null,
  attempts_left int not null,
  expires_at timestamptz not null,
  -- Set once the right code was typed in: the hash of the token that proves this in the next request.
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
-- A user can have only one open request.
create unique index password_request_open on password_request (user_id) where done_at is null;

-- Every change of a password or PIN: who made it and when, but never the value.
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
