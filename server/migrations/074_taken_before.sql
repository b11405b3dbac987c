-- If the phone was given back and this was undone: the money that the customer had paid. It is still in the cash drawer, and
-- counts when the phone is given back again.
alter table repair_job add column taken_before_paisa bigint check (taken_before_paisa >= 0);
