-- The number of messages that the server has sent for a shop by one channel, in the day that began at `since`.
create table message_tally (
  shop_id uuid not null references shop (id) on delete cascade,
  channel text not null,
  since timestamptz not null,
  sent int not null,
  primary key (shop_id, channel)
);
