-- How the cost of the pieces that left was calculated: 'avg' or 'fifo'. Null: by the shop's present setting.
alter table item_movement add column valuation text;

-- Only for an edited purchase: the `seq` of its first batch, whose place the new batch takes.
alter table item_batch add column came_seq bigint;
