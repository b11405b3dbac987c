-- What the owner should see: changed prices, broken rules, and records that were reversed. Each write saves its own entries, and
-- nothing changes them.
create table security_event (
  shop_id uuid not null references shop (id),
  id uuid not null default gen_random_uuid(),
  at timestamptz not null default now(),
  user_id uuid not null references app_user (id),
  kind text not null,
  -- What the entry is about: the name of a unit, an item or a party. Null: `ref`, the number or code of the record.
  label text,
  ref text,
  -- The old and the new value: an amount in rupees, a number of pieces, or a text.
  before jsonb,
  after jsonb,
  reason text,
  approved_by text,
  -- Negative: the shop lost this amount.
  amount_paisa bigint,
  -- The type and the id of the record whose screen the entry opens.
  link jsonb,
  -- The action and the entity, if the entry is also one of the activity log.
  log_entry jsonb,
  primary key (shop_id, id)
);
create index security_event_time on security_event (shop_id, at);

-- Until release 1.3.0, the list was calculated from the records of each subject. The rest of this file does that for the last time.

-- Sales below the asking price or the cost. Identical lines of a bill are one entry.
insert into security_event (shop_id, user_id, at, kind, label, ref, before, after, approved_by, amount_paisa, link)
select sale.shop_id, coalesce(edited_by, sale.user_id), sale.created_at, kind,
  case when count(*) > 1 then count(*) || ' × ' else '' end || label, no,
  to_jsonb(rupees(price)), to_jsonb(rupees(sold_for)), approver.name, sum(difference),
    jsonb_build_object('type', 'invoice', 'id', sale.id)
from sale
join sale_line line on line.shop_id = sale.shop_id and line.sale_id = sale.id
left join app_user approver on approver.id = approved_by
cross join lateral (values
  ('below_asking', asking_paisa, unit_price_paisa, (unit_price_paisa - asking_paisa) * qty),
  ('below_cost', line.cost_paisa, net_total_paisa - line.tax_paisa, net_total_paisa - line.tax_paisa - line.cost_paisa)
) limits (kind, price, sold_for, difference)
where voided_at is null and sold_for < price
group by sale.shop_id, sale.id, kind, label, price, sold_for, approver.name;

insert into security_event (shop_id, user_id, at, kind, label, ref, before, after, approved_by, amount_paisa, link)
select sale.shop_id, coalesce(edited_by, user_id), sale.created_at, 'discount', party.name, no, to_jsonb(rupees(subtotal_paisa)),
  to_jsonb(rupees(subtotal_paisa - discount_paisa)), approver.name, -discount_paisa,
    jsonb_build_object('type', 'invoice', 'id', sale.id)
from sale
left join party on party.shop_id = sale.shop_id and party.id = party_id
left join app_user approver on approver.id = approved_by
where discount_paisa > 0;

-- Repairs that were given back below the lowest price of their parts, or below the parts' cost.
insert into security_event (shop_id, user_id, at, kind, label, ref, before, after, approved_by, amount_paisa, link)
select job.shop_id, coalesce(of_user_id, log.user_id), log.at, 'below_asking', concat_ws(' · ', party.name, device_desc), no,
  to_jsonb(rupees(before_paisa)), to_jsonb(rupees(amount_paisa)), case when of_user_id is not null then approver.name end,
  amount_paisa - before_paisa, jsonb_build_object('type', 'repair', 'id', job.id)
from activity log
join repair_job job on job.shop_id = log.shop_id and job.id = paper_id
join app_user approver on approver.id = log.user_id
left join party on party.shop_id = job.shop_id and party.id = party_id
where action = 'approve' and before_paisa is not null;

insert into security_event (shop_id, user_id, at, kind, label, ref, before, after, approved_by, amount_paisa, link)
select job.shop_id, given.user_id, given.at, 'below_cost', device_desc, no, to_jsonb(rupees(parts_cost_paisa)),
  to_jsonb(rupees(total_paisa)), (
    select name from activity log join app_user on app_user.id = log.user_id
    where log.shop_id = job.shop_id and paper_id = job.id and action = 'approve' and of_user_id = given.user_id
    order by log.at desc limit 1
  ), total_paisa - parts_cost_paisa, jsonb_build_object('type', 'repair', 'id', job.id)
