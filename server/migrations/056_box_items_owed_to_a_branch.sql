-- The seller who still owes a part of the unit's box. In another branch he has no khata, so his name and number are saved here.
alter table device_accessory add column seller_name text, add column seller_phone text;
