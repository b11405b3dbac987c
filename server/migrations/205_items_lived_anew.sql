-- How the cost of the pieces that left was calculated: 'avg' or 'fifo'. Null: by the shop's present setting.
alter table item_movement add column valuation text;

-- Editing a purchase creates a new batch, which takes the place of the first one. This is the `seq` of the first batch. Null: the
-- purchase was not edited.
alter table item_batch add column came_seq bigint;
