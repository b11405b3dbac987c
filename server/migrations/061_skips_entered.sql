-- An ID check that was skipped stands in the owner's security list when that was entered, however old the bill's date.
alter table id_check_skip add column entered_at timestamptz;
update id_check_skip set entered_at = at;
alter table id_check_skip alter column entered_at set default now(), alter column entered_at set not null;
create index id_check_skip_entered on id_check_skip (shop_id, entered_at);
