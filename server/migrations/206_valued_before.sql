-- How the shop valued its items when no movement said so yet. Null: as it does now.
alter table shop add column valued_before text;
