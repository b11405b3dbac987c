-- Only for a unit from another branch: the name and number of the seller who still owes this accessory. His khata is in that
-- branch.
alter table device_accessory add column seller_name text, add column seller_phone text;
