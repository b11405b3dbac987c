-- Editing a purchase creates a new movement, but its pieces still count from the first movement on. This column is the `seq` of
-- that first movement. Null: the purchase was not edited.
alter table item_movement add column came_seq bigint;
