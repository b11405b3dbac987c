-- What a movement must remember besides its batches, so that undoing it leaves the item as it was.
alter table item_movement
  -- What the item lost beside the movement's value, booked as cost of goods.
  add column difference_paisa bigint not null default 0,
  -- Of a sale: what it used up of its customer's reservations, [{ id, qty }].
  add column reservations jsonb;
