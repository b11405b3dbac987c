-- Since when a phone that could not be fixed waits for its owner: its job is open until he has it back.
alter table repair_job add column unfixed_on date,
  add check (unfixed_on is null or closed_on is null);
