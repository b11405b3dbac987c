-- If the cash is counted after midnight, the count belongs to the day before. Release 1.0.0 saved it for the new day. Move it,
-- unless the day before has a count already.
with count as (
  select shop_id, day, clock::date = day and clock::time < '06:00' as is_late,
    day - 1 is distinct from lag(day) over (partition by shop_id order by day) as is_first
  from day_close, lateral (select at at time zone 'UTC' + interval '300 minutes' as clock) shop
),
row as (
  select *, count(*) filter (where is_first or not is_late) over (partition by shop_id order by day) as place from count
),
late as (
  select shop_id, day, bool_and(is_late) over (partition by shop_id, place) as is_free from row
),
evening as (
  select shop_id, day, (
    select array[coalesce(sum(paisa) filter (where paisa > 0), 0), coalesce(-sum(paisa) filter (where paisa < 0), 0)]
    from (
      select sum(debit_paisa - credit_paisa)::bigint as paisa
      from ledger_day moved join cash_account on cash_account.shop_id = moved.shop_id and id = cash_account_id and kind = 'cash'
      where moved.shop_id = late.shop_id and moved.day = late.day - 1 and account = 'cash'
      group by cash_account_id, replace(why, 'correction_of_', '')
    ) move
  ) as moved
  from late where is_free
)
-- Move the counts to a distant date first, and then to the right day, so that two counts never have the same day.
update day_close set day = day_close.day - 100000, later_paisa = in_paisa - out_paisa,
  opening_paisa = opening_paisa - moved[1] + moved[2], in_paisa = moved[1], out_paisa = moved[2]
from evening where evening.shop_id = day_close.shop_id and evening.day = day_close.day;
update day_close set day = day + 99999 where day < '1900-01-01';
