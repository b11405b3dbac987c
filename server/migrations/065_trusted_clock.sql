-- When the owner confirmed that the clock is right, although saved entries have later dates. `clock_trusted_until`: the latest of
-- these dates.
alter table business add column clock_trusted_at timestamptz, add column clock_trusted_until timestamptz;
