-- Lists deleted parties again if their balance isn't 0, unless another party has the phone number now.
update party set hidden_at = null
where (shop_id, id) in (
  select shop_id, id from party gone
  where hidden_at is not null and balance_paisa <> 0 and not exists (
    select from party other where other.shop_id = gone.shop_id and other.phone = gone.phone and other.id <> gone.id
  )
  for update skip locked
);
