-- Some foreign phone numbers of 13 digits were saved as identity cards. Make them phone numbers again if that is certain: the
-- WhatsApp number is the same, or no identity card begins with these digits.
update party set phone = number, whatsapp = case when is_whatsapp then number else whatsapp end, cnic = null
from (
  select shop_id as shop, id as who, number, is_whatsapp,
    row_number() over (partition by shop_id, number, hidden_at is null order by created_at, id) as place
  from party
  cross join lateral (select replace(cnic, '-', '') as bare) card
  -- A number such as 92 0300 1234567 is from Pakistan.
  cross join lateral (select case when bare ~ '^9203\d{9}$' then right(bare, 11) else '+' || bare end as number) written
  cross join lateral (select coalesce(whatsapp in (number, bare), false) as is_whatsapp) other
  where phone is null and cnic ~ '^\d{5}-\d{7}-\d$' and (is_whatsapp or bare ~ '^(234[7-9]|491[5-7]|628|861[3-9]|8801[3-9])')
) taken
where shop_id = shop and id = who and (hidden_at is not null or place = 1 and not exists (
  select from party other where other.shop_id = shop and other.phone = number and other.hidden_at is null
));
