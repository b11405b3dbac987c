-- The records that an import has created: for undoing it, and for skipping them when a corrected sheet is imported.
create table bulk_import_record (
  shop_id uuid not null,
  import_id uuid not null,
  -- The order in which the records were created.
  position bigint generated always as identity,
  kind text not null check (kind in ('party', 'known_party', 'opening_balance', 'item', 'device', 'purchase', 'sale', 'expense')),
  -- The id of the created record, which may have been deleted since.
  record_id uuid not null,
  -- The name, number and balance of a person as the imported sheet had them, even if his khata differs today. Null for other
  -- records.
  said jsonb,
  primary key (shop_id, import_id, position),
  foreign key (shop_id, import_id) references bulk_import (shop_id, id)
);

-- Add the people of earlier imports. They can be recognised by their opening balance, which was created in the same transaction.
insert into bulk_import_record (shop_id, import_id, kind, record_id, said)
select party.shop_id, import.id, 'party', party.id, jsonb_build_object('name', party.name, 'phone', party.phone,
  'opening_paisa', case when party_owes then amount_paisa else -amount_paisa end)
from party
join opening_balance opening on opening.shop_id = party.shop_id and party_id = party.id and opening.created_at = party.created_at
cross join lateral (
  select id from bulk_import
  where shop_id = party.shop_id and kind = 'people' and at > party.created_at - interval '1 second' order by at limit 1
) import;
