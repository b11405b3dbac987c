-- What is needed to undo a movement, in addition to its batches.
alter table item_movement
  -- What the item's value lost in addition to the value of the movement. It is posted as cost of goods.
  add column difference_paisa bigint not null default 0,
  -- Only for a sale: the pieces that it took from the customer's reservations, as [{ id, qty }].
  add column reservations jsonb;
