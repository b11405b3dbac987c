-- When the owner confirmed that the clock is right. Some entries have a later date, because they were saved while the clock was
-- ahead. `clock_trusted_until` is the latest date that such an entry can have.
alter table business add column clock_trusted_at timestamptz, add column clock_trusted_until timestamptz;
