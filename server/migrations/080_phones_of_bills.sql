-- The number of phones of each model on each bill. A wholesaler's page reads these rows instead of a hundred thousand phones.
-- Only the triggers below write this table.
create table bill_model (
  shop_id uuid not null,
  -- The id of a purchase or a sale.
  bill_id uuid not null,
  model_id uuid not null,
  count int not null,
  -- The agreed price of the phones, then the number and price of those that were returned.
  agreed_paisa bigint not null,
  returned int not null,
  returned_paisa bigint not null,
  primary key (shop_id, bill_id, model_id)
);

create view unit_on_bill as
select shop_id, purchase_id as bill_id, device_id, landed_cost_paisa as agreed_paisa, return_id is not null as is_back
from purchase_line where device_id is not null
union all
select shop_id, sale_id, device_id, net_total_paisa, return_id is not null from sale_line where device_id is not null;

-- Use plpgsql, because it reuses query plans. New plans would take a millisecond for each sale.
create function count_units(shop uuid, bills uuid[]) returns void language plpgsql as $$
begin
  delete from bill_model where shop_id = shop and bill_id = any(bills);
  insert into bill_model
  select shop, bill_id, model_id, count(*), sum(agreed_paisa), count(*) filter (where is_back), coalesce(sum(agreed_paisa) filter (where is_back), 0)
  from unit_on_bill line join device on device.shop_id = shop and device.id = device_id
  where line.shop_id = shop and bill_id = any(bills) group by bill_id, model_id;
end $$;

-- Counts the phones again on each bill whose lines have changed. An edit moves returned lines to the new bill, so it changes both
-- bills.
create function count_changed_lines() returns trigger language plpgsql as $$
begin
  if tg_table_name = 'sale_line' then
    perform count_units(shop_id, array_agg(distinct sale_id)) from changed where device_id is not null group by shop_id;
  else
    perform count_units(shop_id, array_agg(distinct purchase_id)) from changed where device_id is not null group by shop_id;
  end if;
  return null;
end $$;
create trigger purchase_line_added after insert on purchase_line
  referencing new table as changed for each statement execute function count_changed_lines();
create trigger purchase_line_changed after update on purchase_line
  referencing new table as changed for each statement execute function count_changed_lines();
create trigger purchase_line_left after update on purchase_line
  referencing old table as changed for each statement execute function count_changed_lines();
create trigger sale_line_added after insert on sale_line
  referencing new table as changed for each statement execute function count_changed_lines();
create trigger sale_line_changed after update on sale_line
  referencing new table as changed for each statement execute function count_changed_lines();
create trigger sale_line_left after update on sale_line
  referencing old table as changed for each statement execute function count_changed_lines();

-- If a unit's model is corrected, all bills with this unit are counted again.
create function count_other_model() returns trigger language plpgsql as $$
begin
  perform count_units(new.shop_id, array(select bill_id from unit_on_bill where shop_id = new.shop_id and device_id = new.id));
  return null;
end $$;
create trigger device_changed after update on device
  for each row when (old.model_id <> new.model_id) execute function count_other_model();

insert into bill_model
select line.shop_id, bill_id, model_id, count(*), sum(agreed_paisa), count(*) filter (where is_back), coalesce(sum(agreed_paisa) filter (where is_back), 0)
from unit_on_bill line join device on device.shop_id = line.shop_id and device.id = device_id
group by line.shop_id, bill_id, model_id;
