-- Digital invoicing with the tax authority (FBR).

create table fbr_setting (
  shop_id uuid primary key references shop (id),
  enabled boolean not null,
  env text not null check (env in ('sandbox', 'production')),
  -- The shop's token for the tax authority, encrypted with the key in the data folder (core/vault.ts).
  sealed_token text,
  -- The sale type and HS code for each kind of goods.
  kinds jsonb not null
);

create table fbr_submission (
  shop_id uuid not null,
  id uuid not null default gen_random_uuid(),
  sale_id uuid not null,
  env text not null check (env in ('sandbox', 'production')),
  status text not null default 'pending' check (status in ('pending', 'sent', 'rejected')),
  -- When the bill was sent. Cleared when the outcome is known: if it is still set, the bill may have arrived.
  left_at timestamptz,
  fbr_invoice_no text,
  last_error text not null default '',
  created_at timestamptz not null default now(),
  primary key (shop_id, id),
  unique (shop_id, sale_id),
  foreign key (shop_id, sale_id) references sale (shop_id, id),
  check ((status = 'sent') = (fbr_invoice_no is not null))
);
create index fbr_submission_newest on fbr_submission (shop_id, created_at);
