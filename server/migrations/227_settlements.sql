-- What has paid what now stands in one table, `settlement`. It replaces `allocation`, `cover`, `credit_use` and `set_off`. A payment
-- has a debt, too: whoever got the money owes it, until it has paid something.

alter table debt drop constraint debt_document_type_check;
alter table debt add check (document_type in ('opening_balance', 'invoice', 'purchase', 'repair', 'lab', 'payment', 'lending'));
insert into debt (shop_id, document_type, document_id, document_no, party_id, direction, day, created_at, due_date, amount_paisa)
select shop_id, case when is_lending then 'lending' else 'payment' end, id, no, party_id, case direction when 'in' then 'out' else 'in' end,
  day, at, due_date, amount_paisa
from payment where voided_at is null;

-- Two debts that were set against each other: the party owed the one, and the shop the other.
create table settlement (
  shop_id uuid not null,
  id bigint not null generated always as identity,
  party_id uuid not null,
  -- What the party owed.
  debit_id uuid not null,
  -- What the shop owed.
  credit_id uuid not null,
  amount_paisa bigint not null check (amount_paisa > 0),
  -- The document that has caused this settlement: a payment, or a bill that was paid from the khata. If it is deleted, the
  -- settlement goes, too. Null: a user has tapped "Adjust".
  made_by uuid,
  -- The phone that the money was meant for. Null: the money was for the whole bill.
  device_id uuid,
  at timestamptz not null,
  primary key (shop_id, id),
  foreign key (shop_id, party_id, debit_id) references debt (shop_id, party_id, document_id) on update cascade on delete cascade,
  foreign key (shop_id, party_id, credit_id) references debt (shop_id, party_id, document_id) on update cascade on delete cascade,
  foreign key (shop_id, made_by) references debt (shop_id, document_id) on update cascade on delete cascade
);

-- What payments have paid. Money that was on the khata before the document was `made_by` the document.
insert into settlement (shop_id, party_id, debit_id, credit_id, amount_paisa, made_by, device_id, at)
select part.shop_id, payment.party_id, case payment.direction when 'in' then part.document_id else payment_id end,
  case payment.direction when 'in' then payment_id else part.document_id end, part.amount_paisa,
  case when not adjusted then payment_id
    when not is_lending and payment.at <= owed_since then part.document_id
    when is_cover then payment_id end,
  device_id, greatest(payment.at, owed_since)
from (
  select shop_id, id, payment_id, document_id, amount_paisa, adjusted, device_id, false as is_cover from allocation
  union all
  select shop_id, 0, payment_id, document_id, amount_paisa, true, null, true from cover
) part
join payment on payment.shop_id = part.shop_id and payment.id = payment_id
join debt on debt.shop_id = part.shop_id and debt.document_id = part.document_id
-- A payment in the other direction has paid back the document's credit.
cross join lateral (
  select case payment.direction when debt.direction then debt.created_at else credit_since end as owed_since
) owed
order by part.id;

-- What one document has paid of another.
insert into settlement (shop_id, party_id, debit_id, credit_id, amount_paisa, made_by, at)
select part.shop_id, debit.party_id, debit_id, credit_id, part.amount_paisa, case when paying_since <= paid.created_at then paid_id end, at
from (
  select shop_id, receivable_id as debit_id, payable_id as credit_id, amount_paisa, at, receivable_id as paid_id, (
    select created_at from debt where debt.shop_id = set_off.shop_id and document_id = payable_id
  ) as paying_since
  from set_off where amount_paisa > 0
  union all
  select part.shop_id, case paid.direction when 'in' then part.document_id else credit_id end,
    case paid.direction when 'in' then credit_id else part.document_id end, part.amount_paisa, at, part.document_id, (
      select credit_since from debt where debt.shop_id = part.shop_id and document_id = credit_id
    )
  from credit_use part join debt paid on paid.shop_id = part.shop_id and paid.document_id = part.document_id
) part
join debt debit on debit.shop_id = part.shop_id and debit.document_id = debit_id
join debt paid on paid.shop_id = part.shop_id and paid.document_id = paid_id;

