-- When a sale was moved to another customer, the movements of its items kept the old customer. Correct them.
update item_movement movement set party_id = sale.party_id
from sale
where sale.shop_id = movement.shop_id and sale.id = movement.document_id and movement.party_id is distinct from sale.party_id
  and movement.reason in ('sale', 'void');
