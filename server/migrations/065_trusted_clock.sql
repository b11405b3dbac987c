-- `clock_trusted_at`: when the owner confirmed that the server's clock is right, although some saved entries have a later date.
-- `clock_trusted_until`: the latest of these dates.
alter table business add column clock_trusted_at timestamptz, add column clock_trusted_until timestamptz;