from repair_job job
cross join lateral (
  select user_id, at from repair_log log
  where log.shop_id = job.shop_id and job_id = job.id and to_status = 'delivered' order by seq desc limit 1
) given
where status = 'delivered' and party_id is not null and total_paisa < parts_cost_paisa;

-- Deleted and edited bills and payments. For an edited one, the entry says what has changed: the party, the day and the goods,
-- otherwise the amount.
insert into security_event (shop_id, user_id, at, kind, label, ref, before, after, reason, amount_paisa, link)
with paper as (
  select 'invoice' as type, shop_id, id, no, party_id, day, total_paisa, paid_paisa, goods_before, goods_after, replaces_id,
    voided_by, voided_at, void_reason from sale
  union all
  select 'purchase', shop_id, id, no, party_id, day, total_paisa, paid_paisa, goods_before, goods_after, replaces_id, voided_by,
    voided_at, void_reason from purchase
  union all
  select 'payment', shop_id, id, no, party_id, day, amount_paisa, amount_paisa, null, null, replaces_id, voided_by, voided_at,
    void_reason from payment
)
select old.shop_id, old.voided_by, old.voided_at, 'void', party.name, old.no,
  case when next.id is not null then coalesce(to_jsonb(nullif(was, '')), to_jsonb(rupees(old_paisa))) end,
  case when next.id is not null then coalesce(to_jsonb(nullif(becomes, '')), to_jsonb(rupees(next_paisa))) end,
  old.void_reason, coalesce(next_paisa, 0) - old_paisa, jsonb_build_object('type', old.type, 'id', old.id)
from paper old
left join paper next on next.shop_id = old.shop_id and next.replaces_id = old.id
left join party on party.shop_id = old.shop_id and party.id = old.party_id
left join party next_party on next_party.shop_id = next.shop_id and next_party.id = next.party_id
cross join lateral (
  select next.party_id is distinct from old.party_id as is_party_changed, next.day <> old.day as is_day_changed,
    coalesce(next.goods_before, next.goods_after) is not null as are_goods_changed,
      next.total_paisa = old.total_paisa as is_total_same
) change
cross join lateral (
  select
    concat_ws(' · ', case when is_party_changed then coalesce(party.name, '—') end,
      case when is_day_changed then to_char(old.day, 'DD-MM-YYYY') end,
      case when are_goods_changed then coalesce(next.goods_before, '—') end) as was,
    concat_ws(' · ', case when is_party_changed then coalesce(next_party.name, '—') end,
      case when is_day_changed then to_char(next.day, 'DD-MM-YYYY') end,
      case when are_goods_changed then coalesce(next.goods_after, '—') end) as becomes,
    case when is_total_same then old.paid_paisa else old.total_paisa end as old_paisa,
    case when is_total_same then next.paid_paisa else next.total_paisa end as next_paisa
) version
where old.voided_at is not null;

-- Amounts that were corrected, expenses with another category or day, bills that were moved to another khata, and everything else that
-- was reversed.
insert into security_event (shop_id, user_id, at, kind, label, ref, before, after, amount_paisa, link)
select log.shop_id, log.user_id, log.at, 'reversal', coalesce(
    (select concat_ws(' · ', category.name, description) from expense join expense_category category on category.id = category_id
      where expense.shop_id = log.shop_id and expense.id = paper_id),
    (select concat_ws(' · ', party.name, device_desc)
      from repair_job job left join party on party.shop_id = job.shop_id and party.id = party_id
      where job.shop_id = log.shop_id and job.id = paper_id)
  ), ref, version.before, version.after, version.amount_paisa,
    case when paper_id is not null then jsonb_build_object('type', entity, 'id', paper_id) end
from activity log
cross join lateral (
  select to_jsonb(rupees(before_paisa)), to_jsonb(rupees(log.amount_paisa)),
    (before_paisa - log.amount_paisa) * case entity when 'repair' then -1 else 1 end
  where before_paisa <> log.amount_paisa and action <> 'approve'
  union all
  select to_jsonb(was), to_jsonb(becomes), log.amount_paisa where was is not null and entity in ('invoice', 'purchase', 'expense')
) version (before, after, amount_paisa);

