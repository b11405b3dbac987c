-- Under release 1.2.0, a repair that could not be fixed stayed open until the customer fetched his phone. It costs him nothing, so
-- its amounts are cleared. The trigger does the same for servers of that release.
create or replace function clear_unfixed_repair() returns trigger language plpgsql as $$
begin
  update repair_part set unit_price_paisa = 0 where shop_id = new.shop_id and job_id = new.id;
  new.unfixed_on := null;
  new.promised_at := null;
  new.estimate_paisa := 0;
  new.labour_paisa := 0;
  new.total_paisa := 0;
  return new;
end $$;
create or replace trigger unfixed_by_an_old_server before update on repair_job
  for each row when (new.unfixed_on is not null) execute function clear_unfixed_repair();
update repair_job set unfixed_on = unfixed_on where unfixed_on is not null;
update repair_log set note = 'Could not fix · ٹھیک نہیں ہوا' where unfixed and note is null;
