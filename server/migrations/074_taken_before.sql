-- Only for a reopened repair: what the customer paid when he got his phone. The money is still in the cash drawer, and counts as
-- paid when the phone is given back again.
alter table repair_job add column taken_before_paisa bigint check (taken_before_paisa >= 0);
