-- A credit that was already paid back can no longer pay other bills. The server recalculates the khatas that this may change when
-- it starts.
insert into stale_count
select distinct debt.shop_id, party_id from credit_use join debt on debt.shop_id = credit_use.shop_id and debt.document_id = credit_id
where exists (
  select from payment
  where payment.shop_id = debt.shop_id and payment.party_id = debt.party_id and payment.direction <> debt.direction
    and not is_lending and voided_at is null and payment.amount_paisa > allocated_paisa + coalesce((
      select sum(amount_paisa) from cover where cover.shop_id = payment.shop_id and payment_id = payment.id
    ), 0)
)
on conflict do nothing;
