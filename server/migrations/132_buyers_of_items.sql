-- Bills that were put on another customer: their items went to him too.
update item_movement movement set party_id = sale.party_id
from sale
where sale.shop_id = movement.shop_id and sale.id = movement.document_id and movement.party_id is distinct from sale.party_id
  and movement.reason in ('sale', 'void');
