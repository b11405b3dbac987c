-- What an import made can be taken back, as far as nothing was done with it since. Each record goes as it is taken back.
alter table bulk_import add taken_back_at timestamptz;

-- Of the imports before, only the people are known and not their balances: they stay.
update bulk_import_record record set kind = 'known_party'
where kind = 'party' and not exists (
  select from bulk_import_record other
  where other.shop_id = record.shop_id and other.import_id = record.import_id and other.kind = 'opening_balance'
);