-- Money that was paid back: len-den and advances. Both sides are lined up, and the parts that lie beside each other have paid each
-- other: first len-den, then the payments since the first len-den, and then older ones.
insert into settlement (shop_id, party_id, debit_id, credit_id, amount_paisa, made_by, at)
with used as (
  select shop_id, payment_id as id, sum(amount_paisa) as paisa from cover group by 1, 2
),
money as (
  select shop_id, party_id, payment.id, direction, is_lending, at,
    amount_paisa - allocated_paisa - open_paisa - coalesce(used.paisa, 0) as paisa
  from payment left join used using (shop_id, id) where voided_at is null
),
lined_up as (
  select *, sum(paisa) over (partition by shop_id, party_id, direction order by not is_lending, at < lent_at, at, id) as until_paisa
  from (
    select *, min(at) filter (where is_lending) over (partition by shop_id, party_id) as lent_at from money where paisa > 0
  ) money
)
select debit.shop_id, debit.party_id, debit.id, credit.id,
  least(debit.until_paisa, credit.until_paisa) - greatest(debit.until_paisa - debit.paisa, credit.until_paisa - credit.paisa),
  -- Receipts of release 1.3.0 named the len-den that was paid back, but no advance.
  case when debit.is_lending or credit.is_lending then case when debit.at > credit.at then debit.id else credit.id end end,
  greatest(debit.at, credit.at)
from lined_up debit
join lined_up credit on credit.shop_id = debit.shop_id and credit.party_id = debit.party_id and credit.direction = 'in'
  and credit.until_paisa > debit.until_paisa - debit.paisa and debit.until_paisa > credit.until_paisa - credit.paisa
where debit.direction = 'out'
order by debit.until_paisa, credit.until_paisa;

create index settlement_debit on settlement (shop_id, debit_id);
create index settlement_credit on settlement (shop_id, credit_id);
create index settlement_made_by on settlement (shop_id, made_by);

-- Len-den that was paid back until one of the two entries was deleted. Only reports of past days need it.
create table undone_repayment (
  shop_id uuid not null,
  id bigint not null generated always as identity,
  lending_id uuid not null,
  amount_paisa bigint not null,
  at timestamptz not null,
  undone_at timestamptz not null,
  primary key (shop_id, id)
);
create index undone_repayment_lending on undone_repayment (shop_id, lending_id);

drop table allocation, cover, credit_use, set_off, stale_count;
alter table payment drop column allocated_paisa, drop column open_paisa;
alter table payment add check (is_lending or due_date is null);

-- `settled_paisa`: what other debts have paid, minus what this one has paid after more was paid on it than it owed.
update debt set settled_paisa = coalesce((
  select sum(case when (document_id = debit_id) = (direction = 'in') then amount_paisa else -amount_paisa end)
  from settlement where settlement.shop_id = debt.shop_id and document_id in (debit_id, credit_id)
), 0);
alter table debt drop column due_paisa, drop column credit_paisa, drop column covered_paisa, drop column credit_since;
-- `due_paisa`: what is still owed. `credit_paisa`: what was paid too much, so that the other side owes it.
alter table debt
  add column due_paisa bigint not null generated always as (greatest(amount_paisa - settled_paisa, 0)) stored,
  add column credit_paisa bigint not null generated always as (greatest(settled_paisa - amount_paisa, 0)) stored;
create index debt_open on debt (shop_id, party_id) where settled_paisa <> amount_paisa;
create index debt_unpaid on debt (shop_id, direction, party_id) where due_paisa > 0;
create index debt_lending on debt (shop_id, party_id) where document_type = 'lending' and due_paisa > 0;
create index sale_advance on sale (shop_id) where advance_payment_id is not null;

create function count_settled() returns trigger language plpgsql as $$
begin
  if tg_op <> 'INSERT' then
    update debt set settled_paisa = settled_paisa - case when (document_id = old.debit_id) = (direction = 'in') then old.amount_paisa else -old.amount_paisa end
    where shop_id = old.shop_id and document_id in (old.debit_id, old.credit_id);
  end if;
  if tg_op <> 'DELETE' then
    update debt set settled_paisa = settled_paisa + case when (document_id = new.debit_id) = (direction = 'in') then new.amount_paisa else -new.amount_paisa end
    where shop_id = new.shop_id and document_id in (new.debit_id, new.credit_id);
  end if;
  return null;
end $$;
create trigger settlement_counts after insert or delete or update of amount_paisa on settlement
  for each row execute function count_settled();
