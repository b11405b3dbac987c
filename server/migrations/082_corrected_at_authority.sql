-- When a user corrected the bill at the tax authority by hand, and the amounts that the authority has since then.
alter table fbr_submission
  add column corrected_at timestamptz,
  add column corrected_by uuid references app_user (id),
  add column corrected_paisa bigint,
  add column corrected_tax_paisa bigint,
  add check (num_nulls(corrected_at, corrected_by, corrected_paisa, corrected_tax_paisa) in (0, 4));
