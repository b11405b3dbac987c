-- For finding who sent a bill that somebody else had made. Only the activity log contains this.
create index activity_sent on activity (shop_id, entity, ref) where action = 'send';
