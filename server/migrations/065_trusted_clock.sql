-- When the owner confirmed that the clock is right, although some entries are in the future: they were saved while the clock was
-- ahead. `clock_trusted_until` is the latest timestamp that such entries can have.
alter table business add column clock_trusted_at timestamptz, add column clock_trusted_until timestamptz;
