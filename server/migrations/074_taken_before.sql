-- What was taken when the phone was given back, once that was undone: it is still in the drawer when it is given back anew.
alter table repair_job add column taken_before_paisa bigint check (taken_before_paisa >= 0);
