-- What each row of an imported sheet has made, so that a corrected sheet brings nobody twice, and a wrong one can be taken back.
create table bulk_import_record (
  shop_id uuid not null,
  import_id uuid not null,
  -- In the order in which they were made.
  position bigint generated always as identity,
  kind text not null check (kind in ('party', 'known_party', 'opening_balance', 'item', 'device', 'purchase', 'sale', 'expense')),
  -- It may have been deleted since.
  record_id uuid not null,
  -- Of a person who came with the sheet, or was known: as the sheet had him, whatever his khata says today.
  said jsonb,
  primary key (shop_id, import_id, position),
  foreign key (shop_id, import_id) references bulk_import (shop_id, id)
);

-- People of earlier imports: only there a person and his opening balance were saved in one transaction. An import's moment is
-- that of its last piece, a little before the piece was saved.
insert into bulk_import_record (shop_id, import_id, kind, record_id, said)
select party.shop_id, import.id, 'party', party.id, jsonb_build_object('name', party.name, 'phone', party.phone,
  'opening_paisa', case when party_owes then amount_paisa else -amount_paisa end)
from party
join opening_balance opening on opening.shop_id = party.shop_id and party_id = party.id and opening.created_at = party.created_at
cross join lateral (
  select id from bulk_import
  where shop_id = party.shop_id and kind = 'people' and at > party.created_at - interval '1 second' order by at limit 1
) import;
