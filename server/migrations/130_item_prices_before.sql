-- What a piece cost, and what the item sold for, before a move changed it: undoing the move puts it back. Older moves don't know it.
alter table item_movement add column average_before_paisa bigint, add column price_before_paisa bigint;
