-- What was written off as missing, or taken apart, can come in again under its number.
drop index device_held_imei;
create unique index device_held_imei on device (shop_id, imei1)
  where status not in ('sold', 'returned_to_supplier', 'transferred', 'used_for_parts', 'removed');
