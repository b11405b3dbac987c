-- An entry was saved while the clock ran ahead, and the owner has said since that the clock is right: when he did, and up to
-- which moment entries are such.
alter table business add column clock_trusted_at timestamptz, add column clock_trusted_until timestamptz;
