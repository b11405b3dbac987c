-- A sheet is booked in chunks. If an import is cut off, `rows_in` lists the rows that are already saved, and a second import of
-- the same file adds the others.
alter table bulk_import
  add rows_in int[] not null default '{}',
  add is_whole boolean not null default true,
  -- Identifies the run that works on the import. If two runs work on the same import, only the later one continues.
  add run uuid;
alter table bulk_import alter is_whole drop default, alter rows_in drop default;
create unique index bulk_import_cut_off on bulk_import (shop_id, kind, digest) where not is_whole;
