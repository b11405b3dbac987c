-- The shop's first setting for the cost of items, for movements that don't say how they were valued. Null: the present setting.
alter table shop add column valued_before text;
