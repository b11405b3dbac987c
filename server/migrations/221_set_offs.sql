-- What the shop owes a party on one document (`payable_id`) can pay what the party owes on another (`receivable_id`). The amount is
-- part of `settled_paisa` of both debts. The foreign keys also protect the debts from servers of an older release, which don't know
-- this table: they can't delete one of the two documents and leave the other one paid.
create table set_off (
  shop_id uuid not null,
  id bigint not null generated always as identity,
  receivable_id uuid not null,
  payable_id uuid not null,
  amount_paisa bigint not null check (amount_paisa > 0),
  -- When the later of the two documents was created.
  at timestamptz not null,
  primary key (shop_id, receivable_id, id),
  foreign key (shop_id, receivable_id) references debt (shop_id, document_id),
  foreign key (shop_id, payable_id) references debt (shop_id, document_id)
);
create index set_off_payable on set_off (shop_id, payable_id);
