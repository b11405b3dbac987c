-- Free money now pays what is already due before what is due later. The server recalculates the khatas that this may change when
-- it starts.
insert into stale_count
select shop_id, party_id from payment
where voided_at is null and allocated_paisa < amount_paisa
group by shop_id, party_id
having count(distinct direction) = 2 and (bool_or(due_date is not null) or exists (
  select from debt left join installment_plan plan on plan.shop_id = debt.shop_id and sale_id = document_id
  where debt.shop_id = payment.shop_id and debt.party_id = payment.party_id and settled_paisa < amount_paisa
    and (debt.due_date > day or sale_id is not null)
))
on conflict do nothing;
