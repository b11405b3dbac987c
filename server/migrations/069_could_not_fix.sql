-- The day since which a phone that could not be repaired waits for its owner. The repair stays open until he has collected it.
alter table repair_job add column unfixed_on date,
  add check (unfixed_on is null or closed_on is null);
