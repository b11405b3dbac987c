-- When the owner confirmed that the clock is right. `clock_trusted_until` is the latest date of entries that were saved while the
-- clock was ahead.
alter table business add column clock_trusted_at timestamptz, add column clock_trusted_until timestamptz;
