-- When the import last saved rows. An unfinished import that saved rows in the last minute is still running, perhaps on another
-- server.
alter table bulk_import add column moved_at timestamptz not null default now();
