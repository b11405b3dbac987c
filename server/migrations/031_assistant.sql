-- The number of questions and photos that the assistant has answered for a shop on a day. The questions themselves are not saved.
create table assistant_use (
  shop_id uuid not null references shop (id),
  day date not null,
  used int not null check (used >= 0),
  primary key (shop_id, day)
);
