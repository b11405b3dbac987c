-- Only for a reopened repair: what the customer paid when he first collected the phone. It counts as paid when he collects it
-- again.
alter table repair_job add column taken_before_paisa bigint check (taken_before_paisa >= 0);
