-- Editing a purchase creates a new movement, but its pieces still count from the first one on. This is the `seq` of the first
-- movement. Null: the purchase was not edited.
alter table item_movement add column came_seq bigint;
