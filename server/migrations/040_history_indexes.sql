-- These indexes contain only what is still owed, which is a small part of all rows.
create index party_open on party (shop_id, balance_paisa) where balance_paisa <> 0;
create index debt_unpaid on debt (shop_id, direction, party_id) where due_paisa > 0;

create index payment_open on payment (shop_id, party_id) where open_paisa > 0;

-- For reading one account over all its days.
create index ledger_day_account on ledger_day (shop_id, account, day);

-- These indexes contain every column that sums and counts over all the years need, so that PostgreSQL doesn't have to read the
-- tables.
drop index journal_line_khata;
create index journal_line_khata on journal_line (shop_id, party_id, day, id) include (debit_paisa, credit_paisa)
  where party_id is not null;
create index journal_line_khata_day on journal_line (shop_id, day) include (party_id, debit_paisa, credit_paisa)
  where account = 'people';
drop index device_event_move;
create index device_event_move on device_event (shop_id, day) include (device_id, from_status, to_status)
  where from_status <> to_status;
create index party_kinds on party (shop_id, kinds, created_at) where hidden_at is null;
create index device_checked on device (shop_id, verification_status) where status <> 'removed';
create index sale_live on sale (shop_id) where voided_at is null;
