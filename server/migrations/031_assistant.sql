-- How many questions and photos the assistant has answered for a shop on a day. What was asked is kept nowhere.
create table assistant_use (
  shop_id uuid not null references shop (id),
  day date not null,
  used int not null check (used >= 0),
  primary key (shop_id, day)
);
