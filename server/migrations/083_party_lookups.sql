-- For deleting a party. PostgreSQL searches each of these tables for rows that refer to the party, and without an index it would
-- read the whole table.
create index journal_entry_party on journal_entry (shop_id, party_id) where party_id is not null;
create index debt_party on debt (shop_id, party_id);
create index item_movement_party on item_movement (shop_id, party_id) where party_id is not null;
create index device_event_party on device_event (shop_id, party_id) where party_id is not null;
create index device_reserved on device (shop_id, reserved_party_id) where reserved_party_id is not null;