insert into security_event (shop_id, user_id, at, kind, label, ref, before, after, reason, amount_paisa, link)
select entry.shop_id, entry.user_id, written_at, 'reversal', coalesce(party.name, memo, document_no, accounts, unit_id::text),
  document_no,
  (select to_jsonb(rupees(refund_paisa)) from bill_return back where back.shop_id = entry.shop_id and reversal_kind = 'correction' and id = document_id),
  (select to_jsonb(rupees(refund_paisa)) from bill_return back where back.shop_id = entry.shop_id and reversal_kind = 'correction' and replaces_id = document_id),
  reason, coalesce((select amount_paisa from bill_return back where back.shop_id = entry.shop_id and id = document_id), paisa),
  case when type = 'expense' then jsonb_build_object('type', type, 'id', document_id)
    when entry.party_id is not null then jsonb_build_object('type', 'party', 'id', entry.party_id) end
from (
  select distinct on (shop_id, document_id, written_at) *, sum(debit) over (partition by shop_id, document_id, written_at) as paisa
  from journal_entry entry
  cross join lateral (
    select sum(debit_paisa) filter (where line.day = entry.day) as debit, min(device_id::text)::uuid as unit_id,
      string_agg((select name from cash_account where shop_id = line.shop_id and id = cash_account_id),
        ' → ' order by debit_paisa) as accounts
    from journal_line line where line.shop_id = entry.shop_id and line.entry_id = entry.id
  ) line
  where reverses_id is not null and type not in ('invoice_void', 'purchase_void', 'payment', 'lending') and (type,
    reversal_kind) <> ('expense', 'correction')
  order by shop_id, document_id, written_at, id
) entry
left join party on party.shop_id = entry.shop_id and party.id = entry.party_id;

-- Units: changed prices, models and IMEIs, those that were written off, and repairs that made them dearer than their asking price.
-- Their names are filled in below.
insert into security_event (shop_id, user_id, at, kind, before, after, reason, approved_by, amount_paisa, link)
select event.shop_id, user_id, at, change.kind, change.before, change.after, change.reason, data ->> 'approved_by',
  change.amount_paisa,
  jsonb_build_object('type', 'device', 'id', device_id)
from device_event event
join device on device.shop_id = event.shop_id and device.id = device_id
cross join lateral (
  select 'asking_changed', nullif(data -> 'from', 'null'), nullif(data -> 'to', 'null'), data ->> 'reason',
    (((data ->> 'to')::numeric - (data ->> 'from')::numeric) * 100)::bigint
  where type = 'price_changed' and not reversed
  union all
  select 'stock_adjust', data -> 'from', coalesce(nullif(data -> 'to', 'null'), to_jsonb('—'::text)), data ->> 'reason',
    asking_paisa
  where type = 'corrected' and not reversed and data ->> 'field' in ('model', 'imei1', 'imei2') and data ->> 'from' is not null
  union all
  select 'stock_adjust', '1', '0', data ->> 'note', -amount_paisa where type = 'used_for_parts' and from_status <> to_status
  union all
  select 'stock_adjust', to_jsonb(rupees(cost_paisa)), to_jsonb(rupees(cost_paisa + amount_paisa)), document_no,
    asking_paisa - cost_paisa - amount_paisa
  from (select (event.before ->> 'cost_paisa')::bigint as cost_paisa, coalesce((
    select (later.before ->> 'asking_paisa')::bigint from device_event later
    where later.shop_id = event.shop_id and later.device_id = event.device_id and later.seq > event.seq and later.before ? 'asking_paisa'
    order by seq limit 1
  ), device.asking_paisa) as asking_paisa) price
  where type = 'repair_returned' and from_status <> to_status and not reversed and amount_paisa > 0 and cost_paisa + amount_paisa > asking_paisa
) change (kind, before, after, reason, amount_paisa);

