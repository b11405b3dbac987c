-- When the skip of an ID check was entered. The owner's security list shows the skip on this day, even if the bill has an older
-- date.
alter table id_check_skip add column entered_at timestamptz;
update id_check_skip set entered_at = at;
alter table id_check_skip alter column entered_at set default now(), alter column entered_at set not null;
create index id_check_skip_entered on id_check_skip (shop_id, entered_at);
