-- If the seller of a purchase was corrected, free money of the first seller still covered the purchase. Remove these covers.
with strayed as (
  delete from cover using debt
  where debt.shop_id = cover.shop_id and debt.document_id = cover.document_id and debt.party_id <> cover.party_id
  returning cover.shop_id, cover.document_id, array[cover.party_id, debt.party_id] as parties
),
uncovered as (
  update debt set covered_paisa = 0 from strayed
  where debt.shop_id = strayed.shop_id and debt.document_id = strayed.document_id
)
insert into stale_count (shop_id, party_id)
select distinct shop_id, party from strayed, unnest(parties) party
on conflict do nothing;
