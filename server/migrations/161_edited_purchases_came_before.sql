-- Only for an edited purchase: the `seq` of the movement in its first version. The new movement counts as if it had happened
-- then.
alter table item_movement add column came_seq bigint;
