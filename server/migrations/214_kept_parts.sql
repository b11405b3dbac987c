-- Items that were built into a customer's phone during a repair, so that the repair can be undone. `reservations`: the pieces that
-- were reserved for this customer. `others`: how many pieces weren't.
create table kept_part (
  shop_id uuid not null,
  job_id uuid not null,
  item_id uuid not null,
  others int not null check (others >= 0),
  reservations jsonb not null,
  primary key (shop_id, job_id, item_id),
  foreign key (shop_id, job_id) references repair_job (shop_id, id),
  foreign key (shop_id, item_id) references item (shop_id, id)
);

-- Fill the table for phones that are already repaired, but not collected yet. The phone that was repaired first gets the
-- customer's oldest reservations.
with fitted as (
  select part.*, sum(qty) over (partition by shop_id, party_id, item_id order by fixed_at, job_id) as upto
  from (
    select job.shop_id, job.id as job_id, party_id, item_id, sum(qty) as qty, (
      select min(at) from repair_log log where log.shop_id = job.shop_id and log.job_id = job.id and to_status = 'repaired'
    ) as fixed_at
    from repair_job job join repair_part part on part.shop_id = job.shop_id and part.job_id = job.id
    where closed_on is null and ready_on is not null and unfixed_on is null and party_id is not null and item_id is not null
    group by job.shop_id, job.id, item_id
  ) part
),
held as (
  select *, sum(qty_left) over (partition by shop_id, party_id, item_id order by created_at, id) as upto
  from item_reservation where status = 'open'
),
taken as (
  select fitted.shop_id, job_id, fitted.item_id, held.id, held.upto as place,
    least(fitted.upto, held.upto) - greatest(fitted.upto - fitted.qty, held.upto - qty_left) as qty
  from fitted join held on (held.shop_id, held.party_id, held.item_id) = (fitted.shop_id, fitted.party_id, fitted.item_id)
    and created_at < fixed_at and held.upto > fitted.upto - fitted.qty and fitted.upto > held.upto - qty_left
),
less as (
  update item_reservation held set qty_left = qty_left - gone, status = case qty_left when gone then 'sold' else 'open' end
  from (select shop_id, id, sum(qty) as gone from taken group by 1, 2) taken
  where held.shop_id = taken.shop_id and held.id = taken.id
)
insert into kept_part (shop_id, job_id, item_id, others, reservations)
select shop_id, job_id, item_id, sum(case when id is null then qty else -qty end),
  coalesce(jsonb_agg(jsonb_build_object('id', id, 'qty', qty) order by place) filter (where id is not null), '[]')
from (
  select shop_id, job_id, item_id, null::uuid as id, qty, null as place from fitted
  union all
  select shop_id, job_id, item_id, id, qty, place from taken
) piece
group by shop_id, job_id, item_id;
