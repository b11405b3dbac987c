-- Corrects the balance on the receipts of edited payments: it must be the balance after the payment, not after the edit.
with recursive edited as (
  select shop_id, id, id as first_id from payment
  where replaces_id is null and voided_at is not null
  union all
  select next.shop_id, next.id, first_id from edited
  join payment next on next.shop_id = edited.shop_id and next.replaces_id = edited.id
)
update payment set balance_after_paisa = case
  when payment.day = first.day then first.balance_after_paisa
    + (payment.amount_paisa - first.amount_paisa) * case payment.direction when 'out' then 1 else -1 end
  else (
    select sum(debit_paisa - credit_paisa) from journal_line line
    where line.shop_id = payment.shop_id and line.party_id = payment.party_id and line.day <= payment.day
  )
end
from edited join payment first on first.shop_id = edited.shop_id and first.id = first_id
where payment.shop_id = edited.shop_id and payment.id = edited.id and payment.replaces_id is not null and payment.voided_at is null;
