-- ID checks that are complete, but still pending, because the home shop and a branch had each made one half.
create temp table whole on commit drop as
select shop_id, device_id, round from id_check
where result = 'pending' and length(regexp_replace(cnic_no, '\D', '', 'g')) = 13 and cnic_front_path <> '' and cnic_back_path <> ''
  and seller_photo_path <> '' and egadget_result = 'clear' and declaration_signed;

-- Phones that were flagged in any branch, and not cleared by a later check. Release 1.0.0 lost some of these flags.
create temp table flagged on commit drop as
with reported as (
  select business_id, imei1, imei2, id_check.at
  from id_check join device on device.shop_id = id_check.shop_id and device.id = device_id join shop on shop.id = device.shop_id
  where result = 'flagged'
  union all
  -- For a unit that is flagged now, `infinity` makes the flag newer than every check, so that no check clears it.
  select business_id, imei1, imei2, 'infinity' from device join shop on shop.id = shop_id where verification_status = 'flagged'
),
numbered as (
  select business_id, upper(regexp_replace(number, '[\s-]', '', 'g')) as number, max(at) as at
  from reported cross join lateral unnest(array[imei1, imei2]) number
  where number is not null group by 1, 2
),
known as (
  select business_id, number, at, record.*
  from numbered join shop using (business_id)
  cross join lateral (
    select shop_id, id, verification_status from device where shop_id = shop.id and imei1 = number
    union select shop_id, id, verification_status from device where shop_id = shop.id and imei2 = number
    union select shop_id, id, verification_status from device where shop_id = shop.id and serial_key = number
  ) record
)
select business_id, shop_id, id from known
where verification_status <> 'flagged' and not exists (
  select from known other join device_event cleared on cleared.shop_id = other.shop_id and device_id = other.id
  join app_user on app_user.id = user_id
  where (other.business_id, other.number) = (known.business_id, known.number) and cleared.at > known.at and role = 'owner'
    and type = 'verified'
    and (data ->> 'result' = 'clear' or data ->> 'result' = 'pending' and before ->> 'verification_status' = 'flagged')
);

-- Lock the businesses, as every write does, because tills may be selling meanwhile.
select from business where id in (
  select business_id from flagged union select business_id from whole join shop on shop.id = shop_id
) order by id for no key update;

update id_check set result = 'clear' from whole
where (id_check.shop_id, id_check.device_id, id_check.round) = (whole.shop_id, whole.device_id, whole.round);
update device set verification_status = 'clear'
from whole left join branch_round on (home_shop_id, home_device_id, home_round) = (whole.shop_id, whole.device_id, whole.round)
where (device.shop_id, device.id, device.round) = (
    coalesce(branch_round.shop_id, whole.shop_id), coalesce(branch_round.device_id, whole.device_id),
    coalesce(branch_round.round, whole.round)
  ) and verification_status = 'pending';
update device set verification_status = 'flagged' from flagged
where device.shop_id = flagged.shop_id and device.id = flagged.id;
