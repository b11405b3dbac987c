-- Imported sheets. The records that an import creates are ordinary ones, and don't refer to the import.
create table bulk_import (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  kind text not null check (kind in ('stock', 'people', 'items', 'sales', 'expenses')),
  file_name text not null,
  -- The hash of the file's content. The check warns if the same file was already imported, even under another name.
  digest text not null,
  -- How many records of each kind were created. `json`, because `jsonb` would not keep their order.
  created json not null,
  rows_ok int not null,
  user_id uuid not null references app_user (id),
  at timestamptz not null,
  -- A sheet is booked in chunks. If an import is cut off, `saved_rows` lists the rows that are already saved, and a second import of
  -- the same file adds the others.
  saved_rows int[] not null,
  is_complete boolean not null,
  -- The run (one attempt to import the file) that works on the import. If two runs work on the same import, only the later one
  -- continues.
  run_id uuid,
  -- An unfinished import that saved rows in the last minute is still running, perhaps on another server.
  last_saved_at timestamptz not null default now(),
  -- When the import was undone.
  taken_back_at timestamptz,
  primary key (shop_id, id)
);
create index bulk_import_latest on bulk_import (shop_id, at);
create unique index bulk_import_cut_off on bulk_import (shop_id, kind, digest) where not is_complete;

-- The records that an import has created: for undoing it, and for skipping them when a corrected sheet is imported.
create table bulk_import_record (
  shop_id uuid not null,
  import_id uuid not null,
  -- The order in which the records were created.
  position bigint not null generated always as identity,
  kind text not null check (kind in (
    'party', 'known_party', 'opening_balance', 'item', 'device', 'purchase', 'sale', 'expense'
  )),
  -- The id of the created record, which may have been deleted since.
  record_id uuid not null,
  -- A person, an expense or an item as the imported sheet had it, even if the record differs today. Null for other records, and
  -- for expenses and items that release 1.2.0 imported.
  sheet_values jsonb,
  primary key (shop_id, import_id, position),
  foreign key (shop_id, import_id) references bulk_import (shop_id, id)
);
