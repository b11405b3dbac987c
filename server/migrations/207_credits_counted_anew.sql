-- A credit pays other bills only with what no money has paid off. Whoever has used one is counted anew at the start.
insert into stale_count
select distinct debt.shop_id, party_id from credit_use join debt on debt.shop_id = credit_use.shop_id and debt.document_id = credit_id
on conflict do nothing;
