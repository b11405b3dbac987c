-- The pieces of an edited purchase count from when the first of its bills brought them: `seq` of that movement. Null: its own.
alter table item_movement add column came_seq bigint;
