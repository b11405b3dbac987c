-- The valuation ('avg' or 'fifo') of movements that don't store their own. Null: the shop's present setting.
alter table shop add column valued_before text;
