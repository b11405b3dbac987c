-- A sheet is booked piece by piece. Of one that was cut off these rows are in, and the same file brings the others.
alter table bulk_import
  add rows_in int[] not null default '{}',
  add is_whole boolean not null default true,
  -- Who works on it: of two who do, only the later one goes on.
  add run uuid;
alter table bulk_import alter is_whole drop default, alter rows_in drop default;
create unique index bulk_import_cut_off on bulk_import (shop_id, kind, digest) where not is_whole;