insert into security_event (shop_id, user_id, at, kind, before, after, reason, link)
select shop_id, user_id, entered_at, 'bypass', null, null, reason,
  jsonb_build_object('type', 'device', 'id', device_id) from id_check_skip;

-- Pieces of items that were turned into units with another cost than before.
insert into security_event (shop_id, user_id, at, kind, before, after, reason, amount_paisa, link)
select event.shop_id, event.user_id, event.at, 'stock_adjust', to_jsonb(rupees(-value_paisa)), to_jsonb(rupees(amount_paisa)),
  data ->> 'note',
  amount_paisa + value_paisa, jsonb_build_object('type', 'device', 'id', event.device_id)
from device_event event
join item_movement piece on piece.shop_id = event.shop_id and piece.document_id = event.document_id
where event.document_type = 'other' and event.type = 'purchased' and from_status <> to_status and amount_paisa <> -value_paisa;

update security_event set ref = imei1, label = concat_ws(' ', brand.name, model.name, storage.name)
from device join brand on brand.id = brand_id join model on model.id = model_id left join storage on storage.id = storage_id
where device.shop_id = security_event.shop_id and device.id = (link ->> 'id')::uuid and link ->> 'type' = 'device';

-- Items: changed lowest prices, and counts that were corrected by hand.
insert into security_event (shop_id, user_id, at, kind, label, ref, before, after, amount_paisa)
select change.shop_id, user_id, at, 'asking_changed', concat_ws(' … ', min(name), nullif(max(name), min(name))),
  case when count(*) = 1 then min(sku) end,
  case when count(*) = 1 then to_jsonb(rupees(min(old_paisa))) end,
    case when count(*) = 1 then to_jsonb(rupees(min(coalesce(new_paisa, 0)))) end,
  sum(coalesce(new_paisa, 0) - old_paisa)
from item_price_change change
join (select id, shop_id, sku, concat_ws(' · ', name, variant) as name from item) item on item.shop_id = change.shop_id and item.id = item_id
where field = 'min_price' and old_paisa is not null
group by change.shop_id, user_id, at;

insert into security_event (shop_id, user_id, at, kind, label, ref, before, after, reason, amount_paisa)
select item.shop_id, user_id, at, 'stock_adjust', concat_ws(' ', name, variant), sku, to_jsonb(qty_after - qty_delta),
  to_jsonb(qty_after), note, movement.value_paisa
from item_movement movement join item on item.shop_id = movement.shop_id and item.id = item_id
where reason = 'adjust' and document_type = 'other' and document_no is null;

-- Old stock that a user entered within one minute came from one sheet, so it is one entry.
insert into security_event (shop_id, user_id, at, kind, label, before, after, amount_paisa)
select shop_id, user_id, max(at), 'stock_adjust', concat_ws(' … ', min(name), nullif(max(name), min(name))), '0',
  to_jsonb(sum(pieces)), sum(paisa)
from (
  select item.shop_id, user_id, at, concat_ws(' · ', name, variant) as name, qty_delta as pieces, movement.value_paisa as paisa
  from item_movement movement join item on item.shop_id = movement.shop_id and item.id = item_id
  where document_type = 'opening_stock'
  union all
  select event.shop_id, user_id, at, concat_ws(' ', brand.name, model.name, storage.name), 1, amount_paisa
  from device_event event join device on device.shop_id = event.shop_id and device.id = device_id
  join brand on brand.id = brand_id join model on model.id = model_id left join storage on storage.id = storage_id
  where document_type = 'opening_stock' and type = 'purchased' and from_status <> to_status
) opening
group by shop_id, user_id, date_trunc('minute', at);

-- Opening balances of khatas and money accounts, transfers between accounts, and differences in the counted cash.
insert into security_event (shop_id, user_id, at, kind, label, ref, before, after, reason, amount_paisa, link)
select entry.shop_id, user_id, case type when 'transfer' then at else written_at end, type, coalesce(party.name, accounts),
  document_no,
  case when type = 'opening_balance' then to_jsonb(rupees(sum(cash) over (balances rows between unbounded preceding and 1 preceding))) end,
  case when type = 'opening_balance' then to_jsonb(rupees(sum(cash) over balances)) end,
  memo, case type when 'transfer' then debit else coalesce(cash, people) end,
  case when entry.party_id is not null then jsonb_build_object('type', 'party', 'id', entry.party_id) end
