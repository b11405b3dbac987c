-- How the cost of the pieces that left was calculated: 'avg' or 'fifo'. Null: by the shop's present setting.
alter table item_movement add column valuation text;

-- Only for a batch of an edited purchase: the `seq` of the batch from the first version of the purchase. The new batch takes its
-- place in the order of batches.
alter table item_batch add column came_seq bigint;
