-- With an open khata nobody stays deleted, unless his number is another's by now. Whoever is being dealt with at this moment is brought
-- back by the books.
update party set hidden_at = null
where (shop_id, id) in (
  select shop_id, id from party gone
  where hidden_at is not null and balance_paisa <> 0 and not exists (
    select from party other where other.shop_id = gone.shop_id and other.phone = gone.phone and other.id <> gone.id
  )
  for update skip locked
);
