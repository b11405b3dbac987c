-- The newest units are those that came in last, not those that were changed last.
drop index device_status;
drop index device_latest;
create index device_status on device (shop_id, status, came_in_at);
create index device_latest on device (shop_id, came_in_at);
