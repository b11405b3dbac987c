-- How the cost of the pieces that left was calculated: 'avg' or 'fifo'. Null: by the shop's present setting.
alter table item_movement add column valuation text;

-- Only for an edited purchase: the `seq` of the batch of its first version, whose place this batch takes. Null: the batch's own
-- `seq`.
alter table item_batch add column came_seq bigint;
