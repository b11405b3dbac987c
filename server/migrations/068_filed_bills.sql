-- The amounts that the tax authority has for a bill. If the bill was voided, edited or returned since, somebody must correct them
-- there by hand.
alter table fbr_submission add column filed_paisa bigint, add column filed_tax_paisa bigint;
update fbr_submission submission set filed_paisa = total_paisa, filed_tax_paisa = tax_paisa
from sale where sale.shop_id = submission.shop_id and sale.id = sale_id and status = 'sent';
alter table fbr_submission add check (
  (status = 'sent') = (filed_paisa is not null) and (status = 'sent') = (filed_tax_paisa is not null)
);
