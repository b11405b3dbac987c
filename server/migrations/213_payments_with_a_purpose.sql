-- True if the user chose the bills that the payment pays, or chose none. A correction then keeps his choice. For older payments
-- this is unknown.
alter table payment add column has_purpose boolean not null default false;
