-- What the shop owes a party on one document can pay what the party owes on another. Such a set-off pays both documents. The use of
-- a credit pays only `document_id`, and takes the amount from what was paid on `credit_id`.
alter table credit_use add column is_set_off boolean not null default false;
