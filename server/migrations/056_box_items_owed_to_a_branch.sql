-- What a seller still owes of a unit's box goes with the unit to another branch, where he has no khata: so by his name.
alter table device_accessory add column seller_name text, add column seller_phone text;
