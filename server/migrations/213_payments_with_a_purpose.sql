-- True if the user decided which bills the payment pays, if any. Editing the payment then keeps his choice.
alter table payment add column has_purpose boolean not null default false;
