-- When the last rows came in: an import that still moves was not cut off, whichever server works on it.
alter table bulk_import add column moved_at timestamptz not null default now();
