-- What is needed to undo a movement, in addition to its batches.
alter table item_movement
  -- Corrects the cost of earlier sales. Positive: the sold pieces cost more than was booked.
  add column difference_paisa bigint not null default 0,
  -- Only for a sale: the pieces that it took from the customer's reservations, as [{ id, qty }].
  add column reservations jsonb;
