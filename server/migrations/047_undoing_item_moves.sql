-- What is needed to undo a movement, in addition to its batches.
alter table item_movement
  -- Pieces that were sold earlier had cost this much more than was booked. The movement corrects this: the amount is taken out of
  -- the item's value, and posted as cost of goods. Negative: they had cost less.
  add column difference_paisa bigint not null default 0,
  -- Only for a sale: the pieces that it took from the customer's reservations, as [{ id, qty }].
  add column reservations jsonb;
