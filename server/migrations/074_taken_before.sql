-- The money that was paid when the phone was given back, if giving it back was undone. It is still in the cash drawer, and counts
-- when the phone is given back again.
alter table repair_job add column taken_before_paisa bigint check (taken_before_paisa >= 0);
