-- Only for an edited purchase: the `seq` of the movement with which its first version brought the pieces, because they count from
-- then on. Null: the movement's own `seq`.
alter table item_movement add column came_seq bigint;
