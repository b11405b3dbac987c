-- A sheet that was imported. What it made is ordinary records, which don't name it.
create table bulk_import (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  kind text not null check (kind in ('stock', 'people', 'items', 'sales', 'expenses')),
  file_name text not null,
  -- Of the file's content: the check warns of one that came before, under whatever name.
  digest text not null,
  -- Not jsonb, which would forget the order of the counts.
  created json not null,
  rows_ok int not null,
  user_id uuid not null references app_user (id),
  at timestamptz not null,
  primary key (shop_id, id)
);
create index bulk_import_latest on bulk_import (shop_id, at);
