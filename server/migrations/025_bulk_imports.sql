-- Imported sheets. The records that an import creates are ordinary ones, and don't refer to the import.
create table bulk_import (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  kind text not null check (kind in ('stock', 'people', 'items', 'sales', 'expenses')),
  file_name text not null,
  -- The hash of the file's content. The check warns if the same file was already imported, even under another name.
  digest text not null,
  -- `json`, because `jsonb` would not keep the order of the counts.
  created json not null,
  rows_ok int not null,
  user_id uuid not null references app_user (id),
  at timestamptz not null,
  primary key (shop_id, id)
);
create index bulk_import_latest on bulk_import (shop_id, at);
