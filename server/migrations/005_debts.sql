-- Repairs and lab charges now have debts too, and a debt can turn into a credit. Payments get a timestamp for their order.

-- The timestamp by which payments are sorted. An edited payment keeps the timestamp of its first version.
alter table payment add column at timestamptz;
with recursive chain as (
  select shop_id, id, coalesce((
    select min(at) from journal_entry entry
    where entry.shop_id = payment.shop_id and document_id = payment.id and reverses_id is null
  ), created_at) as at
  from payment where replaces_id is null
  union all
  select payment.shop_id, payment.id, chain.at
  from payment join chain on payment.shop_id = chain.shop_id and payment.replaces_id = chain.id
)
update payment set at = chain.at from chain where payment.shop_id = chain.shop_id and payment.id = chain.id;
alter table payment alter column at set not null;

-- The sum of the payment's allocations.
alter table payment add column allocated_paisa bigint not null default 0 check (allocated_paisa between 0 and amount_paisa);
update payment set allocated_paisa = allocated.paisa
from (select shop_id, payment_id, sum(amount_paisa) as paisa from allocation group by shop_id, payment_id) allocated
where payment.shop_id = allocated.shop_id and payment.id = allocated.payment_id;
create index payment_free on payment (shop_id, party_id) where voided_at is null and allocated_paisa < amount_paisa;

-- A debt's amount can now be lower than what was paid on it, for example after a return. The difference is a credit.
alter table debt
  drop constraint debt_document_type_check,
  drop constraint debt_amount_paisa_check,
  drop constraint debt_check,
  add check (document_type in ('opening_balance', 'invoice', 'purchase', 'repair', 'lab')),
  add check (settled_paisa >= 0),
  add column due_date date,
  -- Since when the document has a credit. Null: it has none.
  add column credit_since timestamptz,
  -- The sum of the debt's covers.
  add column covered_paisa bigint not null default 0 check (covered_paisa >= 0);
alter table debt
  -- `due_paisa`: what is still owed. `credit_paisa`: what was paid too much. At least one of the two is 0.
  add column due_paisa bigint not null generated always as (greatest(amount_paisa - settled_paisa - covered_paisa, 0)) stored,
  add column credit_paisa bigint not null generated always as (greatest(settled_paisa - amount_paisa - covered_paisa, 0)) stored;
drop index debt_open;
create index debt_open on debt (shop_id, party_id) where settled_paisa <> amount_paisa or covered_paisa > 0;

-- Covers: free money that automatically pays a repair, a lab's charge or a credit. They are recalculated whenever the party's
-- payments or debts change.
create table cover (
  shop_id uuid not null,
  document_id uuid not null,
  payment_id uuid not null,
  party_id uuid not null,
  amount_paisa bigint not null check (amount_paisa > 0),
  primary key (shop_id, document_id, payment_id),
  foreign key (shop_id, payment_id) references payment (shop_id, id),
  foreign key (shop_id, document_id) references debt (shop_id, document_id) on delete cascade
);
create index cover_party on cover (shop_id, party_id);

-- Parties whose len-den was calculated by an older rule. The server recalculates them when it starts.
create table stale_count (
  shop_id uuid not null,
  party_id uuid not null,
  primary key (shop_id, party_id)
);
insert into stale_count select distinct shop_id, party_id from payment where is_lending and voided_at is null;

-- When a late write was made on the device. `at` is the time at which it reached the server.
alter table activity add column made_at timestamptz;

-- For pagination, which sorts payments and expenses by these columns.
drop index payment_day;
create index payment_day on payment (shop_id, day, created_at, id);
drop index expense_day;
create index expense_day on expense (shop_id, day, created_at, id);
