-- The day on which the first version of a corrected record was entered. Null: the day of `written_at`.
alter table journal_entry add column entered_on date;

with recursive paper as (
  select shop_id, id, replaces_id from sale where replaces_id is not null
  union all select shop_id, id, replaces_id from purchase where replaces_id is not null
  union all select shop_id, id, replaces_id from payment where replaces_id is not null
  union all select shop_id, id, replaces_id from bill_return where replaces_id is not null
),
earlier (shop_id, id, was) as (
  select * from paper
  union all
  select earlier.shop_id, earlier.id, replaces_id
  from earlier join paper on paper.shop_id = earlier.shop_id and paper.id = was
)
update journal_entry entry set entered_on = first.day
from (
  select now.shop_id, now.id, min((entry.written_at at time zone 'UTC' + interval '300 minutes')::date) as day
  -- An expense keeps its id when it is corrected. So list each expense as its own earlier version.
  from (select * from earlier union all select shop_id, id, id from expense) now
  join journal_entry entry on entry.shop_id = now.shop_id and entry.document_id = was
  join journal_entry undoing on undoing.shop_id = entry.shop_id and undoing.id = entry.reversed_by_id and undoing.cause = 'correction'
  group by 1, 2
) first
where entry.shop_id = first.shop_id and document_id = first.id and reverses_id is null;
