-- Columns and indexes for the owner's security list, which shows what was done in a period, even to old records.

-- When the entry was really made. `at` is earlier if the entry corrects an older record.
alter table journal_entry add column written_at timestamptz not null default now();
update journal_entry set written_at = at;
create index journal_entry_undoing on journal_entry (shop_id, written_at) where reverses_id is not null;

create index sale_voided on sale (shop_id, voided_at) where voided_at is not null;
create index purchase_voided on purchase (shop_id, voided_at) where voided_at is not null;
create index payment_voided on payment (shop_id, voided_at) where voided_at is not null;

-- An index of its own for len-den, because only few payments are len-den.
create index payment_lending on payment (shop_id, day) where is_lending;
