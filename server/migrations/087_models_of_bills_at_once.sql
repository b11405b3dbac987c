-- Count the models on a bill only once per statement. Until now, when the model of a lot of 2,000 phones was corrected, their
-- bill was counted 2,000 times, which blocked the tills for a minute.
drop trigger device_changed on device;
create or replace function count_other_model() returns trigger language plpgsql as $$
begin
  perform count_units(line.shop_id, array_agg(distinct bill_id))
  from (select shop_id, id, model_id from changed except select shop_id, id, model_id from was) device
  join unit_on_bill line on line.shop_id = device.shop_id and device_id = device.id
  group by line.shop_id;
  return null;
end $$;
create trigger device_changed after update on device
  referencing old table as was new table as changed for each statement execute function count_other_model();
