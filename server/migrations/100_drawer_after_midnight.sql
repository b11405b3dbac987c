-- Only for a day that was closed after midnight: the cash that moved after midnight, and was counted with the rest. Negative:
-- more went out than came in.
alter table day_close add column later_paisa bigint not null default 0;
