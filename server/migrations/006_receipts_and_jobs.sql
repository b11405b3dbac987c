-- The khata as it stood when the payment was saved: a receipt says the same whenever it is printed, whatever was entered
-- for earlier days or deleted since.
alter table payment add column balance_after_paisa bigint;

with booked as (
  select line.shop_id, entry.document_id, entry.reverses_id,
    sum(line.debit_paisa - line.credit_paisa) over (partition by line.shop_id, line.party_id order by line.id) as balance_paisa
  from journal_line line
  join journal_entry entry on entry.shop_id = line.shop_id and entry.id = line.entry_id
  where line.party_id is not null
)
update payment set balance_after_paisa = booked.balance_paisa
from booked
where booked.shop_id = payment.shop_id and booked.document_id = payment.id and booked.reverses_id is null;

alter table payment alter column balance_after_paisa set not null;

-- What a shop has uploaded in the hour that began at `since`.
create table upload_tally (
  shop_id uuid primary key references shop (id) on delete cascade,
  since timestamptz not null,
  files int not null,
  bytes bigint not null
);

-- Work for later (core/jobs.ts). A finished one stays, so that its key is not taken again.
create table later_job (
  shop_id uuid not null references shop (id) on delete cascade,
  kind text not null,
  key text not null,
  -- When it is to be taken next. Null: it is over, done or given up.
  due_at timestamptz,
  tries int not null default 0,
  -- Set while a server works on it.
  claim uuid,
  -- Why its last try failed.
  error text,
  primary key (shop_id, kind, key)
);
create index later_job_due on later_job (due_at) where due_at is not null;
