-- A day that is closed after midnight: what has moved in its drawers since, and was counted with them. Below 0: more went out.
alter table day_close add column later_paisa bigint not null default 0;
