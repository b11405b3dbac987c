-- What the provider saves about his customers, and the requests that he gets through the website.

alter table business
  add column deployment text not null default 'cloud' check (deployment in ('cloud', 'local')),
  add column deleted_reason text;

-- For finding a user's last activity without reading all his sign-ins.
create index sign_in_last_seen on sign_in (user_id, last_seen_at);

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
