-- When somebody has put a bill right at the tax authority by hand, and what it has of the bill since: what was sold of it then.
alter table fbr_submission
  add column corrected_at timestamptz,
  add column corrected_by uuid references app_user (id),
  add column corrected_paisa bigint,
  add column corrected_tax_paisa bigint,
  add check (num_nulls(corrected_at, corrected_by, corrected_paisa, corrected_tax_paisa) in (0, 4));
