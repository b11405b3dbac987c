-- What is needed to undo a movement, in addition to its batches.
alter table item_movement
  -- What the item's value lost in addition to `value_paisa`, because pieces that were sold earlier had cost more than was booked.
  -- Negative: they had cost less. The amount is posted as cost of goods.
  add column difference_paisa bigint not null default 0,
  -- Only for a sale: the pieces that it took from the customer's reservations, as [{ id, qty }].
  add column reservations jsonb;
