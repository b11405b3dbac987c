-- Numbers of 13 digits were taken for identity cards, also those of dealers abroad. They are phones again where that is certain: no
-- card begins with 23, 49, 62, 86 or 88 (the first digits are its province and division), as mobile numbers of Nigeria, Germany,
-- Indonesia, China and Bangladesh do; or his WhatsApp has the same number.
update party set phone = number, cnic = null
from (
  select shop_id as shop, id as who, number, row_number() over (partition by shop_id, number, hidden_at is null order by created_at, id) as place
  from party
  cross join lateral (select replace(cnic, '-', '') as bare) card
  -- Also 92 0300 1234567.
  cross join lateral (select regexp_replace(bare, '^920(?=3\d{9}$)', '0') as number) written
  where phone is null and cnic ~ '^\d{5}-\d{7}-\d$'
    and (bare ~ '^(234[7-9]|491[5-7]|628|861[3-9]|8801[3-9])' or ltrim(whatsapp, '+') = number)
) taken
where shop_id = shop and id = who and (hidden_at is not null or place = 1 and not exists (
  select from party other where other.shop_id = shop and other.phone = number and other.hidden_at is null
));
