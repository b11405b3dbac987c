-- The khata's balance when the payment was saved. A receipt that is printed again later shows the same balance.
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

-- How much a shop has uploaded in the hour that began at `since`.
create table upload_tally (
  shop_id uuid primary key references shop (id) on delete cascade,
  since timestamptz not null,
  files int not null,
  bytes bigint not null
);

-- Jobs (core/jobs.ts). A finished job stays, so that the same job isn't done twice.
create table later_job (
  shop_id uuid not null references shop (id) on delete cascade,
  kind text not null,
  key text not null,
  -- When the job is due. Null: it is finished, or was given up.
  due_at timestamptz,
  tries int not null default 0,
  -- Set while a server works on the job.
  claim uuid,
  error text,
  primary key (shop_id, kind, key)
);
create index later_job_due on later_job (due_at) where due_at is not null;
