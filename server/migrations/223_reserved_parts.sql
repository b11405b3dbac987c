-- A part that is reserved for a customer stays reserved until his repaired phone is given back. Release 1.2.0 had used up the
-- reservation as soon as the part was built in.
update item_reservation set qty_left = qty_left + taken.qty, status = 'open'
from (
  select part.shop_id, (reservation ->> 'id')::uuid as id, sum((reservation ->> 'qty')::int) as qty
  from kept_part part join repair_job job on job.shop_id = part.shop_id and job.id = job_id and closed_on is null
  cross join jsonb_array_elements(reservations) reservation group by 1, 2
) taken
where item_reservation.shop_id = taken.shop_id and item_reservation.id = taken.id and status <> 'released';
update kept_part set reservations = '[]' from repair_job job
where job.shop_id = kept_part.shop_id and job.id = job_id and closed_on is null;
