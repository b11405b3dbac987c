-- The average cost and the sale price of the item before the movement changed them. Undoing the movement restores them. Null: the
-- movement is older than these columns.
alter table item_movement add column average_before_paisa bigint, add column price_before_paisa bigint;
