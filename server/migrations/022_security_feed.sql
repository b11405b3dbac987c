-- The owner's security list shows what was done in a period, also to records of long ago.

-- When it was really entered. `at` is a moment of the day on which it counts: of a correction, the corrected record's day.
alter table journal_entry add column written_at timestamptz not null default now();
update journal_entry set written_at = at;
create index journal_entry_undoing on journal_entry (shop_id, written_at) where reverses_id is not null;

create index sale_voided on sale (shop_id, voided_at) where voided_at is not null;
create index purchase_voided on purchase (shop_id, voided_at) where voided_at is not null;
create index payment_voided on payment (shop_id, voided_at) where voided_at is not null;

-- Len-den is a small part of all payments.
create index payment_lending on payment (shop_id, day) where is_lending;
