-- Unique, because the foreign keys of `set_off` need it.
drop index debt_party;
create unique index debt_party on debt (shop_id, party_id, document_id);

-- What the shop owes a party on one document (`payable_id`) can pay what the party owes on another (`receivable_id`). `amount_paisa`
-- is part of `settled_paisa` of both debts. The foreign keys also protect the debts from servers of an older release, which don't
-- know this table: they can't delete one of the two documents, or give it to another party, and leave the other one paid.
create table set_off (
  shop_id uuid not null,
  id bigint not null generated always as identity,
  party_id uuid not null,
  receivable_id uuid not null,
  payable_id uuid not null,
  agreed_paisa bigint not null,
  -- Less than `agreed_paisa` while one of the documents owes less, for example because its goods were returned.
  amount_paisa bigint not null check (amount_paisa between 0 and agreed_paisa),
  -- When the later of the two documents was created.
  at timestamptz not null,
  primary key (shop_id, receivable_id, id),
  foreign key (shop_id, party_id, receivable_id) references debt (shop_id, party_id, document_id),
  foreign key (shop_id, party_id, payable_id) references debt (shop_id, party_id, document_id)
);
create index set_off_payable on set_off (shop_id, payable_id);
create index set_off_party on set_off (shop_id, party_id);
