-- When the last rows were saved. If that was recently, the import is still running, on whichever server.
alter table bulk_import add column moved_at timestamptz not null default now();
