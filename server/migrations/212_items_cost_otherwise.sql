-- Allow movements without pieces: they change the cost of pieces that came from another branch.
alter table item_movement drop constraint item_movement_qty_delta_check;
