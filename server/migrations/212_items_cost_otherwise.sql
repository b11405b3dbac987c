-- A movement without pieces: what came from another branch turned out to have cost something else.
alter table item_movement drop constraint item_movement_qty_delta_check;
