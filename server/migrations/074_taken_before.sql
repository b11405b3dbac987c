-- What the customer had paid when he got his phone, if giving it back was undone later. The money is still in the cash drawer,
-- and counts when the phone is given back again.
alter table repair_job add column taken_before_paisa bigint check (taken_before_paisa >= 0);
