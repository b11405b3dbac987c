-- How the shop valued its items ('avg' or 'fifo') before movements stored this. Null: as in the present setting.
alter table shop add column valued_before text;
