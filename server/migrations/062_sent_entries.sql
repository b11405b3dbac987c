-- A bill says who sent it in its maker's name, and the activity log knows.
create index activity_sent on activity (shop_id, entity, ref) where action = 'send';
