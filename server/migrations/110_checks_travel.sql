-- For finding the ID check of a unit in another branch: the check belongs to the home round, in which the business bought the
-- unit.
create table branch_round (
  shop_id uuid not null,
  device_id uuid not null,
  round int not null,
  home_shop_id uuid not null,
  home_device_id uuid not null,
  home_round int not null,
  primary key (shop_id, device_id, round),
  foreign key (shop_id, device_id) references device (shop_id, id),
  foreign key (home_shop_id, home_device_id) references device (shop_id, id)
);
create index branch_round_home on branch_round (home_shop_id, home_device_id, home_round);

with recursive sent as (
  select came.shop_id, came.device_id, came.round, gone.shop_id as from_shop, gone.device_id as from_device, gone.round as from_round
  from device_event came
  join branch_transfer_line line on line.transfer_id = came.document_id and line.to_shop_id = came.shop_id and line.to_device_id = came.device_id
  join device_event gone
    on gone.shop_id = line.shop_id and gone.device_id = line.device_id and gone.document_id = line.transfer_id and gone.type = 'transferred_out'
  where came.type = 'transferred_in' and came.seq = came.round
),
way as (
  select * from sent
  union all
  select way.shop_id, way.device_id, way.round, sent.from_shop, sent.from_device, sent.from_round
  from way join sent on (sent.shop_id, sent.device_id, sent.round) = (way.from_shop, way.from_device, way.from_round)
),
home as (
  select * from way
  where not exists (select from sent where (sent.shop_id, sent.device_id, sent.round) = (way.from_shop, way.from_device, way.from_round))
)
insert into branch_round
select * from home
union
select from_shop, from_device, from_round, from_shop, from_device, from_round from home;

-- Until now, each shop had its own ID check for the same unit. Merge them into one.
with said as (
  select home_shop_id, home_device_id, home_round, id_check.shop_id = home_shop_id as is_home, at, name, value
  from id_check join branch_round using (shop_id, device_id, round)
  cross join lateral jsonb_each(to_jsonb(id_check) - array['shop_id', 'device_id', 'round']) answer (name, value)
),
one as (
  select home_shop_id, home_device_id, home_round, jsonb_object_agg(name, value) as answers
  from (
    select distinct on (home_shop_id, home_device_id, home_round, name) * from said
    where value not in ('null', '""', '[]', 'false', '"not_checked"', '"pending"') and (is_home or name <> 'seller_party_id')
    order by home_shop_id, home_device_id, home_round, name, value = '"flagged"' desc, is_home desc, at desc
  ) chosen
  group by home_shop_id, home_device_id, home_round
),
-- All photos of the merged ID checks. If two shops have photographed the same paper, the second photo is added to
-- `device_photos`.
photo as (
  select home_shop_id, home_device_id, home_round, jsonb_agg(path order by name = 'device_photos' desc, is_home desc) as paths
  from said cross join lateral jsonb_array_elements(case jsonb_typeof(value) when 'array' then value else jsonb_build_array(value) end) path
  where (name like '%\_path' or name = 'device_photos') and path <> 'null'
  group by home_shop_id, home_device_id, home_round
),
gone as (
  delete from id_check using branch_round own
  where (id_check.shop_id, id_check.device_id, id_check.round) = (own.shop_id, own.device_id, own.round)
    and (own.shop_id, own.device_id, own.round) <> (home_shop_id, home_device_id, home_round)
  returning home_shop_id, home_device_id, home_round
)
insert into id_check
select joined.* from (select distinct * from gone) merged
join one using (home_shop_id, home_device_id, home_round)
left join photo using (home_shop_id, home_device_id, home_round)
cross join lateral jsonb_populate_record(null::id_check,
  '{"egadget_result": "not_checked", "pta_checked": false, "declaration_signed": false, "result": "pending"}'::jsonb || answers
    || jsonb_build_object('shop_id', home_shop_id, 'device_id', home_device_id, 'round', home_round, 'device_photos', (
      select coalesce(jsonb_agg(path), '[]') from jsonb_array_elements(paths) path
      where path not in (select value from jsonb_each(answers) where key like '%\_path')
    ))) joined
on conflict (shop_id, device_id, round) do update set
  (cnic_no, cnic_front_path, cnic_back_path, seller_photo_path, thumb_path, device_photos, egadget_result, egadget_ref, pta_checked,
    pta_result, declaration_signed, declaration_path, physical_notes, result)
  = (excluded.cnic_no, excluded.cnic_front_path, excluded.cnic_back_path, excluded.seller_photo_path, excluded.thumb_path,
    excluded.device_photos, excluded.egadget_result, excluded.egadget_ref, excluded.pta_checked, excluded.pta_result,
    excluded.declaration_signed, excluded.declaration_path, excluded.physical_notes, excluded.result);

-- Copy the result of each ID check to the unit's records in all branches.
update device set verification_status = result
from id_check
left join branch_round on (home_shop_id, home_device_id, home_round) = (id_check.shop_id, id_check.device_id, id_check.round)
where (device.shop_id, device.id, device.round) = (
    coalesce(branch_round.shop_id, id_check.shop_id), coalesce(branch_round.device_id, id_check.device_id),
    coalesce(branch_round.round, id_check.round)
  )
  and (result = 'flagged' and verification_status <> 'flagged' or result = 'clear' and verification_status = 'pending');

-- A corrected purchase gives its units a new round. Move the history entries about their ID checks to that round.
with recursive edited as (
  select first.shop_id, first.device_id, first.round, next.id as bill
  from device_event first join purchase next on next.shop_id = first.shop_id and next.replaces_id = first.document_id
  where first.type = 'purchased' and first.reversed
  union all
  select edited.shop_id, device_id, round, next.id from edited join purchase next on next.shop_id = edited.shop_id and next.replaces_id = bill
)
update device_event checked set round = kept.round
from edited join device_event kept
  on kept.shop_id = edited.shop_id and kept.document_id = bill and kept.device_id = edited.device_id and kept.type = 'purchased' and not kept.reversed
where checked.type = 'verified' and (checked.shop_id, checked.device_id, checked.round) = (edited.shop_id, edited.device_id, edited.round);

-- Null: the ID check was skipped, but must be done after all, because the unit's seller was corrected later.
alter table id_check_skip alter column round drop not null;
