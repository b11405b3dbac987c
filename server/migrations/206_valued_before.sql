-- How the shop first valued its items ('avg' or 'fifo'), for movements that don't say how they were valued. Null: the present
-- setting.
alter table shop add column valued_before text;
