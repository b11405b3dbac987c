-- Movements of release 1.0 don't store how their cost was calculated. If the shop has changed its setting since, it has stored the
-- earlier one.
update item_movement
set valuation = coalesce(earlier_valuation, settings -> 'item_prefs' ->> 'valuation', 'avg')
from shop where shop.id = shop_id and valuation is null;
alter table item_movement alter column valuation set not null;
alter table shop drop column earlier_valuation;
