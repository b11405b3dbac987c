-- If a repair is reopened: what the customer had paid when he collected the phone. This money counts again when he collects it the
-- next time.
alter table repair_job add column taken_before_paisa bigint check (taken_before_paisa >= 0);
