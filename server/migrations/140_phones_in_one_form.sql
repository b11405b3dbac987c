-- Converts saved phone numbers to one format. Until now, the same number in another format could get a second khata.
create function pg_temp.stored_phone(written text) returns text language sql immutable return (
  select case
    when bare !~ '^\+?\d+$' then written
    when bare ~ '^(\+92|0092|92)?0?3\d{9}$' then '0' || right(bare, 10)
    when bare ~ '^(\+|00)920?[1-9]' then regexp_replace(bare, '^(\+|00)920?', '0')
    else regexp_replace(bare, '^00(?=[1-9])', '+')
  end
  from translate(written, '٠١٢٣٤٥٦٧٨٩۰۱۲۳۴۵۶۷۸۹' || E' ().-\u00a0\u200e\u200f\u202a\u202b\u202c\u202d\u202e\u2066\u2067\u2068\u2069', '01234567890123456789') bare
);

-- Some of the saved phone numbers are identity card numbers. Move them to the column `cnic`.
update party set phone = null, cnic = regexp_replace(bare, '^(\d{5})(\d{7})(\d)$', '\1-\2-\3')
from (select shop_id as shop, id as who, translate(phone, ' -', '') as bare from party) written
where shop_id = shop and id = who and bare ~ '^[1-9]\d{12}$' and coalesce(cnic, '') = '';

update party set whatsapp = pg_temp.stored_phone(whatsapp)
where whatsapp <> pg_temp.stored_phone(whatsapp);

-- Two khatas may have the same phone number in different formats. Convert only one of them, because two listed khatas can't have
-- the same number.
update party set phone = stored
from (
  select shop_id as shop, id as who, pg_temp.stored_phone(phone) as stored,
    row_number() over (
      partition by shop_id, pg_temp.stored_phone(phone), hidden_at is null
      order by phone <> pg_temp.stored_phone(phone), created_at, id
    ) as place
  from party where phone is not null
) written
where shop_id = shop and id = who and phone <> stored and (place = 1 or hidden_at is not null);
