-- The part of a document's credit that pays another document of the same party. A return, for example, can leave a credit.
create table credit_use (
  shop_id uuid not null,
  id bigint not null generated always as identity,
  credit_id uuid not null,
  document_id uuid not null,
  amount_paisa bigint not null check (amount_paisa > 0),
  -- The later of two times: when the credit arose, and when the document that it pays was created.
  at timestamptz not null,
  primary key (shop_id, credit_id, id),
  foreign key (shop_id, credit_id) references debt (shop_id, document_id),
  foreign key (shop_id, document_id) references debt (shop_id, document_id)
);
create index credit_use_document on credit_use (shop_id, document_id);

-- `settled_paisa` can now be negative: if a document's credit pays other documents, that amount is subtracted.
alter table debt drop constraint debt_settled_paisa_check;

-- Mark every party that has both a credit and an open bill. The server recalculates these parties when it starts.
insert into stale_count
select shop_id, party_id from debt group by 1, 2, direction having sum(credit_paisa) > 0 and sum(due_paisa) > 0
on conflict do nothing;
