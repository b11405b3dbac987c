-- The average cost and the sale price of the item before the movement changed them. Undoing the movement restores them. Null: an
-- older movement, which can't restore them.
alter table item_movement add column average_before_paisa bigint, add column price_before_paisa bigint;
