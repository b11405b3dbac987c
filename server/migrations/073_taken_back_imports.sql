-- When the import was undone.
alter table bulk_import add taken_back_at timestamptz;

-- Older imports didn't record the opening balances of people. Mark these people as `known_party`, so that undoing the import
-- doesn't remove them.
update bulk_import_record record set kind = 'known_party'
where kind = 'party' and not exists (
  select from bulk_import_record other
  where other.shop_id = record.shop_id and other.import_id = record.import_id and other.kind = 'opening_balance'
);
