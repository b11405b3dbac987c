-- When the import was undone. Records that were used since stay. The rows in `bulk_import_record` are deleted together with their
-- records.
alter table bulk_import add taken_back_at timestamptz;

-- For older imports only the people are known, and not their balances. Mark these people, so that they can't be removed.
update bulk_import_record record set kind = 'known_party'
where kind = 'party' and not exists (
  select from bulk_import_record other
  where other.shop_id = record.shop_id and other.import_id = record.import_id and other.kind = 'opening_balance'
);
