-- How pieces that left were valued: 'avg' or 'fifo'. Null: as the shop values its items now.
alter table item_movement add column valuation text;

-- The batch of an edited purchase lies where that of its first bill did: `seq` of that batch. Null: its own.
alter table item_batch add column came_seq bigint;
