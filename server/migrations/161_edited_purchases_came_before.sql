-- Only for an edited purchase: the `seq` of its first movement. The pieces still count from that movement on.
alter table item_movement add column came_seq bigint;
