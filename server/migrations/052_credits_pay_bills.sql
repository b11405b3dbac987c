-- The credit of one document, such as that of a return, pays another of its party.
create table credit_use (
  shop_id uuid not null,
  id bigint not null generated always as identity,
  credit_id uuid not null,
  document_id uuid not null,
  amount_paisa bigint not null check (amount_paisa > 0),
  -- Since when both are there.
  at timestamptz not null,
  primary key (shop_id, credit_id, id),
  foreign key (shop_id, credit_id) references debt (shop_id, document_id),
  foreign key (shop_id, document_id) references debt (shop_id, document_id)
);
create index credit_use_document on credit_use (shop_id, document_id);

-- The sum of its allocations, and of the credit that it got, less that which it gave.
alter table debt drop constraint debt_settled_paisa_check;

-- Who has a credit beside an open bill is counted anew at the start.
insert into stale_count
select shop_id, party_id from debt group by 1, 2, direction having sum(credit_paisa) > 0 and sum(due_paisa) > 0
on conflict do nothing;