from journal_entry entry
left join party on party.shop_id = entry.shop_id and party.id = entry.party_id
cross join lateral (
  select sum(debit_paisa) as debit, sum(debit_paisa - credit_paisa) filter (where account = 'cash') as cash,
    sum(debit_paisa - credit_paisa) filter (where account = 'people') as people,
    string_agg((select name from cash_account where shop_id = line.shop_id and id = cash_account_id),
      ' → ' order by debit_paisa) as accounts
  from journal_line line where line.shop_id = entry.shop_id and line.entry_id = entry.id
) line
where type in ('opening_balance', 'transfer') and reverses_id is null
window balances as (partition by entry.shop_id, document_id order by written_at);

insert into security_event (shop_id, user_id, at, kind, before, after, amount_paisa)
select shop_id, user_id, at, 'drawer', to_jsonb(rupees(counted_paisa - difference)), to_jsonb(rupees(counted_paisa)), difference
from day_close, lateral (select counted_paisa - opening_paisa - in_paisa + out_paisa - after_midnight_paisa as difference) drawer
where abs(difference) >= 10000;

-- Goods that went back to their seller without all the money. What a dealer owes isn't missing, except for his first bill.
insert into security_event (shop_id, user_id, at, kind, label, ref, before, after, reason, amount_paisa, link)
select back.shop_id, back.user_id, back.at, 'reversal', party.name, back.no, to_jsonb(rupees(amount_paisa)),
  to_jsonb(rupees(amount_paisa - missing_paisa)), reason, -missing_paisa, jsonb_build_object('type', 'purchase', 'id', purchase.id)
from bill_return back
join purchase on purchase.shop_id = back.shop_id and purchase.id = purchase_id
left join party on party.shop_id = back.shop_id and party.id = back.party_id
cross join lateral (
  select cut_paisa + case when purchase.kind in ('supplier', 'shop') and exists (
    select from purchase other
    where other.shop_id = purchase.shop_id and other.party_id = purchase.party_id and other.created_at < purchase.created_at
      and other.voided_at is null
  ) then 0 else to_khata_paisa - cancelled_debt_paisa end as missing_paisa
) money
where back.voided_at is null and missing_paisa > 0;

-- Records that were entered two or more days late.
insert into security_event (shop_id, user_id, at, kind, ref, before, after, amount_paisa, link)
select shop_id, user_id, at, 'dated_back', ref, to_jsonb(to_char(entered_on, 'DD-MM-YYYY')), to_jsonb(to_char(counts_on, 'DD-MM-YYYY')),
  amount_paisa, case when paper_id is not null then jsonb_build_object('type', entity, 'id', paper_id) end
from activity cross join lateral (select (at at time zone 'UTC' + interval '300 minutes')::date as entered_on) entry
where counts_on < entered_on - 1 and entity in ('invoice', 'purchase', 'payment', 'expense');

-- Wrong PINs, deleted records, and changes of passwords and shops.
insert into security_event (shop_id, user_id, at, kind, label, log_entry)
select shop_id, user_id, at,
  case when action = 'pin_wrong' or action = 'delete' and entity <> 'shop' then action else 'security' end, ref, jsonb_build_object('action', action, 'entity', entity)
from activity
where action in ('pin_wrong', 'new_number', 'new_password', 'provider_password', 'provider_pin', 'provider_visit', 'import')
  or action = 'delete' and entity not in ('held_sale', 'device') or entity = 'shop' and action in ('create', 'restore')
union all
select shop_id, user_id, at, 'security', name, '{"action": "new_password", "entity": "user"}'
from credential_event join shop_member using (user_id) join app_user on app_user.id = user_id
where kind = 'password' and by_kind = 'code';

alter table activity drop of_user_id, drop paper_id, drop before_paisa, drop was, drop becomes, drop counts_on;
alter table sale drop goods_before, drop goods_after;
alter table purchase drop goods_before, drop goods_after;
