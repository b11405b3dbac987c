-- Corrects phones that were sent to another branch and came back. They continue their earlier round in this shop, and again show
-- the seller from whom the shop had bought them.
with recursive stop as (
  select shop_id as home, id as unit, shop_id, id, last_seq + 1 as seq, round from device where source_type = 'branch_transfer'
  union all
  select home, unit, gone.shop_id, gone.device_id, gone.seq, gone.round
  from stop
  cross join lateral (
    select type, document_id from device_event event
    where event.shop_id = stop.shop_id and device_id = stop.id and event.seq < stop.seq
      and type in ('purchased', 'transferred_in') and not reversed
    order by event.seq desc limit 1
  ) came
  join branch_transfer sent on sent.id = came.document_id and sent.to_shop_id = stop.shop_id
  join branch_transfer_line line
    on line.shop_id = sent.shop_id and line.transfer_id = sent.id and line.to_device_id = stop.id
  join device_event gone
    on gone.shop_id = line.shop_id and gone.device_id = line.device_id and gone.document_id = line.transfer_id
  where came.type = 'transferred_in'
),
back as (
  select home as shop_id, unit as device_id, min(round) as first, max(round) as last, array_agg(distinct round) as rounds
  from stop where shop_id = home and id = unit
  group by home, unit having min(round) < max(round)
),
-- The unit's state just before a branch sent it back for the first time.
stood as (
  select back.*, before, (
      select party_id from purchase where purchase.shop_id = back.shop_id and purchase.id = (before ->> 'source_id')::uuid
    ) as seller, exists (
      select from device_event event
      where event.shop_id = back.shop_id and event.device_id = back.device_id and seq > last and type = 'sale_returned'
    ) as was_sold
  from back join device_event returned using (shop_id, device_id)
  where seq = (select min(round) from unnest(rounds) round where round > first)
),
changed as (
  update device set round = first, source_type = before ->> 'source_type', source_id = (before ->> 'source_id')::uuid,
    source_party_id = coalesce(seller, (before ->> 'source_party_id')::uuid),
    first_asking_paisa = (before ->> 'first_asking_paisa')::bigint,
    came_in_at = case when was_sold then came_in_at else (before ->> 'came_in_at')::timestamptz end
  from stood where device.shop_id = stood.shop_id and id = device_id
),
events as (
  update device_event event set round = first from back
  where event.shop_id = back.shop_id and event.device_id = back.device_id and round = any(rounds)
),
sales as (
  update sale_line line set round = first from back
  where line.shop_id = back.shop_id and line.device_id = back.device_id and round = any(rounds)
),
-- Delete the box items of earlier rounds: only the latest ones are still true.
boxes as (
  delete from device_accessory thing using back
  where thing.shop_id = back.shop_id and thing.device_id = back.device_id and round = any(rounds) and round < last
),
present_boxes as (
  update device_accessory thing set round = first from back
  where thing.shop_id = back.shop_id and thing.device_id = back.device_id and round = last
),
skips as (
  update id_check_skip skip set round = first from back
  where skip.shop_id = back.shop_id and skip.device_id = back.device_id and round = any(rounds)
)
update id_check latest set round = first from back
where latest.shop_id = back.shop_id and latest.device_id = back.device_id and round = (
  select max(round) from id_check own
  where own.shop_id = back.shop_id and own.device_id = back.device_id and own.round = any(rounds)
    and not exists (
      select from id_check first_own
      where first_own.shop_id = back.shop_id and first_own.device_id = back.device_id and first_own.round = first
    )
);
